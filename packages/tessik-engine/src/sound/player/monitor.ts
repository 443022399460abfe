import { openSource, type Source } from '../../inputs/index.ts';
import { BLOCK } from '../effects/index.ts';
import type { Mixer } from '../mixer/index.ts';

/** One device, and the tracks on which it is heard. */
export interface MonitoredInput {
  device: string;
  channels: number;
  tracks: { id: string; channels: number[]; mode: 'direct' | 'fx' }[];
}

const SOURCE_MS = 10;
/** So much is kept in hand, and more after each time that it was too little. */
const LEAST_MS = 12;
const STEP_MS = 8;
const MOST_MS = 120;
/** So often what has piled up is dropped: the two devices' clocks differ. */
const LOOK_SECONDS = 2;

/** What comes in from one device, until it is played. */
class Line {
  readonly channels: number;
  private readonly rate: number;
  private readonly ring: Float32Array;
  private readonly frames: number;
  private written = 0;
  private read = 0;
  private waits = true;
  private inHand: number;
  private least = Number.POSITIVE_INFINITY;
  private looked = 0;

  constructor(channels: number, sampleRate: number) {
    this.channels = channels;
    this.rate = sampleRate;
    this.frames = sampleRate;
    this.ring = new Float32Array(this.frames * channels);
    this.inHand = (LEAST_MS * sampleRate) / 1000;
  }

  hear(samples: Float32Array): void {
    const { channels, frames, ring } = this;
    const count = samples.length / channels;
    const skipped = Math.max(0, count - frames);
    for (let frame = skipped; frame < count; frame++) {
      const to = ((this.written + frame) % frames) * channels;
      for (let channel = 0; channel < channels; channel++) ring[to + channel] = samples[frame * channels + channel];
    }
    this.written += count;
    // Nobody has listened for a while.
    if (this.written - this.read > frames / 2) this.read = this.written - Math.round(this.inHand);
  }

  /** Moves on by one block. False while too little has come. */
  next(): boolean {
    const ready = this.written - this.read;
    if (this.waits) {
      if (ready < this.inHand + BLOCK) return false;
      this.waits = false;
      this.read = this.written - Math.round(this.inHand) - BLOCK;
    } else if (ready < BLOCK) {
      this.waits = true;
      this.inHand = Math.min(this.inHand + (STEP_MS * this.rate) / 1000, (MOST_MS * this.rate) / 1000);
      return false;
    }
    this.least = Math.min(this.least, this.written - this.read - BLOCK);
    this.read += BLOCK;
    this.looked += BLOCK;
    if (this.looked > LOOK_SECONDS * this.rate) {
      this.read += Math.max(0, Math.round(this.least - this.inHand));
      this.least = Number.POSITIVE_INFINITY;
      this.looked = 0;
    }
    return true;
  }

  /** Adds a channel of the block that `next` went over. */
  add(channel: number, to: Float32Array): void {
    const from = this.read - BLOCK;
    for (let i = 0; i < BLOCK; i++) {
      const value = this.ring[((from + i) % this.frames) * this.channels + channel];
      to[i] += Math.min(1, Math.max(-1, value));
    }
  }
}

interface Open {
  input: MonitoredInput;
  line: Line;
  source: Promise<Source | undefined>;
  sounds: boolean;
}

/** Lets inputs be heard while the song plays or stands: through their tracks, or past all effects. */
export class Monitor {
  private readonly sampleRate: number;
  private readonly fail: (reason: string) => void;
  private open: Open[] = [];

  constructor(sampleRate: number, fail: (reason: string) => void) {
    this.sampleRate = sampleRate;
    this.fail = fail;
  }

  get active(): boolean {
    return this.open.length > 0;
  }

  change(inputs: readonly MonitoredInput[]): void {
    const before = this.open;
    this.open = inputs.map((input) => {
      const known = before.find((one) => one.input.device === input.device && one.input.channels === input.channels);
      return known ? { ...known, input } : this.start(input);
    });
    for (const { source, line } of before)
      if (!this.open.some((one) => one.line === line)) void source.then((opened) => opened?.close());
  }

  private start(input: MonitoredInput): Open {
    const { device, channels } = input;
    const line = new Line(channels, this.sampleRate);
    const ended = (reason: string) => {
      this.open = this.open.filter((one) => one.line !== line);
      this.fail(reason);
    };
    const source = openSource(
      { device, channels, sampleRate: this.sampleRate, latencyMs: SOURCE_MS },
      { hear: (samples) => line.hear(samples), end: ended },
    ).catch((error: unknown) => {
      ended(error instanceof Error ? error.message : String(error));
      return undefined;
    });
    return { input, line, source, sounds: false };
  }

  /** Into the strips of their tracks, before these are mixed. */
  feed(mixer: Mixer): void {
    for (const open of this.open) {
      open.sounds = open.line.next();
      if (!open.sounds) continue;
      for (const { id, channels, mode } of open.input.tracks) {
        const strip = mode === 'fx' ? mixer.strip(id) : undefined;
        if (!strip) continue;
        open.line.add(channels[0], strip.left);
        open.line.add(channels[1] ?? channels[0], strip.right);
        strip.fed = true;
      }
    }
  }

  /** To what is heard, past mixer and effects. */
  feedDirect(left: Float32Array, right: Float32Array): void {
    for (const { sounds, line, input } of this.open) {
      if (!sounds) continue;
      for (const { channels, mode } of input.tracks) {
        if (mode !== 'direct') continue;
        line.add(channels[0], left);
        line.add(channels[1] ?? channels[0], right);
      }
    }
  }

  close(): void {
    this.change([]);
  }
}
