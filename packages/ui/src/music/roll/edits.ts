/*
 * Sends the roll's edits to the song through one commit queue, and keeps a finished gesture in
 * `held` as a preview until its edit is done or rejected. Steps of the arrow keys first add up in
 * `#nudge`, are clamped and shown as a move, and are committed together once the key is released.
 * Commits and nudges draw tokens from one counter, so an answer that comes late clears only its
 * own preview and not a newer one.
 */
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useAppStore } from '../../frame/app/index.ts';
import { CommitQueue, type EditRejection, editErrorText, projectTransport } from '../edits/index.ts';
import { keyReleased } from '../keys/index.ts';
import { mayEditProject } from '../session/index.ts';
import { usePianoRoll } from '../state/index.ts';
import { indicesOf } from './columns.ts';
import type { PianoRollController } from './controller.ts';
import { clampMove } from './geometry.ts';
import { dragOffsets, type RollGesture } from './gestures.ts';
import { buildRequest, type RollIntent } from './intents.ts';
import type { RollScene } from './scene.ts';

const reducedMotion = () => matchMedia('(prefers-reduced-motion: reduce)').matches;

/** Brings what the roll's user wants into the song, one edit after another. */
export class RollEdits {
  /** A finished gesture, shown until the song has it. */
  held: { gesture: RollGesture; token: number } | null = null;
  readonly #roll: PianoRollController;
  readonly #project: ProjectClient;
  readonly #scene: RollScene;
  readonly #committer: CommitQueue;
  #token = 0;
  /** Steps of the arrow keys that the song hasn't yet, and whether some are on their way. */
  #nudge = { ticks: 0, pitch: 0, flying: false, token: 0 };

  constructor(roll: PianoRollController, project: ProjectClient, scene: RollScene) {
    this.#roll = roll;
    this.#project = project;
    this.#scene = scene;
    this.#committer = new CommitQueue(projectTransport(project));
  }

  get pending(): number {
    return this.#committer.pending;
  }

  get busy(): boolean {
    return this.#committer.busy;
  }

  commit(intent: RollIntent, shown?: RollGesture): Promise<unknown> {
    const token = ++this.#token;
    const isHeld = () => this.held?.token === token;
    const letGo = () => {
      if (isHeld()) this.held = null;
    };
    if (shown) this.held = { gesture: shown, token };
    this.#roll.syncPreview();
    const done = this.#committer.submit({
      intent,
      // Columns, view and version are read when this is called, not when `commit` is, so a request
      // that is built later fits the song as it then stands.
      build: (now: RollIntent) => {
        const { cols } = this.#roll;
        const { rooms, map, view, isVocal } = this.#scene;
        return buildRequest(now, { cols, rooms, map, view, isVocal, version: this.#project.version });
      },
      has: (id) => this.#roll.cols.index.has(id),
      done: (created, issues) => {
        letGo();
        this.#roll.issues.feed(issues);
        const { cols } = this.#roll;
        // An id that the columns don't have can't be selected; if none is left, the selection
        // stays as it was.
        const made = created.filter((id) => cols.index.has(id));
        const selects = intent.kind === 'draw' || intent.kind === 'paste' || (intent.kind === 'move' && intent.copy);
        if (selects && made.length > 0) this.#roll.select(made);
        this.#keepDefaults(intent, shown);
        this.#roll.syncPreview();
      },
      reject: (rejection) => {
        // Once another gesture is held, null is passed: the message still appears, but the newer
        // preview stays and nothing bounces.
        this.rejected(rejection, isHeld() ? (shown ?? null) : null);
      },
    });
    const next = () => this.#roll.pointer.beginWaiting();
    // Waiting pointer work begins after success and failure alike. The caller gets `done` itself,
    // so a failure still reaches it.
    done.then(next, next);
    return done;
  }

