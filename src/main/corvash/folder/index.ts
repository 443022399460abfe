import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { getFolder } from '@lumivane/runtime';
import { namesIn } from '../../regular-files/index.ts';

const TURN_FILE = /^(?:mcp-tok-[0-9a-f]{16}|claude-(?:mcp-)?[0-9a-f]{16}\.json|img-\d+-\d+\.(?:png|webp|gif|jpg))$/;

/** A place in the hub's own folder, which may not exist yet. */
export const hubPath = (...names: string[]): string => join(getFolder('userData'), 'corvash', ...names);

/** Removes the files of turns that a crash has left, and tells how many. No turn may be running. */
export function sweepRunDir(folder: string): number {
  let count = 0;
  for (const name of (namesIn(folder) ?? []).filter((each) => TURN_FILE.test(each))) {
    try {
      rmSync(join(folder, name));
      count++;
    } catch {}
  }
  return count;
}
