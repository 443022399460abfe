import { sameValue, valueAtTick } from '@lumivane/core/music';
import type { Program } from '../instruments/index.ts';
import type { Lane, NotePlan, TrackPlan } from '../plan/index.ts';
import { Sampler } from '../sampler/index.ts';
import type { Banks } from './banks.ts';
import { ClipPlayer } from './clip-player.ts';
import { Synthesiser } from './synthesiser.ts';

const NO_NOTES: NotePlan = {
  on: new Float64Array(0),
  off: new Float64Array(0),
  pitch: new Uint8Array(0),
  velocity: new Uint8Array(0),
};

/** Notes that sound longer than this from the playhead on are begun there. */
const CHASE_SECONDS = 0.15;
/** What plays a track's notes. */
interface Instrument {
  /** Its sounds end by themselves: none is begun in its middle. */
  readonly drums: boolean;
  noteOn(pitch: number, velocity: number): void;
  noteOff(pitch: number): void;
  /** Whatever doesn't belong to one of these keys dies away. */
  leave(held: ReadonlySet<number>): void;
  /** Without a value a controller goes to its usual place. */
  control(key: string, value: number | undefined): void;
  /** Adds to the buffers; false when there was nothing to add. */
  render(left: Float32Array, right: Float32Array, at: number, count: number): boolean;
}

/** The index of the first start at or after a sample. */
function firstFrom(on: Float64Array, sample: number): number {
  let low = 0;
  let high = on.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (on[middle] < sample) low = middle + 1;
    else high = middle;
  }
  return low;
}

/** What one track plays by itself, before its strip: notes by its instrument, and recordings. */
export class Track {
  private readonly sampleRate: number;
  private instrument: Instrument | undefined;
  /** Instruments that the track played before, while they die away. */
  private former: Instrument[] = [];
  private readonly clips = new ClipPlayer();
  private plan: TrackPlan | undefined;
  /** They move the instrument's pedals, bends and the like. What still dies away in a frozen track keeps to them. */
  private lanes: readonly Lane[] = [];
  private notes = NO_NOTES;
  private next = 0;
  /** Notes that sound, in parallel lists; `Infinity` for keys that are held by hand. */
  private readonly pitches: number[] = [];
  private readonly ends: number[] = [];

  constructor(sampleRate: number) {
    this.sampleRate = sampleRate;
  }

  /** What sounds goes on as far as the new plan still has it. */
  update(plan: TrackPlan, banks: Banks, position: number, playing: boolean): void {
    if (plan === this.plan) return;
    this.plan = plan;
    if (plan.program) {
      this.take(plan.program, banks);
      this.follow(plan.controllers);
    } else this.instrument?.leave(new Set());
    this.notes = plan.program ? plan.notes : NO_NOTES;
    this.next = firstFrom(this.notes.on, position);
    this.remember(this.next);
    this.clips.update(plan.clips);
    if (playing) this.followNotes(position);
  }

  private take(program: Program, banks: Banks): void {
    const { instrument } = this;
    if (program.sampled) {
      const sampler = instrument instanceof Sampler ? instrument : new Sampler(this.sampleRate, banks.pages);
      const { patch, materials } = banks.sampled(program.sampled);
      sampler.play(patch, materials);
      this.instrument = sampler;
    } else {
      const synthesiser = instrument instanceof Synthesiser ? instrument : new Synthesiser(this.sampleRate);
      synthesiser.play(banks.preset(program));
      this.instrument = synthesiser;
    }
    if (!instrument || instrument === this.instrument) return;
    instrument.leave(new Set());
    this.former.push(instrument);
  }

  /** A sampler's turns and chances hang on the notes before. */
  private remember(count: number): void {
    if (this.instrument instanceof Sampler) this.instrument.remember(this.notes.pitch.subarray(0, count));
  }

  /** Ends what the plan no longer has, and gives the others their new ends. */
  private followNotes(position: number): void {
    const { on, off, pitch } = this.notes;
    for (let index = this.pitches.length - 1; index >= 0; index--) {
      if (this.ends[index] === Number.POSITIVE_INFINITY) continue;
      let end = 0;
      for (let note = 0; note < this.next; note++) {
        if (pitch[note] === this.pitches[index] && on[note] < position && off[note] > position) end = off[note];
      }
      if (end > 0) this.ends[index] = end;
      else this.release(index);
    }
  }

