import { readFile, stat } from 'node:fs/promises';
import { type ChatMessage, withAnswers } from '@lumivane/ai/chat';
import type { SetAside } from '@lumivane/core/channels';
import type { Placed, StoredTalk, TalkPorts } from '@lumivane/core/conversations';
import { isRecord, newId } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import type { Sender } from '@lumivane/runtime';
import { sendTo } from '../channels/index.ts';
import { chatFileOf, readChatHeads, readChatTranscript, readFront } from '../chat-list/index.ts';
import { renameInVault, resolveInVault, writeInVault } from '../library/index.ts';
import { versionOf } from '../regular-files/index.ts';

/** A message as its file has it. Most are never parsed here: pages do that. */
export class StoredMessage implements Placed {
  readonly json: Buffer;
  readonly role: unknown;
  readonly cp: unknown;

  constructor(json: Buffer, placed?: Placed) {
    this.json = json;
    const isAnswer = json.toString('latin1', 0, ANSWER.length) === ANSWER;
    const { role, cp }: Placed = placed ?? (isAnswer ? { role: 'assistant' } : JSON.parse(String(json)));
    this.role = role;
    this.cp = cp;
  }

  get text(): unknown {
    return JSON.parse(String(this.json)).text;
  }

  get tools(): unknown {
    return JSON.parse(String(this.json)).tools;
  }
}

const ANSWER = '{"role":"assistant"';

const keep = (message: unknown): StoredMessage =>
  new StoredMessage(Buffer.from(JSON.stringify(message)), message as Placed);

/** The messages with what agents have answered since. */
export const answered = (messages: StoredMessage[], answers: readonly ChatMessage[]): StoredMessage[] =>
  withAnswers(messages, answers, {
    keep,
    read: show,
    hasWidget: ({ json }, id) => json.includes(id),
  });

const show = ({ json }: StoredMessage): ChatMessage => JSON.parse(String(json));

const versionAt = (file: string): Promise<string | null> =>
  stat(file, { bigint: true }).then(versionOf, (error) => {
    if (error.code === 'ENOENT') return null;
    throw error;
  });

async function read(file: string): Promise<(StoredTalk<StoredMessage> & { version: string }) | 'damaged' | null> {
  const version = await versionAt(file);
  if (version === null) return null;
  try {
    const front = await readFront(file);
    if (front) {
      const { id: _, messages: _none, ...fields } = JSON.parse(front.fields);
      const messages = front.places.map(([start, end]) => new StoredMessage(front.json.subarray(start, end)));
      return { version: front.version, fields, messages };
    }
    const { id: _, messages, transcript: _history, ...fields } = JSON.parse(await readFile(file, 'utf8'));
    return Array.isArray(messages) && messages.every(isRecord)
      ? { version, fields, messages: messages.map(keep) }
      : 'damaged';
  } catch (error) {
    if (error instanceof SyntaxError || error instanceof TypeError) return 'damaged';
    throw error;
  }
}

async function storedHistory(file: string): Promise<Uint8Array[] | null> {
  const history = await readChatTranscript(file).catch((error) => {
    if (error.code !== 'ENOENT') throw error;
  });
  return history?.length ? [Buffer.from(JSON.stringify(history))] : null;
}

/** A chat file in pieces: its short fields, then the messages, then the model's history. */
export function chatFileText(
  id: string,
  { fields, messages }: StoredTalk<StoredMessage>,
  history: Uint8Array[] | null,
): Uint8Array[] {
  const comma = Buffer.from(',');
  const list = messages.flatMap(({ json }, at) => (at > 0 ? [comma, json] : [json]));
  return [
    Buffer.from(`${JSON.stringify({ id, ...fields }).slice(0, -1)},"messages":[`),
    Buffer.concat(list),
    Buffer.from(']'),
    ...(history ? [Buffer.from(',"transcript":'), ...history] : []),
    Buffer.from('}\n'),
  ];
}

export const idOf = (key: string): string => key.slice(key.indexOf('::') + 2);

const tellAside = ({ window }: Sender, aside: SetAside): void => {
  if (window) sendTo(window, 'chat:aside', aside);
};

/** What agents know of a conversation: what they have answered last, and the model's history as JSON. */
export type MemoryOf = (key: string) => Promise<{
  answers?: ChatMessage[] | undefined;
  /** Null where there is none. */
  history?: Promise<Uint8Array[] | null>;
}>;

/** How conversations are read from the library's files and written there. */
export const chatFiles = (
  memoryOf: MemoryOf,
): Omit<TalkPorts<StoredMessage, Sender>, 'queue' | 'noteSaid' | 'isRunning' | 'tell'> => ({
  keep,
  show,
  read,
  versionOf: versionAt,
  fileOf: (sender, key) => resolveInVault(chatFileOf(key), sender),
  async stampOf(file) {
    const [head] = await readChatHeads([file]);
    if (!head || head === 'damaged') return 'damaged';
    return typeof head.updated === 'string' ? head.updated : null;
  },
  async write(sender, key, compose, keepsHistory) {
    return writeInVault(sender, chatFileOf(key), async (file) => {
      // The history may not be had when its engine is missing. Then the one in the file stays.
      const memory = await memoryOf(key).catch(() => undefined);
      const history = await memory?.history?.catch(() => undefined);
      const kept = history === undefined || (history === null && keepsHistory) ? await storedHistory(file) : history;
      const content = compose(await versionAt(file));
      const messages = content && answered(content.messages, memory?.answers ?? []);
      return messages && chatFileText(idOf(key), { ...content, messages }, kept);
    });
  },
  async setAside(sender, key) {
    const file = chatFileOf(key);
    const kept = `${file}.damaged-${Date.now()}`;
    await renameInVault(sender, file, kept);
    tellAside(sender, { kept });
  },
  async keepCopy(sender, key) {
    const chat = JSON.parse(await readFile(resolveInVault(chatFileOf(key), sender), 'utf8'));
    const id = newId().slice(0, 8);
    const copy = `${key.slice(0, -idOf(key).length)}${id}`;
    const { title = '' } = chat;
    const text = JSON.stringify({ ...chat, id, title: tx('{title}（另一台设备）', { title }) });
    await writeInVault(sender, chatFileOf(copy), async () => [Buffer.from(`${text}\n`)]);
    tellAside(sender, { title, key: copy });
  },
});
