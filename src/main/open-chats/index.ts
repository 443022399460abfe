import {
  type ChatEvent,
  type ChatMessage,
  createAnswers,
  encodeMessages,
  isLeftOpen,
  type QueueItem,
  withBranch,
} from '@lumivane/ai/chat';
import type { AgentEvent, BranchMessage, CatchUp, ChatPart, Report } from '@lumivane/core/channels';
import { ChatMap } from '@lumivane/core/chat-memory';
import { createTalks, isReport, reportItem, type StoredTalk, type Waiting } from '@lumivane/core/conversations';
import { withSource } from '@lumivane/core/i18n';
import { type AppWindow, allWindows, onApp, type QuitEvent, quit, type Sender } from '@lumivane/runtime';
import { broadcast, handle, sendTo, tellOthers } from '../channels/index.ts';
import { chatFileOf } from '../chat-list/index.ts';
import { takeWait } from '../guard/index.ts';
import {
  currentVaultRoot,
  inLibraryOf,
  isLeft,
  libraryOf,
  onLibraryChosen,
  resolvedVaultRoot,
  resolveInVault,
  stayInVault,
} from '../library/index.ts';
import {
  isRestricted,
  mayApprove,
  onRemoteChanged,
  remoteMayOperate,
  virtualConnected,
  virtualDevice,
} from '../remote/index.ts';
import { realWindows, windowCount } from '../window-list/index.ts';
import { type Answering, type AnsweringPorts, createAnswering } from './answering.ts';
import { createEarlierPages } from './earlier-pages.ts';
import { chatFiles, type HistoryOf, idOf, type StoredMessage, stored } from './files.ts';
import { createPageWork } from './page-work.ts';
import { createWaiting } from './waiting.ts';

/** A crash loses no more than comes in this time. */
const SAVE_PAUSE = 2000;
/** Long enough for a conversation to be drawn first. */
const RECALL_DELAY = 250;
/** Pages parse a list faster in parts. */
const PIECE = 100;

export type { Answering } from './answering.ts';
export { onceStored } from './stored.ts';

interface Agents {
  /** What an outside shell has said since that number. */
  missedIn(key: string, since: number | undefined): Promise<CatchUp>;
  historyOf: HistoryOf;
  recall(file: string, key: string, isOther: boolean): Promise<void>;
  isRunning(key: string): boolean;
  /** Whether the model has had a message. */
  isHeard(key: string, id: string): boolean;
  /** Whether the agent has given it back. */
  isWithdrawn(key: string, id: string): boolean;
}

