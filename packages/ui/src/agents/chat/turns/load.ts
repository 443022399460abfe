import type { Message } from '@lumivane/ai/messages';
import { isSameTalk } from '@lumivane/core/conversations';
import { tx } from '@lumivane/core/i18n';
import { useAppStore } from '../../../frame/app/index.ts';
import {
  beginningOf,
  type ChatMessage,
  chatPath,
  EMPTY_SESSION,
  encodeList,
  isHubChat,
  lastQuestionId,
  patchSession,
  platform,
  readChatFile,
  readChatFront,
  readChatThere,
  recoverAnswers,
  sessionOf,
  settleMessages,
  splitKey,
  toast,
  turns,
  useChatStore,
  withoutStaleCards,
} from '../state/index.ts';
import { dropChat, forgetChat } from './delete.ts';
import { loadHooks, runHooks } from './hooks.ts';
import { caughtUp } from './hub.ts';
import { requestState, savedElsewhereJustNow, withoutPublishing } from './mirror.ts';
import { claimLeftQueue } from './queue.ts';
import { deletedKeys, lastSaveFailed, saveBeforeClosing, saveChat, saveInFlight, storedMessages } from './save.ts';
import { presentQueue } from './waiting.ts';
import { withUnsavedReports } from './widgets.ts';

// The model's own history of a conversation lives in the main process, and comes back to it from the chat file.

/** Long enough for the conversation to be drawn first: handing over megabytes takes as long as reading them. */
const HAND_OVER_DELAY = 250;

interface Waiting {
  transcript: Message[] | 'in the file';
  replace: boolean;
  sent?: Promise<void>;
}

const waiting = new Map<string, Waiting>();

async function send(key: string, history: Waiting): Promise<void> {
  const { agent } = platform();
  if (history.transcript === 'in the file') return agent.loadFile(key, chatPath(key));
  const json = await encodeList(history.transcript);
  return waiting.get(key) === history ? agent.load(key, json, history.replace) : handOverHistory(key);
}

/** Resolves when the main process has the history that was read from the file. After a failure it tries again. */
export async function handOverHistory(key: string): Promise<void> {
  const history = waiting.get(key);
  if (!history) return;
  history.sent ??= send(key, history);
  try {
    await history.sent;
    if (waiting.get(key) === history) waiting.delete(key);
  } finally {
    history.sent = undefined;
  }
}

export const hasHistoryToHandOver = (key: string): boolean => waiting.has(key);

/** Hands a file's history over shortly, or as soon as it is needed. Only with `replace` does it displace a live one. */
function restoreHistory(key: string, transcript: Waiting['transcript'], replace = false): void {
  waiting.set(key, { transcript, replace });
  setTimeout(() => handOverHistory(key).catch(() => {}), HAND_OVER_DELAY);
}

export async function readHistory(key: string): Promise<Message[] | null> {
  await handOverHistory(key);
  return (await platform().agent.transcript(key)) as Message[] | null;
}

export const replaceHistory = async (key: string, transcript: Message[]): Promise<void> =>
  platform().agent.load(key, await encodeList(transcript), true);

export const forgetHistory = (key: string): void => void waiting.delete(key);

export class MissingChat extends Error {}

const loads = new Map<string, Promise<void>>();

/** What became of a turn that had not ended when the file was saved. */
async function catchUp(key: string, saved: ChatMessage[], stored: readonly Message[]) {
  const { agent } = platform();
  const running = await agent.running(key);
  const live = (await agent.transcript(key)) as Message[] | null;
  const from = lastQuestionId(saved);
  // A reply that was saved half written has the time of the whole one.
  const [last, lastSaved] = [live?.at(-1), stored.at(-1)].map((entry) => {
    return entry && `${entry.role} ${entry.timestamp} ${entry.role === 'assistant' && entry.stopReason}`;
  });
  // Another page may have saved the history while this question stood in one that has ended since.
  const asked = live?.findLast(({ lumivane }) => lumivane?.turn)?.lumivane?.turn;
  const isNewer =
    live !== null && (last !== lastSaved || (asked !== undefined && !saved.some(({ cp }) => cp === asked)));
  const messages = isNewer && from ? recoverAnswers(saved, live, from) : saved;
  if (running) return { messages: withoutStaleCards(messages, true), running, isNewer };
  return { messages: settleMessages(messages, isNewer ? live.at(-1) : undefined), running, isNewer };
}

/** Gives back what a turn that broke off has left in the file, which must not give it to another device later. */
async function returnLeftQueue(key: string): Promise<void> {
  if (!(await claimLeftQueue(key))) return;
  // Until a message box has taken it, the file is the safer place.
  const isTaken = () => sessionOf(key).restore === undefined;
  const save = () => (platform().viaRemote ? void saveChat(key) : saveBeforeClosing(key));
  if (isTaken()) return save();
  const stop = useChatStore.subscribe(() => {
    if (!isTaken()) return;
    stop();
    save();
  });
}

