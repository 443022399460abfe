import { mkdir, open, readFile, rename, rm, stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { PlanFile } from '@lumivane/ai/local-models';
import { tx } from '@lumivane/core/i18n';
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

interface PlacedFile extends PlanFile {
  destination: string;
  part: string;
  /** Holds the ETag of the version that the partial file is a beginning of. */
  tag: string;
  /** Bytes on disk. */
  done: number;
}

const WORKERS = 3;
const ATTEMPTS = 8;
const REPORT_MS = 500;

/** Trying again would end the same way. */
class LastingFailure extends Error {}

const sizeOf = (path: string) =>
  stat(path).then(
    ({ size }) => size,
    () => undefined,
  );
const isPresent = async ({ destination, size }: PlacedFile) => (await sizeOf(destination)) === size;
const sum = (numbers: number[]) => numbers.reduce((a, b) => a + b, 0);

const place = (root: string, target: string, files: PlanFile[]): PlacedFile[] =>
  files.map((file) => {
    const destination = safeJoin(safeJoin(root, target), file.local);
    return { ...file, destination, part: `${destination}.part`, tag: `${destination}.part.etag`, done: 0 };
  });

const bytesOf = async (file: PlacedFile) =>
  (await isPresent(file)) ? file.size : Math.min(file.size, (await sizeOf(file.part)) ?? 0);

async function discard({ part, tag }: PlacedFile): Promise<void> {
  await rm(part, { force: true });
  await rm(tag, { force: true });
}

export async function bytesMissing(root: string, target: string, files: PlanFile[]): Promise<number> {
  return sum(await Promise.all(place(root, target, files).map(async (file) => file.size - (await bytesOf(file)))));
}

export async function removeParts(root: string, target: string, files: PlanFile[]): Promise<void> {
  await Promise.all(place(root, target, files).map(discard));
}

const versionOf = ({ headers }: Response) => headers.get('etag') ?? headers.get('last-modified') ?? '';

/** Where the answer's bytes belong in the file, and the whole file's size when the answer tells it. */
function extentOf({ status, headers }: Response): { start: number; size?: number } {
  const [, start = 0, size] = /^bytes (\d+)-\d+\/(\d+)?/.exec(headers.get('content-range') ?? '') ?? [];
  const whole = status === 206 ? size : !headers.has('content-encoding') && headers.get('content-length');
  return { start: status === 206 ? Number(start) : 0, size: whole ? Number(whole) : undefined };
}

/** Brings the partial file to its full size, or fails. */
async function fetchRest(file: PlacedFile, url: string, signal: AbortSignal, onBytes: () => void): Promise<void> {
  const { path } = file;
  const changed = () => new LastingFailure(tx('{path} 在模型库里变了：请取消这次下载，再重新下载', { path }));
  const version = await readFile(file.tag, 'utf8').catch(() => '');
  const headers: Record<string, string> = { 'Accept-Encoding': 'identity' };
  if (file.done > 0) Object.assign(headers, { Range: `bytes=${file.done}-` }, version && { 'If-Range': version });
  const answer = await fetch(url, { headers, signal });
  // The range began within the listed size, so the file has shrunk.
  if (answer.status === 416) throw changed();
  if (!answer.ok || !answer.body) {
    throw new Error(tx('下载 {path} 失败：HTTP {status}', { path, status: answer.status }));
  }
  const { start, size = file.size } = extentOf(answer);
  if (size !== file.size) throw changed();
  // Not every server honours If-Range.
  if (start > 0 && (start !== file.done || (version && versionOf(answer) !== version))) {
    await answer.body.cancel();
    await discard(file);
    file.done = 0;
    return fetchRest(file, url, signal, onBytes);
  }
  const part = await open(file.part, start > 0 ? 'a' : 'w');
  try {
    file.done = start;
    if (start === 0) await saveFile(file.tag, versionOf(answer));
    for await (const chunk of answer.body) {
      if (file.done + chunk.length > file.size) throw changed();
      await part.writeFile(chunk);
      file.done += chunk.length;
      onBytes();
    }
    await part.sync();
  } finally {
    await part.close();
  }
  if ((await sizeOf(file.part)) !== file.size) throw new TypeError('The answer ended early');
}

/** Puts the failures of the disk and of the network into words. */
function explain(error: unknown, path: string): unknown {
  const { code, syscall, message } = error as NodeJS.ErrnoException;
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
  let last = { at: Date.now(), done: done(), speed: 0 };
  onProgress?.({ done: last.done, total, speed: 0 });

  function report(): void {
    const at = Date.now();
    if (at - last.at < REPORT_MS) return;
    const current = (Math.max(0, done() - last.done) * 1000) / (at - last.at);
    last = { at, done: done(), speed: last.speed ? 0.7 * last.speed + 0.3 * current : current };
    onProgress?.({ done: last.done, total, speed: last.speed });
  }

  const failure = new AbortController();
  const stop = AbortSignal.any(signal ? [signal, failure.signal] : [failure.signal]);

  async function complete(file: PlacedFile): Promise<void> {
    await mkdir(dirname(file.destination), { recursive: true });
    const partial = (await sizeOf(file.part)) ?? 0;
    file.done = partial > file.size ? 0 : partial;
    if (file.done < file.size || file.size === 0) {
      // Ends the connection also where the answer is not read to its end.
      const attempt = new AbortController();
      const either = AbortSignal.any([stop, attempt.signal]);
      await fetchRest(file, fileUrl(repo, file.path), either, report).finally(() => attempt.abort());
    }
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
