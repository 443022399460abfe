/*
 * Does the slow work on sound for whoever sends a job: decoding, finding onsets, cutting into
 * pieces and tidying the cache. A decoding runs as a stream: `made` yields the sound in the wanted
 * form, and `decodeInto` interleaves each piece and writes it to a `.part` file. Only a finished
 * file gets its real name, and its description comes last.
 */
import { mkdir, open, rename, rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import { findOnsets, monoOf, type Onset } from '../signal/index.ts';
import { serveJobs } from '../threads/index.ts';
import { type Material, readAll, writeDescription } from './material.ts';
import { cutAtRests, type Piece } from './pieces.ts';
import { resample, resampler } from './resample.ts';
import { type Bending, retune } from './retune.ts';
import { decodeFile, decodeWhole, type SampleLoop } from './sound-file.ts';
import { stretch } from './stretch.ts';
import { tidy } from './tidy.ts';

export interface Decoding {
  do: 'decode';
  path: string;
  /** Its own when there is none. */
  sampleRate?: number;
  /**
   * The source frames count at the wanted rate, not at that of the file, because the stretching
   * comes after the resampling.
   */
  stretch?: [result: number, source: number][];
  tuning?: Bending[];
  /** Where it goes; the number of channels is put before the ending. */
  file: string;
}

export type MaterialJob =
  | Decoding
  | { do: 'onsets'; material: Material }
  | { do: 'pieces'; material: Material }
  | { do: 'tidy'; folder: string };

/**
 * Given the whole union, it yields the union of all results. A new kind of job falls through to
 * `undefined` until it gets a branch here.
 */
export type Made<Job extends MaterialJob> = Job extends Decoding
  ? Material
  : Job extends { do: 'onsets' }
    ? { onsets: Onset[] }
    : Job extends { do: 'pieces' }
      ? Piece[]
      : undefined;

/** The sound as it is to be, piece by piece. */
async function* made({
  path,
  sampleRate: wanted,
  stretch: anchors,
  tuning,
}: Decoding): AsyncGenerator<
  { channels: Float32Array[] } & Pick<Material, 'sampleRate' | 'isEnd'> & { loop?: SampleLoop | undefined }
> {
  // Both need the whole sound in memory. A loop of the file isn't passed on from here.
  if (anchors || tuning) {
    const { channelData, sampleRate } = await decodeWhole(path);
    const tuned = tuning ? retune(channelData, sampleRate, tuning) : channelData;
    const rate = wanted ?? sampleRate;
    const channels = resample(tuned, sampleRate, rate);
    const bent = anchors && stretch(channels, anchors, findOnsets(monoOf(channels), rate));
    // Whether the last anchor reaches the last frame: of 48,000 frames, that is 47,999 or more.
    const isEnd = anchors && anchors.at(-1)![1] >= channels[0].length - 1;
    yield { channels: bent ?? channels, sampleRate: rate, ...(isEnd && { isEnd }) };
    return;
  }
  let convert: ReturnType<typeof resampler> | undefined;
  let rate = wanted ?? 0;
  for await (const { channelData, sampleRate, loop } of decodeFile(path)) {
    rate = wanted ?? sampleRate;
    // One converter for the whole file, made only now because the first piece tells the rate.
    convert ??= resampler(sampleRate, rate);
    // The loop counts frames at the file's own rate: its frame 44,100 would be 48,000 after going
    // from 44,100 to 48,000 a second, so it's left out then.
    yield { channels: convert(channelData), sampleRate: rate, ...(rate === sampleRate && { loop }) };
  }
  if (convert) yield { channels: convert([], true), sampleRate: rate };
}

/** One broken value in a recording would silence every effect after it for good. */
const sound = (value: number) => (Number.isFinite(value) ? value : 0);

function interleaved([left, right = left]: Float32Array[], count: number): Float32Array {
  const samples = new Float32Array(left.length * count);
  for (let i = 0; i < left.length; i++) {
    samples[i * count] = sound(left[i]);
    // With a `count` of 1 this is the same place as the line before, and a single channel gives
    // the same value. With 2 it is the odd place, so one channel is heard on both sides.
    samples[i * count + count - 1] = sound(right[i]);
  }
  return samples;
}

async function decodeInto(job: Decoding): Promise<Material> {
  const { file } = job;
  await mkdir(dirname(file), { recursive: true });
  const part = `${file}.part`;
  try {
    const material: Material = { file: '', channels: 1, frames: 0, sampleRate: 0 };
    {
      await using output = await open(part, 'w');
      for await (const { channels, sampleRate, loop, isEnd } of made(job)) {
        // The converter may have nothing to give yet. The number of channels comes from the first
        // piece that has frames.
        if (!channels[0]?.length) continue;
        if (material.frames === 0) material.channels = channels.length === 1 ? 1 : 2;
        await output.writeFile(interleaved(channels, material.channels));
        material.frames += channels[0].length;
        material.sampleRate = sampleRate;
        if (loop) material.loop = loop;
        if (isEnd) material.isEnd = isEnd;
      }
    }
    if (material.frames === 0) throw new Error('no sound');
    material.file = `${file}-${material.channels}.f32`;
    // The output is closed by now, as its block has ended. Renaming before describing means that
    // no description is written for sound that isn't in place.
    await rename(part, material.file);
    await writeDescription(file, material);
    return material;
  } finally {
    // On a full disk the rest would only take room.
    await rm(part, { force: true });
  }
}

function onsetsIn(material: Material): { onsets: Onset[] } {
  const channels = readAll(material).slice(0, material.channels);
  return { onsets: findOnsets(monoOf(channels), material.sampleRate) };
}

async function make(job: MaterialJob): Promise<Made<MaterialJob>> {
  if (job.do === 'decode') return decodeInto(job);
  if (job.do === 'onsets') return onsetsIn(job.material);
  if (job.do === 'pieces') return cutAtRests(job.material);
  // The other kinds have returned, so only tidying is left; a new kind has to be handled above.
  await tidy(job.folder);
  return undefined;
}

// Runs as soon as the module is loaded, so elsewhere only its types should be imported.
serveJobs(make);