async function readIntoStore(key: string): Promise<void> {
  const { vault } = useAppStore.getState();
  function isStillWanted(): boolean {
    if (useAppStore.getState().vault !== vault) throw new MissingChat(tx('找不到这段会话'));
    if (sessionOf(key).loaded) return false;
    deletedKeys.delete(key);
    return true;
  }
  // The page that began a turn may have ended before it could save the question.
  const isAtWork = platform()
    .agent.running(key)
    .catch(() => false);
  const front = await readChatFront(key);
  const filed = front ?? (await readChatThere(key)) ?? (await readChatFile(key));
  const stored = filed ?? beginningOf(key);
  if (!stored) throw new MissingChat(tx('找不到这段会话'));
  const { fields, transcript, foreignLevel } = stored;
  if (foreignLevel)
    toast(tx('这段对话的文件要智能体不问就动手，可这台设备没有这样选过，所以按默认的权限来。可以在权限菜单里改'));
  const isOpen = fields.messages.at(-1)?.unfinished;
  if (isHubChat(fields) && (isOpen || fields.turnOpen !== undefined)) {
    const queued = await presentQueue(key, fields.queued, false);
    const saved = { ...EMPTY_SESSION, ...fields, queued, chatId: splitKey(key).chatId, loaded: true };
    const session = await caughtUp(key, saved);
    if (!isStillWanted()) return;
    withoutPublishing(() => patchSession(key, session));
    if (session.running) requestState(key);
    else if (!session.interrupted) void saveChat(key);
    return void runHooks(loadHooks, key);
  }
  const { messages, running, isNewer } =
    isOpen || (!isHubChat(fields) && (await isAtWork))
      ? await catchUp(key, fields.messages, transcript ?? [])
      : { messages: settleMessages(fields.messages), running: false, isNewer: false };
  const waiting = await presentQueue(key, fields.queued, !running);
  if (!isStillWanted()) return;

  if (filed) storedMessages.set(key, { version: front?.version, messages: fields.messages });
  if (front) restoreHistory(key, 'in the file');
  if (!front && transcript && !running) restoreHistory(key, transcript);
  const queued = waiting.filter(({ id }) => !messages.some(({ cp }) => cp === id));
  const queuePaused = (isHubChat(fields) && queued.length > 0) || undefined;
  withoutPublishing(() => patchSession(key, { ...fields, messages, queued, queuePaused, running, loaded: true }));
  if (running) requestState(key);
  else if (!queuePaused) void returnLeftQueue(key);
  if (!running && (isNewer || !filed)) void saveChat(key);
  void runHooks(loadHooks, key);
}

/** Reads a conversation into the store, unless it is there: what is in memory is never older than the file. */
export function loadChat(key: string): Promise<void> {
  if (sessionOf(key).loaded) return Promise.resolve();
  const loading = loads.get(key) ?? readIntoStore(key).finally(() => loads.delete(key));
  loads.set(key, loading);
  return loading;
}

/** Whether the turn that a file holds unended is one of this computer, whose live history has its question. */
async function isTurnHere(key: string, saved: ChatMessage[]): Promise<boolean> {
  const from = lastQuestionId(saved);
  const live = (await platform().agent.transcript(key)) as Message[] | null;
  return live !== null && from !== undefined && recoverAnswers(saved, live, from) !== saved;
}

const isAtRest = (key: string): boolean => {
  const { loaded, running } = sessionOf(key);
  return loaded && !running && !lastSaveFailed(key) && !turns.has(key) && !saveInFlight(key);
};

async function reread(key: string): Promise<void> {
  const before = sessionOf(key);
  // Otherwise the next save sets the file aside, as it does with a damaged one.
  if (savedElsewhereJustNow(key) || !isAtRest(key)) return;
  const stored = await readChatFile(key).catch(() => 'damaged' as const);
  if (stored === 'damaged') return;
  if (sessionOf(key) !== before || !isAtRest(key)) return;
  if (!stored) return before.created ? dropChat(key) : undefined;
  if (stored.fields.updated === before.updated) return;
  const { fields } = stored;
  // Another window runs that turn or has just ended it, and its own copy is newer than the file.
  if (fields.messages.at(-1)?.unfinished && (await isTurnHere(key, fields.messages))) return requestState(key);
  // Where only options were changed, the live history knows more than the file: it has its pictures, and may go on.
  if (!isSameTalk(before.messages, fields.messages)) restoreHistory(key, stored.transcript ?? [], true);
  // Only the hub keeps a queue beyond its turn; any other is the sending computer's to give back.
  const queued = fields.engine === 'harness' ? fields.queued : [];
  const queuePaused = queued.length > 0 || undefined;
  const messages = withUnsavedReports(key, settleMessages(fields.messages));
  storedMessages.set(key, { messages: fields.messages });
  withoutPublishing(() => patchSession(key, { ...fields, messages, queued, queuePaused }));
}

/** Follows open conversations whose files another computer changed; the next save would undo that otherwise. */
export function followChatFiles(paths: readonly string[]): void {
  for (const key of Object.keys(useChatStore.getState().sessions)) if (paths.includes(chatPath(key))) void reread(key);
}

/** Conversations belong to their library: none is carried into the next one that the window opens. */
export const followLibrary = (): (() => void) =>
  useAppStore.subscribe(({ vault }, before) => {
    if (vault === before.vault || !before.vault) return;
    for (const key of Object.keys(useChatStore.getState().sessions)) {
      if (turns.has(key)) platform().agent.abort(key).catch(console.warn);
      forgetChat(key);
    }
  });
