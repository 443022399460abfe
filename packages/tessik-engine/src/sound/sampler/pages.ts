import { closeSync, openSync, readSync } from 'node:fs';
import type { Material } from '../../material/index.ts';

const PAGE_FRAMES = 2 ** 14;
/** A third of a second of each of a thousand samples. */
const MOST_BYTES = 128 * 2 ** 20;

/** The parts of samples that were heard last. However large an instrument is, it takes no more memory than this. */
export class Pages {
  /** The one that was used last stands last. */
  private readonly pages = new Map<string, Float32Array>();
  private bytes = 0;

  /** Undefined once the cache folder was emptied. */
  page({ file, channels }: Material, number: number): Float32Array | undefined {
    const key = `${number} ${file}`;
    const known = this.pages.get(key);
    if (known) {
      this.pages.delete(key);
      this.pages.set(key, known);
      return known;
    }
    const samples = readPage(file, channels, number);
    if (!samples) return undefined;
    this.pages.set(key, samples);
    this.bytes += samples.byteLength;
    for (const [oldest, { byteLength }] of this.pages) {
      if (this.bytes <= MOST_BYTES) break;
      this.pages.delete(oldest);
      this.bytes -= byteLength;
    }
    return samples;
  }
}

function readPage(path: string, channels: number, number: number): Float32Array | undefined {
  try {
    const file = openSync(path, 'r');
    try {
      const samples = new Float32Array(PAGE_FRAMES * channels);
      readSync(file, new Uint8Array(samples.buffer), 0, samples.byteLength, number * samples.byteLength);
      return samples;
    } finally {
      closeSync(file);
    }
  } catch {
    return undefined;
  }
}

/** What sounds again and again; its end is no part of it. */
export interface Loop {
  start: number;
  end: number;
}

/** Reads one sample from front to back, or round its loop. */
export class SampleReader {
  private readonly material: Material;
  private readonly pages: Pages;
  private page: Float32Array | undefined;
  private number = -1;

  constructor(material: Material, pages: Pages) {
    this.material = material;
    this.pages = pages;
  }

  /** Puts `count` frames from `frame` on into the buffers. Before the sample and from `end` on lies silence. */
  read(
    frame: number,
    count: number,
    end: number,
    loop: Loop | undefined,
    left: Float32Array,
    right: Float32Array,
  ): void {
    const { channels } = this.material;
    for (let done = 0, at = frame; done < count; ) {
      if (loop && at >= loop.end) at = loop.start + ((at - loop.end) % (loop.end - loop.start));
      const limit = loop ? loop.end : end;
      if (at < 0 || at >= limit) {
        const silent = at < 0 ? Math.min(count - done, -at) : count - done;
        left.fill(0, done, done + silent);
        right.fill(0, done, done + silent);
        done += silent;
        at += silent;
        continue;
      }
      const number = Math.floor(at / PAGE_FRAMES);
      if (number !== this.number) {
        this.page = this.pages.page(this.material, number);
        this.number = number;
      }
      const run = Math.min(count - done, limit - at, (number + 1) * PAGE_FRAMES - at);
      const { page } = this;
      for (let i = 0, from = (at - number * PAGE_FRAMES) * channels; i < run; i++, from += channels) {
        left[done + i] = page ? page[from] : 0;
        right[done + i] = page ? page[from + channels - 1] : 0;
      }
      done += run;
      at += run;
    }
  }
}
