import { basename, dirname, join } from 'node:path';
import { tx } from '@lumivane/core/i18n';
import type { Disk, Soon } from './disk.ts';
import { noteFolder } from './leftovers.ts';
import { type Steps, take } from './steps.ts';

/** What the target shall hold: pieces one after another, or the content of another file. */
export type Content = Uint8Array[] | { copyOf: string };

export interface SaveOptions {
  /** Permissions in place of those that the file has. Null for a file that is known to be new. */
  mode?: number | null;
  /** When it was last changed, if not now. */
  time?: Date;
  /** Writes into the file itself, so that it keeps its owner and its hard links. */
  inPlace?: boolean;
  /** Runs once everything is written, and again before each further try. When it fails, the target stays as it is. */
  beforeReplacing?: () => Soon<void>;
  /** Runs before the file itself is written into, as where it can't be replaced: its other hard links change too. */
  beforeWritingInto?: () => Soon<void>;
  /** False where a later `flushFolder` does for many new files. Until then a power cut may take them away whole. */
  flushesFolder?: boolean;
}

const pauses = [20, 60, 150, 400];
const held = new Set(['EPERM', 'EACCES', 'EBUSY']);
const codeOf = (error: unknown) => (error as { code?: string }).code ?? '';

let counter = 0;

/** A hidden name beside the target; sync and watching leave names with this ending alone. */
function temporaryName(target: string): string {
  counter += 1;
  const ending = `.${process.pid}.${counter.toString(36)}.partial`;
  let name = basename(target);
  while (Buffer.byteLength(name) + ending.length + 1 > 255) name = [...name].slice(0, -1).join('');
  return join(dirname(target), `.${name}${ending}`);
}

export function* writeWhole(disk: Disk, file: number, pieces: Uint8Array[]): Steps<void> {
  for (const bytes of pieces)
    for (let done = 0; done < bytes.length; ) {
      const more = yield* take(disk.write(file, bytes, done));
      if (more === 0) throw Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC' });
      done += more;
    }
}

const sizeOf = (pieces: Uint8Array[]) => pieces.reduce((sum, { length }) => sum + length, 0);

/** Fills a new file; returns only when all of it has reached the disk. */
function* fill(disk: Disk, path: string, content: Content, mode: number | null, time?: Date): Steps<void> {
  const copied = 'copyOf' in content;
  const size = copied ? yield* take(disk.copy(content.copyOf, path)) : sizeOf(content);
  const file = yield* take(disk.open(path, copied ? 'old' : 'new'));
  try {
    if (!copied) yield* writeWhole(disk, file, content);
    if (mode !== null) yield* take(disk.setMode(file, mode));
    if ((yield* take(disk.size(file))) !== size) {
      throw new Error(tx('磁盘没有写全，原来的内容没有动：{path}', { path }));
    }
    if (time) yield* take(disk.setTime(file, time));
    yield* take(disk.flush(file));
  } finally {
    yield* take(disk.close(file));
  }
}

/** Renames over the target; a virus scanner or indexer may hold it for a moment, or a program that is writing it. */
function* renameOver(disk: Disk, from: string, target: string, beforeEach: () => Soon<void>): Steps<boolean> {
  for (const pause of [...pauses, 0]) {
    yield* take(beforeEach());
    try {
      yield* take(disk.rename(from, target));
      return true;
    } catch (error) {
      if (!held.has(codeOf(error))) throw error;
      if (pause > 0) yield* take(disk.pause(pause));
    }
  }
  return false;
}

/**
 * The target can be written but not replaced. The hidden file stays until the target holds everything too, so the
 * whole content is on the disk at every moment.
 */
function* writeInto(disk: Disk, target: string, pieces: Uint8Array[], whole: string): Steps<void> {
  const file = yield* take(disk.open(target, 'over'));
  try {
    yield* writeWhole(disk, file, pieces);
    yield* take(disk.flush(file));
  } catch (error) {
    throw new CutShort(target, whole, error);
  } finally {
    yield* take(disk.close(file));
  }
}

class CutShort extends Error {
  constructor(target: string, whole: string, cause: unknown) {
    super(tx('没能写完 {target}；完整的内容在 {whole}', { target, whole }), { cause });
  }
}

/** Gives the target its new content whole, or leaves the old one and throws. */
export function* replace(
  disk: Disk,
  target: string,
  content: Content,
  {
    mode,
    time,
    inPlace,
    beforeReplacing = () => {},
    beforeWritingInto = () => {},
    flushesFolder = true,
  }: SaveOptions = {},
): Steps<void> {
  const temporary = temporaryName(target);
  noteFolder(dirname(target));
  try {
    yield* fill(disk, temporary, content, mode === undefined ? yield* take(disk.mode(target)) : mode, time);
    if (!inPlace && (yield* renameOver(disk, temporary, target, beforeReplacing))) {
      if (flushesFolder) yield* take(disk.flushFolder(dirname(target)));
      return;
    }
    if ('copyOf' in content) throw new Error(tx('{target} 正被别的程序占用', { target }));
    yield* take(beforeWritingInto());
    yield* take(beforeReplacing());
    yield* writeInto(disk, target, content, temporary);
    yield* take(disk.remove(temporary));
  } catch (error) {
    if (!(error instanceof CutShort)) yield* tidy(disk, temporary);
    throw error;
  }
}

function* tidy(disk: Disk, path: string): Steps<void> {
  try {
    yield* take(disk.remove(path));
  } catch {}
}
