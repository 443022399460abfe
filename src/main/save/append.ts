import { dirname } from 'node:path';
import type { Disk } from './disk.ts';
import { writeWhole } from './replace.ts';
import { type Steps, take } from './steps.ts';

const LINE_FEED = 10;

/** Where failed lines begin that the disk would not take back, and how far they can reach. */
interface Rest {
  from: number;
  to: number;
}

/** Gives the function that adds lines to a file. What fails leaves none of them, at the latest once lines are added again. */
export function createAppend() {
  const rests = new Map<string, Rest>();
  /** Sizes of the files that end with whole lines of ours. */
  const ends = new Map<string, number>();

  function* cutRest(disk: Disk, path: string, size: number): Steps<number> {
    const rest = rests.get(path);
    const isThere = rest !== undefined && size > rest.from && size <= rest.to;
    if (isThere) yield* take(disk.cut(path, rest.from));
    rests.delete(path);
    return isThere ? rest.from : size;
  }

  /**
   * A line that a crash has torn stays a line of its own, so that the new ones can be read. Answers whether the file was
   * flushed: with `isPassing` only a new one is, since lines that others rely on would be lost with it.
   */
  return function* append(disk: Disk, path: string, lines: readonly string[], isPassing = false): Steps<boolean> {
    if (lines.length === 0) return false;
    const file = yield* take(disk.open(path, 'end'));
    let size = 0;
    let isFlushed = false;
    try {
      size = yield* cutRest(disk, path, yield* take(disk.size(file)));
      const torn = size > 0 && size !== ends.get(path) && (yield* take(disk.lastByte(file))) !== LINE_FEED;
      const bytes = Buffer.from(`${torn ? '\n' : ''}${lines.join('\n')}\n`);
      isFlushed = !isPassing || size === 0;
      try {
        yield* writeWhole(disk, file, [bytes]);
        if ((yield* take(disk.size(file))) !== size + bytes.length)
          throw Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC' });
        if (isFlushed) yield* take(disk.flush(file));
        ends.set(path, size + bytes.length);
      } catch (error) {
        try {
          yield* take(disk.cut(path, size));
        } catch {
          rests.set(path, { from: size, to: size + bytes.length });
        }
        throw error;
      }
    } finally {
      yield* take(disk.close(file));
    }
    if (size === 0) yield* take(disk.flushFolder(dirname(path)));
    return isFlushed;
  };
}

/** Resolves when all that was written to a file has reached the disk. */
export function* flushFile(disk: Disk, path: string): Steps<void> {
  const file = yield* take(disk.open(path, 'old'));
  try {
    yield* take(disk.flush(file));
  } finally {
    yield* take(disk.close(file));
  }
}
