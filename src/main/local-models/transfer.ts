import { mkdir, rename, rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { PlanFile } from '@lumivane/ai/local-models';
import { tx } from '@lumivane/core/i18n';
import { discard, fetchFile, HttpFailure, type PartialFile, paceOf, SourceChanged, sizeOf } from '@lumivane/downloads';
import { saveFile } from '../save/index.ts';
import { safeJoin } from './folder.ts';

export interface Progress {
  done: number;
  total: number;
  /** Bytes per second, smoothed. */
  speed: number;
}

export interface TransferOptions {
  fileUrl(repo: string, path: string): string;
  signal?: AbortSignal;
  onProgress?(progress: Progress): void;
  /** The wait before the first retry. */
  retryMs?: number;
}

type PlacedFile = PlanFile & PartialFile & { destination: string };

const WORKERS = 3;
const ATTEMPTS = 8;

/** Trying again would end the same way. */
class LastingFailure extends Error {}

const isPresent = async ({ destination, size }: PlacedFile) => (await sizeOf(destination)) === size;
const sum = (numbers: number[]) => numbers.reduce((a, b) => a + b, 0);

const place = (root: string, target: string, files: PlanFile[]): PlacedFile[] =>
  files.map((file) => {
    const destination = safeJoin(safeJoin(root, target), file.local);
    return { ...file, destination, part: `${destination}.part`, tag: `${destination}.part.etag`, done: 0 };
  });

const bytesOf = async (file: PlacedFile) =>
  (await isPresent(file)) ? file.size : Math.min(file.size, (await sizeOf(file.part)) ?? 0);

export async function bytesMissing(root: string, target: string, files: PlanFile[]): Promise<number> {
  return sum(await Promise.all(place(root, target, files).map(async (file) => file.size - (await bytesOf(file)))));
}

export async function removeParts(root: string, target: string, files: PlanFile[]): Promise<void> {
  await Promise.all(place(root, target, files).map(discard));
}

/** Puts the failures of the disk and of the network into words. */
function explain(error: unknown, path: string): unknown {
  const { code, syscall, message } = error as NodeJS.ErrnoException;
  if (error instanceof SourceChanged)
    return new LastingFailure(tx('{path} 在模型库里变了：请取消这次下载，再重新下载', { path }));
  if (error instanceof HttpFailure)
    return new Error(tx('下载 {path} 失败：HTTP {status}', { path, status: error.status }));
  if (code === 'ENOSPC' || code === 'EDQUOT') return new LastingFailure(tx('硬盘满了：腾出一些空间，再继续下载'));
  if (syscall) return new Error(tx('没能保存 {path}：{e}', { path, e: message }));
  if (error instanceof TypeError) return new Error(tx('下载 {path} 时连接断了。请检查网络，再继续下载', { path }));
  return error;
}

/** Downloads the files that are not there yet, continuing partial ones. Settles only when nothing writes any more. */
export async function downloadRepo(
  root: string,
  repo: string,
  target: string,
  planned: PlanFile[],
  { fileUrl, signal, onProgress, retryMs = 2000 }: TransferOptions,
): Promise<void> {
  const files = place(root, target, planned);
  const total = sum(files.map(({ size }) => size));
  const done = () => sum(files.map((file) => file.done));
  const missing: PlacedFile[] = [];
  for (const file of files) {
    file.done = await bytesOf(file);
    if (!(await isPresent(file))) missing.push(file);
  }
  const report = paceOf(done, (pace) => onProgress?.({ ...pace, total }));
  onProgress?.({ done: done(), total, speed: 0 });

  const failure = new AbortController();
  const stop = AbortSignal.any(signal ? [signal, failure.signal] : [failure.signal]);

  async function complete(file: PlacedFile): Promise<void> {
    await mkdir(dirname(file.destination), { recursive: true });
    await fetchFile(file, fileUrl(repo, file.path), { signal: stop, save: saveFile, onBytes: report });
    await rename(file.part, file.destination);
    await rm(file.tag, { force: true });
  }

  async function withRetries(file: PlacedFile): Promise<void> {
    for (let attempt = 0; ; attempt++) {
      try {
        return await complete(file);
      } catch (error) {
        const reason = explain(error, file.path);
        if (stop.aborted || reason instanceof LastingFailure || attempt === ATTEMPTS - 1) throw reason;
      }
      await sleep(Math.min(retryMs * 2 ** attempt, 30_000), undefined, { signal: stop });
    }
  }

  const remaining = missing.sort((a, b) => a.size - b.size).values();
  async function work(): Promise<void> {
    for (const file of remaining) await withRetries(file);
  }
  await Promise.all(Array.from({ length: WORKERS }, () => work().catch((error) => failure.abort(error))));
  onProgress?.({ done: done(), total, speed: 0 });
  failure.signal.throwIfAborted();
}
