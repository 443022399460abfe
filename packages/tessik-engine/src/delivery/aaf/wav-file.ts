import { open } from 'node:fs/promises';
import { readWavPlan } from '../../material/index.ts';

/** A WAV file as other programs read it. */
export interface WavFile {
  path: string;
  bytes: number;
  /** All that stands before the sound. */
  summary: Buffer;
  sampleRate: number;
  channels: number;
  frames: number;
  /** Of one sample in one channel. */
  sampleBytes: number;
  isFloat: boolean;
}

const PCM = 1;
const FLOAT = 3;
const EXTENSIBLE = 0xfffe;
const UNKNOWN = 0xffffffff;

/** What stands before the sound must fit into a property. */
const MOST_SUMMARY = 60_000;

/** Undefined for files that only tolerant programs can read, or none. Throws where there is no file. */
export async function readWav(path: string): Promise<WavFile | undefined> {
  await using file = await open(path);
  const plan = await readWavPlan(file);
  if (!plan || plan.format.length < 16 || plan.start > MOST_SUMMARY) return undefined;
  const { format, start, end } = plan;
  const { buffer: summary } = await file.read(Buffer.alloc(start), 0, start, 0);
  const said = summary.readUInt32LE(start - 4);
  const isLong = summary.toString('latin1', 0, 4) === 'RF64' && said === UNKNOWN;
  const named = format.readUInt16LE(0);
  const codec = named === EXTENSIBLE && format.length >= 26 ? format.readUInt16LE(24) : named;
  const channels = format.readUInt16LE(2);
  const frameBytes = format.readUInt16LE(12);
  const sampleBytes = frameBytes / channels;
  const isWhole = said === end - start || isLong;
  if (!isWhole || ![PCM, FLOAT].includes(codec) || ![1, 2].includes(channels)) return undefined;
  if (!Number.isInteger(sampleBytes) || sampleBytes < 1 || sampleBytes > 4) return undefined;
  const { size: bytes } = await file.stat();
  const frames = Math.floor((end - start) / frameBytes);
  const sampleRate = format.readUInt32LE(4);
  return { path, bytes, summary, sampleRate, channels, frames, sampleBytes, isFloat: codec === FLOAT };
}
