import { tx } from '../i18n/index.ts';
import { annotationPath } from './annotations.ts';
import { VaultError } from './errors.ts';
import { nameWithEnding } from './names.ts';
import { baseName, joinPath } from './paths.ts';
import { isGone, isThere, TRIES } from './reading.ts';
import type { VaultFS } from './types.ts';

let lastNamed = 0;

/** The present time as it stands in names of the trash. It never repeats, so two deletions never share a place. */
export function timeName(): string {
  lastNamed = Math.max(Date.now(), lastNamed + 1);
  return new Date(lastNamed).toISOString().replace(/[:.]/g, '-');
}

/** Tries what must not stay half done several times. */
export async function insist(work: () => Promise<void>): Promise<void> {
  for (let tries = 1; ; tries++) {
    try {
      return await work();
    } catch (error) {
      if (tries === TRIES) throw error;
    }
  }
}

export const nameTaken = (name: string): VaultError => new VaultError(tx('已经有叫「{name}」的原文了', { name }));

/** Moves a file or folder, with `anew` onto nothing. A request can fail on its way back, after the work was done. */
export async function move(fs: VaultFS, from: string, to: string, anew = false): Promise<void> {
  try {
    if ((await fs.rename(from, to, anew)) === false) throw nameTaken(baseName(to));
  } catch (error) {
    if (error instanceof VaultError || !(await isGone(fs, from)) || !(await isThere(fs, to))) throw error;
  }
}

/** Moves a source's file together with what is written over it, never onto a file that is there. */
export async function moveSourceFile(fs: VaultFS, from: string, to: string): Promise<void> {
  if (await isThere(fs, to, from)) throw nameTaken(baseName(to));
  const [notes, notesThere] = [annotationPath(from), annotationPath(to)];
  const annotated = await isThere(fs, notes);
  if (annotated) {
    // A source that others removed may have left its notes there.
    if (await isThere(fs, notesThere, notes))
      await move(fs, notesThere, joinPath('.trash', timeName(), baseName(notesThere)));
    await move(fs, notes, notesThere);
  }
  try {
    await move(fs, from, to, true);
  } catch (error) {
    if (annotated) await insist(() => move(fs, notesThere, notes)).catch(() => {});
    throw error;
  }
  // Only earlier versions are at stake, and they stay where they were.
  await moveHistory(fs, from, to).catch(() => {});
}

/** Where a quick note's record and versions lie. It goes by the file's name, which is unique in its set. */
export const noteHistoryFolder = (file: string): string =>
  joinPath(file.split('/')[0] ?? '', '.ai/notes', baseName(file));

/** Has the versions of a quick note follow it from one library path to another. */
export async function moveHistory(fs: VaultFS, from: string, to: string): Promise<void> {
  const [history, there] = [noteHistoryFolder(from), noteHistoryFolder(to)];
  const staysNote = /^[^/]+\/sources\/.+\.md$/i.test(to);
  if (!staysNote || history === there || (await fs.list(history)).length === 0) return;
  const isTaken = history.toLowerCase() !== there.toLowerCase() && (await fs.list(there)).length > 0;
  if (isTaken) await move(fs, there, joinPath('.trash', timeName(), nameWithEnding(baseName(there), ' versions')));
  await move(fs, history, there);
}
