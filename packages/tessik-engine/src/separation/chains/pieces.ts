import type { SoundReader } from './sound.ts';

export type Stereo = [left: Float32Array, right: Float32Array];

/** How a model takes a song: in pieces of one length, which overlap. */
export interface PieceWork {
  length: number;
  /** Where the first piece begins; before the song lies silence. */
  begin: number;
  /** A last piece that is too short is taken from the middle of one with the song around it. */
  centresLast: boolean;
  /** How much each sample of a piece counts where two overlap. */
  weights: Float32Array;
  /** The stems of a piece. */
  run(piece: Stereo): Promise<Stereo[]>;
}

/** Adds up pieces that overlap, and hands over what no later one changes. */
class Joint {
  private readonly sums: Float64Array[];
  private readonly weight: Float64Array;
  private readonly write: (stem: number, sound: Stereo) => void;
  /** The sample of the song with which the sums begin. */
  private start = 0;

  constructor(stems: number, length: number, write: (stem: number, sound: Stereo) => void) {
    this.sums = Array.from({ length: stems * 2 }, () => new Float64Array(length));
    this.weight = new Float64Array(length);
    this.write = write;
  }

  add(at: number, from: number, count: number, stems: readonly Stereo[], weights: Float32Array): void {
    const first = Math.max(0, this.start - at);
    for (const [index, channel] of stems.flat().entries()) {
      const sum = this.sums[index];
      for (let i = first; i < count; i++) sum[at + i - this.start] += channel[from + i] * weights[i];
    }
    for (let i = first; i < count; i++) this.weight[at + i - this.start] += weights[i];
  }

  settle(until: number): void {
    const count = until - this.start;
    if (count <= 0) return;
    const take = (sum: Float64Array) => {
      const done = Float32Array.from(sum.subarray(0, count), (value, i) => value / this.weight[i]);
      sum.copyWithin(0, count);
      sum.fill(0, sum.length - count);
      return done;
    };
    for (let stem = 0; stem < this.sums.length / 2; stem++)
      this.write(stem, [take(this.sums[stem * 2]), take(this.sums[stem * 2 + 1])]);
    this.weight.copyWithin(0, count);
    this.weight.fill(0, this.weight.length - count);
    this.start = until;
  }
}

/** Takes a whole song apart, piece by piece; `write` gets the sound of each stem in order. */
export async function workThrough(
  song: SoundReader,
  stems: number,
  { length, begin, centresLast, weights, run }: PieceWork,
  write: (stem: number, sound: Stereo) => void,
  progress: (fraction: number) => void,
): Promise<void> {
  const { frames } = song;
  const step = Math.floor(length * 0.75);
  const joint = new Joint(stems, length, write);
  for (let at = begin; at < frames; at += step) {
    const count = centresLast ? Math.min(length, frames - at) : length;
    const lead = Math.floor((length - count) / 2);
    joint.add(at, lead, count, await run(song.read(at - lead, length)), weights);
    joint.settle(Math.min(at + step, frames));
    progress(Math.min(1, (at + step) / frames));
  }
}
