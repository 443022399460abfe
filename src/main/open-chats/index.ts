import type { ChatMessage } from '@lumivane/ai/chat';
import type { ChatPart } from '@lumivane/core/channels';
import { createTalks, createWaitingLists, type StoredTalk, type Waiting } from '@lumivane/core/conversations';
import type { Sender } from '@lumivane/runtime';
import { broadcast, handle, sendTo, tellOthers } from '../channels/index.ts';
import { currentVaultRoot } from '../library/index.ts';
import { windowCount } from '../window-list/index.ts';
import { createEarlierPages } from './earlier-pages.ts';
import { answered, chatFiles, idOf, type MemoryOf, type StoredMessage } from './files.ts';
import { createUnsentClaims } from './unsent.ts';

/** A page saves what it says within a few seconds. Later it is gone. */
const LEFT_PAUSE = 10_000;
/** Pages parse a list faster in parts. */
const PIECE = 100;

interface Agents {
  memoryOf: MemoryOf;
  /** What the last turn has answered, where no page has said yet how it ended. */
  answersOf(key: string): ChatMessage[] | undefined;
  forgetAnswers(key: string): void;
  isRunning(key: string): boolean;
}

let agents: Agents = {
  memoryOf: async () => ({}),
  answersOf: () => undefined,
  forgetAnswers() {},
  isRunning: () => false,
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

const queues = createWaitingLists((key, queue) => broadcast('chat:queue', key, queue));

const talks = createTalks<StoredMessage, Sender>({
  ...chatFiles((key) => agents.memoryOf(key)),
  queue: queues.list,
  leaveQueue: queues.leave,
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

export const hasLeftQueue = queues.hasLeft;

/** The message of that id, where it waits for a turn. */
export const waitingIn = (key: string, id: string): Waiting | undefined =>
  queues.list(key)?.find((item) => item.id === id);

/** For whoever goes by a conversation's file: that lags behind what pages have said. */
export const saveHeard = (sender: Sender, key: string): Promise<void> => talks.saveHeard(sender, key);

/** For a conversation that is deleted. */
export function forgetChat(sender: Sender, key: string): void {
  if (currentVaultRoot()) talks.forget(sender, key);
  queues.forget(key);
}

/** Has the conversations that windows and phones change, and writes their files. */
export function registerOpenChats(): void {
  const claimUnsent = createUnsentClaims();
  /** By conversation, the save of what pages have said and may not live to save. */
  const saves = new Map<string, ReturnType<typeof setTimeout>>();

  function saveIfLeft(sender: Sender, key: string): void {
    clearTimeout(saves.get(key));
    const save = () => {
      saves.delete(key);
      // The disk may be full.
      talks.saveHeard(sender, key).catch(() => saveIfLeft(sender, key));
    };
    saves.set(key, setTimeout(save, LEFT_PAUSE).unref());
  }

  /** The page that had the last turn may have ended before it could say all that was answered. */
  async function completeAnswers(sender: Sender, key: string): Promise<void> {
    const answers = agents.isRunning(key) ? undefined : agents.answersOf(key);
    if (!answers) return;
    await talks.edit(sender, key, (messages) => answered(messages, answers));
    agents.forgetAnswers(key);
    saveIfLeft(sender, key);
  }

  handle('chat:change', async (sender, key, said) => {
    // A page that was away may speak of the turn before.
    const isLate = said.shown?.running === false && agents.isRunning(key) && agents.answersOf(key) !== undefined;
    const { running, ...shown } = said.shown ?? {};
    const taken = await talks.change(sender, key, isLate ? { ...said, shown } : said);
    if (typeof taken === 'string') return taken;
    if (running === false) agents.forgetAnswers(key);
    if (said.messages || said.fields) saveIfLeft(sender, key);
    return isLate ? { ...taken, isPartial: true } : taken;
  });
  handle('chat:look', async (sender, key, known) => {
    await completeAnswers(sender, key);
    const now = await talks.look(sender, key, known, agents.answersOf(key) !== undefined);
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
  handle('chat:queue', async (sender, key, atRest) => {
    const mayBeOld = atRest && queues.list(key)?.length && !(await talks.isOwn(sender, key));
    // A turn may have begun since the page has asked.
    if (mayBeOld && !agents.isRunning(key)) queues.clear(key);
    return queues.list(key);
  });
  handle('chat:changeQueue', async (sender, key, change) => {
    const taken = queues.change(key, change, `${sender.page} ${sender.load}`);
    talks.saveQueue(sender, key).catch(() => saveIfLeft(sender, key));
    // Another device may have it since before this process began.
    return taken.length > 0 ? claimUnsent(sender, taken) : taken;
  });
  handle('chat:publish', async (sender, key, state) => {
    await earlier.publish(sender, key, state);
    saveIfLeft(sender, key);
  });
  handle('chat:request', earlier.request);
  handle('chat:since', earlier.since);
  handle('chat:windowCount', windowCount);
  handle('chat:claimUnsent', claimUnsent);
}
