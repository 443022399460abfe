/*
 * Maps events to changes of the session: a mark on a question, a toast, restored text or lines in
 * `extensions`. Status and widget lines share that record, so prefixes keep equal keys apart.
 */
import { toast } from '../state/platform.ts';
import type { ChatSession } from '../state/types.ts';
import type { EventKinds, Outcome } from './kinds.ts';

function withLines({ extensions = {} }: ChatSession, key: string, lines: string[]): Outcome {
  if (lines.length > 0) return { extensions: { ...extensions, [key]: lines } };
  // Without lines the entry is removed; if there was none, the outcome is empty and the record
  // isn't replaced.
  const { [key]: gone, ...others } = extensions;
  return gone ? { extensions: others } : {};
}

/** What only Dudor and its extensions tell. */
export const extensionKinds: EventKinds = {
  unsent: {
    inTurn({ messages }) {
      const question = messages.findLast(({ role }) => role === 'user');
      return { messages: messages.map((each) => (each === question ? { ...each, unsent: true } : each)) };
    },
  },
  ext_notify: { anyTime: (_, { text }) => ({ effect: () => toast(text) }) },
  ext_editor: { anyTime: (_, { text }) => ({ restore: text }) },
  ext_status: { anyTime: (session, { key, text }) => withLines(session, `status ${key}`, text ? [text] : []) },
  ext_widget: { anyTime: (session, { key, lines }) => withLines(session, `widget ${key}`, lines) },
};
