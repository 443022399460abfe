import type { ChatMessage } from '@lumivane/ai/chat';
import type { AgentEvent, ChatPart } from '@lumivane/core/channels';
import { createTalks, type StoredTalk, type Waiting } from '@lumivane/core/conversations';
import type { AppWindow, Sender } from '@lumivane/runtime';
import { broadcast, handle, sendTo, tellOthers } from '../channels/index.ts';
import { currentVaultRoot, onLibraryChosen } from '../library/index.ts';
import { orAnotherWindow, windowCount } from '../window-list/index.ts';
import { type Answering, type AnsweringPorts, createAnswering } from './answering.ts';
import { createEarlierPages } from './earlier-pages.ts';
import { chatFiles, type HistoryOf, idOf, type StoredMessage } from './files.ts';
import { createWaiting } from './waiting.ts';

/** A page saves what it says within a few seconds. Later it is gone. */
const LEFT_PAUSE = 10_000;
/** So much of an answer may go with a crash. */
const ANSWER_PAUSE = 2000;
const ENDED_PAUSE = 1000;
/** Pages parse a list faster in parts. */
const PIECE = 100;

export type { Answering } from './answering.ts';

interface Agents {
  historyOf: HistoryOf;
  isRunning(key: string): boolean;
  /** Whether the model has had a message. */
  isHeard(key: string, id: string): boolean;
  /** Whether the agent has given it back. */
  isWithdrawn(key: string, id: string): boolean;
}

let agents: Agents = {
  historyOf: async () => null,
  isRunning: () => false,
  isHeard: () => false,
  isWithdrawn: () => false,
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
  ...chatFiles((key) => agents.historyOf(key)),
  queue: (key) => waiting.list(key),
  noteSaid: (...said) => waiting.noteSaid(...said),
  // An outside shell goes on by itself, and its own page tells.
  isRunning: (key, { engine }) => (engine === 'harness' ? undefined : answering.has(key)),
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

/** By conversation, the next save of what pages have said and may not live to save, or agents have answered. */
const saves = new Map<string, { at: number; timer: ReturnType<typeof setTimeout> }>();

function saveIfLeft(sender: Sender, key: string, pause = LEFT_PAUSE): void {
  const at = Date.now() + pause;
  const next = saves.get(key);
  if (next && next.at <= at) return;
  clearTimeout(next?.timer);
  const save = () => {
    saves.delete(key);
    // The disk may be full.
    talks.saveHeard(sender, key).catch(() => saveIfLeft(sender, key));
  };
  saves.set(key, { at, timer: setTimeout(save, pause).unref() });
}

/** By conversation, the turn of one of our own engines. */
const answering = new Map<string, Answering>();
/** What has outlived its turn. */
const beside = new Map<string, Answering>();

export function leaveToPage(window: Sender['window'], key: string, event: AgentEvent): void {
  const heir = window && orAnotherWindow(window);
  // Without any window of this computer, whichever phone comes back must hear it.
  if (!heir || heir.isDestroyed()) broadcast('agent:event', key, event);
  else sendTo(heir, 'agent:event', key, event);
}

function answeringFor(sender: Sender, key: string, question?: ChatMessage): Answering {
  const library = currentVaultRoot();
  const ports: AnsweringPorts = {
    async edit(change) {
      // The conversations of a library that was left stay there.
      if (currentVaultRoot() !== library) return;
      await talks.edit(sender, key, change);
      saveIfLeft(sender, key, ANSWER_PAUSE);
    },
    // The page shall know first what the event has changed.
    leave: (event) => queueMicrotask(() => leaveToPage(sender.window, key, event as AgentEvent)),
    ended() {
      if (answering.get(key) !== answer) return;
      answering.delete(key);
      saveIfLeft(sender, key, ENDED_PAUSE);
    },
  };
  const answer = createAnswering(ports, question);
  return answer;
}

/** Puts a question into its conversation, and then what is answered. */
export function openAnswer(sender: Sender, key: string, question: ChatMessage): Answering {
  const answer = answeringFor(sender, key, question);
  answering.set(key, answer);
  answer.begin().catch(console.warn);
  return answer;
}

/** Whether one of our own engines is at work there, or its answer on the way into the conversation. */
export const isAnswering = (key: string): boolean => answering.has(key);

/** Takes what does not come from the turn's own engine, such as the progress of a subagent that goes on after it. */
export function hearBeside(window: AppWindow, key: string, event: AgentEvent): void {
  const sender = { window, page: window.id, load: 0 };
  const heard = answering.get(key) ?? beside.get(key) ?? answeringFor(sender, key);
  if (!answering.has(key)) beside.set(key, heard);
  heard.hear(event);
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
  beside.delete(key);
}

/** Has the conversations that windows and phones change, and writes their files. */
export function registerOpenChats(): void {
  // The next library may have conversations of the same ids.
  onLibraryChosen(() => {
    answering.clear();
    beside.clear();
  });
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