  /**
   * Remembers length and velocity for later notes. A resize takes the length that the grabbed note
   * has in the columns by now, not the one asked for; velocities drawn as a line are not
   * remembered.
   */
  #keepDefaults(intent: RollIntent, shown: RollGesture | undefined): void {
    if (intent.kind === 'draw') usePianoRoll.setState({ defDur: intent.durationTicks });
    else if (intent.kind === 'resize' && shown?.kind === 'resize') {
      const i = this.#roll.cols.index.get(shown.grab);
      if (i !== undefined) usePianoRoll.setState({ defDur: this.#roll.cols.dur[i] });
    } else if (intent.kind === 'velocity' && !intent.fromLine) {
      const [first] = intent.values.values();
      usePianoRoll.setState({ defVel: first });
    }
  }

  /**
   * The offsets go into `bounce` before the preview is synced without the held gesture, so the
   * notes can return from where they were dropped. Without a gesture, or with reduced motion, only
   * the message is shown.
   */
  rejected(rejection: EditRejection, gesture: RollGesture | null): void {
    const offsets = dragOffsets(gesture);
    if (gesture) this.held = null;
    if (gesture && offsets && 'ids' in gesture && !reducedMotion()) {
      const indices = indicesOf(this.#roll.cols, gesture.ids);
      const isCopy = gesture.kind === 'move' && gesture.copy;
      this.#scene.bounce = { ...offsets, since: performance.now(), indices, isCopy };
    }
    this.#roll.syncPreview();
    useAppStore.getState().showToast(editErrorText(rejection));
  }

  deleteSel({ cut = false } = {}): void {
    const ids = this.#roll.selected();
    if (ids.length > 0 && mayEditProject() && this.#roll.canEdit()) void this.commit({ kind: 'delete', ids, cut });
  }

  quantize(): void {
    const { quant: grid, strength } = usePianoRoll.getState();
    const ids = this.#roll.sel.size > 0 ? this.#roll.selected() : [];
    if (ids.length > 0 && this.#roll.canEdit()) void this.commit({ kind: 'quantize', ids, grid, strength });
  }

  nudgeBy(semitones: number, steps: number): void {
    const [first] = this.#roll.sel.indices(this.#roll.cols);
    if (first === undefined || !mayEditProject() || !this.#roll.canEdit()) return;
    const nudge = this.#nudge;
    nudge.pitch += semitones;
    const { tick, pitch, vel } = this.#roll.cols;
    // The step is measured where the first note would now stand: at tick 480 with 120 ticks
    // waiting, it is the step at 600.
    nudge.ticks += steps * this.#roll.stepTicks(tick[first] + nudge.ticks);
    // During a commit steps only add up; `flushNudge` sends them afterwards.
    if (nudge.flying) return;
    const gesture = this.#nudged();
    nudge.token = ++this.#token;
    this.held = { gesture, token: nudge.token };
    this.#roll.syncPreview();
    // Sounds the clamped pitch: from 126, two semitones up give 127.
    if (semitones !== 0) this.#roll.sound.touch(pitch[first] + gesture.dPitch, vel[first]);
    void keyReleased().then(() => this.flushNudge());
  }

  /** What the nudges make of the selected notes, no further than these may go. */
  #nudged(): RollGesture & { kind: 'move' } {
    const nudge = this.#nudge;
    const { cols } = this.#roll;
    const ids = this.#roll.selected();
    const { roomOf } = this.#roll.ctx();
    const wanted = { ticks: Math.round(nudge.ticks), pitch: nudge.pitch };
    const { ticks, pitch } = clampMove(cols, this.#roll.sel.indices(cols), wanted, roomOf);
    // Writing the clamped sums back drops steps beyond the limit. For a note at 126, pressing up,
    // up, down gives 1, 1, 0, so the way back starts at once.
    Object.assign(nudge, { ticks, pitch });
    const at = { x0: 0, y0: 0, dTicks: ticks, dPitch: pitch };
    return { kind: 'move', ids, grab: ids[0], ...at, copy: false, axis: 'none', moved: true };
  }

  /** One nudge at a time: what is pressed meanwhile adds up, and so do the steps of a held key. */
  async flushNudge(): Promise<void> {
    const nudge = this.#nudge;
    if (nudge.flying) return;
    const gesture = this.#nudged();
    // Cleared only after the gesture has taken the sums, so that steps pressed during the commit
    // count from zero and aren't sent twice.
    Object.assign(nudge, { ticks: 0, pitch: 0 });
    const { ids, dTicks: deltaTicks, dPitch: deltaPitch } = gesture;
    if (deltaTicks === 0 && deltaPitch === 0) {
      // Steps that cancel out need no edit, only their preview removed. A gesture held under
      // another token belongs to a commit and must stay.
      if (this.held?.token !== nudge.token) return;
      this.held = null;
      this.#roll.syncPreview();
      return;
    }
    nudge.flying = true;
    // Reset on failure too, or every later nudge would stop at the `flying` check.
    await this.commit({ kind: 'move', ids, deltaTicks, deltaPitch, copy: false }, gesture).finally(() => {
      nudge.flying = false;
    });
    await keyReleased();
    // Sends what was pressed meanwhile, and ends when the sums are zero.
    await this.flushNudge();
  }
}
