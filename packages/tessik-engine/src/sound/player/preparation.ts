/*
 * Works through the sounds that tracks will need, one for each call of `step`, so that the caller
 * can fit the work between other things. `add` queues tracks that have a program and replaces what
 * waited under the same id. Reports tell how far each track is, under the version of the latest
 * `add`.
 */
import type { PrepareState } from '@lumivane/core/music';
import type { TrackPlan } from '../plan/index.ts';
import type { Banks } from '../tracks/index.ts';

interface Waiting {
  plan: TrackPlan;
  /** Pitch and velocity of each sound that the track uses. */
  sounds: [pitch: number, velocity: number][];
  done: number;
}

/** Compressed samples take up to some 60 ms to decode: better before their first note than at it. */
export class Preparation {
  private readonly banks: Banks;
  private readonly say: (state: Omit<PrepareState, 'seq'>, version: number) => void;
  private waiting: Waiting[] = [];
  private version = 0;
  private said = 0;

  constructor(banks: Banks, say: (state: Omit<PrepareState, 'seq'>, version: number) => void) {
    this.banks = banks;
    this.say = say;
  }

  add(tracks: readonly TrackPlan[], version: number): void {
    this.version = version;
    const ids = new Set(tracks.map(({ id }) => id));
    const fresh = tracks
      .filter(({ program }) => program)
      .map((plan): Waiting => {
        const { pitch, velocity } = plan.notes;
        // Each pair is kept once, packed into one number: pitch 60 and velocity 100 give 7780,
        // where 7780 >> 7 is 60 and 7780 & 127 is 100. Velocity must stay below 128.
        const keys = new Set(Array.from(pitch, (one, index) => one * 128 + velocity[index]));
        return { plan, done: 0, sounds: [...keys].map((key) => [key >> 7, key & 127]) };
      });
    this.waiting = [...this.waiting.filter(({ plan }) => !ids.has(plan.id)), ...fresh];
    this.report(true);
  }

  /** Decodes what one note needs. False when nothing waits any more. */
  step(): boolean {
    // Finished tracks stay in the list until all are done, so that reports keep their totals; then
    // the end is told once.
    const next = this.waiting.find(({ done, sounds }) => done < sounds.length);
    if (!next) {
      if (this.waiting.length === 0) return false;
      this.waiting = [];
      this.report(true);
      return false;
    }
    const [pitch, velocity] = next.sounds[next.done++];
    if (next.plan.program) this.banks.prepare(next.plan.program, pitch, velocity);
    this.report(false);
    return true;
  }

  private report(now: boolean): void {
    // What is held back here is not lost, as each report gives the whole state.
    if (!now && performance.now() - this.said < 100) return;
    this.said = performance.now();
    const tracks = this.waiting.map(({ plan, done, sounds }) => ({ track: plan.id, done, total: sounds.length }));
    this.say({ building: tracks.length > 0, tracks }, this.version);
  }
}
