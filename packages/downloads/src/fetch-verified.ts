import { chmod, mkdir, open, readFile, rm, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { Damaged, HttpFailure, isFull, Silence, SourceChanged, WrongSize } from './errors.ts';
import { digestOf, discardPart, moveIntoPlace, partOf, sizeOf, tagOf } from './files.ts';
import { fetchOverProxy } from './proxy.ts';

export interface Wanted {
  /** Where it will lie. What arrives is kept beside it, also from one start of the application to the next. */
  file: string;
  /** Tried in turn. Several need a digest, since they name their versions apart. */
  urls: string[];
  /** Undefined where only the source knows it. */
  size?: number;
  sha256?: string;
  /** Of the finished file. */
  mode?: number;
  tries: number;
  /** How long to wait before the next try, in milliseconds. */
  pause(failed: number, error: unknown): number;
  /** Whether another try would end the same way. A full disk always does. */
  isLasting?(error: unknown): boolean | Promise<boolean>;
  /** Lets each try wait until its source may be asked. */
  inTurn?(attempt: () => Promise<void>): Promise<void>;
  /** Fewer than before when the source begins anew. */
  onBytes?(done: number, size: number | undefined): void;
  signal?: AbortSignal;
  fetch?(url: string, init: RequestInit): Promise<Response>;
}

/** A connection over which nothing comes for this long is given up. */
const SILENCE_MS = 30_000;

/** Where the answer's bytes belong in the file, and the whole file's size when the answer tells it. */
function extentOf({ status, headers }: Response): { start: number; size?: number } {
  const [, start, size] = /^bytes (\d+)-\d+\/(\d+)$/.exec(headers.get('content-range') ?? '') ?? [];
  if (status === 206) return { start: Number(start), size: Number(size) };
  const length = !headers.has('content-encoding') && headers.get('content-length');
  return { start: 0, size: length ? Number(length) : undefined };
}

const versionOf = ({ headers }: Response) => headers.get('etag') ?? headers.get('last-modified') ?? '';

/** Brings what has arrived to its full size, over one connection. */
async function fetchRest(wanted: Wanted, url: string): Promise<void> {
  const { file, urls, size, sha256, onBytes, fetch = fetchOverProxy } = wanted;
  const arrived = (await sizeOf(partOf(file))) ?? 0;
  if (arrived > 0 && arrived === size) return;
  let done = arrived > (size ?? arrived) ? 0 : arrived;

  // Another address than the one where it began can't tell whether it still has the same version.
  const mark = urls.length > 1 ? `\n${url}` : '';
  const tag = await readFile(tagOf(file), 'utf8').catch(() => '');
  const isFromHere = tag.endsWith(mark);
  const version = isFromHere ? tag.slice(0, tag.length - mark.length) : '';

  const connection = new AbortController();
  let timer: NodeJS.Timeout | undefined;
  const listen = () => {
    timer = setTimeout(() => connection.abort(new Silence('timeout')), SILENCE_MS);
  };
  listen();
  try {
    const headers: Record<string, string> = { 'Accept-Encoding': 'identity' };
    if (done > 0) headers.Range = `bytes=${done}-`;
    if (done > 0 && version && !version.startsWith('W/')) headers['If-Range'] = version;
    const signal = AbortSignal.any([connection.signal, ...(wanted.signal ? [wanted.signal] : [])]);
    const answer = await fetch(url, { headers, signal, cache: 'no-store' });
    const { start, size: told } = extentOf(answer);
    const isRest = answer.status === 206;
    const now = versionOf(answer);
    // Without a digest, only the version tells that it is still the same file.
    const isSame = version === now || (sha256 !== undefined && !(version && now));
    const fits = start === done && told === (size ?? told) && isSame;
    if ((isRest && !(done > 0 && fits)) || answer.status === 416) {
      if (isFromHere) await discardPart(file);
      throw new HttpFailure(answer);
    }
    if (!answer.ok || !answer.body) throw new HttpFailure(answer);
    const whole = size ?? told;
    if (told !== undefined && whole !== undefined && told !== whole) throw new SourceChanged(told, whole);

    await using part = await open(partOf(file), isRest ? 'a' : 'w');
    done = start;
    if (!isRest) await writeFile(tagOf(file), now + mark);
    for await (const chunk of answer.body) {
      // A slow disk is no silence.
      clearTimeout(timer);
      if (whole !== undefined && done + chunk.length > whole) {
        await discardPart(file);
        throw new SourceChanged(done + chunk.length, whole);
      }
      await part.writeFile(chunk);
      done += chunk.length;
      onBytes?.(done, whole);
      listen();
    }
    clearTimeout(timer);
    await part.sync();
    if (whole !== undefined && done !== whole) throw new WrongSize(done, whole);
  } catch (error) {
    throw connection.signal.aborted ? connection.signal.reason : error;
  } finally {
    clearTimeout(timer);
    // Also where the answer was not read to its end.
    connection.abort();
  }
}

async function attempt(wanted: Wanted, url: string): Promise<void> {
  const { file, sha256, mode, signal } = wanted;
  signal?.throwIfAborted();
  await mkdir(dirname(file), { recursive: true });
  await fetchRest(wanted, url);
  if (sha256 !== undefined && (await digestOf(partOf(file), signal)) !== sha256.toLowerCase()) {
    await discardPart(file);
    throw new Damaged();
  }
  if (mode !== undefined) await chmod(partOf(file), mode);
  await moveIntoPlace(partOf(file), file);
  await rm(tagOf(file), { force: true });
}

/**
 * Downloads a large file over connections that may break at any time, going on where the last one ended. It is at its
 * place only once it is whole. Settles when nothing writes any more; whoever stops it finds what has arrived again.
 */
export async function fetchVerified(wanted: Wanted): Promise<void> {
  const { urls, tries, pause, isLasting, signal, inTurn = (work) => work() } = wanted;
  for (let failed = 0; ; ) {
    try {
      return await inTurn(() => attempt(wanted, urls[failed % urls.length]!));
    } catch (error) {
      signal?.throwIfAborted();
      failed++;
      if (failed === tries || isFull(error) || (await isLasting?.(error))) throw error;
      await sleep(pause(failed, error), undefined, { signal });
    }
  }
}
