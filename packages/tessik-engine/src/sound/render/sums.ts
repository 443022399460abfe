/*
 * Hands blocks of strip sums from one thread to another through a ring in shared memory.
 * SumsWriter fills a piece of 32 blocks, then raises WRITTEN and wakes the reader; SumsReader adds
 * the blocks to its own strips and raises READ after each whole piece, which frees that piece for
 * new sound. Both sides must pass their strips in the order of the buffer's `strips`, for a
 * channel is found by its index alone.
 */
import { BLOCK } from '../effects/index.ts';
import type { SumsBuffer } from './job.ts';

/** Blocks in one piece, and pieces that lie between writer and reader. */
const PIECE_BLOCKS = 32;
const PIECES = 4;
const PIECE_FRAMES = BLOCK * PIECE_BLOCKS;

const WRITTEN = 0;
const READ = 1;
const ENDED = 2;
const HEADER_BYTES = 16;

export const sumsBuffer = (strips: string[]): SumsBuffer => ({
  strips,
  memory: new SharedArrayBuffer(HEADER_BYTES + strips.length * 2 * PIECE_FRAMES * PIECES * 4),
});

class Pieces {
  protected readonly state: Int32Array;
  private readonly channels: number;
  private readonly samples: Float32Array;
  /** Made once: a song has many thousand blocks. */
  private readonly places: Float32Array[] = [];

  constructor({ strips, memory }: SumsBuffer) {
    this.state = new Int32Array(memory, 0, HEADER_BYTES / 4);
    this.samples = new Float32Array(memory, HEADER_BYTES);
    this.channels = strips.length * 2;
  }

  /** The place of one channel's block. */
  protected place(block: number, channel: number): Float32Array {
    const piece = Math.floor(block / PIECE_BLOCKS) % PIECES;
    // The 32 blocks of a channel lie together: with two strips, block 33 of channel 1 is in piece
    // 1, at (1 * 4 + 1) * 32 + 1 = 161.
    const index = (piece * this.channels + channel) * PIECE_BLOCKS + (block % PIECE_BLOCKS);
    this.places[index] ??= this.samples.subarray(index * BLOCK, (index + 1) * BLOCK);
    return this.places[index];
  }
}

export class SumsWriter extends Pieces {
  private block = 0;

  write(strips: readonly { left: Float32Array; right: Float32Array }[]): void {
    const piece = Math.floor(this.block / PIECE_BLOCKS);
    if (this.block % PIECE_BLOCKS === 0) {
      for (;;) {
        const read = Atomics.load(this.state, READ);
        // Piece 4 takes the place of piece 0, so while READ is 0 it has to wait: 4 - 0 is not
        // below 4.
        if (piece - read < PIECES) break;
        Atomics.wait(this.state, READ, read);
      }
    }
    for (const [index, { left, right }] of strips.entries()) {
      this.place(this.block, index * 2).set(left);
      this.place(this.block, index * 2 + 1).set(right);
    }
    this.block++;
    if (this.block % PIECE_BLOCKS === 0) this.publish();
  }

  private publish(): void {
    Atomics.store(this.state, WRITTEN, this.block);
    Atomics.notify(this.state, WRITTEN);
  }

  /** Nothing but silence follows. */
  end(): void {
    Atomics.store(this.state, ENDED, 1);
    this.publish();
  }
}

export class SumsReader extends Pieces {
  private block = 0;

  /** Adds the next block to the strips' inputs. */
  add(strips: readonly { left: Float32Array; right: Float32Array; fed: boolean }[]): void {
    for (;;) {
      const written = Atomics.load(this.state, WRITTEN);
      if (written > this.block) break;
      // WRITTEN is loaded anew, as the last blocks may have been published between the first look
      // and the sight of ENDED.
      if (Atomics.load(this.state, ENDED) === 1 && Atomics.load(this.state, WRITTEN) <= this.block) return;
      // end() may leave WRITTEN as it was and notify just before this wait begins; the timeout
      // makes the loop look again.
      Atomics.wait(this.state, WRITTEN, written, 1000);
    }
    for (const [index, strip] of strips.entries()) {
      const left = this.place(this.block, index * 2);
      const right = this.place(this.block, index * 2 + 1);
      for (let i = 0; i < BLOCK; i++) {
        strip.left[i] += left[i];
        strip.right[i] += right[i];
      }
      strip.fed = true;
    }
    this.block++;
    if (this.block % PIECE_BLOCKS !== 0) return;
    Atomics.add(this.state, READ, 1);
    Atomics.notify(this.state, READ);
  }

  /** The writer need not wait for this reader any more. */
  leave(): void {
    Atomics.store(this.state, READ, 2 ** 30);
    Atomics.notify(this.state, READ);
  }
}
