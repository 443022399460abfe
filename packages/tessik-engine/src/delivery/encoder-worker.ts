import { readFile } from 'node:fs/promises';
import { parentPort, workerData } from 'node:worker_threads';
import { resample } from '../material/index.ts';
import { encodeWav, gainOf } from '../signal/index.ts';
import type { EncodeJob } from './encoder.ts';

const AUDIBLE = gainOf(-60);

/** The first and the last frame that stay, when silence at both ends is cut to what was asked for. */
function kept(samples: Float32Array, sampleRate: number, trim: EncodeJob['trim']): [from: number, to: number] {
  const frames = samples.length / 2;
  const loud = (frame: number) => Math.abs(samples[frame * 2]) > AUDIBLE || Math.abs(samples[frame * 2 + 1]) > AUDIBLE;
  if (!trim) return [0, frames];
  let first = 0;
  while (first < frames && !loud(first)) first++;
  if (first === frames) return [0, frames];
  let last = frames - 1;
  while (!loud(last)) last--;
  const milliseconds = (value: number) => Math.round((value * sampleRate) / 1000);
  return [Math.max(0, first - milliseconds(trim.headMs)), Math.min(frames, last + 1 + milliseconds(trim.tailMs))];
}

function midOrSide(samples: Float32Array, { kind, from, length }: NonNullable<EncodeJob['part']>): Float32Array {
  const sign = kind === 'mid' ? 0.5 : -0.5;
  return Float32Array.from({ length }, (_, i) => samples[(from + i) * 2] * 0.5 + samples[(from + i) * 2 + 1] * sign);
}

async function encode(job: EncodeJob): Promise<Uint8Array> {
  const { file, frames, sampleRate, gainDb = 0, trim, part, output, info } = job;
  const bytes = await readFile(file);
  // A file that ended sooner than others goes on in silence.
  const whole = new Float32Array(Math.max(frames * 2, bytes.length / 4));
  whole.set(new Float32Array(bytes.buffer, bytes.byteOffset, bytes.length / 4));
  const samples = whole.subarray(0, frames * 2);
  const [from, to] = kept(samples, sampleRate, trim);
  const gain = gainOf(gainDb);
  const channels = part
    ? [midOrSide(samples, part)]
    : [0, 1].map((channel) =>
        Float32Array.from({ length: to - from }, (_, i) => samples[(from + i) * 2 + channel] * gain),
      );
  const rate = output.sampleRate ?? sampleRate;
  const [left, right] = resample(channels, sampleRate, rate);
  if (!right) return encodeWav(left, { sampleRate: rate, channels: 1 }, output);
  const result = new Float32Array(left.length * 2);
  for (let i = 0; i < left.length; i++) {
    result[i * 2] = left[i];
    result[i * 2 + 1] = right[i];
  }
  return encodeWav(result, { sampleRate: rate, info }, output);
}

encode(workerData as EncodeJob).then((bytes) => parentPort!.postMessage(bytes, [bytes.buffer as ArrayBuffer]));
