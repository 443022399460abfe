import { basename } from 'node:path';
import type { ScheduledTask } from '@lumivane/core/channels';
import { identityOfFolder } from '../regular-files/index.ts';

export const libraryAt = (path: string): NonNullable<ScheduledTask['library']> => ({
  path,
  folder: identityOfFolder(path),
});

/** A library whose folder was moved or renamed is still the same. */
export function runsIn(root: string, { library }: ScheduledTask): boolean {
  if (!library || library.path === root) return true;
  return library.folder !== '' && library.folder === identityOfFolder(root);
}

/** As pages show it while that library is open. */
export const seenFrom = (root: string, task: ScheduledTask): ScheduledTask =>
  runsIn(root, task) ? task : { ...task, elsewhere: basename(task.library!.path) };
