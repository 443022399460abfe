import { create } from 'zustand';
import type { ImageData } from '../chat/index.ts';

export interface Attachment {
  id: number;
  kind: 'image' | 'file';
  name: string;
  /** What the user has handed over, until it is stored. */
  file?: File;
  /** Where it lies once stored: a picture in the chat's collection, a file in the project. */
  path?: string;
  /** A stored picture as the model gets it, where that is still known. */
  data?: ImageData;
}

/** What a conversation's composer holds. It stays while other conversations show. */
export interface Draft {
  text: string;
  attachments: Attachment[];
}

const BLANK: Draft = { text: '', attachments: [] };
const useDrafts = create<Record<string, Draft | undefined>>(() => ({}));

export const draftOf = (key: string): Draft => useDrafts.getState()[key] ?? BLANK;
export const useDraft = <T>(key: string, select: (draft: Draft) => T): T =>
  useDrafts((drafts) => select(drafts[key] ?? BLANK));
export const isBlank = ({ text, attachments }: Draft): boolean => text.trim() === '' && attachments.length === 0;

const change = (key: string, patch: Partial<Draft>) => useDrafts.setState({ [key]: { ...draftOf(key), ...patch } });

export const setDraftText = (key: string, text: string): void => change(key, { text });
export const dropDraft = (key: string): void => useDrafts.setState({ [key]: undefined });

export function takeDraft(key: string): Draft {
  const draft = draftOf(key);
  dropDraft(key);
  return draft;
}

/** Puts something back, in front of what has been typed since. */
export function returnDraft(key: string, earlier: Draft): void {
  const { text, attachments } = draftOf(key);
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

/** The conversation whose composer takes the focus as soon as it shows. */
export const useFocusRequest = create<{ key: string | null }>(() => ({ key: null }));
export const focusComposer = (key: string): void => useFocusRequest.setState({ key });