let agents: Agents = {
  missedIn: async () => ({ events: [], last: 0, reset: false }),
  historyOf: async () => async () => null,
  recall: async () => {},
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
  ...chatFiles(async (key) => {
    const takeHistory = await agents.historyOf(key);
    await answering.get(key)?.settle().catch(console.warn);
    return takeHistory;
  }),
  async catchUp(sender, key, { fields, messages }) {
    if (!isLeftOpen(fields, messages.at(-1)?.message)) return null;
    const missed = await agents.missedIn(key, fields.turnOpen as number | undefined);
    saveSoon(sender, key);
    const leave = (event: ChatEvent) => {
      if (event.type !== 'done' || !('withheld' in event)) return;
      const { cp, role: _, tools: _none, ...message } = event.withheld as ChatMessage;
      waiting.add(sender, key, { ...message, id: cp!, unsaid: true }).catch(console.warn);
    };
    return createAnswers({ ...stored, leave, queued: () => [] }).catchUp({ fields, messages }, missed);
  },
  recall: (sender, key, isOther) => agents.recall(resolveInVault(chatFileOf(key), sender), key, isOther),
  queue: (key) => waiting.list(key),
  noteSaid(sender, key, said, gone) {
    waiting.noteSaid(sender, key, said, gone);
    // A report has the id of the message that says it.
    for (const id of said) pageWork.done(id);
  },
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

/** By file, the next save of what pages have said or agents have answered. */
const saves = new Map<string, () => Promise<void>>();

function saveSoon(asker: Sender, key: string): void {
  const sender = stayInVault(asker);
  const file = resolveInVault(chatFileOf(key), sender);
  if (saves.has(file)) return;
  async function save(): Promise<void> {
    saves.delete(file);
    try {
      await inLibraryOf(sender, key, () => talks.saveHeard(sender, key));
    } catch {
      // The disk may be full. Windows say so, and ask before they close.
      broadcast('chat:aside', { unsaved: key });
      saveSoon(sender, key);
    }
  }
  saves.set(file, save);
  setTimeout(() => saves.get(file) === save && save(), SAVE_PAUSE).unref();
}

/** What can't be saved has been tried, and keeps the application no longer. */
let hasTried = false;

/** Saves what no page asks for any more, before the application ends. */
function saveBeforeQuitting(request: QuitEvent): void {
  const isOver = hasTried;
  hasTried = false;
  if (request.held || isOver || saves.size === 0) return;
  request.hold();
  hasTried = true;
  void Promise.all([...saves.values()].map((save) => save())).then(quit);
}

/** What hears the agents of each conversation in this run. */
const answering = new ChatMap<Answering>();
/** The page that has asked each of them, or another one once that has gone. */
const askers = new ChatMap<AppWindow>();

/** A phone has to have a line, and the right to go on with a conversation. */
const isThere = (page: AppWindow): boolean =>
  !page.isDestroyed() &&
  (page.role !== 'phone' || (virtualConnected(page.id) && remoteMayOperate(virtualDevice(page.id) ?? '')));

const pageWork = createPageWork({
  isThere,
  heir() {
    const phones = allWindows().filter((page) => page.role === 'phone' && isThere(page));
    // What one that may not approve says makes the agent ask more.
    return realWindows()[0] ?? phones.find(({ id }) => mayApprove(virtualDevice(id))) ?? phones[0];
  },
  libraryOf,
  openLibrary: resolvedVaultRoot,
  isSilent: ({ id }) => earlier.has(id),
  send: (page, { id, key, event }) => sendTo(page, 'agent:event', key, event, id),
});

/** Has one page do what only a page can: the `asker`, or else another one. */
export const leaveToPage = pageWork.leave;
/** Whether a page still has something to do for a conversation. */
export const isLeftToPage = pageWork.isLeft;
/** For a page that has just loaded. */
export const repeatPageWork = pageWork.repeat;

function answeringFor(window: AppWindow | undefined, key: string, question?: ChatMessage): Answering {
  const sender = stayInVault({ window: window ?? null, page: window?.id ?? 0, load: 0 }, libraryOf(key));
  const ports: AnsweringPorts = {
    queued: () => (waiting.list(key) ?? []) as unknown as QueueItem[],
    async edit(change) {
      const isThere = await talks.edit(sender, key, change);
      if (isThere) saveSoon(sender, key);
      return isThere;
    },
    leave(event) {
      // The page shall know first what the event has changed.
      if (!isLeft(key)) queueMicrotask(() => leaveToPage(askers.get(key) ?? window, key, event as AgentEvent));
    },
  };
  return createAnswering(ports, question);
}

/** For a turn that begins in that window: its question stands in the conversation from now on. */
export function openAnswer(window: AppWindow, key: string, question: ChatMessage): Answering {
  const answer = answeringFor(window, key, question);
  answering.set(key, answer);
  askers.set(key, window);
  pageWork.turnBegins(key);
  answer.begin().catch(console.warn);
  return answer;
}

/** The user has stopped the turn; a shell's may have begun by itself. */
export const stopAnswer = (key: string): void => answering.get(key)?.stop();

/** Takes what an agent does into its conversation, also beside and after its turns. */
export function hearAgent(window: AppWindow | undefined, key: string, event: AgentEvent): void {
  if (!answering.has(key)) answering.set(key, answeringFor(window, key));
  if (window && askers.get(key)?.isDestroyed() !== false) askers.set(key, window);
  const waited = event.type === 'tool_end' && { user: takeWait(key) };
  const told = event.type === 'error' ? withSource(event) : event;
  answering.get(key)!.hear({ ...waited, ...told });
}

const waiting = createWaiting({
  isRunning: (key) => agents.isRunning(key),
  isHeard: (key, id) => agents.isHeard(key, id),
  isWithdrawn: (key, id) => agents.isWithdrawn(key, id),
  read: (sender, key, use) => talks.read(sender, key, use),
  save: (sender, key) => void talks.saveQueue(sender, key).catch(() => saveSoon(sender, key)),
});

/** `giveUp` is for the end of a turn: what still waits for it goes back to who wrote it. */
export const { hasLeft: hasLeftQueue, giveUp: giveUpQueue } = waiting;

/** The message of that id as pages know it, where it waits for a turn. */
export function waitingIn(key: string, id: string): Waiting | undefined {
  const { writer: _, ...item } = waiting.list(key)?.find((each) => each.id === id) ?? { id: '' };
  return item.id ? item : undefined;
}

export const waitingIds = (key: string): string[] => (waiting.list(key) ?? []).map(({ id }) => id);

const nobody: Sender = { window: null, page: 0, load: 0 };

/** Reports from the background that no turn has taken yet. */
export const waitingReports = (key: string): Report<'bg_done'>[] =>
  (waiting.list(key) ?? []).flatMap((item) => {
    const { id, text, send = text } = item;
    const isWaiting = isReport(item) && !agents.isHeard(key, id);
    return isWaiting ? { type: 'bg_done', id, title: String(text), text: String(send) } : [];
  });

/** Has a report wait for the conversation's turns. */
export const addReport = (key: string, report: Report): Promise<void> =>
  waiting.add(stayInVault(nobody, libraryOf(key)), key, reportItem(report));

/** A conversation as its file will say it, where that lags behind what was said. */
export async function unsavedChat(key: string) {
  const talk = currentVaultRoot() ? await talks.unsaved(nobody, key) : undefined;
  if (!talk) return undefined;
  const { fields, messages } = talk;
  return { ...fields, queued: waiting.list(key) ?? fields.queued, messages: messages.map(({ message }) => message) };
}

/** Has the file say it. */
export async function saveHeard(key: string): Promise<void> {
  if (currentVaultRoot()) await talks.saveHeard(nobody, key);
}

/** Resolves when the model remembers what the conversation's file says. */
export const recallHistory = (sender: Sender, key: string): Promise<void> => talks.recall(sender, key);

/** Shows another branch of a conversation, which `change` gives for what is shown now. */
export async function showBranch(
  sender: Sender,
  key: string,
  change: (shown: Uint8Array) => Promise<Uint8Array | BranchMessage[]>,
): Promise<Uint8Array | BranchMessage[]> {
  const shown = await shownMessages(sender, key);
  const branch = await change(encodeMessages(shown));
  const { messages } = withBranch(shown, branch);
  await talks.edit(sender, key, () => ({ messages: messages.map((message) => stored.keep(message)) }));
  saveSoon(sender, key);
  return branch;
}

/** The messages of a conversation as all that was said until now has made them. */
export const shownMessages = (sender: Sender, key: string): Promise<ChatMessage[]> =>
  talks.read(sender, key, ({ messages }) => (messages as StoredMessage[]).map(({ message }) => message));

/** For a conversation that is deleted, or begins anew. */
export function forgetChat(sender: Sender, key: string, isDeleted = false): void {
  if (currentVaultRoot()) talks.forget(sender, key, isDeleted);
  waiting.forget(key);
  answering.delete(key);
  askers.delete(key);
  pageWork.forget(key);
}

/** Has the conversations that windows and phones change, and writes their files. */
export function registerOpenChats(): void {
  onApp('beforeQuit', saveBeforeQuitting);
  onLibraryChosen(pageWork.look);
  onRemoteChanged(pageWork.look);
  waiting.register();

  handle('agent:takeWork', ({ page }, id) => pageWork.take(page, id));
  handle('agent:reportSaved', (_, id) => pageWork.done(id));
  handle('chat:change', async (sender, key, said) => {
    const taken = await talks.change(sender, key, said, isRestricted(sender));
    if (typeof taken !== 'string') saveSoon(sender, key);
    return taken;
  });
  handle('chat:look', async (sender, key, known) => {
    const now = await talks.look(sender, key, known);
    if (!now || now === 'gone') return now;
    setTimeout(() => recallHistory(sender, key).catch(() => {}), RECALL_DELAY);
    const { number, shown } = now;
    return { number, shown, content: contentOf(key, now) };
  });
  handle('chat:save', (sender, key, known, ...more: unknown[]) =>
    // A page of an earlier version names the file here.
    typeof known === 'string' ? (earlier.save(sender, key, more[0] as never) as never) : talks.save(sender, key, known),
  );
  handle('chat:op', (sender, key, action) => {
    if (action?.type === 'deleted') forgetChat(sender, key, true);
    tellOthers(sender, 'chat:op', key, action);
  });
  handle('chat:publish', async (sender, key, state) => {
    await earlier.publish(sender, key, state);
    saveSoon(sender, key);
  });
  handle('chat:request', earlier.request);
  handle('chat:since', earlier.since);
  handle('chat:windowCount', windowCount);
}
