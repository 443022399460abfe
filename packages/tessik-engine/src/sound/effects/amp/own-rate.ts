import { joined, resampler } from '../../../material/index.ts';
import { BLOCK } from '../effect.ts';
import { Convolutions } from './convolutions.ts';
import type { AmpModel, Network } from './file.ts';
import { FRAMES } from './loops.ts';
import { Lstm } from './lstm.ts';

export interface Runs {
  /** How long it sounds on after its input has ended, in frames of its own rate. */
  readonly past: number;
  /** Changes a block in place. */
  run(block: Float32Array): void;
}

const made = (network: Network): Runs => (network.type === 'lstm' ? new Lstm(network) : new Convolutions(network));

/** Frames that the two changes of rate wait for. */
const LOOK_AHEAD = 24;

/** Lets a model hear and answer in another rate than its song's, about a thousandth of a second late. */
class OwnRate implements Runs {
  readonly past: number;
  private readonly network: Runs;
  private readonly there: ReturnType<typeof resampler>;
  private readonly back: ReturnType<typeof resampler>;
  private readonly waiting = new Queue();
  private readonly ready = new Queue();

  constructor(network: Runs, own: number, rate: number) {
    this.network = network;
    this.past = network.past;
    this.there = resampler(rate, own);
    this.back = resampler(own, rate);
    this.ready.put(new Float32Array(Math.ceil(LOOK_AHEAD + ((LOOK_AHEAD + FRAMES) * rate) / own) + 2));
  }

  run(block: Float32Array): void {
    this.waiting.put(this.there([block.slice()])[0]);
    while (this.waiting.length >= FRAMES) {
      const piece = this.waiting.take(Math.min(BLOCK, this.waiting.length - (this.waiting.length % FRAMES)));
      this.network.run(piece);
      this.ready.put(this.back([piece])[0]);
    }
    block.set(this.ready.take(BLOCK));
  }
}

class Queue {
  private frames: Float32Array = new Float32Array(0);

  get length(): number {
    return this.frames.length;
  }

  put(more: Float32Array): void {
    this.frames = joined(this.frames, more);
  }

  take(count: number): Float32Array {
    const taken = this.frames.slice(0, count);
    this.frames = this.frames.subarray(count);
    return taken;
  }
}

/** A model as it sounds in a song of this rate. */
export function networkAt({ network, sampleRate }: AmpModel, rate: number): Runs {
  const runs = made(network);
  return sampleRate === rate ? runs : new OwnRate(runs, sampleRate, rate);
}
