import { createHash } from 'node:crypto';
import { createReadStream, createWriteStream } from 'node:fs';
import { mkdir, rename, rm, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import type { ModelProgress } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';

export interface LocalFile {
  /** Below the folder of the semantic search. */
  path: string;
  size: number;
  sha256: string;
}

export interface RemoteFile extends LocalFile {
  /** Tried in turn. */
  urls: string[];
}

const TEXT_MODEL: LocalFile = {
  path: 'model/embeddinggemma-2-Q8_0.gguf',
  size: 309_855_456,
  sha256: '2188ac1deca4b77dffefd603c2776a9d76d9d74ec01841392982ebb840b09135',
};
const MEDIA_MODEL: LocalFile = {
  path: 'model/mmproj-embeddinggemma-2-Q8_0.gguf',
  size: 554_821_024,
  sha256: 'c4a8a52691ecef40618438928bdf9e68379b854e24166f292592353db0aab64f',
};
const REPOSITORY = 'ggml-org/embeddinggemma-2-GGUF';
/** It is the digests that pin the model: no other content is accepted. */
const REVISION = 'main';
const HUBS = ['https://huggingface.co', 'https://hf-mirror.com'];
const OLD_FILES = [
  'runtime',
  'model/model_q4.onnx',
  'model/model_q4.onnx_data',
  'model/tokenizer.json',
  'model/tokenizer_config.json',
];

/** The text part, then the projector for pictures. Tests name those of a toy model in `KQ_SEMANTIC_MODEL`. */
export function modelFiles({ HF_ENDPOINT, KQ_SEMANTIC_MODEL } = process.env): [RemoteFile, RemoteFile] {
  const hubs = HF_ENDPOINT ? [HF_ENDPOINT.replace(/\/+$/, '')] : HUBS;
  const [text, media] = KQ_SEMANTIC_MODEL ? JSON.parse(KQ_SEMANTIC_MODEL) : [TEXT_MODEL, MEDIA_MODEL];
  const remote = (file: LocalFile): RemoteFile => ({
    ...file,
    urls: hubs.map((hub) => `${hub}/${REPOSITORY}/resolve/${REVISION}/${basename(file.path)}`),
  });
  return [remote(text), remote(media)];
}

export const downloadSize = (files: LocalFile[]): number => files.reduce((sum, { size }) => sum + size, 0);

const statOf = (place: string) => stat(place).catch(() => undefined);
const sizeOf = async (place: string) => (await statOf(place))?.size;

export async function sha256Of(place: string): Promise<string> {
  const hash = createHash('sha256');
  await pipeline(createReadStream(place, { highWaterMark: 2 ** 20 }), hash);
  return hash.digest('hex');
}

/** By place, size and time: hashing the model takes seconds. */
const digests = new Map<string, Promise<string>>();

export async function fileOk(folder: string, { path, size, sha256 }: LocalFile): Promise<boolean> {
  const place = join(folder, path);
  const found = await statOf(place);
  if (found?.size !== size) return false;
  const key = `${place}:${size}:${found.mtimeMs}`;
  const digest = digests.get(key) ?? sha256Of(place);
  digests.set(key, digest);
  return (await digest.catch(() => digests.delete(key))) === sha256;
}

export async function bytesOnDisk(folder: string, files: LocalFile[]): Promise<number> {
  let bytes = 0;
  for (const { path } of files)
    bytes += (await sizeOf(join(folder, path))) ?? (await sizeOf(join(folder, `${path}.part`))) ?? 0;
  return bytes;
}

export async function removeOldFiles(folder: string): Promise<void> {
  for (const path of OLD_FILES) await rm(join(folder, path), { recursive: true, force: true });
}

const TRIES = 4;
const REPORT_EVERY = 200;

/** Brings the partial file to its full size, if the server will. */
async function fetchRest(part: string, url: string, size: number, signal: AbortSignal, report: (got: number) => void) {
  let got = (await sizeOf(part)) ?? 0;
  if (got === size) return;
  if (got > size) await rm(part);
  const resumes = got > 0 && got < size;
  const answer = await fetch(url, { signal, headers: resumes ? { Range: `bytes=${got}-` } : {} });
  if (answer.status !== 200 && answer.status !== 206) throw new Error(`HTTP ${answer.status}`);
  if (!answer.body) throw new Error(tx('没有内容'));
  if (!resumes || answer.status === 200) got = 0;
  const { body } = answer;
  async function* counted() {
    let reported = 0;
    for await (const chunk of body) {
      yield chunk;
      got += chunk.length;
      if (got > size) return;
      if (Date.now() - reported < REPORT_EVERY) continue;
      reported = Date.now();
      report(got);
    }
  }
  await pipeline(counted, createWriteStream(part, { flags: got > 0 ? 'a' : 'w', flush: true }), { signal });
}

async function tryDownload(
  place: string,
  file: RemoteFile,
  url: string,
  signal: AbortSignal,
  report: (got: number) => void,
) {
  const { path, size, sha256 } = file;
  const part = `${place}.part`;
  await fetchRest(part, url, size, signal, report);
  const got = (await sizeOf(part)) ?? 0;
  if (got !== size) throw new Error(tx('大小不对（{got} / {size}）', { got, size }));
  if ((await sha256Of(part)) !== sha256) {
    await rm(part);
    throw new Error(tx('{path} 校验不对（sha256）', { path }));
  }
  await rename(part, place);
}

/** Downloads what is missing. A cancelled download leaves its `.part` files, and the next one continues them. */
export async function downloadAll(
  folder: string,
  files: RemoteFile[],
  signal: AbortSignal,
  onProgress: (progress: ModelProgress) => void,
  pause = 1000,
): Promise<void> {
  const total = downloadSize(files);
  let before = 0;
  for (const file of files) {
    const { path, urls, size } = file;
    const place = join(folder, path);
    const report = (got: number) => onProgress({ done: before + got, total, file: path });
    for (let tried = 0, isThere = await fileOk(folder, file); !isThere; tried++) {
      try {
        signal.throwIfAborted();
        await mkdir(dirname(place), { recursive: true });
        await tryDownload(place, file, urls[tried % urls.length]!, signal, report);
        isThere = true;
      } catch (error) {
        if (tried < TRIES - 1) await sleep((tried + 1) * pause, undefined, { signal }).catch(() => {});
        if (signal.aborted) throw new Error('aborted');
        const { message, cause } = error as Error;
        const reason = cause instanceof Error ? cause.message : message;
        if (tried === TRIES - 1) throw new Error(tx('下载 {path} 失败：{message}', { path, message: reason }));
      }
    }
    report(size);
    before += size;
  }
}
