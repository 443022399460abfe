import type { ChatMessage } from '@lumivane/ai/chat';
import type { ChatPart } from '@lumivane/core/channels';
import { createTalks, type StoredTalk, type Waiting } from '@lumivane/core/conversations';
import type { Sender } from '@lumivane/runtime';
import { broadcast, handle, sendTo, tellOthers } from '../channels/index.ts';
import { currentVaultRoot } from '../library/index.ts';
import { windowCount } from '../window-list/index.ts';
import { createEarlierPages } from './earlier-pages.ts';
import { answered, chatFiles, idOf, type MemoryOf, type StoredMessage } from './files.ts';
import { createWaiting } from './waiting.ts';

/** A page saves what it says within a few seconds. Later it is gone. */
const LEFT_PAUSE = 10_000;
/** At the end of a turn it does so at once. */
const ENDED_PAUSE = 1000;
/** Pages parse a list faster in parts. */
const PIECE = 100;

interface Agents {
  memoryOf: MemoryOf;
  isRunning(key: string): boolean;
  /** Whether the model has had a message. */
  isHeard(key: string, id: string): boolean;
  /** Whether the agent has given it back. */
  isWithdrawn(key: string, id: string): boolean;
  /** The same, but for a shell: that goes on by itself, and its own page tells. */
  isAnswering(key: string): boolean;
}

let agents: Agents = {
  memoryOf: async () => ({}),
  isRunning: () => false,
  isHeard: () => false,
  isWithdrawn: () => false,
  isAnswering: () => false,
};

/** Lets the agents add to each chat file what their model remembers, and tell which of them are at work. */
export function provideAgents(provided: Agents): void {
  agents = provided;
}

function contentOf(key: string, { fields, messages }: StoredTalk<StoredMessage>): ChatPart {
  const pieces: Uint8Array[] = [];
  const comma = Buffer.from(',');
  for (let at = 0; at < messages.length; at += PIECE) {
    const part = messages.slice(at, at + PIECE).flatMap(({ json }) => [comma, json]);
    pieces.push(Buffer.concat(part.slice(1)));
  }
  return { fields: JSON.stringify({ id: idOf(key), ...fields, messages: [] }), messages: pieces };
}

const talks = createTalks<StoredMessage, Sender>({
  ...chatFiles((key) => agents.memoryOf(key)),
  queue: (key) => waiting.list(key),
  noteSaid: (...said) => waiting.noteSaid(...said),
  isRunning: (key, { engine }) => (engine === 'harness' ? undefined : agents.isAnswering(key)),
  tell(key, change, sayer) {
    if (sayer) tellOthers(sayer, 'chat:changed', key, change);
    else broadcast('chat:changed', key, change);
    earlier.tell(key, sayer);
  },
});

const earlier = createEarlierPages(talks, ({ window }, key, state) => {
  if (!window || window.isDestroyed()) return false;
  sendTo(window, 'chat:state', key, state, state.ver);
  return true;
});

/** By conversation, the save of what pages have said and may not live to save. */
const saves = new Map<string, ReturnType<typeof setTimeout>>();

function saveIfLeft(sender: Sender, key: string, pause = LEFT_PAUSE): void {
  clearTimeout(saves.get(key));
  const save = () => {
    saves.delete(key);
    // The disk may be full.
    talks.saveHeard(sender, key).catch(() => saveIfLeft(sender, key));
  };
  saves.set(key, setTimeout(save, pause).unref());
}

const waiting = createWaiting({
  isRunning: (key) => agents.isRunning(key),
  isHeard: (key, id) => agents.isHeard(key, id),
  isWithdrawn: (key, id) => agents.isWithdrawn(key, id),
  read: (sender, key, use) => talks.read(sender, key, use),
  save: (sender, key) => void talks.saveQueue(sender, key).catch(() => saveIfLeft(sender, key)),
});

/** `giveUp` is for the end of a turn: what still waits for it goes back to who wrote it. */
export const { hasLeft: hasLeftQueue, giveUp: giveUpQueue } = waiting;

/** The message of that id as pages know it, where it waits for a turn. */
export function waitingIn(key: string, id: string): Waiting | undefined {
  const { writer: _, ...item } = waiting.list(key)?.find((each) => each.id === id) ?? { id: '' };
  return item.id ? item : undefined;
}

export const waitingIds = (key: string): string[] => (waiting.list(key) ?? []).map(({ id }) => id);

/** For whoever goes by a conversation's file: that lags behind what pages have said. */
export const saveHeard = (sender: Sender, key: string): Promise<void> => talks.saveHeard(sender, key);

/** For a conversation that is deleted. */
export function forgetChat(sender: Sender, key: string): void {
  if (currentVaultRoot()) talks.forget(sender, key);
  waiting.forget(key);
}

/** A turn is over, and the conversation has all that was answered, whichever pages show it. */
export async function closeAnswers(sender: Sender, key: string, take: () => ChatMessage[], stopped: boolean) {
  const fields = stopped ? { stopped } : undefined;
  await talks.edit(sender, key, (messages) => answered(messages, take()), { shown: { running: false }, fields });
  saveIfLeft(sender, key, ENDED_PAUSE);
}

/** Has the conversations that windows and phones change, and writes their files. */
export function registerOpenChats(): void {
  waiting.register();

  handle('chat:change', async (sender, key, said) => {
    const taken = await talks.change(sender, key, said);
    if (typeof taken !== 'string' && (said.messages || said.fields)) saveIfLeft(sender, key);
    return taken;
  });
  handle('chat:look', async (sender, key, known) => {
    const now = await talks.look(sender, key, known);
    if (!now || now === 'gone') return now;
    const { fields, messages, ...others } = now;
    return { ...others, ...(fields && messages && { content: contentOf(key, { fields, messages }) }) };
  });
  handle('chat:save', (sender, key, known, more = false) =>
    // A page of an earlier version names the file here.
    typeof known === 'string'
      ? (earlier.save(sender, key, more as never) as never)
      : talks.save(sender, key, known, more),
  );
  handle('chat:op', (sender, key, action) => {
    if (action?.type === 'deleted') forgetChat(sender, key);
    tellOthers(sender, 'chat:op', key, action);
  });
  handle('chat:publish', async (sender, key, state) => {
    await earlier.publish(sender, key, state);
    saveIfLeft(sender, key);
  });
  handle('chat:request', earlier.request);
  handle('chat:since', earlier.since);
  handle('chat:windowCount', windowCount);
}