  private release(index: number): void {
    this.instrument?.noteOff(this.pitches[index]);
    this.pitches.splice(index, 1);
    this.ends.splice(index, 1);
  }

  private begin(pitch: number, velocity: number, end: number): void {
    this.instrument?.noteOn(pitch, velocity);
    this.pitches.push(pitch);
    this.ends.push(end);
  }

  /** A key played by hand; it sounds until `keyUp`. */
  keyDown(pitch: number, velocity: number): void {
    this.keyUp(pitch);
    this.begin(pitch, velocity, Number.POSITIVE_INFINITY);
  }

  keyUp(pitch: number): void {
    const index = this.pitches.findIndex((one, at) => one === pitch && this.ends[at] === Number.POSITIVE_INFINITY);
    if (index >= 0) this.release(index);
  }

  /** The playhead leaves its place: nothing hangs on. Keys held by hand go on. */
  leave(): void {
    const held = new Set(this.pitches.filter((_, index) => this.ends[index] === Number.POSITIVE_INFINITY));
    this.pitches.splice(0, this.pitches.length, ...held);
    this.ends.splice(0, this.ends.length, ...[...held].map(() => Number.POSITIVE_INFINITY));
    this.instrument?.leave(held);
    this.clips.leave();
  }

  /** The playhead arrives: long notes that began before sound from here on. */
  enter(position: number): void {
    const { on, off, pitch, velocity } = this.notes;
    this.next = firstFrom(on, position);
    const worth = position + CHASE_SECONDS * this.sampleRate;
    for (let note = 0; note < this.next && !this.instrument?.drums; note++) {
      if (off[note] <= worth) continue;
      this.remember(note);
      this.begin(pitch[note], velocity[note], off[note]);
    }
    this.remember(this.next);
  }

  /** Moves pedals, bends and the like to where their lanes have them at a tick. */
  control(tick: number): void {
    for (const { target, points } of this.lanes)
      if (target.kind === 'controller') this.instrument?.control(target.controller, valueAtTick(points, tick));
  }

  /** Pedals, bends and the like go back to their usual places when their lanes are gone. */
  private follow(lanes: readonly Lane[]): void {
    for (const { target } of this.lanes) {
      const isGone = !lanes.some((lane) => sameValue(lane.target, target));
      if (isGone && target.kind === 'controller') this.instrument?.control(target.controller, undefined);
    }
    this.lanes = lanes;
  }

  private nextEvent(): number {
    let next = this.next < this.notes.on.length ? this.notes.on[this.next] : Number.POSITIVE_INFINITY;
    for (const end of this.ends) if (end < next) next = end;
    return next;
  }

  private fire(position: number): void {
    for (let index = this.ends.length - 1; index >= 0; index--) {
      if (this.ends[index] <= position) this.release(index);
    }
    const { on, off, pitch, velocity } = this.notes;
    for (; this.next < on.length && on[this.next] <= position; this.next++) {
      this.begin(pitch[this.next], velocity[this.next], off[this.next]);
    }
  }

  /** Adds to the buffers; without a position only what is held or dies away. False when there was nothing. */
  render(left: Float32Array, right: Float32Array, at: number, count: number, position?: number): boolean {
    let sounds = this.clips.render(left, right, at, count, position);
    for (const instrument of this.former) {
      if (instrument.render(left, right, at, count)) sounds = true;
      else this.former = this.former.filter((one) => one !== instrument);
    }
    if (!this.instrument) return sounds;
    let done = 0;
    while (done < count) {
      if (position !== undefined) this.fire(position + done);
      const event = position === undefined ? Number.POSITIVE_INFINITY : this.nextEvent() - position;
      const run = Math.min(count - done, event - done);
      sounds = this.instrument.render(left, right, at + done, run) || sounds;
      done += run;
    }
    return sounds;
  }

  close(): void {
    this.clips.close();
  }
}
