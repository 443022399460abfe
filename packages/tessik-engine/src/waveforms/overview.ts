/*
 * Reduces decoded sound to pairs of lowest and highest samples, scaled to 16 bits. Bins of 256
 * frames or more are taken from an overview, which streams the whole file once and is then shared
 * by later calls for the same path; narrower bins read just the frames asked for. Both ways give
 * the same layout of pairs, so one loop in `write` serves both. It merges into the caller's array,
 * which may already hold other sound.
 */
import { open } from 'node:fs/promises';
import { type Material, MaterialReader } from '../material/index.ts';

/** Frames for which an overview keeps one minimum and maximum. */
const STEP = 256;
const FULL_SCALE = 32767;
/**
 * A multiple of STEP, so each piece starts on a bin's edge and `start / STEP` stays whole.
 */
const AT_ONCE = STEP * 512;

const sample = (value: number) => Math.round(Math.min(1, Math.max(-1, value)) * FULL_SCALE);

async function overviewOf({ file, channels, frames }: Material): Promise<Int16Array> {
  const peaks = new Int16Array(Math.ceil(frames / STEP) * 2);
  const piece = new Float32Array(AT_ONCE * channels);
  // Shares memory with `piece`: bytes read from the file are at once readable as floats.
  const bytes = new Uint8Array(piece.buffer);
  const source = await open(file);
  try {
    for (let start = 0; start < frames; start += AT_ONCE) {
      // Sound goes on between the pieces.
      const { bytesRead } = await source.read(bytes, 0, bytes.length, start * channels * 4);
      // Only whole frames count. Bins that a short file doesn't reach keep their zeros.
      const read = Math.min(frames - start, Math.floor(bytesRead / 4 / channels));
      for (let bin = 0; bin * STEP < read; bin++) {
        let low = 0;
        let high = 0;
        const end = Math.min(read, (bin + 1) * STEP) * channels;
        for (let at = bin * STEP * channels; at < end; at++) {
          if (piece[at] < low) low = piece[at];
          else if (piece[at] > high) high = piece[at];
        }
        const to = (start / STEP + bin) * 2;
        peaks[to] = sample(low);
        peaks[to + 1] = sample(high);
      }
    }
  } finally {
    await source.close();
  }
  return peaks;
}

const KEPT = 200;

/** The lowest and highest samples of decoded sound. From afar they come from an overview, made once for each file. */
export class Overviews {
  readonly #made = new Map<string, Promise<Int16Array>>();

  /** Writes `bins` pairs for the frames from `from` on. Frames outside of the material are silent. */
  async write(
    material: Material,
    { from, framesPerBin, bins, gain }: { from: number; framesPerBin: number; bins: number; gain: number },
    into: Int16Array,
    at: number,
  ): Promise<void> {
    const near = framesPerBin < STEP;
    const peaks = near ? samplesOf(material, from, Math.ceil(framesPerBin * bins)) : await this.#of(material);
    const scale = near ? 1 : 1 / STEP;
    // Near samples were already read from `from` on, so they count from 0.
    const start = near ? 0 : from;
    const count = peaks.length / 2;
    for (let bin = 0; bin < bins; bin++) {
      const first = Math.max(0, Math.round((start + bin * framesPerBin) * scale));
      // At least one entry for each bin, but none past the end. With `from` 1000 and 1024 frames
      // per bin, bin 0 takes entries 4 to 7.
      const end = Math.min(count, Math.max(first + 1, Math.round((start + (bin + 1) * framesPerBin) * scale)));
      let low = 0;
      let high = 0;
      for (let each = first; each < end; each++) {
        low = Math.min(low, peaks[each * 2]);
        high = Math.max(high, peaks[each * 2 + 1]);
      }
      into[(at + bin) * 2] = Math.min(into[(at + bin) * 2], Math.max(-FULL_SCALE, Math.round(low * gain)));
      into[(at + bin) * 2 + 1] = Math.max(into[(at + bin) * 2 + 1], Math.min(FULL_SCALE, Math.round(high * gain)));
    }
  }

  #of(material: Material): Promise<Int16Array> {
    const { file } = material;
    const known = this.#made.get(file);
    if (known) return known;
    const made = overviewOf(material);
    this.#made.set(file, made);
    // A failed overview is forgotten, so the next call tries again.
    made.catch(() => this.#made.delete(file));
    // A Map keeps the order of insertion: the first key was made earliest, however recently it was
    // used.
    const [oldest] = this.#made.keys();
    if (this.#made.size > KEPT) this.#made.delete(oldest);
    return made;
  }
}

/** Each frame as a pair of its own. */
function samplesOf(material: Material, from: number, frames: number): Int16Array {
  const reader = new MaterialReader(material, Math.max(1, Math.min(frames, AT_ONCE)));
  const left = new Float32Array(frames);
  const right = new Float32Array(frames);
  reader.read(from, left, right, 0, frames);
  reader.close();
  const pairs = new Int16Array(frames * 2);
  for (let frame = 0; frame < frames; frame++) {
    pairs[frame * 2] = sample(Math.min(left[frame], right[frame]));
    pairs[frame * 2 + 1] = sample(Math.max(left[frame], right[frame]));
  }
  return pairs;
}
