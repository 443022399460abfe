import { readFile, stat } from 'node:fs/promises';
import { basename } from 'node:path';
import { type AnswerPorts, type ChatMessage, limitChange, mendChat, mendMessages } from '@lumivane/ai/chat';
import type { SetAside } from '@lumivane/core/channels';
import type { Placed, StoredTalk, TalkPorts } from '@lumivane/core/conversations';
import { isRecord, newId } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import type { Sender } from '@lumivane/runtime';
import { sendTo } from '../channels/index.ts';
import { chatFileOf, readChatTranscript, readFront } from '../chat-list/index.ts';
import { renameInVault, resolveInVault, writeInVault } from '../library/index.ts';
import { versionOf } from '../regular-files/index.ts';
import { noteStored } from './stored.ts';

const ANSWER = '{"role":"assistant"';

/** In the form that pages know: others may have written it. */
const mended = (message: unknown): ChatMessage => mendMessages([message])[0]!;

/** A message as its file has it, or as it was said. Most are never parsed here: pages do that. */
export class StoredMessage implements Placed {
  readonly role: unknown;
  readonly cp: unknown;
  #json: Buffer | undefined;
  #message: ChatMessage | undefined;

  constructor(from: Buffer | object) {
    if (!Buffer.isBuffer(from)) this.#message = from as ChatMessage;
    else this.#json = from;
    const isAnswer = this.#json?.toString('latin1', 0, ANSWER.length) === ANSWER;
    const { role, cp }: Placed = isAnswer ? { role: 'assistant' } : this.message;
    this.role = role;
    this.cp = cp;
  }

  get json(): Buffer {
    this.#json ??= Buffer.from(JSON.stringify(this.#message));
    return this.#json;
  }

  get message(): ChatMessage {
    this.#message ??= mended(JSON.parse(String(this.#json)));
    return this.#message;
  }

  get text(): unknown {
    return this.message.text;
  }

  get tools(): unknown {
    return this.message.tools;
  }
}

/** How messages are read here, and made. */
export const stored: Pick<AnswerPorts<StoredMessage>, 'read' | 'keep' | 'mentions'> = {
  read: ({ message }) => message,
  keep: (message) => new StoredMessage(message as object),
  mentions: ({ json }, id) => json.includes(id),
};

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
    const { id, messages, transcript: _, ...fields } = JSON.parse(front?.fields ?? (await readFile(file, 'utf8')));
    mendChat(fields);
    if (id !== basename(file, '.json') || !Array.isArray(messages) || !messages.every(isRecord)) return 'damaged';
    const all = front
      ? front.places.map(([start, end]) => new StoredMessage(front.json.subarray(start, end)))
      : messages.map((each) => new StoredMessage(mended(each)));
    return { version: front?.version ?? version, fields, messages: all };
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

/**
 * Resolves when the conversation has all that its model has said, with what then takes the model's history of that same
 * moment as JSON, null where there is none. Fails where its engine is missing.
 */
export type HistoryOf = (key: string) => Promise<() => Promise<Uint8Array[] | null>>;

/** How conversations are read from the library's files and written there. */
export const chatFiles = (
  historyOf: HistoryOf,
): Omit<TalkPorts<StoredMessage, Sender>, 'queue' | 'noteSaid' | 'catchUp' | 'recall' | 'tell'> => ({
  limit: limitChange,
  reading: { ...stored, keep: (message) => stored.keep(mended(message)) },
  read,
  versionOf: versionAt,
  fileOf: (sender, key) => resolveInVault(chatFileOf(key), sender),
  async write(sender, key, compose, remembers) {
    let content: StoredTalk<StoredMessage> | null;
    const written = await writeInVault(sender, chatFileOf(key), async (file) => {
      const version = await versionAt(file);
      const takeHistory = remembers ? await historyOf(key).catch(() => undefined) : undefined;
      // At one moment: after a crash the model shall know what the user has read, and no more.
      const taken = takeHistory?.().catch(() => undefined);
      content = compose(version);
      const history = await taken;
      // Where it can't be had, the one in the file stays.
      const kept = history === undefined ? await storedHistory(file) : history;
      return content && (await versionAt(file)) === version ? chatFileText(idOf(key), content, kept) : null;
    });
    if (written !== null) noteStored(content!);
    return written;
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
