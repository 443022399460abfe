/*
 * Turns presses on the notes and the velocity lane into one gesture at a time. A press begins the
 * gesture, a move records the newest pointer and marks it dirty, and step() then updates the
 * gesture and invalidates the canvases it affects. Letting go runs a last step before the gesture
 * becomes a selection or a committed edit. Presses that arrive while an earlier edit is still
 * under way are queued and replayed by beginWaiting().
 */
import { tx } from '@lumivane/core/i18n';
import { useAppStore } from '../../frame/app/index.ts';
import { followDrag } from '../../kit/drag/index.ts';
import { type CanvasPainter, musicFrames } from '../canvas/index.ts';
import { mayEditProject } from '../session/index.ts';
import { type PianoRollState, usePianoRoll } from '../state/index.ts';
import { indicesOf } from './columns.ts';
import type { PianoRollController, RollElements } from './controller.ts';
import { hitNote } from './geometry.ts';
import {
  dragOffsets,
  effectiveTool,
  type Modifiers,
  type Pointer,
  type RollGesture,
  startInNotes,
  startInVelocity,
  updateGesture,
} from './gestures.ts';
import { gestureIntent } from './intents.ts';
import type { RollScene } from './scene.ts';

export type Area = 'notes' | 'vel';

/**
 * Pixels between two tested points on the way of the eraser, at most.
 */
const ERASE_STEP = 4;

const toast = (text: string) => useAppStore.getState().showToast(text);

const modifiersOf = ({ shiftKey: shift, altKey: alt, ctrlKey: ctrl, metaKey: meta }: MouseEvent): Modifiers => ({
  shift,
  alt,
  ctrl,
  meta,
});

