import { dirname } from 'node:path';
import type { Disk } from './disk.ts';
import { writeWhole } from './replace.ts';
import { type Steps, take } from './steps.ts';

const LINE_FEED = 10;

/** Lines that are not yet known to stay, or that the disk would not take back, and where they begin. */
interface Rest {
  from: number;
  bytes: Buffer;
}

/** Gives the function that adds lines to a file. What fails leaves none of them, at the latest once lines are added again. */
export function createAppend() {
  const rests = new Map<string, Rest>();

  /** Leaves alone what others have written there, as on a disk that was away. Answers the file's size. */
  function* cutRest(disk: Disk, path: string, file: number): Steps<number> {
    const size = yield* take(disk.size(file));
    const rest = rests.get(path);
    const isThere =
      rest !== undefined &&
      size > rest.from &&
      rest.bytes.subarray(0, size - rest.from).equals(yield* take(disk.end(file, rest.from, size)));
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
      size = yield* cutRest(disk, path, file);
      const torn = size > 0 && (yield* take(disk.end(file, size - 1, size)))[0] !== LINE_FEED;
      const bytes = Buffer.from(`${torn ? '\n' : ''}${lines.join('\n')}\n`);
      isFlushed = !isPassing || size === 0;
      rests.set(path, { from: size, bytes });
      try {
        yield* writeWhole(disk, file, [bytes]);
        if ((yield* take(disk.size(file))) < size + bytes.length)
          throw Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC' });
        if (isFlushed) yield* take(disk.flush(file));
      } catch (error) {
        try {
          yield* cutRest(disk, path, file);
        } catch {}
        throw error;
      }
    } finally {
      // Some network drives tell only now that they have no room.
      yield* take(disk.close(file));
    }
    rests.delete(path);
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
