import { glyphShortcuts, inOwnLanguage, sourceText } from '@lumivane/core/i18n';
import type { ChatMessage } from './types.ts';

type Remarks = Pick<ChatMessage, 'note' | 'noteSource'>;

const BETWEEN = ' · ';

/** An answer's failure in this device's words, with what others need to tell it in theirs. */
export function failure(error: string): Pick<ChatMessage, 'error' | 'errInfo'> {
  const source = sourceText(error);
  return source === undefined ? { error } : { error, errInfo: { source } };
}

/** A remark under an answer, after those that it has, with what other devices need to tell it in their language. */
export function remark(text: string, { note, noteSource = note }: Remarks = {}): Remarks {
  const joined = (...parts: (string | undefined)[]) => parts.filter(Boolean).join(BETWEEN);
  return { note: joined(note, glyphShortcuts(text)), noteSource: joined(noteSource, sourceText(text) ?? text) };
}

/** An answer's remarks in this device's language. */
export const remarksOf = ({ note = '', noteSource = note }: Remarks): string =>
  note &&
  noteSource
    .split(BETWEEN)
    .map((part) => glyphShortcuts(inOwnLanguage(part)))
    .join(BETWEEN);
