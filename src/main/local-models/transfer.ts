/*
 * Brings a repository's planned files into a target folder, with several workers drawing from one
 * queue, and can also count the missing bytes or discard the partial files. Each planned file gets
 * a destination and a `done` count, and progress is the sum of these counts. The first failure
 * stops the other workers and is thrown once all of them have ended.
 */
import type { PlanFile } from '@lumivane/ai/local-models';
import { tx } from '@lumivane/core/i18n';
import {
  discardPart,
  fetchVerified,
  HttpFailure,
  isFull,
  isOfDisk,
  paceOf,
  partOf,
  SourceChanged,
  sizeOf,
} from '@lumivane/downloads';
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

type PlacedFile = PlanFile & { destination: string; done: number };

const WORKERS = 3;
const TRIES = 8;

/**
 * Only the size is compared here, not the content.
 */
const isPresent = async ({ destination, size }: PlacedFile) => (await sizeOf(destination)) === size;
const sum = (numbers: number[]) => numbers.reduce((a, b) => a + b, 0);

const place = (root: string, target: string, files: PlanFile[]): PlacedFile[] =>
  files.map((file) => {
    const destination = safeJoin(safeJoin(root, target), file.local);
    return { ...file, destination, done: 0 };
  });

/**
 * A partial file counts at most its planned size, so the missing bytes never go below zero: 40 of
 * 100 bytes on disk leave 60.
 */
const bytesOf = async (file: PlacedFile) =>
  (await isPresent(file)) ? file.size : Math.min(file.size, (await sizeOf(partOf(file.destination))) ?? 0);

export async function bytesMissing(root: string, target: string, files: PlanFile[]): Promise<number> {
  return sum(await Promise.all(place(root, target, files).map(async (file) => file.size - (await bytesOf(file)))));
}

export async function removeParts(root: string, target: string, files: PlanFile[]): Promise<void> {
  await Promise.all(place(root, target, files).map(({ destination }) => discardPart(destination)));
}

/** Puts the failures of the disk and of the network into words. */
function explain(error: unknown, path: string): unknown {
  // The order matters: a full disk is asked about before other disk errors to get its own message.
  // `fetch` reports a lost connection as a TypeError. What matches nothing is passed on unchanged.
  if (error instanceof SourceChanged)
    return new Error(tx('{path} 在模型库里变了：请取消这次下载，再重新下载', { path }));
  if (error instanceof HttpFailure)
    return new Error(tx('下载 {path} 失败：HTTP {status}', { path, status: error.status }));
  if (isFull(error)) return new Error(tx('硬盘满了：腾出一些空间，再继续下载'));
  if (isOfDisk(error)) return new Error(tx('没能保存 {path}：{e}', { path, e: (error as Error).message }));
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
    // `done` cannot answer this: a partial file of full length counts as complete there, yet has
    // not reached its destination.
    if (!(await isPresent(file))) missing.push(file);
  }
  const report = paceOf(done, (pace) => onProgress?.({ ...pace, total }));
  onProgress?.({ done: done(), total, speed: 0 });

  const failure = new AbortController();
  const stop = AbortSignal.any(signal ? [signal, failure.signal] : [failure.signal]);

  const complete = (file: PlacedFile) =>
    fetchVerified({
      file: file.destination,
      urls: [fileUrl(repo, file.path)],
      size: file.size,
      tries: TRIES,
      // With the default of 2000 the waits are 2, 4, 8 and 16 seconds, then 30 each time.
      pause: (failed) => Math.min(retryMs * 2 ** (failed - 1), 30_000),
      isLasting: (error) => error instanceof SourceChanged,
      signal: stop,
      onBytes(bytes) {
        // Set, not added: `bytes` is taken as the file's whole count so far.
        file.done = bytes;
        report();
      },
    }).catch((error) => {
      throw explain(error, file.path);
    });

  // All workers share this one iterator, so no file is handed out twice. An array iterator has no
  // `return`, so a worker that throws out of its loop does not close it for the others. Small
  // files go first.
  const remaining = missing.sort((a, b) => a.size - b.size).values();
  async function work(): Promise<void> {
    for (const file of remaining) await complete(file);
  }
  // Each worker catches its own error, so `Promise.all` waits for all of them. A second `abort`
  // changes nothing, which keeps the first reason.
  await Promise.all(Array.from({ length: WORKERS }, () => work().catch((error) => failure.abort(error))));
  onProgress?.({ done: done(), total, speed: 0 });
  failure.signal.throwIfAborted();
}
