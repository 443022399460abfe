import { createHash } from 'node:crypto';
import { open } from 'node:fs/promises';
import { decodeFile, resampler } from '../material/index.ts';
import { type Backend, isSlow, keptNetwork, openNetwork, type Port, type Watch } from '../networks/index.ts';
import { demucsWork, levelOf } from './chains/demucs.ts';
import { type MdxNumbers, mdxWork } from './chains/mdx.ts';
import { workThrough } from './chains/pieces.ts';
import { RATE, SoundReader, SoundWriter } from './chains/sound.ts';

/** What runs a model: its file, and the numbers that the file may lack. */
export type Recipe = { file: string } & (
  | ({ family: 'mdx' } & MdxNumbers)
  | { family: 'demucs'; length: number; stems: number; normalize: boolean }
);

/** What a file tells of itself. `error` when no network could be made of it. */
export interface Inspected {
  path: string;
  sha256: string;
  /** The digest of its end, by which tables know it. */
  end: string;
  inputs?: Port[];
  outputs?: Port[];
  error?: string;
}

const END_BYTES = 10_000 * 1024;
const PIECE_BYTES = 2 ** 22;
/** No model is as large, and reading all of it would take minutes. */
const TOO_LARGE = 2 ** 32;

async function digestsOf(path: string): Promise<Pick<Inspected, 'sha256' | 'end'>> {
  await using file = await open(path);
  const { size } = await file.stat();
  if (size > TOO_LARGE) throw new Error('> 4 GB');
  const whole = createHash('sha256');
  const end = createHash('md5');
  const piece = Buffer.alloc(PIECE_BYTES);
  for (let at = 0; at < size; ) {
    const { bytesRead } = await file.read(piece, 0, PIECE_BYTES, at);
    if (bytesRead === 0) break;
    const bytes = piece.subarray(0, bytesRead);
    whole.update(bytes);
    if (at + bytesRead > size - END_BYTES) end.update(bytes.subarray(Math.max(0, size - END_BYTES - at)));
    at += bytesRead;
  }
  return { sha256: whole.digest('hex'), end: end.digest('hex') };
}

/** Tells of each file as `news`, right before the next one is opened: a broken one may end the process. */
async function inspect({ paths }: { paths: string[] }, { news }: Watch): Promise<{ isSlow: boolean }> {
  for (const path of paths) {
    const digests = await digestsOf(path).catch((error: Error) => ({ error: error.message }));
    const found = { path, ...digests };
    if ('error' in found || !/\.onnx$/i.test(path)) {
      news(found);
      continue;
    }
    news({ opening: found });
    try {
      const network = await openNetwork(path, 'cpu');
      const { inputs, outputs } = network;
      await network.close();
      news({ ...found, inputs, outputs });
    } catch (error) {
      news({ ...found, error: (error as Error).message });
    }
  }
  return { isSlow: await isSlow() };
}

interface Sounding {
  path: string;
  /** Bare floats, as the engine renders them, at this rate. */
  floatsAt?: number;
  /** Of bare floats; two unless given. */
  channels?: 1 | 2;
  /** In seconds. */
  from: number;
  to?: number;
  out: string;
}

async function* floatsIn(path: string, sampleRate: number, count: number) {
  await using file = await open(path);
  for (let at = 0; ; ) {
    const samples = new Float32Array(PIECE_BYTES / 4);
    const { bytesRead } = await file.read(new Uint8Array(samples.buffer), 0, PIECE_BYTES, at);
    const frames = Math.floor(bytesRead / 4 / count);
    if (frames === 0) return;
    const channelData = Array.from({ length: count }, (_, channel) =>
      Float32Array.from({ length: frames }, (_, i) => samples[i * count + channel]),
    );
    yield { channelData, sampleRate };
    at += frames * 4 * count;
  }
}

/** Writes a stretch of a sound as models want it. The digest is that of what will be taken apart. */
async function prepare({ path, floatsAt, channels: count = 2, from, to = Number.POSITIVE_INFINITY, out }: Sounding) {
  const writer = new SoundWriter(out);
  const digest = createHash('sha256');
  const pieces = floatsAt === undefined ? decodeFile(path) : floatsIn(path, floatsAt, count);
  let convert: ReturnType<typeof resampler> | undefined;
  let rate = 0;
  let at = 0;
  const write = (channels: Float32Array[]) => {
    if (channels.length > 0) digest.update(writer.write([channels[0], channels[1] ?? channels[0]]));
  };
  for await (const { channelData, sampleRate } of pieces) {
    convert ??= resampler(sampleRate, RATE);
    rate = sampleRate;
    const frames = channelData[0].length;
    const first = Math.min(frames, Math.max(0, Math.round(from * rate) - at));
    const last = Math.min(frames, Math.max(first, Math.round(to * rate) - at));
    at += frames;
    if (last > first) write(convert(channelData.map((samples) => samples.subarray(first, last))));
    if (at >= to * rate) break;
  }
  if (convert && rate !== RATE) write(convert([], true));
  writer.close();
  return { frames: writer.frames, digest: digest.digest('hex') };
}

interface Separating {
  recipe: Recipe;
  backend: Backend;
  source: string;
  /** A file for each stem, in the model's order. */
  outs: string[];
}

async function separate({ recipe, backend: wanted, source, outs }: Separating, { progress }: Watch) {
  const network = await keptNetwork(recipe.file, wanted);
  const song = new SoundReader(source);
  const work =
    recipe.family === 'mdx'
      ? mdxWork(network, recipe)
      : demucsWork(network, { ...recipe, ...(recipe.normalize && { level: levelOf(song) }) });
  const writers = outs.map((out) => new SoundWriter(out));
  // What ran before in this process doesn't count, and what a run takes stays until the network is closed.
  let memory = 0;
  const tell = (done: number) => {
    memory = Math.max(memory, process.memoryUsage.rss());
    progress(done);
  };
  await workThrough(song, outs.length, work, (stem, sound) => void writers[stem].write(sound), tell);
  for (const writer of writers) writer.close();
  song.close();
  const { backend, reason } = network;
  const memoryMb = Math.round(memory / 2 ** 20);
  return { backend, ...(reason !== undefined && { reason }), memoryMb, peaks: writers.map(({ peak }) => peak) };
}

/** What the engine leaves to a process of its own. */
export const tasks = { inspect, prepare, separate };
export type Tasks = typeof tasks;
