/*
 * Names the two model files with their sizes and digests, checks what lies on the disk, and
 * downloads what is missing. `modelFiles` adds the addresses, and `downloadAll` takes the files
 * one after another, skipping those that `fileOk` accepts. Digests are remembered for the life of
 * the process, so that repeated checks don't hash the same file again.
 */
import { rm, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { ModelProgress } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { Damaged, digestOf, fetchVerified, isFull, partOf, reasonOf, sizeOf, WrongSize } from '@lumivane/downloads';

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
/**
 * Both are tried in this order, unless `HF_ENDPOINT` replaces them.
 */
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
  // Slashes at the end are cut, since the address below adds its own.
  const hubs = HF_ENDPOINT ? [HF_ENDPOINT.replace(/\/+$/, '')] : HUBS;
  // The variable must hold a JSON array of two files, the text part first; it is not checked here.
  const [text, media] = KQ_SEMANTIC_MODEL ? JSON.parse(KQ_SEMANTIC_MODEL) : [TEXT_MODEL, MEDIA_MODEL];
  const remote = (file: LocalFile): RemoteFile => ({
    ...file,
    urls: hubs.map((hub) => `${hub}/${REPOSITORY}/resolve/${REVISION}/${basename(file.path)}`),
  });
  return [remote(text), remote(media)];
}

export const downloadSize = (files: LocalFile[]): number => files.reduce((sum, { size }) => sum + size, 0);

/** By place, size and time: hashing the model takes seconds. */
const digests = new Map<string, Promise<string>>();

/**
 * Compares the size first, which costs no reading. The promise of a digest is stored rather than
 * its result, so calls at the same time share one hashing. A changed file gets a new key by its
 * time.
 */
export async function fileOk(folder: string, { path, size, sha256 }: LocalFile): Promise<boolean> {
  const place = join(folder, path);
  const found = await stat(place).catch(() => undefined);
  if (found?.size !== size) return false;
  const key = `${place}:${size}:${found.mtimeMs}`;
  const digest = digests.get(key) ?? digestOf(place);
  digests.set(key, digest);
  // If hashing fails, its entry is removed so that the next call tries again; `delete` returns a
  // boolean, which equals no digest, so the answer is false.
  return (await digest.catch(() => digests.delete(key))) === sha256;
}

/**
 * Counts a finished file, else its part, else nothing. Nothing is verified, so a damaged file
 * counts too.
 */
export async function bytesOnDisk(folder: string, files: LocalFile[]): Promise<number> {
  let bytes = 0;
  for (const { path } of files) {
    const place = join(folder, path);
    bytes += (await sizeOf(place)) ?? (await sizeOf(partOf(place))) ?? 0;
  }
  return bytes;
}

export async function removeOldFiles(folder: string): Promise<void> {
  // With `force`, a path that is already gone is no error.
  for (const path of OLD_FILES) await rm(join(folder, path), { recursive: true, force: true });
}

const TRIES = 4;
const REPORT_EVERY = 200;

/**
 * A full disk is asked about first, since the user can help that; what is neither damaged nor of a
 * wrong size gets its general reason.
 */
function explain(error: unknown, path: string): string {
  if (isFull(error)) return tx('硬盘满了：腾出一些空间，再继续下载');
  if (error instanceof Damaged) return tx('{path} 校验不对（sha256）', { path });
  if (!(error instanceof WrongSize)) return reasonOf(error);
  return tx('大小不对（{got} / {size}）', { got: error.got, size: error.size });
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
  // The bytes of the files already done. With 100,000,000 bytes of the second model file, `done`
  // is 309,855,456 + 100,000,000 = 409,855,456 of 864,676,480.
  let before = 0;
  for (const file of files) {
    const { path, size } = file;
    const report = (got: number) => onProgress({ done: before + got, total, file: path });
    let reported = 0;
    const wanted = {
      ...file,
      file: join(folder, path),
      tries: TRIES,
      // Grows with the failures: by default 1 s after the first, 2 s after the second.
      pause: (failed: number) => failed * pause,
      signal,
      onBytes(got: number) {
        if (Date.now() - reported < REPORT_EVERY) return;
        reported = Date.now();
        report(got);
      },
    };
    if (!(await fileOk(folder, file)))
      await fetchVerified(wanted).catch((error) => {
        // Asked before the error is explained: a cancelled download is reported as `aborted`,
        // whatever error the cancelling caused.
        if (signal.aborted) throw new Error('aborted');
        throw new Error(tx('下载 {path} 失败：{message}', { path, message: explain(error, path) }));
      });
    // Needed even after a download, as the last bytes may have come within the 200 ms that are not
    // reported; for a file already there it is the only report.
    report(size);
    before += size;
  }
}
