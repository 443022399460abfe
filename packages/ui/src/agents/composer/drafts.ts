import { hashText } from '@lumivane/ai/messages';
import { newId } from '@lumivane/core/formats';
import { create } from 'zustand';
import { useLibraryMark } from '../../frame/app/index.ts';
import { type ImageData, onChatLoaded, sessionOf } from '../chat/index.ts';
import {
  dropReturned,
  dropSentText,
  followKeptTexts,
  type Kept,
  keepReturned,
  keepText,
  keptReturned,
  keptText,
  type Returned,
  showKeptTexts,
  takeOrphanedText,
} from './kept-drafts.ts';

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

/** A draft with the parts of its text. */
interface Box extends Draft {
  returned: Returned[];
  typed: Kept;
}

const BLANK: Box = { text: '', attachments: [], returned: [], typed: { text: '' } };
const useDrafts = create<Record<string, Box | undefined>>(() => ({}));

const boxOf = (key: string): Box => useDrafts.getState()[key] ?? BLANK;
export const draftOf = (key: string): Draft => boxOf(key);
export const useDraft = <T>(key: string, select: (draft: Draft) => T): T =>
  useDrafts((drafts) => select(drafts[key] ?? BLANK));
export const isBlank = ({ text, attachments }: Draft): boolean => text.trim() === '' && attachments.length === 0;

const isWritten = ({ text }: { text: string }): boolean => text.trim() !== '';
const joined = (...parts: { text: string }[]): string =>
  parts
    .filter(isWritten)
    .map(({ text }) => text)
    .join('\n\n');

function textOf({ returned, typed }: Pick<Box, 'returned' | 'typed'>): Pick<Draft, 'text' | 'id'> {
  if (returned.length === 0) return typed;
  const parts = [...returned, typed].filter(isWritten);
  return { text: joined(...parts), id: hashText(parts.map(({ id }) => id).join()) };
}

function show(key: string, patch: Partial<Omit<Box, 'text' | 'id'>>): void {
  const former = boxOf(key);
  const box = { ...former, caret: undefined, ...patch };
  const { text, id } = textOf(box);
  // Who is writing goes on behind the same word, whatever comes in front of it.
  if (!patch.typed && former.caret !== undefined) box.caret = former.caret + text.length - former.text.length;
  useDrafts.setState({ [key]: { ...box, text, id } });
}

/** After a kill the device's storage may still have what was sent right before, and that would be said twice. */
function dropSent(key: string): void {
  const { id, returned, typed } = boxOf(key);
  const { messages, queued } = sessionOf(key);
  if (!id || ![...messages.map(({ cp }) => cp), ...queued.map((item) => item.id)].includes(id)) return;
  dropReturned(returned);
  show(key, { typed: dropSentText(key, typed.id) ?? { text: '' }, returned: [] });
}

let following = false;

/** Brings back the texts that earlier pages left unsent. */
function recallDrafts(): void {
  if (following) return;
  following = true;
  const showReturned = (key: string) => show(key, { returned: keptReturned(key) });
  function showTyped(key: string, { text, id }: Kept, former: string): void {
    const { typed, returned } = boxOf(key);
    // What is typed here at the same moment stays.
    if ([former, ''].includes(typed.text.trim() && typed.text)) show(key, { typed: { text, id } });
    // It may stand in the typed text by now.
    if (returned.length > 0) showReturned(key);
  }
  showKeptTexts(showTyped, showReturned);
  followKeptTexts(showTyped, showReturned);
  onChatLoaded(dropSent);
  // The other library has conversations of the same keys.
  useLibraryMark.subscribe(() => {
    useDrafts.setState({}, true);
    showKeptTexts(showTyped, showReturned);
  });
}

/** The same for a conversation that shows now, and which may be a new one. */
export async function recallDraft(key: string): Promise<void> {
  recallDrafts();
  dropSent(key);
  const text = isBlank(draftOf(key)) && (await takeOrphanedText(key));
  if (text) returnDraft(key, { text, attachments: [] });
}

export function setDraftText(key: string, text: string, caret?: number): void {
  const { returned } = boxOf(key);
  const typed = { text, id: newId() };
  show(key, { typed, returned: [], caret });
  keepText(key, text, typed.id);
  dropReturned(returned);
}

export function dropDraft(key: string): void {
  useDrafts.setState({ [key]: undefined });
  keepText(key, '');
  dropReturned(keptReturned(key));
}

/** Takes what shows here. What another window has put into the box meanwhile stays there. */
export function takeDraft(key: string): Draft {
  const { text, attachments, id, returned, typed } = boxOf(key);
  useDrafts.setState({ [key]: undefined });
  dropReturned(returned);
  const left = dropSentText(key, typed.id);
  if (left) show(key, { typed: left });
  return { text, attachments, id };
}

/** Puts something back, in front of what has been typed since. */
export function returnDraft(key: string, { text, attachments }: Draft): void {
  if (attachments.length > 0) show(key, { attachments: [...attachments, ...draftOf(key).attachments] });
  if (text.trim() === '') return;
  if (keepReturned(key, text)) show(key, { returned: keptReturned(key) });
  else setDraftText(key, joined({ text }, draftOf(key)));
}

/** Whether it stands in the box, whatever this window has heard of that. */
export function isInBox(key: string, text: string): boolean {
  const box = joined(...keptReturned(key), { text: keptText(key) ?? '' });
  return `\n\n${box}\n\n`.includes(`\n\n${text}\n\n`);
}

let made = 0;
export const newAttachment = (fields: Omit<Attachment, 'id'>): Attachment => ({ id: ++made, ...fields });

export const addAttachments = (key: string, added: Attachment[]): void =>
  show(key, { attachments: [...draftOf(key).attachments, ...added] });

export const removeAttachment = (key: string, id: number): void =>
  show(key, { attachments: draftOf(key).attachments.filter((attachment) => attachment.id !== id) });
