/*
 * Turns a file of interleaved stereo floats into the bytes of a WAV file, for jobs that arrive
 * through `serveJobs`. `encode` first settles which frames to take: the stretch a job names, or
 * what `kept` leaves after a pass over the file. `piecesOf` then reads that range piece by piece,
 * and each piece is mixed to the output channels, resampled and added to the WAV in order. The
 * sound is thus never in memory as one array of floats, though the finished WAV is.
 */
import { closeSync, openSync, readSync } from 'node:fs';
import { resampler } from '../material/index.ts';
import { gainOf, wavOf } from '../signal/index.ts';
import { serveJobs } from '../threads/index.ts';
import type { EncodeJob } from './encoder.ts';

const AUDIBLE = gainOf(-60);
const FRAMES_AT_ONCE = 2 ** 18;

/** A stretch of interleaved stereo, piece by piece. A file that ended sooner than others goes on in silence. */
function* piecesOf(path: string, from: number, to: number): Generator<Float32Array> {
  const file = openSync(path, 'r');
  try {
    for (let at = from; at < to; at += FRAMES_AT_ONCE) {
      const piece = new Float32Array(Math.min(FRAMES_AT_ONCE, to - at) * 2);
      const bytes = new Uint8Array(piece.buffer);
      // `read` starts at 1 only to enter the loop. A read may bring fewer bytes than asked for, so
      // it goes on until the piece is full or a read brings 0 at the end of the file; what is left
      // of the fresh array is zero already. A frame is two floats of 4 bytes, hence `at * 8`.
      for (let done = 0, read = 1; read > 0 && done < bytes.length; done += read)
        read = readSync(file, bytes, done, bytes.length - done, at * 8 + done);
      yield piece;
    }
  } finally {
    closeSync(file);
  }
}

/** The first and the last frame that stay, when silence at both ends is cut to what was asked for. */
function kept({ file, frames, sampleRate, trim }: EncodeJob): [from: number, to: number] {
  if (!trim) return [0, frames];
  let first = -1;
  let last = -1;
  let start = 0;
  for (const piece of piecesOf(file, 0, frames)) {
    const isLoud = (value: number) => Math.abs(value) > AUDIBLE;
    const end = piece.findLastIndex(isLoud);
    // Indexes count samples, two to a frame: sample 7 is the right side of frame 3, and 7 >> 1
    // gives 3.
    if (end >= 0) last = start + (end >> 1);
    if (first < 0 && end >= 0) first = start + (piece.findIndex(isLoud) >> 1);
    start += piece.length / 2;
  }
  if (first < 0) return [0, frames];
  const milliseconds = (value: number) => Math.round((value * sampleRate) / 1000);
  // `last + 1` because the end is exclusive. At 48000 Hz a first loud frame of 24000 and a
  // `headMs` of 100 start the range at 24000 - 4800 = 19200.
  return [Math.max(0, first - milliseconds(trim.headMs)), Math.min(frames, last + 1 + milliseconds(trim.tailMs))];
}

/** How much of left and right goes into each channel. */
const CHANNELS: Record<NonNullable<EncodeJob['part']>['kind'], number[][]> = {
  both: [
    [1, 0],
    [0, 1],
  ],
  left: [[1, 0]],
  right: [[0, 1]],
  mid: [[0.5, 0.5]],
  side: [[0.5, -0.5]],
};

function encode(job: EncodeJob): Uint8Array {
  const { file, sampleRate, gainDb = 0, part, output, info } = job;
  // A part wins over `trim`, which is then ignored.
  const [from, to] = part ? [part.from, part.from + part.length] : kept(job);
  const gain = gainOf(gainDb);
  const channels = CHANNELS[part?.kind ?? 'both'].map((shares) => shares.map((share) => share * gain));
  const rate = output.sampleRate ?? sampleRate;
  const convert = resampler(sampleRate, rate);
  // The length is fixed before any sound is converted: 96000 frames from 48000 to 44100 Hz make
  // 88200.
  const frames = Math.round((to - from) / (sampleRate / rate));
  const wav = wavOf(frames, { sampleRate: rate, channels: channels.length, info }, output);
  const add = (sound: Float32Array[]) => {
    const mixed = new Float32Array((sound[0]?.length ?? 0) * channels.length);
    for (const [channel, samples] of sound.entries())
      for (let i = 0; i < samples.length; i++) mixed[i * channels.length + channel] = samples[i];
    wav.add(mixed);
  };
  for (const piece of piecesOf(file, from, to)) {
    const mix = ([left, right]: number[]) => {
      const mixed = new Float32Array(piece.length / 2);
      for (let i = 0; i < mixed.length; i++) mixed[i] = piece[i * 2] * left + piece[i * 2 + 1] * right;
      return mixed;
    };
    add(convert(channels.map(mix)));
  }
  add(convert([], true));
  return wav.file;
}

serveJobs<EncodeJob, Uint8Array>(
  async (job) => encode(job),
  ({ buffer }) => [buffer as ArrayBuffer],
);
