import { closeSync, fsyncSync, ftruncateSync, openSync, writeSync } from 'node:fs';
import { encodeWav } from './wav.ts';

/** A WAV file that is whole at every moment, however the recording ends. */
export class WavWriter {
  private readonly file: number;
  private readonly head: Buffer;
  private readonly channels: number;
  private bytes = 0;
  private noted = 0;
  /** Why nothing more can be written. */
  problem: string | undefined;

  constructor(path: string, channels: number, sampleRate: number) {
    this.channels = channels;
    this.head = Buffer.from(encodeWav(new Float32Array(0), { sampleRate, channels }, { bitDepth: '32f' }));
    this.file = openSync(path, 'wx');
    writeSync(this.file, this.head, 0, this.head.length, 0);
  }

  get frames(): number {
    return Math.floor(this.bytes / 4 / this.channels);
  }

  write(samples: Float32Array): void {
    if (this.problem !== undefined) return;
    const data = new Uint8Array(samples.buffer, samples.byteOffset, samples.byteLength);
    try {
      for (let done = 0; done < data.length; ) {
        const written = writeSync(this.file, data, done, data.length - done, this.head.length + this.bytes);
        done += written;
        this.bytes += written;
      }
    } catch (error) {
      const { code, message } = error as NodeJS.ErrnoException;
      this.problem = code === 'ENOSPC' || code === 'EDQUOT' ? 'full' : message;
    }
  }

  /** Silence that is never written: a computer may have slept for hours. */
  skip(frames: number): void {
    if (this.problem === undefined) this.bytes += frames * 4 * this.channels;
  }

  /** Notes in the file how much it holds. */
  note(): void {
    if (this.noted === this.bytes) return;
    const whole = this.frames * 4 * this.channels;
    const { head } = this;
    head.writeUInt32LE(Math.min(head.length - 8 + whole, 0xffffffff), 4);
    head.writeUInt32LE(Math.min(this.frames, 0xffffffff), head.length - 12);
    head.writeUInt32LE(Math.min(whole, 0xffffffff), head.length - 4);
    try {
      writeSync(this.file, head, 0, head.length, 0);
      this.noted = this.bytes;
    } catch (error) {
      this.problem ??= (error as Error).message;
    }
  }

  close(): void {
    this.note();
    try {
      ftruncateSync(this.file, this.head.length + this.frames * 4 * this.channels);
      // The song names it from now on, and is on the disk at once.
      fsyncSync(this.file);
    } finally {
      closeSync(this.file);
    }
  }
}
