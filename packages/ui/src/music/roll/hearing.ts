import type { ProjectClient } from '@lumivane/tessik-client/client';
import { usePianoRoll } from '../state/index.ts';
import type { NoteColumns } from './columns.ts';
import type { RollGesture } from './gestures.ts';

const HEARD = 50;
/** So long a note sounds that is only touched. */
const TOUCH_MS = 260;
/** Of the pitches that a drag rushes over, one is heard in so long: each takes time from its frames. */
const RUSH_MS = 80;

/** Lets the track's own sound answer to what is done in its roll. */
export class RollHearing {
  /** The latest ones, for whoever looks into what was heard. */
  readonly heard: { pitch: number; on: boolean; durationMs?: number }[] = [];
  readonly #project: ProjectClient;
  readonly #trackId: string;
  #lastPitch: number | null = null;
  #held: number | null = null;
  /** Where the drag is by now, and what keeps it from being heard yet. */
  #next: { pitch: number; velocity?: number } | null = null;
  #pause: ReturnType<typeof setTimeout> | undefined;

  constructor(project: ProjectClient, trackId: string) {
    this.#project = project;
    this.#trackId = trackId;
  }

  hear(
    pitch: number,
    { on = true, durationMs, velocity }: { on?: boolean; durationMs?: number; velocity?: number } = {},
  ) {
    const { caps, defVel } = usePianoRoll.getState();
    if (!caps.audition || pitch < 0) return;
    this.heard.push({ pitch, on, ...(durationMs !== undefined && { durationMs }) });
    if (this.heard.length > HEARD) this.heard.shift();
    const options = { on, velocity: velocity ?? defVel, ...(durationMs !== undefined && { durationMs }) };
    this.#project.audition(this.#trackId, pitch, options).catch(() => {});
  }

  /** A note that was reached without the pointer. */
  touch(pitch: number, velocity?: number): void {
    if (usePianoRoll.getState().hear && !this.#project.playhead.read().playing)
      this.hear(pitch, { durationMs: TOUCH_MS, velocity });
  }

  /** The next gesture is heard from its first note on. */
  forget(): void {
    this.#lastPitch = null;
    this.#next = null;
    clearTimeout(this.#pause);
    this.#pause = undefined;
  }

  /** A grabbed, drawn or transposed note is heard once at each pitch where it stays for a moment. */
  gesture(gesture: RollGesture, cols: NoteColumns): void {
    let pitch: number | null = null;
    let velocity: number | undefined;
    if (gesture.kind === 'draw') pitch = gesture.pitch;
    else if (gesture.kind === 'move') {
      const i = cols.index.get(gesture.grab);
      if (i === undefined || cols.pitch[i] < 0) return;
      pitch = cols.pitch[i] + gesture.dPitch;
      velocity = cols.vel[i];
    }
    if (pitch === null || pitch === this.#lastPitch) return;
    this.#lastPitch = pitch;
    this.#next = { pitch, velocity };
    if (this.#pause === undefined) this.#touchNext();
  }

  #touchNext = (): void => {
    const next = this.#next;
    this.#next = null;
    this.#pause = next ? setTimeout(this.#touchNext, RUSH_MS) : undefined;
    if (next) this.touch(next.pitch, next.velocity);
  };

  /** A key sounds as long as it is pressed. */
  press(pitch: number | null): void {
    if (pitch === this.#held) return;
    if (this.#held !== null) this.hear(this.#held, { on: false });
    this.#held = pitch;
    if (pitch !== null) this.hear(pitch);
  }
}
