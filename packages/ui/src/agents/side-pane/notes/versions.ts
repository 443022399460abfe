/*
 * Keeps earlier texts of a note as files in its history folder, each named by a time in
 * milliseconds, so that the name alone gives the order. Saves pass through one queue, because each
 * lists the folder before it picks a name and removes the oldest.
 */
import { noteHistoryFolder, type VaultFS } from '@lumivane/core/library';
import { createQueue } from '@lumivane/core/queue';
import { parseLibraryArg } from '../../pane-tabs/index.ts';

export const KEPT_VERSIONS = 50;

export interface NoteVersion {
  /** The file's name. */
  id: string;
  at: number;
}

const versionPath = (ref: string, id: string) => `${noteHistoryFolder(ref)}/${id}`;

/** Newest first. */
export async function listNoteVersions(fs: VaultFS, ref: string): Promise<NoteVersion[]> {
  // The folder also holds the note's `note.json`, which is no version.
  const files = (await fs.list(noteHistoryFolder(ref))).filter(({ name }) => /^\d+\.md$/.test(name));
  return files.map(({ name }) => ({ id: name, at: Number.parseInt(name, 10) })).sort((a, b) => b.at - a.at);
}

export const readNoteVersion = (fs: VaultFS, ref: string, id: string): Promise<string | null> =>
  fs.readText(versionPath(ref, id));

const inTurn = createQueue();

/** Keeps the text as the newest version, unless it is blank or that already. */
export function saveNoteVersion(fs: VaultFS, ref: string, text: string, time = Date.now()): Promise<void> {
  return inTurn(async () => {
    if (!parseLibraryArg(ref) || text.trim() === '') return;
    const versions = await listNoteVersions(fs, ref);
    const [newest] = versions;
    if (newest && (await readNoteVersion(fs, ref, newest.id)) === text) return;
    // The name is at least one above the newest: with the newest at 1000 and the clock at 990, the
    // file is 1001.md and still sorts first.
    await fs.writeText(versionPath(ref, `${Math.max(time, (newest?.at ?? 0) + 1)}.md`), text);
    // The list dates from before the write, so 49 older versions stay beside the new one.
    await Promise.allSettled(versions.slice(KEPT_VERSIONS - 1).map(({ id }) => fs.remove(versionPath(ref, id))));
  });
}
