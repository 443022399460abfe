import { closeSync, fstatSync, openSync, readSync } from 'node:fs';
import { encodeWav, WavWriter } from '../../signal/index.ts';
import type { Stereo } from './pieces.ts';

/** All models were trained at this rate. */
export const RATE = 44_100;

const HEAD_BYTES = encodeWav(new Float32Array(0), { sampleRate: RATE }, { bitDepth: '32f' }).length;
const FRAME_BYTES = 8;

/** Reads a file that `SoundWriter` has written, at any place. */
export class SoundReader {
  readonly frames: number;
  private readonly file: number;

  constructor(path: string) {
    this.file = openSync(path, 'r');
    this.frames = Math.floor((fstatSync(this.file).size - HEAD_BYTES) / FRAME_BYTES);
  }

  /** Before the sound and after it lies silence. */
  read(from: number, count: number): Stereo {
    const left = new Float32Array(count);
    const right = new Float32Array(count);
    const first = Math.max(0, from);
    const samples = new Float32Array(Math.max(0, Math.min(from + count, this.frames) - first) * 2);
    const bytes = new Uint8Array(samples.buffer);
    for (let done = 0; done < bytes.length; ) {
      const read = readSync(this.file, bytes, done, bytes.length - done, HEAD_BYTES + first * FRAME_BYTES + done);
      if (read === 0) throw new Error('The sound has become shorter');
      done += read;
    }
    for (let i = 0; i < samples.length / 2; i++) {
      left[first - from + i] = samples[i * 2];
      right[first - from + i] = samples[i * 2 + 1];
    }
    return [left, right];
  }

  close(): void {
    closeSync(this.file);
  }
}

/** Writes a stereo WAV file in floats, so that nothing is ever cut off. */
export class SoundWriter {
  private readonly file: WavWriter;
  peak = 0;

  constructor(path: string) {
    this.file = new WavWriter(path, 2, RATE);
  }

  /** Gives the interleaved samples as they were written. */
  write([left, right]: Stereo): Float32Array {
    const samples = new Float32Array(left.length * 2);
    for (let i = 0; i < left.length; i++) {
      samples[i * 2] = left[i];
      samples[i * 2 + 1] = right[i];
      this.peak = Math.max(this.peak, Math.abs(left[i]), Math.abs(right[i]));
    }
    this.file.write(samples);
    const { problem } = this.file;
    if (problem !== undefined) throw Object.assign(new Error(problem), problem === 'full' && { code: 'ENOSPC' });
    return samples;
  }

  get frames(): number {
    return this.file.frames;
  }

  close(): void {
    this.file.close();
  }
}
