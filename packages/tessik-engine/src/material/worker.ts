import { mkdir, readFile, rename, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { parentPort } from 'node:worker_threads';
import type { Retuning } from '@lumivane/core/music';
import decode from 'audio-decode';
import { findOnsets, type Onset } from '../signal/index.ts';
import { type Material, readAll, writeDescription } from './material.ts';
import { resample } from './resample.ts';
import { retune } from './retune.ts';
import { stretch } from './stretch.ts';

export interface Decoding {
  do: 'decode';
  path: string;
  /** Its own when there is none. */
  sampleRate?: number;
  stretch?: [result: number, source: number][];
  tuning?: Retuning[];
  /** Where it goes; the number of channels is put before the ending. */
  file: string;
}

export type MaterialJob = Decoding | { do: 'onsets'; material: Material };

export type Made<Job extends MaterialJob> = Job extends Decoding ? Material : { onsets: Onset[] };

export type MaterialAnswer = { id: number } & ({ made: Made<MaterialJob> } | { error: string });

async function decodeInto({ path, sampleRate: wanted, stretch: anchors, tuning, file }: Decoding): Promise<Material> {
  const sound = await decode(await readFile(path));
  const sampleRate = wanted ?? sound.sampleRate;
  const recorded = sound.channelData.slice(0, 2);
  const tuned = tuning ? retune(recorded, sound.sampleRate, tuning) : recorded;
  const channels = resample(tuned, sound.sampleRate, sampleRate);
  const made = anchors ? stretch(channels, anchors) : channels;
  const [left, right = left] = made;
  const count = made.length === 1 ? 1 : 2;
  const samples = new Float32Array(left.length * count);
  for (let i = 0; i < left.length; i++) {
    samples[i * count] = left[i];
    samples[i * count + count - 1] = right[i];
  }
  const target = `${file}-${count}.f32`;
  await mkdir(dirname(target), { recursive: true });
  await writeFile(`${target}.part`, samples);
  await rename(`${target}.part`, target);
  const material: Material = { file: target, channels: count, frames: left.length, sampleRate };
  await writeDescription(file, material);
  return material;
}

function onsetsIn(material: Material): { onsets: Onset[] } {
  const [left, right] = readAll(material);
  const mono = material.channels === 1 ? left : left.map((value, index) => (value + right[index]) / 2);
  return { onsets: findOnsets(mono, material.sampleRate) };
}

const make = async (job: MaterialJob): Promise<Made<MaterialJob>> =>
  job.do === 'decode' ? decodeInto(job) : onsetsIn(job.material);

parentPort!.on('message', async ({ id, job }: { id: number; job: MaterialJob }) => {
  const answer = await make(job).then(
    (made) => ({ made }),
    (error: unknown) => ({ error: String(error) }),
  );
  parentPort!.postMessage({ id, ...answer } satisfies MaterialAnswer);
});
