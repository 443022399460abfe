/*
 * Turns the notes attached to a chat message into one text for the model. Each reference is first
 * followed to where the note lies now, then its text is taken from the open draft or the file and
 * wrapped in a sentence and a tag. The notes are read at the same time, but their blocks keep the
 * order of the list.
 */
import { mt } from '@lumivane/core/i18n';
import { useAppStore } from '../../../frame/app/index.ts';
import type { AttachedNote } from '../../chat/index.ts';
import { parseLibraryArg } from '../../pane-tabs/index.ts';
import { fullPath } from '../full-path.ts';
import { openDraft, readNote } from './drafts.ts';
import { movedNote } from './notes.ts';

export const MOST_NOTE_LENGTH = 40_000;

const ESCAPES: Record<string, string> = { '&': '&amp;', '"': '&quot;', '<': '&lt;', '>': '&gt;' };

/** The note's text with what was just typed, which is saved first. Null when it can't be read. */
export async function currentNoteText(ref: string): Promise<string | null> {
  const { vault } = useAppStore.getState();
  if (!vault || !parseLibraryArg(ref)) return null;
  const draft = openDraft(vault, ref);
  // A failed save does not throw, so the draft is asked again below: if it is still unsaved, its
  // own text is given instead of the older one in the file.
  if (draft?.saved === false) await draft.save();
  return draft?.saved === false ? draft.value : readNote(vault, ref).catch(() => null);
}

function describe(title: string, text: string, path: string | undefined): string {
  // The cut counts UTF-16 units and can split a surrogate pair; `toWellFormed` replaces the half
  // that is left.
  const shown = text.length > MOST_NOTE_LENGTH ? `${text.slice(0, MOST_NOTE_LENGTH).toWellFormed()}\n…` : text;
  const sentence = mt(
    `（用户附上了随手笔记「${title}」${path ? `，文件在 ${path}` : ''}。笔记全文：）`,
    `(The user attached the note "${title}"${path ? `, stored at ${path}` : ''}. Full text:)`,
  );
  return `${sentence}\n<note title="${title.replace(/[&"<>]/g, (sign) => ESCAPES[sign]!)}">\n${shown}\n</note>`;
}

/** The text by which attached notes reach the model. Those that can't be read are left out. */
export async function notesAsContext(notes: readonly AttachedNote[]): Promise<string | undefined> {
  const library = await useAppStore
    .getState()
    .platform?.currentVault()
    .catch(() => null);
  const described = await Promise.all(
    notes.map(async ({ ref: attached, title }) => {
      const ref = movedNote(attached) ?? attached;
      const text = await currentNoteText(ref);
      // Null and an empty text both become an empty array, which `flat` drops, so no blank block
      // is joined.
      return text ? describe(title, text, library ? fullPath(library, ref) : undefined) : [];
    }),
  );
  return described.flat().join('\n\n') || undefined;
}
