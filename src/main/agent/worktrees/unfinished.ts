// The working copies whose subagents are at work. Kept in a file, since nobody else knows of them after a kill.
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { isRecord } from '@lumivane/core/formats';
import { getFolder } from '@lumivane/runtime';
import { type GitCtx, holdsWork, removeCopy } from '../../git/index.ts';
import { saveFileNow } from '../../save/index.ts';

export interface UnfinishedCopy {
  top: GitCtx;
  folder: string;
  branch: string;
  /** The commit from which it was made. */
  base: string;
}

const file = () => join(getFolder('userData'), 'unfinished-copies.json');

function readList(): UnfinishedCopy[] {
  try {
    const stored: unknown = JSON.parse(readFileSync(file(), 'utf8'));
    return Array.isArray(stored) ? stored.filter((copy) => isRecord(copy) && isRecord(copy.top)) : [];
  } catch {
    return [];
  }
}

let list: UnfinishedCopy[] | undefined;

function change(next: (before: UnfinishedCopy[]) => UnfinishedCopy[]): void {
  list = next(list ?? readList());
  try {
    saveFileNow(file(), JSON.stringify(list));
  } catch (error) {
    console.warn('[git]', (error as Error).message);
  }
}

export const rememberCopy = (copy: UnfinishedCopy): void => change((before) => [...before, copy]);

export const forgetCopy = ({ folder }: UnfinishedCopy): void =>
  change((before) => before.filter((copy) => copy.folder !== folder));

/** Removes a copy, unless that would lose work. */
export async function clearCopy({ top, base, ...copy }: UnfinishedCopy): Promise<boolean> {
  if (await holdsWork(top, copy, base)) return false;
  await removeCopy(top, copy).catch(() => {});
  return true;
}

/** Clears the copies of an earlier run that was killed. Only the first call in a run does anything. */
export async function clearLostCopies(): Promise<void> {
  if (list) return;
  list = readList();
  for (const copy of [...list]) {
    // Its disk may only be unplugged.
    if (!existsSync(copy.top.cwd)) continue;
    await clearCopy(copy);
    forgetCopy(copy);
  }
}
