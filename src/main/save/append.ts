import { dirname } from 'node:path';
import type { Disk } from './disk.ts';
import { writeWhole } from './replace.ts';
import { type Steps, take } from './steps.ts';

const LINE_FEED = 10;

/** Adds lines to a file. A line that a crash has torn stays a line of its own, so that the new ones can be read. */
export function* append(disk: Disk, path: string, lines: readonly string[]): Steps<void> {
  if (lines.length === 0) return;
  const file = yield* take(disk.open(path, 'end'));
  let size = 0;
  try {
    size = yield* take(disk.size(file));
    const torn = size > 0 && (yield* take(disk.lastByte(file))) !== LINE_FEED;
    const bytes = Buffer.from(`${torn ? '\n' : ''}${lines.join('\n')}\n`);
    try {
      yield* writeWhole(disk, file, [bytes]);
      if ((yield* take(disk.size(file))) !== size + bytes.length)
        throw Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC' });
      yield* take(disk.flush(file));
    } catch (error) {
      try {
        yield* take(disk.cut(path, size));
      } catch {}
      throw error;
    }
  } finally {
    yield* take(disk.close(file));
  }
  if (size === 0) yield* take(disk.flushFolder(dirname(path)));
}
