import { lstatSync, readdirSync, readlinkSync } from 'node:fs';
import type { Disk } from '@lumivane/ai/guard';
import { gitIsMisled, trackedFiles } from './repository.ts';

function orNull<T>(look: () => T): T | null {
  try {
    return look();
  } catch {
    return null;
  }
}

/** This computer's files, as far as the guard needs to see where a path leads. */
export const disk: Disk = {
  readLink: (path) =>
    orNull(() => (lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink() ? readlinkSync(path) : null)),
  list: (folder) => orNull(() => readdirSync(folder)),
  gitIsMisled,
  trackedFiles,
};
