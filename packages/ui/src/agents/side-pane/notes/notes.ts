import { tx } from '@lumivane/core/i18n';
import { baseName, nameWithEnding, noteHistoryFolder, type Vault } from '@lumivane/core/library';
import { create } from 'zustand';
import { useAppStore } from '../../../frame/app/index.ts';
import { sessionOf } from '../../chat/index.ts';
import { chatNotesSet, libraryArg, parseLibraryArg } from '../../pane-tabs/index.ts';
import { forgetDraft, openDraft } from './drafts.ts';

export interface NoteRecord {
  /** Session key of the chat that it was made from, and that chat's project. */
  from?: string;
  project?: string;
  created?: string;
  title?: string;
}

const TITLE_LENGTH = 80;

/** By note reference, the records that have been read. */
export const useNoteRecords = create<Record<string, NoteRecord | undefined>>(() => ({}));

const recordPath = (ref: string) => `${noteHistoryFolder(ref)}/note.json`;
const openVault = () => useAppStore.getState().vault;
export const nameOf = (ref: string) => baseName(ref).replace(/\.md$/i, '');

export const noteTitle = (ref: string): string | undefined => useNoteRecords.getState()[ref]?.title;

/** The heading that the text begins with. */
export const headingOf = (text: string): string | undefined =>
  /^\s*#{1,6}[ \t]+(\S.*)/.exec(text)?.[1]?.trim().slice(0, TITLE_LENGTH);

/** A note with unsaved words exists, also when its file was deleted meanwhile. */
export function noteExists(ref: string): boolean {
  const vault = openVault();
  if (!vault) return true;
  return parseLibraryArg(ref) !== undefined && (!vault.lacks(ref) || openDraft(vault, ref)?.saved === false);
}

/** The reference of a note that this window has renamed or moved to another folder. */
export function movedNote(ref: string): string | undefined {
  const now = openVault()?.movedTo(ref) ?? ref;
  if (now === ref || noteExists(ref)) return undefined;
  return /\.md$/i.test(now) && noteExists(now) ? now : undefined;
}

async function readRecord(vault: Vault, ref: string): Promise<NoteRecord> {
  try {
    const stored: object = JSON.parse((await vault.fs.readText(recordPath(ref))) ?? '{}');
    return Object.fromEntries(Object.entries(stored).filter(([, value]) => typeof value === 'string'));
  } catch {
    return {};
  }
}

export async function loadNoteRecords(vault: Vault, refs: string[]): Promise<void> {
  const records = await Promise.all(refs.map(async (ref) => [ref, await readRecord(vault, ref)]));
  useNoteRecords.setState(Object.fromEntries(records));
}

/** A record only sorts and labels its note, so one that can't be written is no failure. */
export async function recordNote(vault: Vault, ref: string, fields: NoteRecord): Promise<void> {
  const stored = await readRecord(vault, ref);
  const record = { ...stored, ...fields };
  useNoteRecords.setState({ [ref]: record });
  const text = JSON.stringify(record, null, 2);
  if (text !== JSON.stringify(stored, null, 2)) await vault.fs.writeText(recordPath(ref), text).catch(() => {});
}

/** Gives the new note's reference. */
export async function createQuickNote(sessionKey?: string): Promise<string> {
  const set = await chatNotesSet();
  const vault = openVault()!;
  const name = vault.freeSourceName(set, `${tx('小笔记')}.md`);
  const { path } = await vault.addSource(set, name, (file) => vault.fs.writeText(file, `# ${nameOf(file)}\n`));
  const ref = libraryArg(set, path);
  forgetDraft(vault, ref);
  // The versions of an earlier note of this name are not this one's.
  if ((await vault.fs.list(noteHistoryFolder(ref))).length > 0) {
    await vault.fs.rename(
      noteHistoryFolder(ref),
      `.trash/${nameWithEnding(`${set} ${nameOf(ref)}`, ` ${Date.now()}`)}`,
    );
  }
  const { project } = sessionOf(sessionKey ?? '');
  await recordNote(vault, ref, { from: sessionKey, project, created: new Date().toISOString(), title: nameOf(ref) });
  return ref;
}
