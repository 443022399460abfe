import type { ChatPart } from '@lumivane/core/channels';
import type { Message } from '../messages/index.ts';
import { pickFields, SAVED_FIELDS } from './fields.ts';
import { isRecord, mendChat } from './shape.ts';
import type { ChatMessage, ChatSession } from './types.ts';

const TITLE_LENGTH = 40;

export interface ChatFile {
  fields: Partial<ChatSession> & Pick<ChatSession, 'messages' | 'queued'>;
  transcript: Message[] | undefined;
  /** The file asks for a permission level that was not chosen on this device, and got the default one. */
  foreignLevel?: boolean;
}

const withAllParts = (messages: ChatMessage[]): ChatMessage[] =>
  messages.map((message) =>
    typeof message.text === 'string' && Array.isArray(message.tools)
      ? message
      : { ...message, text: String(message.text ?? ''), tools: Array.isArray(message.tools) ? message.tools : [] },
  );

/** Messages as a file has them, in the form in which pages show them. */
export function mendMessages(messages: unknown[]): ChatMessage[] {
  const chat = { messages };
  mendChat(chat);
  return withAllParts(chat.messages as ChatMessage[]);
}

const OF_QUESTIONS = ['text', 'auto', 'skill', 'sent', 'images', 'files', 'card', 'notes', 'chips', 'via'];

/** A message of the user's. Whoever sends it may add nothing that speaks for an agent, or that nobody sees. */
export function questionFrom(given: object, cp: string): ChatMessage {
  const said = Object.entries(given).filter(([name, value]) => OF_QUESTIONS.includes(name) && value !== undefined);
  return mendMessages([{ ...Object.fromEntries(said), role: 'user', tools: [], cp }])[0]!;
}

const utf8 = new TextDecoder('utf-8', { fatal: true });

/** Null for what is not the chat file of that id. */
export function parseChatFile(content: Uint8Array | ChatPart, chatId: string): ChatFile | null {
  let file: unknown;
  try {
    if (content instanceof Uint8Array) file = JSON.parse(utf8.decode(content));
    else {
      const messages = content.messages.flatMap((piece) => JSON.parse(`[${utf8.decode(piece)}]`));
      file = { ...JSON.parse(content.fields), messages };
    }
  } catch {
    return null;
  }
  if (!isRecord(file)) return null;
  const { id, transcript, ...stored } = file;
  if (id !== chatId || !Array.isArray(stored.messages) || !stored.messages.every(isRecord)) return null;
  if (transcript != null && !(Array.isArray(transcript) && transcript.every(isRecord))) return null;

  mendChat(stored);
  const messages = withAllParts(stored.messages as unknown as ChatMessage[]);
  const others = Object.entries(stored).filter(([name]) => !(SAVED_FIELDS as string[]).includes(name));
  const fields = {
    ...pickFields(stored, SAVED_FIELDS),
    messages,
    queued: Array.isArray(stored.queued) ? stored.queued : [],
    otherFields: others.length > 0 ? Object.fromEntries(others) : undefined,
  };
  return { fields, transcript: (transcript ?? undefined) as Message[] | undefined };
}

/** One line of at most 40 characters. */
export function clipTitle(text: string): string {
  const characters = [...text.slice(0, 400).replace(/\s+/g, ' ').trim()];
  return characters.length > TITLE_LENGTH ? `${characters.slice(0, TITLE_LENGTH - 1).join('')}…` : characters.join('');
}

/** The beginning of the first thing that the user said. */
export function deriveTitle({ messages, sideBase }: ChatSession): string {
  const said = messages.slice(sideBase).filter(({ role }) => role === 'user');
  const first = said.find(({ text }) => text.trim());
  return clipTitle(first?.text.trim() ?? said[0]?.skill ?? said[0]?.card ?? '');
}
