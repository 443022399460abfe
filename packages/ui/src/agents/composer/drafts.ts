import { newId } from '@lumivane/core/formats';
import { create } from 'zustand';
import type { ImageData } from '../chat/index.ts';
import { followKeptTexts, keepText, keptText, takeOrphanedText } from './kept-drafts.ts';

export interface Attachment {
  id: number;
  kind: 'image' | 'file' | 'note';
  name: string;
  /** What the user has handed over, until it is stored. */
  file?: File;
  /** Where it lies once stored: a picture in the chat's collection, a file in the project, a note in the library. */
  path?: string;
  /** A stored picture as the model gets it, where that is still known. */
  data?: ImageData;
}

/** What a conversation's composer holds. It stays while other conversations show, and its text beyond the page. */
export interface Draft {
  text: string;
  attachments: Attachment[];
  /** Changes with the text, and is the same in all windows that show it: sent from two at once, it is one message. */
  id?: string | undefined;
  /** Where the last change of the text ended; its end unless given. */
  caret?: number;
}

const BLANK: Draft = { text: '', attachments: [] };
const useDrafts = create<Record<string, Draft | undefined>>(() => ({}));

export const draftOf = (key: string): Draft => useDrafts.getState()[key] ?? BLANK;
export const useDraft = <T>(key: string, select: (draft: Draft) => T): T =>
  useDrafts((drafts) => select(drafts[key] ?? BLANK));
export const isBlank = ({ text, attachments }: Draft): boolean => text.trim() === '' && attachments.length === 0;

const show = (key: string, patch: Partial<Draft>) =>
  useDrafts.setState({ [key]: { ...draftOf(key), caret: undefined, ...patch } });

let following = false;

/** Brings back the texts that earlier pages left unsent. */
function recallDrafts(): void {
  if (following) return;
  following = true;
  followKeptTexts((key, { text, id }, former) => {
    // What is typed here at the same moment stays.
    if ([former, ''].includes(draftOf(key).text.trim() && draftOf(key).text)) show(key, { text, id });
  });
}

/** The same for a conversation that shows now, and which may be a new one. */
export async function recallDraft(key: string): Promise<void> {
  recallDrafts();
  const text = isBlank(draftOf(key)) && (await takeOrphanedText(key));
  if (text) returnDraft(key, { text, attachments: [] });
}

function change(key: string, patch: Partial<Draft>): void {
  const id = patch.text === undefined ? draftOf(key).id : newId();
  show(key, { ...patch, id });
  if (patch.text !== undefined) keepText(key, patch.text, id);
}

export const setDraftText = (key: string, text: string, caret?: number): void => change(key, { text, caret });

export function dropDraft(key: string): void {
  useDrafts.setState({ [key]: undefined });
  keepText(key, '');
}

export function takeDraft(key: string): Draft {
  const draft = draftOf(key);
  dropDraft(key);
  return draft;
}

/** Puts something back, in front of what has been typed since. */
export function returnDraft(key: string, earlier: Draft): void {
  const { text: shown, attachments } = draftOf(key);
  // Another window may have put something back at the same moment.
  const text = keptText(key) ?? shown;
  change(key, {
    text: [earlier.text, text].filter((part) => part.trim() !== '').join('\n\n'),
    attachments: [...earlier.attachments, ...attachments],
  });
}

let made = 0;
export const newAttachment = (fields: Omit<Attachment, 'id'>): Attachment => ({ id: ++made, ...fields });

export const addAttachments = (key: string, added: Attachment[]): void =>
  change(key, { attachments: [...draftOf(key).attachments, ...added] });

export const removeAttachment = (key: string, id: number): void =>
  change(key, { attachments: draftOf(key).attachments.filter((attachment) => attachment.id !== id) });
