/*
 * Lets the guard look at the file system without failing: a look made here that throws gives null.
 */
import { lstatSync, readdirSync, readlinkSync } from 'node:fs';
import type { Disk } from '@lumivane/ai/guard';
import { realOf } from '../../workspace/index.ts';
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
  // With `throwIfNoEntry: false` a missing path gives undefined, so it ends as null like a plain
  // file.
  readLink: (path) =>
    orNull(() => (lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink() ? readlinkSync(path) : null)),
  ownName: realOf,
  list: (folder) => orNull(() => readdirSync(folder)),
  // `isDirectory()` is false for a link, so links are let in separately.
  folders: (folder) =>
    orNull(() =>
      readdirSync(folder, { withFileTypes: true })
        .filter((entry) => entry.isDirectory() || entry.isSymbolicLink())
        .map(({ name }) => name),
    ),
  gitIsMisled,
  trackedFiles,
};
