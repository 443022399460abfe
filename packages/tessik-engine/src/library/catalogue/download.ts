import { createWriteStream } from 'node:fs';
import { mkdir, rename, rm, statfs } from 'node:fs/promises';
import http from 'node:http';
import { dirname, join } from 'node:path';
import type { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import { discard, fetchFile, HttpFailure, type PartialFile, SourceChanged, sizeOf } from '@lumivane/downloads';
import { type EnginePorts, Refusal, refusal } from '../../engine/index.ts';
import { isFull, Refused } from '../refused.ts';
import type { CatalogueFile } from './catalogue.ts';
import { isWhole, Turns } from './digest.ts';

/** Gives a file's content, where the user has it already. */
export type FileSource = (file: CatalogueFile) => Promise<Readable | undefined>;

/** A file of a pack on its way into a folder. */
export interface Arrival extends PartialFile {
  file: CatalogueFile;
  destination: string;
  /** It has arrived, and was checked. */
  isThere: boolean;
}

export interface DownloadOptions {
  addressOf(path: string): string;
  /** Where the user can look when the files are gone. */
  homepage: string;
  source?: FileSource;
  save: EnginePorts['save'];
  signal: AbortSignal;
  onBytes(): void;
  /** The wait before the first new try. */
  retryMs?: number;
}

const FILES_AT_ONCE = 4;
/** Without a byte more. */
const TRIES = 5;
const LONGEST_RETRY_MS = 30_000;
/** A connection over which nothing comes is taken for broken. */
const SILENT_MS = 60_000;
const SILENT = refusal('network', '很久没有收到数据了', 'No data has arrived for a long time');
/** For who is asked too often, and doesn't say for how long. */
const UNTOLD_HOLD_MS = 60_000;
/** Who shall stay away for longer is told so. */
const LONGEST_HOLD_MS = 2 * 3_600_000;

export async function arrivalOf(file: CatalogueFile, folder: string): Promise<Arrival> {
  const destination = join(folder, file.path);
  const part = `${destination}.part`;
  const isThere = await isWhole(destination, file);
  const done = isThere ? file.bytes : Math.min((await sizeOf(part)) ?? 0, file.bytes);
  return { file, destination, part, tag: `${part}.etag`, size: file.bytes, done, isThere };
}

/** Other addresses in place of those that begin like this: `from=to`, with commas between them. */
export function rewritten(address: string, rules = ''): string {
  for (const rule of rules.split(',')) {
    const middle = rule.indexOf('=');
    const from = rule.slice(0, middle).trim();
    if (middle > 0 && address.startsWith(from)) return rule.slice(middle + 1).trim() + address.slice(from.length);
  }
  return address;
}

/** For how long the source wants to be left in peace. */
function toldWait(error: unknown): number | undefined {
  if (!(error instanceof HttpFailure)) return undefined;
  return error.retryAfterMs ?? (error.status === 429 ? UNTOLD_HOLD_MS : undefined);
}

let isProxyKnown = false;

/** Downloads go over the proxy that the environment names, and what is on this computer never does. */
export function useProxy(): void {
  const noProxy = process.env.no_proxy || process.env.NO_PROXY || '';
  if (isProxyKnown || noProxy.trim() === '*') return;
  isProxyKnown = true;
  const own = [noProxy, 'localhost', '127.0.0.1', '::1'].filter(Boolean).join(',');
  // Older versions of Node lack it.
  http.setGlobalProxyFromEnv?.({ ...process.env, no_proxy: own });
}

/** Downloads files, each of which is at its place only once its digest is right. Settles when nothing writes any more. */
export async function download(all: readonly Arrival[], options: DownloadOptions): Promise<void> {
  const { addressOf, homepage, source, save, onBytes, retryMs = 1000 } = options;
  const failure = new AbortController();
  const signal = AbortSignal.any([options.signal, failure.signal]);
  const turns = new Turns(FILES_AT_ONCE);
  let heldUntil = 0;
  const arrivals = all.filter(({ isThere }) => !isThere);
  useProxy();

  /** The source asks for fewer requests. */
  function hold(ms: number): void {
    const seconds = Math.ceil(ms / 1000);
    if (ms > LONGEST_HOLD_MS)
      throw refusal('network', `对方要求 ${seconds} 秒以后再来`, `The server asks to wait for ${seconds} seconds`);
    heldUntil = Math.max(heldUntil, Date.now() + ms);
    turns.most = 1;
  }

  /** False when the source has another file than the one that is listed. */
  async function fetchOver(one: Arrival): Promise<boolean> {
    const attempt = new AbortController();
    const silence = setTimeout(() => attempt.abort(), SILENT_MS);
    try {
      await fetchFile(one, addressOf(one.file.path), {
        signal: AbortSignal.any([signal, attempt.signal]),
        save: (path, content) => save(path, Buffer.from(content)),
        onBytes() {
          silence.refresh();
          onBytes();
        },
      });
      return true;
    } catch (error) {
      if (attempt.signal.aborted) throw SILENT;
      if (error instanceof SourceChanged) return false;
      // Before another file has its turn.
      const told = toldWait(error);
      if (told !== undefined) hold(told);
      throw error;
    } finally {
      clearTimeout(silence);
    }
  }

  /** True when the file came from the user. */
  async function takeOwn(one: Arrival): Promise<boolean> {
    const content = await source?.(one.file);
    if (!content) return false;
    await discard(one);
    await pipeline(content, createWriteStream(one.part), { signal });
    one.done = one.size;
    onBytes();
    return true;
  }

  /** One try. False when what came is damaged. */
  async function attempt(one: Arrival): Promise<boolean> {
    signal.throwIfAborted();
    await mkdir(dirname(one.destination), { recursive: true });
    const isOwn = await takeOwn(one);
    if ((isOwn || (await fetchOver(one))) && (await isWhole(one.part, one.file))) {
      await rename(one.part, one.destination);
      await rm(one.tag, { force: true });
      return true;
    }
    await discard(one);
    one.done = 0;
    if (isOwn) throw new Refused('source_changed', one.file.path, { path: one.file.path }, { homepage });
    return false;
  }

  /** What a failure means, when another try would end the same way. */
  async function lasting(error: unknown, { file, destination }: Arrival): Promise<unknown> {
    if (error === SILENT) return undefined;
    if (error instanceof Refused || error instanceof Refusal) return error;
    if (isFull(error)) {
      const remaining = arrivals.reduce((sum, { size, done }) => sum + size - done, 0);
      const free = await statfs(dirname(destination)).then(({ bavail, bsize }) => bavail * bsize);
      return new Refused('disk', destination, { missingBytes: Math.max(remaining - free, 1) });
    }
    if ((error as NodeJS.ErrnoException).syscall) return error;
    const isGone = error instanceof HttpFailure && [404, 410].includes(error.status);
    return isGone ? new Refused('source_gone', addressOf(file.path), undefined, { homepage }) : undefined;
  }

  /** Once the source may be asked again, and no more files are on their way than it bears. */
  async function inTurn<T>(work: () => Promise<T>): Promise<T> {
    for (;;) {
      const wait = heldUntil - Date.now();
      if (wait > 0) await sleep(wait, undefined, { signal });
      const done = await turns.take(async () => (heldUntil > Date.now() ? undefined : { result: await work() }));
      if (done) return done.result;
    }
  }

  async function arrive(one: Arrival): Promise<void> {
    let failures = 0;
    let wasDamaged = false;
    for (;;) {
      const before = one.done;
      try {
        if (await inTurn(() => attempt(one))) return;
        if (wasDamaged) throw new Refused('integrity', one.file.path, { path: one.file.path });
        wasDamaged = true;
      } catch (error) {
        signal.throwIfAborted();
        const reason = await lasting(error, one);
        if (reason) throw reason;
        failures = one.done > before ? 1 : failures + 1;
        if (failures === TRIES) throw error === SILENT ? error : new Refused('network', String(error));
        if (toldWait(error) === undefined)
          await sleep(Math.min(retryMs * 2 ** (failures - 1), LONGEST_RETRY_MS), undefined, { signal });
      }
    }
  }

  await Promise.all(arrivals.map((one) => arrive(one).catch((error) => failure.abort(error))));
  signal.throwIfAborted();
}
