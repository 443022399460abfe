/*
 * Turns pointer events over the lanes into clip edits. A press goes to down, which serves
 * scissors, glue and eraser, or to afterSelect, which starts moving or drawing with the pointer
 * tool. Scissors and glue act at once; the other gestures run through #drag, which shows ghosts
 * while the pointer moves and sends an edit only on release. Positions go from screen to tick with
 * tickAt and from there to bars or clips. The project stays unchanged during a gesture, so ending
 * it through stop needs no undoing.
 */
import { tx } from '@lumivane/core/i18n';
import { type BarMap, barStartTick, type ClipRow, snapTick } from '@lumivane/core/music';
import { useAppStore } from '../../../frame/app/index.ts';
import { followDrag, type Scrollable } from '../../../kit/drag/index.ts';
import { canEditProject, currentProject, mayEditProject } from '../../session/index.ts';
import { DRAG_START, isTrackRow, rowAndLaneAt, useArrangeTools, useArrangeView } from '../../state/index.ts';
import { barOf, type PlacedClip } from '../lanes/model.ts';
import { type Ghost, type Scene, tickAtX } from '../lanes/scene.ts';
import {
  cutTick,
  deleteClipIds,
  joinRight,
  type MoveRequest,
  moveSelectedClips,
  newClip,
  splitClipAt,
  wouldOverlap,
} from './edits.ts';
import { drawnRange } from './ranges.ts';
import { clipsOf, editing } from './selection.ts';

const sayCovered = () => useAppStore.getState().showToast(tx('这里放不下，会压到别的片段'));

/**
 * A press on a track. Without a clipId it met an empty place there.
 */
export interface Hit {
  trackId: string;
  clipId: string | null;
}

/** What the tools need of the lanes. */
export interface ToolHost extends Scrollable {
  lanes: HTMLElement;
  scene: Scene;
  readonly barMap: BarMap;
  xy(event: { clientX: number; clientY: number }): { x: number; y: number };
  /**
   * Takes the complete set each time and replaces what was shown; an empty list clears it.
   */
  setGhosts(ghosts: readonly Ghost[]): void;
  setCut(cut: Scene['cut']): void;
}

interface Drag {
  /** Called after the pointer or the view has moved. */
  move(event: PointerEvent): void;
  /** Called only after a real drag. */
  done(): void;
  /** How far the pointer goes before it is one. */
  threshold: number;
}

/** The clip tools: scissors, glue and eraser, and with the pointer moving and drawing. */
export class ClipToolHandler {
  /** Ends the running gesture without a change. */
  stop: (() => void) | null = null;
  readonly #host: ToolHost;

  constructor(host: ToolHost) {
    this.#host = host;
  }

