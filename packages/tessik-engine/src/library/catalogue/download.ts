import { createWriteStream } from 'node:fs';
import { mkdir, statfs } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import {
  Damaged,
  discardPart,
  fetchVerified,
  HttpFailure,
  isFull,
  isOfDisk,
  moveIntoPlace,
  partOf,
  Silence,
  SourceChanged,
  sizeOf,
} from '@lumivane/downloads';
import { Refusal, refusal } from '../../engine/index.ts';
import { Refused } from '../refused.ts';
import type { CatalogueFile } from './catalogue.ts';
import { isWhole, Turns } from './digest.ts';

/** Gives a file's content, where the user has it already. */
export type FileSource = (file: CatalogueFile) => Promise<Readable | undefined>;

/** A file of a pack on its way into a folder. */
export interface Arrival {
  file: CatalogueFile;
  destination: string;
  /** Bytes on disk. */
  done: number;
  /** It has arrived, and was checked. */
  isThere: boolean;
}

export interface DownloadOptions {
  addressOf(path: string): string;
  /** Where the user can look when the files are gone. */
  homepage: string;
  source?: FileSource;
  signal: AbortSignal;
  onBytes(): void;
}

const FILES_AT_ONCE = 4;
/** Without a byte more. */
const TRIES = 5;
const LONGEST_RETRY_MS = 30_000;
const SILENT = refusal('network', '很久没有收到数据了', 'No data has arrived for a long time');
/** For who is asked too often, and doesn't say for how long. */
const UNTOLD_HOLD_MS = 60_000;
/** Who shall stay away for longer is told so. */
const LONGEST_HOLD_MS = 2 * 3_600_000;

export async function arrivalOf(file: CatalogueFile, folder: string): Promise<Arrival> {
  const destination = join(folder, file.path);
  const isThere = await isWhole(destination, file);
  const done = isThere ? file.bytes : Math.min((await sizeOf(partOf(destination))) ?? 0, file.bytes);
  return { file, destination, done, isThere };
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

const isGone = (error: unknown) => error instanceof HttpFailure && [404, 410].includes(error.status);
/** What came, or would come, isn't the file that is listed. */
const isDamage = (error: unknown) => error instanceof Damaged || error instanceof SourceChanged;

/** Downloads files, each of which is at its place only once its digest is right. Settles when nothing writes any more. */
export async function download(all: readonly Arrival[], options: DownloadOptions): Promise<void> {
  const { addressOf, homepage, source, onBytes } = options;
  const failure = new AbortController();
  const signal = AbortSignal.any([options.signal, failure.signal]);
  const turns = new Turns(FILES_AT_ONCE);
  let heldUntil = 0;
  const arrivals = all.filter(({ isThere }) => !isThere);

  /** The source asks for fewer requests. */
  function hold(ms: number): void {
    const seconds = Math.ceil(ms / 1000);
    if (ms > LONGEST_HOLD_MS)
      throw refusal('network', `对方要求 ${seconds} 秒以后再来`, `The server asks to wait for ${seconds} seconds`);
    heldUntil = Math.max(heldUntil, Date.now() + ms);
    turns.most = 1;
  }

  /** True when the file came from the user. */
  async function takeOwn(one: Arrival): Promise<boolean> {
    const { file, destination } = one;
    const content = await source?.(file);
    if (!content) return false;
    await discardPart(destination);
    await mkdir(dirname(destination), { recursive: true });
    await pipeline(content, createWriteStream(partOf(destination)), { signal });
    if (!(await isWhole(partOf(destination), file))) {
      await discardPart(destination);
      throw new Refused('source_changed', file.path, { path: file.path }, { homepage });
    }
    await moveIntoPlace(partOf(destination), destination);
    one.done = file.bytes;
    onBytes();
    return true;
  }

  /** What a failure means to people. */
  async function explain(error: unknown, { file, destination }: Arrival): Promise<unknown> {
    if (error instanceof Refused || error instanceof Refusal) return error;
    if (isFull(error)) {
      const remaining = arrivals.reduce((sum, { file, done }) => sum + file.bytes - done, 0);
      const free = await statfs(dirname(destination)).then(({ bavail, bsize }) => bavail * bsize);
      return new Refused('disk', destination, { missingBytes: Math.max(remaining - free, 1) });
    }
    if (isOfDisk(error)) return error;
    if (isDamage(error)) return new Refused('integrity', file.path, { path: file.path });
    if (isGone(error)) return new Refused('source_gone', addressOf(file.path), undefined, { homepage });
    return error instanceof Silence ? SILENT : new Refused('network', String(error));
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

  async function fetchOver(one: Arrival): Promise<void> {
    let damages = 0;
    let fruitless = 0;
    let before = one.done;
    await fetchVerified({
      file: one.destination,
      urls: [addressOf(one.file.path)],
      size: one.file.bytes,
      sha256: one.file.sha256,
      tries: Number.POSITIVE_INFINITY,
      pause: (_, error) =>
        toldWait(error) === undefined ? Math.min(1000 * 2 ** (fruitless - 1), LONGEST_RETRY_MS) : 0,
      isLasting(error) {
        if (isDamage(error)) return ++damages > 1;
        fruitless = one.done > before ? 1 : fruitless + 1;
        before = one.done;
        return (
          fruitless === TRIES ||
          isGone(error) ||
          isOfDisk(error) ||
          error instanceof Refused ||
          error instanceof Refusal
        );
      },
      inTurn: (attempt) =>
        inTurn(() =>
          attempt().catch((error) => {
            // Before another file has its turn.
            const told = toldWait(error);
            if (told !== undefined) hold(told);
            throw error;
          }),
        ),
      onBytes(done) {
        one.done = done;
        onBytes();
      },
      signal,
    });
  }

  async function arrive(one: Arrival): Promise<void> {
    try {
      if (!(await inTurn(() => takeOwn(one)))) await fetchOver(one);
    } catch (error) {
      signal.throwIfAborted();
      throw await explain(error, one);
    }
  }

  await Promise.all(arrivals.map((one) => arrive(one).catch((error) => failure.abort(error))));
  signal.throwIfAborted();
}
