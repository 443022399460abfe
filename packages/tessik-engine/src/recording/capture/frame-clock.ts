/** What has come is held back for so long, to see whether what is missing still comes. */
const WINDOW_MS = 1000;
/** Less than this is the unrest of a busy computer. */
const MISSING_MS = 20;

export interface Piece {
  samples: Float32Array;
  /** Frames of silence that belong before it. */
  missing: number;
}

interface Waiting {
  samples: Float32Array;
  at: number;
  /** When recording would have begun, had nothing been late or lost up to here. */
  start: number;
}

/**
 * Counts the frames of a device against the clock. Frames that are late come after all, and then the count is right
 * again; frames that are lost leave it behind for good.
 */
export class FrameClock {
  private readonly channels: number;
  private readonly sampleRate: number;
  private readonly waiting: Waiting[] = [];
  private frames = 0;
  private base = Number.POSITIVE_INFINITY;
  private first = Number.POSITIVE_INFINITY;
  private began: number | undefined;

  constructor(channels: number, sampleRate: number) {
    this.channels = channels;
    this.sampleRate = sampleRate;
  }

  /** When the first frame was recorded. Right after the first second. */
  get startMs(): number {
    return this.first;
  }

  /** Takes what has just arrived, and gives what is settled. */
  add(samples: Float32Array, now: number): Piece[] {
    this.frames += samples.length / this.channels;
    const start = now - (this.frames * 1000) / this.sampleRate;
    this.began ??= now;
    if (now - this.began < WINDOW_MS) this.first = Math.min(this.first, start);
    this.waiting.push({ samples, at: now, start });
    const settled: Piece[] = [];
    while (now - this.waiting[0].at > WINDOW_MS) settled.push(this.settle());
    return settled;
  }

  private settle(): Piece {
    const start = this.waiting.reduce((least, piece) => Math.min(least, piece.start), Number.POSITIVE_INFINITY);
    const { samples } = this.waiting.shift()!;
    const behind = start - this.base;
    if (behind < MISSING_MS || this.base === Number.POSITIVE_INFINITY) {
      // Two clocks never run quite alike.
      this.base = behind > 0 && this.base !== Number.POSITIVE_INFINITY ? this.base + behind / 20 : start;
      return { samples, missing: 0 };
    }
    const missing = Math.round((behind * this.sampleRate) / 1000);
    this.frames += missing;
    for (const piece of this.waiting) piece.start -= behind;
    return { samples, missing };
  }

  /** Whatever is still held back. */
  rest(): Piece[] {
    return this.waiting.splice(0).map(({ samples }) => ({ samples, missing: 0 }));
  }
}
