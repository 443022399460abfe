/*
 * Measures how late a device's sound arrives and remembers it by device id in a JSON file in the
 * cache folder. A measurement plays tones while the device is captured to a temporary WAV file,
 * looks for each tone near the time it was heard, and takes the middle delay. Lookup and
 * measurement share one record in memory, so a new value counts before it is written.
 */
import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Context, Song } from '../engine/index.ts';
import { findTestTone } from '../signal/index.ts';
import { playbackOf } from '../sound/index.ts';
import { Capture } from './capture/index.ts';

const TONES = 3;
const BETWEEN_MS = 250;
/** The longest way round that is looked at. */
const LONGEST_MS = 400;
const PATIENCE_MS = 5000;
const HEAD_BYTES = 58;

const pause = (ms: number) => new Promise<void>((done) => setTimeout(done, ms));

/** How much later each device's sound comes in than it was heard, as measured. */
export class Latencies {
  private readonly context: Context;
  private readonly path: string;
  private known: Record<string, number> | undefined;

  constructor(context: Context) {
    this.context = context;
    this.path = join(context.ports.cacheFolder, 'latency.json');
  }

  /**
   * A file that is missing or can't be parsed counts as empty. Either way it is read once, and
   * later changes from outside go unnoticed.
   */
  private get all(): Record<string, number> {
    if (!this.known) {
      try {
        this.known = JSON.parse(readFileSync(this.path, 'utf8')) as Record<string, number>;
      } catch {
        this.known = {};
      }
    }
    return this.known;
  }

  of(device = ''): number {
    const latency = this.all[device];
    return typeof latency === 'number' && Number.isFinite(latency) ? latency : 0;
  }

  /** Plays test tones and listens for them. Undefined when none came back. */
  async measure(song: Song, device: { id: string; channels: number }): Promise<number | undefined> {
    const { cacheFolder } = this.context.ports;
    const playback = playbackOf(this.context, song);
    const { sampleRate } = playback.time;
    await mkdir(cacheFolder, { recursive: true });
    const path = join(cacheFolder, `latency-${randomUUID()}.wav`);
    const files = [{ trackId: '', path, channels: [0] }];
    try {
      const capture = await Capture.start({
        sampleRate,
        inputs: [{ device: device.id, channels: device.channels, files }],
      });
      const heard: number[] = [];
      const tones = async () => {
        for (let tone = 0; tone < TONES; tone++) {
          heard.push(await playback.beep());
          await pause(BETWEEN_MS);
        }
      };
      // Without an output no tone is ever heard.
      await Promise.race([tones(), pause(PATIENCE_MS)]);
      const [{ startMs }] = await capture.finish((heard.at(-1) ?? 0) + LONGEST_MS);
      const bytes = await readFile(path);
      // A Float32Array has to start at a multiple of 4 bytes, which 58 is not, so the samples are
      // copied into a buffer of their own.
      const samples = new Float32Array(Uint8Array.from(bytes.subarray(HEAD_BYTES)).buffer);
      const found = heard.flatMap((at) => {
        // Looks from 50 ms before the tone to 350 ms after. With a start at 1000, a tone at 2000
        // and 48000 samples per second, the window begins at sample 45600; a find 4800 samples
        // further on gives 1000 + 1050 - 2000 = 50 ms.
        const from = Math.max(0, Math.round(((at - startMs - 50) * sampleRate) / 1000));
        const place = findTestTone(samples.subarray(from, from + (LONGEST_MS * sampleRate) / 1000), sampleRate);
        return place === undefined ? [] : [startMs + ((from + place) * 1000) / sampleRate - at];
      });
      if (found.length < 2) return undefined;
      // The middle of the sorted delays, so one stray among three has no effect; of two it is the
      // later one.
      const latencyMs = Math.round(found.sort((a, b) => a - b)[Math.floor(found.length / 2)] * 10) / 10;
      this.all[device.id] = latencyMs;
      await writeFile(this.path, JSON.stringify(this.all));
      return latencyMs;
    } finally {
      await rm(path, { force: true });
    }
  }
}
