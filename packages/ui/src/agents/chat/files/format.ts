/*
 * Turns a conversation into the bytes of its JSON file and back, and makes short titles from
 * message text. Parsing checks the outer shape, then splits the content into session fields and
 * the transcript; formatting joins small encoded pieces into one array. SAVED_FIELDS decides in
 * both directions which names are known, and the rest travel in `otherFields`, so they survive a
 * load followed by a save.
 */
import type { Message } from '@lumivane/ai/messages';
import { pickFields, SAVED_FIELDS } from '../model/fields.ts';
import type { ChatMessage, ChatSession } from '../model/types.ts';

const TITLE_LENGTH = 40;
const SLICE_TIME = 8;

export interface ChatFile {
  fields: Partial<ChatSession> & Pick<ChatSession, 'messages' | 'queued'>;
  transcript: Message[] | undefined;
}

const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** Null for what is not the chat file of that id. */
export function parseChatFile(bytes: Uint8Array, chatId: string): ChatFile | null {
  let file: unknown;
  try {
    // `fatal` makes malformed UTF-8 throw, so it ends in null like broken JSON and isn't loaded
    // with replacement characters.
    file = JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes));
  } catch {
    return null;
  }
  if (!isRecord(file)) return null;
  const { id, transcript, ...stored } = file;
  if (id !== chatId || !Array.isArray(stored.messages) || !stored.messages.every(isRecord)) return null;
  if (transcript != null && !(Array.isArray(transcript) && transcript.every(isRecord))) return null;

  // Later code can rely on `text` and `tools`: a missing text becomes '', a number 5 becomes "5",
  // and tools that aren't a list become [].
  const messages = (stored.messages as unknown as ChatMessage[]).map((message) =>
    typeof message.text === 'string' && Array.isArray(message.tools)
      ? message
      : { ...message, text: String(message.text ?? ''), tools: Array.isArray(message.tools) ? message.tools : [] },
  );
  const others = Object.entries(stored).filter(([name]) => !(SAVED_FIELDS as string[]).includes(name));
  const fields = {
    ...pickFields(stored, SAVED_FIELDS),
    messages,
    queued: Array.isArray(stored.queued) ? stored.queued : [],
    otherFields: others.length > 0 ? Object.fromEntries(others) : undefined,
  };
  return { fields, transcript: (transcript ?? undefined) as Message[] | undefined };
}

function* listPieces(name: string, list: readonly unknown[]): Generator<string> {
  yield `,"${name}":[`;
  for (const [index, entry] of list.entries()) yield (index > 0 ? ',' : '') + JSON.stringify(entry);
  yield ']';
}

function* filePieces({ messages, ...session }: ChatSession, transcript: readonly Message[] | null | undefined) {
  // An empty queue becomes undefined, which JSON.stringify leaves out; parsing gives [] again.
  const queued = session.queued.length > 0 ? session.queued.map(({ promoting: _, ...item }) => item) : undefined;
  const fields = { id: session.chatId, ...pickFields(session, SAVED_FIELDS), queued, ...session.otherFields };
  // Without its closing brace, `{"id":"a"}` stays open for the lists, whose pieces start with a
  // comma. That comma is valid because `id` comes before it.
  yield JSON.stringify(fields).slice(0, -1);
  yield* listPieces('messages', messages);
  if (transcript) yield* listPieces('transcript', transcript);
  yield '}\n';
}

/** The short fields stand before the messages. A long conversation is written in slices, between which the page draws. */
export async function formatChatFile(
  session: ChatSession,
  transcript: readonly Message[] | null | undefined,
): Promise<Uint8Array> {
  const { scheduler } = globalThis as { scheduler?: { yield?(): Promise<void> } };
  const encoder = new TextEncoder();
  const parts: Uint8Array[] = [];
  let sliceEnd = performance.now() + SLICE_TIME;
  // The generator reads the lists while this loop runs, across its awaits, so they must not be
  // changed in place meanwhile.
  for (const piece of filePieces(session, transcript)) {
    parts.push(encoder.encode(piece));
    if (performance.now() < sliceEnd) continue;
    await scheduler?.yield?.();
    sliceEnd = performance.now() + SLICE_TIME;
  }
  const bytes = new Uint8Array(parts.reduce((sum, { length }) => sum + length, 0));
  let at = 0;
  for (const part of parts) {
    bytes.set(part, at);
    at += part.length;
  }
  return bytes;
}

/** One line of at most 40 characters. */
export function clipTitle(text: string): string {
  // Spreading splits by code point, so the cut can't halve a surrogate pair: 41 characters become
  // 39 and the ellipsis.
  const characters = [...text.slice(0, 400).replace(/\s+/g, ' ').trim()];
  return characters.length > TITLE_LENGTH ? `${characters.slice(0, TITLE_LENGTH - 1).join('')}…` : characters.join('');
}

/** The beginning of the first thing that the user said. */
export function deriveTitle({ messages, sideBase }: ChatSession): string {
  const said = messages.slice(sideBase).filter(({ role }) => role === 'user');
  const first = said.find(({ text }) => text.trim());
  // With no text in any user message, the first one's skill or card names the chat; otherwise the
  // title is empty.
  return clipTitle(first?.text.trim() ?? said[0]?.skill ?? said[0]?.card ?? '');
}