  /** True when the press was for one of the tools. */
  down(event: PointerEvent, hit: Hit | null): boolean {
    const { tool } = useArrangeTools.getState();
    const clipId = hit?.clipId ?? null;
    if (tool === 'pointer' || !mayEditProject()) return false;
    // Comes before the test for a clip, because a sweep with the eraser may begin on an empty
    // place and reach clips later.
    if (tool === 'eraser') {
      this.erase(event, hit);
      return true;
    }
    // Scissors and glue on an empty place do nothing, and the caller may use the press for
    // something else.
    if (clipId === null) return false;
    if (tool === 'scissors') {
      const tick = this.cutPoint(clipId, this.#host.xy(event).x);
      // For notes this tick is already a bar line, and its nearest line is itself, so the second
      // lookup in splitClipAt gives the same cut. Where no cut is possible the press still counts
      // as used.
      if (tick !== null) splitClipAt(clipId, tick);
    } else if (!joinRight(clipId)) useAppStore.getState().showToast(tx('右边没有能合并的片段'));
    return true;
  }

  /** With the pointer tool, once the press has selected what it hit. */
  afterSelect(event: PointerEvent, hit: Hit | null): void {
    if (!hit || event.button !== 0 || useArrangeTools.getState().tool !== 'pointer') return;
    if (hit.clipId !== null) {
      // The press may just have taken the clip out of the selection. Dragging would then move the
      // others without the one under the pointer.
      if (useArrangeView.getState().selClips.has(hit.clipId)) this.startMove(event, hit);
      return;
    }
    const { x, y } = this.#host.xy(event);
    const kind = this.kindOf(hit.trackId);
    // Clips are drawn only on tracks that exist and hold no audio. hitAt makes sure that the press
    // was in the clip area of a row, not in one of its lanes.
    if (kind !== undefined && kind !== 'audio' && this.hitAt(x, y)) this.startDraw(event, hit.trackId);
  }

  /** Shows where the scissors would cut. */
  hover(event: PointerEvent, hit: Hit | null): void {
    const { scene } = this.#host;
    // No preview while a button is down, when a press or drag is under way.
    const cuts = useArrangeTools.getState().tool === 'scissors' && event.buttons === 0 && canEditProject();
    const tick = cuts && hit?.clipId ? this.cutPoint(hit.clipId, this.#host.xy(event).x) : null;
    const cut = hit && tick !== null ? { row: this.rowOfTrack(hit.trackId), tick } : null;
    // The host is told only when row or tick has changed, not on each pointer event. Leaving a
    // clip gives null and so takes the mark away.
    if (cut?.row !== scene.cut?.row || cut?.tick !== scene.cut?.tick) this.#host.setCut(cut);
  }

  cutPoint = (clipId: string, x: number): number | null => cutTick(clipId, this.tickAt(x));

  hitAt(x: number, y: number): Hit | null {
    const { layout, scrollY, model } = this.#host.scene;
    const place = rowAndLaneAt(layout, y + scrollY);
    // A lane number of zero or more is a lane of the track; only the row itself holds clips that
    // can be hit.
    if (!place || place.lane >= 0) return null;
    const trackId = layout.order[place.row];
    if (!isTrackRow(trackId)) return null;
    const tick = this.tickAt(x);
    // The end is exclusive, so where two clips touch, the tick belongs to the right one.
    const under = ({ startTick, endTick }: PlacedClip) => startTick <= tick && tick < endTick;
    const { clips, audio } = model.track(trackId);
    // Of sounds over each other the later one lies on top.
    return { trackId, clipId: (clips.find(under) ?? audio.findLast(under))?.id ?? null };
  }

  kindOf = (trackId: string) => currentProject()?.mirror.getRow('tracks', trackId)?.kind;
  /**
   * Gives -1 for a track that is not in the layout.
   */
  rowOfTrack = (trackId: string): number => this.#host.scene.layout.order.indexOf(trackId);
  geo = (clipId: string) => this.#host.scene.model.clip(clipId);
  /**
   * Left of the song's start everything counts as tick 0, so callers never get a negative
   * position.
   */
  tickAt = (x: number): number => Math.max(0, tickAtX(this.#host.scene.v, x));

  erase(event: PointerEvent, first: Hit | null): void {
    // Grows during the sweep: a clip once touched stays marked even when the pointer goes back.
    const marked = new Set<string>();
    const mark = (hit: Hit | null) => {
      if (!hit?.clipId || marked.has(hit.clipId)) return;
      marked.add(hit.clipId);
      // Built anew from the present layout for each new mark, so a clip that has vanished in the
      // meantime gets no ghost.
      const ghosts = [...marked].flatMap((id): Ghost[] => {
        const clip = this.geo(id);
        return clip ? [{ row: this.rowOfTrack(clip.trackId), a: clip.startTick, b: clip.endTick, kind: 'erase' }] : [];
      });
      this.#host.setGhosts(ghosts);
    };
    // Marks the clip under the press before any movement, so it shows up as chosen right away.
    mark(first);
    this.#drag(event, {
      threshold: 0,
      move: (at) => {
        const { x, y } = this.#host.xy(at);
        mark(this.hitAt(x, y));
      },
      done: () => deleteClipIds(marked),
    });
  }

  startDraw(event: PointerEvent, trackId: string): void {
    const { scene } = this.#host;
    // The bar of the press stays fixed as one end, and the pointer sets the other, to either side.
    const from = barOf(this.#host.barMap, this.tickAt(this.#host.xy(event).x));
    const row = this.rowOfTrack(trackId);
    // Result of the last move, read on release. Null means that no clip can lie there.
    let range: ReturnType<typeof drawnRange> = null;
    this.#drag(event, {
      threshold: DRAG_START,
      move: (at) => {
        // Map and taken bars are read again on each move, since the song can change during the
        // drag.
        const map = this.#host.barMap;
        const to = barOf(map, this.tickAt(this.#host.xy(at).x));
        range = drawnRange(this.#taken(trackId), map.totalBars, from, to);
        // Without a valid range the ghost shows the bars as drawn, marked as bad. The end needs
        // one bar more because both bars belong to the range: 3 to 5 reaches up to the start of
        // bar 6.
        const a = barStartTick(map, range?.startBar ?? Math.min(from, to));
        const b = barStartTick(map, (range?.endBar ?? Math.max(from, to)) + 1);
        this.#host.setGhosts([{ row, a, b, kind: range ? 'new' : 'bad' }]);
      },
      done: () => {
        if (!range) sayCovered();
        else if (scene.layout.order[row] === trackId) void newClip(trackId, range);
      },
    });
  }

  /** Moves all selected clips by one shift; with Alt it copies them. */
  startMove(event: PointerEvent, hit: Hit): void {
    const song = editing();
    const selected = [...useArrangeView.getState().selClips];
    if (!song) return;
    const { midi, audio } = clipsOf(song.mirror, selected);
    // Shifts are measured from the place of the press, so a clip does not jump to the pointer when
    // it is grabbed in the middle.
    const pressed = this.tickAt(this.#host.xy(event).x);
    const placed = selected.flatMap((id) => this.geo(id) ?? []);
    // Over notes and sound alike: whichever starts first limits how far the group can go to the
    // left.
    const earliest = Math.min(...placed.map(({ startTick }) => startTick));
    const fromRow = this.rowOfTrack(hit.trackId);
    // Clips from several tracks can shift in time but not change tracks, since one target would
    // bring them all onto the same track.
    const oneTrack = placed.every(({ trackId }) => trackId === hit.trackId);
    let request: MoveRequest | null = null;
    let isCovering = false;

    this.#drag(event, {
      threshold: DRAG_START,
      move: (at) => {
        const { x, y } = this.#host.xy(at);
        const moved = this.tickAt(x) - pressed;
        // With Shift the track is held, once the pointer has moved sideways.
        const toTrackId = oneTrack && !(at.shiftKey && moved !== 0) ? this.#trackFor(hit.trackId, y) : undefined;
        const shift = this.#shift(song.map, midi, earliest, moved, at.ctrlKey || at.metaKey);
        const copy = at.altKey;
        const target = toTrackId === undefined ? {} : { toTrackId };
        const bad = midi.length > 0 && wouldOverlap(song, midi, shift.deltaBars, { ...target, copy });
        // With Alt and no shift the copies would lie on their originals. That is bad as well, but
        // it is a drag back to the start, so it ends without a message.
        isCovering = bad && (shift.deltaBars !== 0 || toTrackId !== undefined);
        // Left null where the drop is not possible. The release acts on the latest state, not on
        // an earlier place that was free.
        request = bad || audio.length + midi.length === 0 ? null : { ...shift, ...target, copy };
        // The ghosts go as many rows up or down as the target lies from the track of the press.
        const rows = toTrackId === undefined ? 0 : this.rowOfTrack(toTrackId) - fromRow;
        this.#host.setGhosts(
          placed.map(({ trackId, startTick, endTick }) => ({
            row: this.rowOfTrack(trackId) + rows,
            a: startTick + shift.dTicks,
            b: endTick + shift.dTicks,
            kind: bad ? 'bad' : 'move',
          })),
        );
      },
      done: () => {
        if (request) void moveSelectedClips(selected, request);
        else if (isCovering) sayCovered();
      },
    });
  }

  /** Whole bars as soon as notes are among the clips, so that sound and notes stay together. */
  #shift(map: BarMap, midi: readonly ClipRow[], earliest: number, moved: number, free: boolean) {
    // The earliest clip can go no further left than tick 0, and the shift of the whole group
    // follows from it.
    const target = Math.max(0, earliest + moved);
    if (midi.length === 0) {
      // Sound alone snaps to the grid, or with Ctrl or Meta only to whole ticks: from 7680, a
      // movement of 500.4 gives a shift of 500.
      const to = free ? Math.round(target) : snapTick(target, map, this.#host.scene.v, 'smart');
      return { deltaBars: 0, dTicks: to - earliest };
    }
    const first = Math.min(...midi.map(({ startBar }) => startBar));
    const start = barStartTick(map, first);
    // The first note clip decides the bar. The free mode has no effect here, because notes lie in
    // whole bars.
    let bar = barOf(map, snapTick(Math.max(0, start + moved), map, this.#host.scene.v, 'bar'));
    // A sound may start before the notes. With bars of 3840 ticks, notes in bar 3 and sound from
    // bar 2, a pull to bar 1 would put the sound at -3840; the loop stops at bar 2, where it
    // starts at 0.
    while (earliest + barStartTick(map, bar) - start < 0) bar++;
    // The same distance in both units, so moveSelectedClips shifts notes and sound equally.
    return { deltaBars: bar - first, dTicks: barStartTick(map, bar) - start };
  }

  /** The track under the pointer, when it takes clips of this kind. */
  #trackFor(trackId: string, y: number): string | undefined {
    const { layout, scrollY } = this.#host.scene;
    const place = rowAndLaneAt(layout, y + scrollY);
    // Outside of the rows the clips keep their own track.
    const target = place ? layout.order[place.row] : trackId;
    // Audio goes only to audio tracks, and notes only to the others.
    const fits = isTrackRow(target) && (this.kindOf(target) === 'audio') === (this.kindOf(trackId) === 'audio');
    return target !== trackId && fits ? target : undefined;
  }

  /**
   * Read from the mirror at each call; without an open project no bars are taken.
   */
  #taken(trackId: string): ClipRow[] {
    const mirror = currentProject()?.mirror;
    return mirror?.clipIdsOfTrack(trackId).flatMap((id) => mirror.getRow('clips', id) ?? []) ?? [];
  }

  #drag(event: PointerEvent, { threshold, move, done }: Drag): void {
    // The tools that act at once have asked already.
    let mayEdit = threshold === 0;
    const end = () => {
      // Runs however the gesture ends, so neither ghosts nor a stale stop are left behind.
      this.stop = null;
      this.#host.setGhosts([]);
    };
    const stop = followDrag(event, {
      element: this.#host.lanes,
      threshold,
      scroll: this.#host,
      move(at) {
        // Asked once, at the first movement past the threshold, so a plain click does not ask. If
        // the answer is no, the drag is broken off and nothing is drawn.
        mayEdit ||= mayEditProject();
        if (mayEdit) move(at);
        else stop();
      },
      done() {
        // Cleared before the edit is sent, so the ghosts do not stay on while the engine answers.
        end();
        done();
      },
      click: end,
      cancel: end,
    });
    // Kept so that the gesture can be ended from outside while it runs.
    this.stop = stop;
  }
}
