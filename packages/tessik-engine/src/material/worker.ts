import { mkdir, readFile, rename, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { parentPort } from 'node:worker_threads';
import decode from 'audio-decode';
import { resample } from './resample.ts';
import { stretch } from './stretch.ts';

export interface MaterialJob {
  id: number;
  path: string;
  sampleRate: number;
  stretch?: [result: number, source: number][];
  /** Where it goes; the number of channels is put before the ending. */
  file: string;
}

export type MaterialAnswer = { id: number } & ({ file: string; channels: 1 | 2; frames: number } | { error: string });

async function make({ path, sampleRate, stretch: anchors, file }: MaterialJob) {
  const sound = await decode(await readFile(path));
  const channels = resample(sound.channelData.slice(0, 2), sound.sampleRate, sampleRate);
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
  return { file: target, channels: count as 1 | 2, frames: left.length };
}

parentPort!.on('message', async (job: MaterialJob) => {
  const answer = await make(job).catch((error: unknown) => ({ error: String(error) }));
  parentPort!.postMessage({ id: job.id, ...answer } satisfies MaterialAnswer);
});
