// Files that are downloaded piece by piece, over connections that may break at any time.
import { open, readFile, rm, stat } from 'node:fs/promises';

export { isSigned } from './signature.ts';

/** A file of a known size on its way. */
export interface PartialFile {
  /** Holds what has arrived. */
  part: string;
  /** Holds the ETag of the version that the partial file is a beginning of. */
  tag: string;
  size: number;
  /** Bytes on disk. */
  done: number;
}

export interface FetchOptions {
  signal: AbortSignal;
  /** The safe save. */
  save(path: string, content: string): Promise<unknown>;
  onBytes(): void;
}

/** The source has another file now than the one that was asked for. */
export class SourceChanged extends Error {}

/** The source answered, but not with the file. */
export class HttpFailure extends Error {
  readonly status: number;
  /** How long to stay away, if the source has said it. */
  readonly retryAfterMs: number | undefined;
  constructor({ status, headers }: Response) {
    super(`HTTP ${status}`);
    this.status = status;
    const told = headers.get('retry-after') ?? '';
    const wait = /^\d+$/.test(told) ? Number(told) * 1000 : Date.parse(told) - Date.now();
    this.retryAfterMs = Number.isNaN(wait) ? undefined : Math.max(0, wait);
  }
}

export const sizeOf = (path: string): Promise<number | undefined> =>
  stat(path).then(
    ({ size }) => size,
    () => undefined,
  );

export async function discard({ part, tag }: Pick<PartialFile, 'part' | 'tag'>): Promise<void> {
  await rm(part, { force: true });
  await rm(tag, { force: true });
}

const versionOf = ({ headers }: Response) => headers.get('etag') ?? headers.get('last-modified') ?? '';

/** Where the answer's bytes belong in the file, and the whole file's size when the answer tells it. */
function extentOf({ status, headers }: Response): { start: number; size?: number } {
  const [, start = 0, size] = /^bytes (\d+)-\d+\/(\d+)?/.exec(headers.get('content-range') ?? '') ?? [];
  const whole = status === 206 ? size : !headers.has('content-encoding') && headers.get('content-length');
  return { start: status === 206 ? Number(start) : 0, size: whole ? Number(whole) : undefined };
}

async function fetchRest(file: PartialFile, url: string, options: FetchOptions): Promise<void> {
  const { signal, save, onBytes } = options;
  const version = await readFile(file.tag, 'utf8').catch(() => '');
  const headers: Record<string, string> = { 'Accept-Encoding': 'identity' };
  if (file.done > 0) Object.assign(headers, { Range: `bytes=${file.done}-` }, version && { 'If-Range': version });
  const answer = await fetch(url, { headers, signal });
  // The range began within the listed size, so the file has shrunk.
  if (answer.status === 416) throw new SourceChanged();
  if (!answer.ok || !answer.body) throw new HttpFailure(answer);
  const { start, size = file.size } = extentOf(answer);
  if (size !== file.size) throw new SourceChanged();
  // Not every server honours If-Range.
  if (start > 0 && (start !== file.done || (version && versionOf(answer) !== version))) {
    await answer.body.cancel();
    await discard(file);
    file.done = 0;
    return fetchRest(file, url, options);
  }
  const part = await open(file.part, start > 0 ? 'a' : 'w');
  try {
    file.done = start;
    if (start === 0) await save(file.tag, versionOf(answer));
    for await (const chunk of answer.body) {
      if (file.done + chunk.length > file.size) throw new SourceChanged();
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

/**
 * Brings the partial file to its full size, going on where it ended. Fails with `SourceChanged`, with `HttpFailure`,
 * with an error of the disk, which has a `syscall`, or with a `TypeError` when the connection broke.
 */
export async function fetchFile(file: PartialFile, url: string, options: FetchOptions): Promise<void> {
  const partial = (await sizeOf(file.part)) ?? 0;
  file.done = partial > file.size ? 0 : partial;
  if (file.done === file.size && file.size > 0) return;
  // Ends the connection also where the answer is not read to its end.
  const attempt = new AbortController();
  const signal = AbortSignal.any([options.signal, attempt.signal]);
  await fetchRest(file, url, { ...options, signal }).finally(() => attempt.abort());
}

export interface Pace {
  done: number;
  /** Bytes per second, smoothed. */
  speed: number;
}

const REPORT_MS = 500;

/** Tells now and then how far a download is. To be called whenever bytes have arrived. */
export function paceOf(done: () => number, tell: (pace: Pace) => void): () => void {
  let last = { at: Date.now(), done: done(), speed: 0 };
  return () => {
    const at = Date.now();
    if (at - last.at < REPORT_MS) return;
    const current = (Math.max(0, done() - last.done) * 1000) / (at - last.at);
    last = { at, done: done(), speed: last.speed ? 0.7 * last.speed + 0.3 * current : current };
    tell({ done: last.done, speed: last.speed });
  };
}
