import type { Envelope as Setting } from '../../samplers/index.ts';
import type { Controls, Struck } from './controls.ts';

/** In its time a decay or a release falls by 78 dB. */
const FALL = 9;
/** Sounds that end at once click. */
const SHORTEST_FALL = 0.02;
const SILENT = 1e-5;
const LONGEST = 100;

/** Rises in a straight line, falls ever more slowly. */
export class Envelope {
  level: number;
  private readonly start: number;
  private readonly attack: number;
  private readonly hold: number;
  private readonly decay: number;
  private readonly sustain: number;
  /** Seconds of the release, as controllers have it now. */
  private readonly release: () => number;
  private follows: boolean;
  private time: number;
  private fall: number | undefined;

  constructor(setting: Setting | undefined, controls: Controls, note: Struck) {
    const seconds = (name: 'delay' | 'attack' | 'hold' | 'decay' | 'release') =>
      Math.min(Math.max(controls.valueOf(setting?.[name], note), 0), LONGEST);
    const share = (name: 'start' | 'sustain', standard: number) =>
      Math.min(Math.max(controls.valueOf(setting?.[name], note, standard), 0), 1);
    this.time = -seconds('delay');
    this.start = share('start', 0);
    this.attack = seconds('attack');
    this.hold = seconds('hold');
    this.decay = seconds('decay');
    this.sustain = share('sustain', 1);
    this.release = () => seconds('release');
    this.follows = setting?.follows === true;
    this.level = this.time < 0 ? 0 : this.attack > 0 ? this.start : 1;
  }

  get isOver(): boolean {
    if (this.fall !== undefined) return this.level <= SILENT;
    return this.level <= SILENT && this.sustain <= SILENT && this.time > this.attack + this.hold;
  }

  get isReleased(): boolean {
    return this.fall !== undefined;
  }

  /** It falls away from now on, in its own time or in another that is shorter. */
  end(seconds?: number): void {
    if (seconds !== undefined) this.follows = false;
    const fall = Math.max(seconds ?? this.release(), SHORTEST_FALL);
    this.fall = Math.min(this.fall ?? Number.POSITIVE_INFINITY, fall);
  }

  /** Controllers have moved. */
  follow(): void {
    if (this.follows && this.fall !== undefined) this.fall = Math.max(this.release(), SHORTEST_FALL);
  }

  advance(seconds: number): number {
    this.time += seconds;
    const { time, attack, hold, decay, sustain } = this;
    if (this.fall !== undefined) this.level *= Math.exp((-FALL * seconds) / this.fall);
    else if (time < 0) this.level = 0;
    else if (time < attack) this.level = this.start + ((1 - this.start) * time) / attack;
    else if (time < attack + hold) this.level = 1;
    else {
      const past = time - attack - hold;
      this.level = Math.max(sustain, decay > 0 ? Math.exp((-FALL * past) / decay) : 0);
    }
    return this.level;
  }
}
