/*
 * Sends a stereo block through a trained network as one channel. `process` averages the sides into
 * `block`, the network overwrites it in place, and the answer loses its constant offset, is
 * levelled and goes to both sides. `set` only moves the targets; the gains follow them during the
 * next blocks. The gains and the filter's two values carry over from block to block, so blocks
 * must come in order and hold `BLOCK` frames.
 */
import { BLOCK, type Effect, glide } from '../effect.ts';
import type { AmpModel } from './file.ts';
import { networkAt, type Runs } from './own-rate.ts';

/** In dB: all models answer a usual sound as loudly as each other, where their files tell how loud they are. */
const LOUDNESS = -18;
/** Many models rest beside 0. */
const LOWEST_HERTZ = 5;

const gainOf = (db: number) => 10 ** (db / 20);

/** A guitar amp by its trained model. It hears both sides as one and answers on both. */
export class Amp implements Effect {
  readonly tailSeconds: number;
  private readonly network: Runs;
  private readonly level: number;
  private readonly keeps: number;
  private readonly block = new Float32Array(BLOCK);
  private readonly gains = { inputDb: 1, outputDb: 1 };
  private readonly targets = { inputDb: 1, outputDb: 1 };
  private heard = 0;
  private passed = 0;

  constructor(model: AmpModel, levels: { inputDb?: number; outputDb?: number }, sampleRate: number) {
    const { inputDb = 0, outputDb = 0 } = levels;
    const { loudness } = model;
    this.network = networkAt(model, sampleRate);
    this.tailSeconds = this.network.past / sampleRate;
    // A model that states -24 dB is raised by 6 dB, a factor of about 2; one without a figure
    // stays as it is.
    this.level = loudness === undefined ? 1 : gainOf(LOUDNESS - loudness);
    // The share of the filter's value that is left after one frame, about 0.99935 at 48,000 Hz.
    this.keeps = Math.exp((-2 * Math.PI * LOWEST_HERTZ) / sampleRate);
    for (const [param, db] of Object.entries({ inputDb, outputDb })) this.set(param, db);
    // Starts on the targets, so a new amp doesn't fade in from a gain of 1.
    Object.assign(this.gains, this.targets);
    // Lets the network settle on silence. The block is cleared before each run, as `run` leaves
    // its answer there.
    for (let blocks = 0; blocks < 2; blocks++) this.network.run(this.block.fill(0));
    // Takes the resting value as already heard. For a model that rests at 0.25, the first
    // difference is then 0 and not a click of 0.25.
    this.heard = this.block[BLOCK - 1];
  }

  set(param: string, value: number): void {
    if (param === 'inputDb' || param === 'outputDb') this.targets[param] = gainOf(value);
  }

  process(left: Float32Array, right: Float32Array): void {
    const { block, keeps } = this;
    this.fade('inputDb', (frame, gain) => {
      block[frame] = ((left[frame] + right[frame]) / 2) * gain;
    });
    this.network.run(block);
    this.fade('outputDb', (frame, gain) => {
      // A high-pass filter: changes from frame to frame pass, while a constant value adds nothing
      // and what is left of it dies away.
      this.passed = keeps * (this.passed + block[frame] - this.heard);
      this.heard = block[frame];
      left[frame] = this.passed * this.level * gain;
      right[frame] = left[frame];
    });
  }

  /**
   * Calls `use` for each frame in rising order, which the filter in `process` depends on. The gain
   * moves in a straight line and arrives at `next` on the last frame, so the following block
   * continues without a step.
   */
  private fade(param: 'inputDb' | 'outputDb', use: (frame: number, gain: number) => void): void {
    const next = glide(this.gains[param], this.targets[param]);
    const step = (next - this.gains[param]) / BLOCK;
    for (let frame = 0; frame < BLOCK; frame++) use(frame, this.gains[param] + step * (frame + 1));
    this.gains[param] = next;
  }
}
