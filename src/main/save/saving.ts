import { dirname } from 'node:path';
import { setImmediate as momentOver } from 'node:timers/promises';
import { patiently } from '../regular-files/index.ts';
import { createAppend, flushFile } from './append.ts';
import type { Disk } from './disk.ts';
import { makeFolders } from './folder.ts';
import { gathered as gather, inOrder as queue } from './order.ts';
import { replace, type SaveOptions } from './replace.ts';
import { run, runNow, type Steps, take } from './steps.ts';

/** All replace a file whole: after a crash or on a full disk the former content is still there. */
export interface Writing {
  save(path: string, content: string | Uint8Array | Uint8Array[], options?: SaveOptions): Promise<void>;
  copy(from: string, to: string): Promise<void>;
  /**
   * Adds whole lines, which have reached the disk when it resolves. What fails leaves none of them. With `isPassing` the
   * system has them then, and the disk a moment later: only a power cut can take them.
   */
  append(path: string, lines: readonly string[], options?: { isPassing?: boolean }): Promise<void>;
  /** For a file whose content has reached the disk already. */
  move(from: string, to: string): Promise<void>;
}

function piecesOf(content: unknown): Uint8Array[] {
  if (Array.isArray(content)) return content.flatMap(piecesOf);
  if (typeof content === 'string') return [Buffer.from(content)];
  if (content instanceof Uint8Array) return [content];
  throw new TypeError('Neither text nor bytes');
}

function* copyAside(disk: Disk, path: string): Steps<void> {
  let aside = `${path}.broken`;
  for (let n = 2; (yield* take(disk.mode(aside))) !== null; n += 1) aside = `${path}.${n}.broken`;
  yield* replace(disk, aside, { copyOf: path });
}

function* move(disk: Disk, from: string, to: string): Steps<void> {
  try {
    yield* take(disk.rename(from, to));
    yield* take(disk.flushFolder(dirname(to)));
  } catch (error) {
    if ((error as { code?: string }).code !== 'EXDEV') throw error;
    yield* replace(disk, to, { copyOf: from });
    yield* take(disk.remove(from));
  }
}

/** Milliseconds after which passing lines are flushed together. */
const SOON = 50;

const FEW_BYTES = 64 * 1024;

export function createSaving(disk: Disk, diskNow: Disk, diskForFew = diskNow) {
  const append = createAppend();
  /** Files with lines that have not reached the disk. */
  const unflushed = new Set<string>();

  const flushLines = (path: string): Promise<void> =>
    queue([path], async () => {
      if (unflushed.delete(path)) await run(flushFile(disk, path));
    });

  function flushSoon(path: string): void {
    if (unflushed.has(path)) return;
    unflushed.add(path);
    setTimeout(() => flushLines(path).catch(() => {}), SOON).unref();
  }

  const writing: Writing = {
    async save(path, content, options) {
      await run(replace(disk, path, piecesOf(content), options));
    },
    copy: (from, to) => run(replace(disk, to, { copyOf: from })),
    async append(path, lines, { isPassing } = {}) {
      const isFew = lines.reduce((size, { length }) => size + length, 0) < FEW_BYTES;
      const fit = isFew ? diskForFew : disk;
      // What was not flushed, a network drive sends when the file is closed.
      const own = isPassing ? { ...fit, close: disk.close } : fit;
      if (await run(append(own, path, lines, isPassing))) unflushed.delete(path);
      else flushSoon(path);
    },
    move: (from, to) => patiently(() => run(move(disk, from, to))),
  };

  return {
    /**
     * Does something to files in its turn: after all earlier jobs that touch one of these paths or anything above or
     * below it. Writing inside the job goes through what it is given.
     */
    inOrder: <T>(paths: string[], job: (writing: Writing) => Promise<T>): Promise<T> =>
      queue(paths, () => job(writing)),
    /** As `inOrder`, with all that was given for one file until its turn. */
    gathered: <Item>(write: (writing: Writing, path: string, items: Item[]) => Promise<void>) =>
      gather<Item>((path, items) => write(writing, path, items)),
    /** The way to save a file. Its folder must exist. */
    saveFile: (path: string, content: string | Uint8Array): Promise<void> =>
      queue([path], () => writing.save(path, content)),
    /** Resolves when the passing lines of a file have reached the disk. Until then others may follow them. */
    linesFlushed: (path: string): Promise<void> => momentOver().then(() => flushLines(path)),
    copyFile: (from: string, to: string): Promise<void> => queue([to], () => writing.copy(from, to)),
    makeFolder: (path: string): Promise<void> => run(makeFolders(disk, path)),
    /** Saves without waiting, for records that are read, changed and written back in one step. */
    saveFileNow: (path: string, text: string, options?: SaveOptions): void =>
      runNow(replace(diskNow, path, [Buffer.from(text)], options)),
    /** Copies a file that could not be read aside, before something replaces it. */
    setAside: (path: string): void => runNow(copyAside(diskNow, path)),
  };
}