/** Follows a press on the notes or their velocities, and hands over what it comes to. */
export class RollPointer {
  /** What the press does now. */
  gesture: RollGesture | null = null;
  readonly #roll: PianoRollController;
  readonly #scene: RollScene;
  readonly #el: RollElements;
  readonly #layers: Record<'notes' | 'overlay' | 'vel', CanvasPainter>;
  /** Lets go of the pointer. */
  #stop = () => {};
  /**
   * Moves and the release go into the last entry for as long as its press is held.
   */
  #waiting: { area: Area; from: Pointer; to: Pointer; isUp: boolean; isDouble?: boolean }[] = [];
  /**
   * The newest place of the pointer; dirty until step() has used it.
   */
  #pointer: Pointer & { dirty: boolean } = {
    x: 0,
    y: 0,
    mods: { shift: false, alt: false, ctrl: false, meta: false },
    dirty: false,
  };

  constructor(
    roll: PianoRollController,
    scene: RollScene,
    elements: RollElements,
    layers: Record<'notes' | 'overlay' | 'vel', CanvasPainter>,
  ) {
    this.#roll = roll;
    this.#scene = scene;
    this.#el = elements;
    this.#layers = layers;
  }

  /** Whether a press waits until the song has taken the edit before it. */
  get isWaiting(): boolean {
    return this.#waiting.length > 0;
  }

  at(event: MouseEvent, area: Area): Pointer {
    const box = (area === 'notes' ? this.#el.area : this.#el.lane).getBoundingClientRect();
    return { x: event.clientX - box.left, y: event.clientY - box.top, mods: modifiersOf(event) };
  }

  /** The press keeps its place on the notes, and so does what was erased last. */
  hold(now: PianoRollState, before: PianoRollState): void {
    // Goes from the old pixel to a tick and on to the new pixel: x 100 at 0.1 pixels per tick from
    // origin 0 is tick 1000, which lies at 104 once the origin is 480 and the scale 0.2.
    const xNow = (x: number) => (before.originTick + x / before.pxPerTick - now.originTick) * now.pxPerTick;
    const yNow = (y: number) => ((y + before.scrollY) / before.keyH) * now.keyH - now.scrollY;
    const drag = this.gesture;
    // Only a move has its start carried over in pitch as well. For the eraser the last pointer is
    // shifted instead, since the next sweep begins there and would otherwise cross notes that the
    // pointer never passed.
    if (drag?.kind === 'move') this.gesture = { ...drag, x0: xNow(drag.x0), y0: yNow(drag.y0) };
    else if (drag && 'x0' in drag) this.gesture = { ...drag, x0: xNow(drag.x0) };
    else if (drag?.kind === 'erase')
      Object.assign(this.#pointer, { x: xNow(this.#pointer.x), y: yNow(this.#pointer.y) });
  }

  /** The view has moved below the pointer. */
  moveAgain(): void {
    if (!this.gesture) return;
    // The pointer itself is still, but what lies below it is not, so the next step has to work the
    // gesture out again.
    this.#pointer.dirty = true;
    musicFrames.request();
  }

  onDown(event: PointerEvent, area: Area): void {
    if (event.button !== 0 || this.gesture) return;
    event.preventDefault();
    this.#roll.takeKeyboard();
    const pointer = this.at(event, area);
    // A press that cannot edit has nothing to wait for and begins at once, even while an edit is
    // under way.
    if (this.#roll.edits.busy && this.#roll.canEdit())
      this.#waiting.push({ area, from: pointer, to: pointer, isUp: false });
    else this.#begin(pointer, area);
    if (!this.gesture && this.#waiting.length === 0) return;
    this.#stop = followDrag(event, {
      element: area === 'notes' ? this.#el.area : this.#el.lane,
      scroll: this.#roll,
      move: (moved) => this.#goTo(this.at(moved, area)),
      done: (last) => this.#letGo(this.at(last, area)),
      cancel: () => this.#drop(),
    });
  }

  /** A double click on empty ground draws a note with the pointer too. */
  onDouble(event: MouseEvent): void {
    const pointer = this.at(event, 'notes');
    const waits = this.#roll.edits.busy && this.#roll.canEdit();
    // Queued as already released, so that later moves and releases leave it alone.
    if (waits) this.#waiting.push({ area: 'notes', from: pointer, to: pointer, isUp: true, isDouble: true });
    else this.#drawOrWriteAt(pointer);
  }

  /** A note where there is none, and else the words of the one that is there. */
  #drawOrWriteAt(pointer: Pointer): void {
    const { cols, view, rows, tool } = this.#roll.ctx();
    const used = effectiveTool(tool, pointer.mods);
    if (this.gesture || used === 'eraser') return;
    const hit = hitNote(cols, view, rows, pointer.x, pointer.y);
    if (hit.kind === 'note') {
      this.#roll.lyrics.startLyric(cols.id[hit.i]);
      return;
    }
    if (used === 'pencil') return;
    // Begins and ends at one point, so the note takes the same way to its commit as one drawn by a
    // press.
    this.#begin(pointer, 'notes', 'pencil');
    this.#end();
  }

  #begin(pointer: Pointer, area: Area, tool = usePianoRoll.getState().tool): void {
    const ctx = { ...this.#roll.ctx(), tool };
    const { gesture, select, refused } = area === 'notes' ? startInNotes(ctx, pointer) : startInVelocity(ctx, pointer);
    // The selection can change even if no gesture comes of the press.
    if (select) this.#roll.select(select);
    if (refused) toast(refused === 'noClip' ? tx('先在轨道上画一个片段') : tx('先把这个片段实体化'));
    if (!gesture && !select && !refused) mayEditProject();
    if (!gesture) return;
    this.gesture = gesture;
    this.#roll.sound.forget();
    // Not dirty, so step() leaves the gesture alone until the pointer or the view moves.
    this.#pointer = { ...pointer, dirty: false };
    if (ctx.canEdit) this.#roll.sound.gesture(gesture, ctx.cols);
    this.#roll.syncPreview();
  }

  /** Presses that came while the song took the edit before them. */
  beginWaiting(): void {
    // Tested anew each time round: a replayed press may start an edit or still be held as the
    // running gesture, and the rest must then stay queued for a later call.
    while (this.#waiting.length > 0 && !this.#roll.edits.busy && !this.gesture) {
      const [{ area, from, to, isUp, isDouble }] = this.#waiting.splice(0, 1);
      if (isDouble) {
        this.#drawOrWriteAt(from);
        continue;
      }
      this.#begin(from, area);
      // The gesture begins where the press was and catches up in one step with where the pointer
      // has got to since.
      this.#pointer = { ...to, dirty: true };
      if (isUp) this.#end();
      else musicFrames.request();
    }
  }

  #goTo(pointer: Pointer): void {
    // A queued press has no gesture to update yet, so only its newest place is kept.
    const waiting = this.#waiting.at(-1);
    if (waiting && !waiting.isUp) {
      waiting.to = pointer;
      return;
    }
    if (!this.gesture) return;
    // Must come before the pointer is overwritten, as the sweep starts from its old place.
    if (this.gesture.kind === 'erase') this.#eraseAlong(pointer);
    this.#pointer = { ...pointer, dirty: true };
    musicFrames.request();
  }

  /** Takes every note on the way, however fast the pointer was. */
  #eraseAlong(to: Pointer): void {
    const from = this.#pointer;
    // A way of 30 across and 40 down is 50 pixels and so takes 13 steps; a pointer at rest still
    // gets one.
    const steps = Math.max(1, Math.ceil(Math.hypot(to.x - from.x, to.y - from.y) / ERASE_STEP));
    const ctx = this.#roll.ctx();
    for (let step = 1; step <= steps && this.gesture; step++) {
      const share = step / steps;
      const between = { ...to, x: from.x + (to.x - from.x) * share, y: from.y + (to.y - from.y) * share };
      this.gesture = updateGesture(this.gesture, ctx, between);
    }
  }

  #letGo(pointer: Pointer): void {
    const waiting = this.#waiting.at(-1);
    // The entry stays in the queue; beginWaiting() ends it once its turn has come.
    if (waiting && !waiting.isUp) Object.assign(waiting, { to: pointer, isUp: true });
    if (!this.gesture) return;
    this.#pointer = { ...pointer, dirty: true };
    this.#end();
  }

  #end(): void {
    // The last move may not have had its frame yet. This step can also cancel the gesture, so it
    // is read only afterwards.
    this.step();
    const gesture = this.gesture;
    if (!gesture) return;
    // Cleared before the release, so that whatever selecting and committing set off finds no
    // gesture running.
    this.gesture = null;
    this.#scene.live = null;
    this.#release(gesture);
    this.#roll.syncPreview();
  }

  #release(gesture: RollGesture): void {
    const { intent, sel } = gestureIntent(gesture, this.#roll.cols);
    // A marquee that never moved leaves the selection as it is. A press on a note that never
    // became a drag applies its click selection only now, since until the release it could still
    // have turned into a move.
    if (gesture.kind === 'marquee' && gesture.moved) this.#roll.select(sel ?? []);
    else if (gesture.kind === 'move' && !gesture.moved && gesture.onClick) this.#roll.select(gesture.onClick);
    if (intent) void this.#roll.edits.commit(intent, gesture);
    this.#roll.afterSel();
  }

  cancel(): void {
    this.#stop();
    this.#drop();
  }

  #drop(): void {
    // Emptied even when no gesture runs, or a cancelled press would begin later from the queue.
    this.#waiting = [];
    if (!this.gesture) return;
    // The selection that the marquee started from, put back below.
    const wasMarquee = this.gesture.kind === 'marquee' ? this.gesture.base : null;
    this.gesture = null;
    this.#scene.live = null;
    if (wasMarquee) this.#roll.select(wasMarquee);
    this.#roll.syncPreview();
    this.#roll.afterSel();
  }

  step(): void {
    if (!this.gesture || !this.#pointer.dirty) return;
    // Reset first, so each change of the pointer is worked out once, however often frames come.
    this.#pointer.dirty = false;
    const before = this.gesture;
    const next = updateGesture(before, this.#roll.ctx(), this.#pointer);
    if (!next) {
      this.cancel();
      return;
    }
    this.gesture = next;
    this.#roll.sound.gesture(next, this.#roll.cols);
    this.#scene.gesture = next;
    if (next.kind === 'move' || next.kind === 'resize') {
      const former = before as typeof next;
      // A different number of notes or a switch between moving and copying needs the preview set
      // up anew; new offsets alone need only a repaint.
      const isSame =
        next.ids.length === former.ids.length && ('copy' in next && next.copy) === ('copy' in former && former.copy);
      // A shift in time moves the lifted stems too, so the velocity lane is painted again; a
      // change of pitch alone moves none of them.
      const [now, then] = [dragOffsets(next), dragOffsets(former)];
      if (!isSame) this.#roll.syncPreview();
      // Within a cell of the grid nothing changes; whoever scrolls has all painted that moves.
      else if (now?.dStart !== then?.dStart || now?.dEnd !== then?.dEnd)
        musicFrames.invalidate(this.#layers.overlay, this.#layers.vel);
      else if (now?.dPitch !== then?.dPitch) this.#layers.overlay.invalidate();
    } else {
      if (next.kind === 'marquee') this.liveSel(next, before);
      this.#layers.overlay.invalidate();
      if (next.kind === 'velBar' || next.kind === 'velLine') this.#layers.vel.invalidate();
    }
  }

  liveSel(gesture: Extract<RollGesture, { kind: 'marquee' }>, before: RollGesture): void {
    const { hits, add, base } = gesture;
    const former = before.kind === 'marquee' ? before.hits : [];
    // The same hits in the same order need no new mask. Without a live mask one is made even for
    // no hits, so that the painters stop showing the committed selection.
    if (this.#scene.live && hits.length === former.length && hits.every((id, at) => id === former[at])) return;
    const { cols } = this.#roll;
    const live = new Uint8Array(cols.n);
    // When adding, the notes selected before stay lit: base a with hits b and c marks all three.
    for (const i of indicesOf(cols, add ? [...base, ...hits] : hits)) live[i] = 1;
    this.#scene.live = live;
    musicFrames.invalidate(this.#layers.notes, this.#layers.vel);
  }
}
