import type { Message } from '@lumivane/ai/messages';
import { tx } from '@lumivane/core/i18n';
import { useAppStore } from '../../../frame/app/index.ts';
import {
  beginningOf,
  type ChatMessage,
  EMPTY_SESSION,
  isHubChat,
  lastQuestionId,
  patchSession,
  platform,
  type QueueItem,
  readChatFile,
  readChatFront,
  readChatThere,
  recoverAnswers,
  sessionOf,
  settleMessages,
  splitKey,
  toast,
  useChatStore,
  withoutStaleCards,
} from '../state/index.ts';
import { asKnown, look, startFollowing } from './follow.ts';
import { restoreHistory } from './history.ts';
import { loadHooks, runHooks } from './hooks.ts';
import { caughtUp } from './hub.ts';
import { claimLeftQueue } from './queue.ts';
import { deletedKeys, saveBeforeClosing, saveChat } from './save.ts';
import { presentQueue } from './waiting.ts';

export class MissingChat extends Error {}

const loads = new Map<string, Promise<void>>();

/**
 * What became of a turn that had not ended when the conversation was saved. Where the main process has heard of it since
 * (`isHeard`), a running answer is newer than the history.
 */
async function completed(
  key: string,
  saved: ChatMessage[],
  stored: readonly Message[],
  { running, isHeard }: { running: boolean; isHeard: boolean },
) {
  // After a crash the file's history may have heard what its messages still lack.
  const live = ((await platform().agent.transcript(key)) ?? (stored.length > 0 ? stored : null)) as Message[] | null;
  const from = lastQuestionId(saved);
  // A reply that was saved half written has the time of the whole one.
  const [last, lastSaved] = [live?.at(-1), stored.at(-1)].map((entry) => {
    return entry && `${entry.role} ${entry.timestamp} ${entry.role === 'assistant' && entry.stopReason}`;
  });
  // Another page may have saved the history while this question stood in one that has ended since.
  const asked = live?.findLast(({ lumivane }) => lumivane?.turn)?.lumivane?.turn;
  const isMissing = asked !== undefined && !saved.some(({ cp }) => cp === asked);
  if (running && isHeard && !isMissing) {
    const pending = await platform().agent.pendingApprovals(true);
    const waiting = pending.map(({ id }) => id);
    return { messages: withoutStaleCards(saved, true, waiting), isNewer: false };
  }
  const isNewer = live !== null && (last !== lastSaved || isMissing);
  const messages = isNewer && from ? recoverAnswers(saved, live, from) : saved;
  if (running) return { messages: withoutStaleCards(messages, true), isNewer };
  return { messages: settleMessages(messages, isNewer ? live.at(-1) : undefined), isNewer };
}

/** Gives back what a turn that broke off has left in the file, which must not give it to another device later. */
async function returnLeftQueue(key: string, left: QueueItem[]): Promise<void> {
  if (!(await claimLeftQueue(key, left))) return;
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
  const { transcript, foreignLevel } = stored;
  if (foreignLevel)
    toast(tx('这段对话的文件要智能体不问就动手，可这台设备没有这样选过，所以按默认的权限来。可以在权限菜单里改'));
  // What other pages have said and nobody has saved is newer than the file.
  const heard = await look(key, { number: 0, updated: stored.fields.updated ?? null }).catch(() => null);
  const { number = 0, shown, fields: latest } = (heard !== 'gone' && heard) || {};
  const fields = { ...stored.fields, ...latest, ...shown };
  const isHeard = number > 0;
  const isHub = isHubChat(fields);
  const isOpen = fields.messages.at(-1)?.unfinished;
  const isRunning = (isOpen || !isHub) && (await isAtWork);
  if (isHub && !(isHeard && isRunning) && (isOpen || fields.turnOpen !== undefined)) {
    const { queued } = await presentQueue(key, fields.queued, false);
    const saved = { ...EMPTY_SESSION, ...fields, queued, chatId: splitKey(key).chatId, loaded: true };
    const session = await caughtUp(key, saved);
    if (!isStillWanted()) return;
    asKnown(() => patchSession(key, session));
    startFollowing(key, number, fields.messages, shown?.running === session.running ? [] : ['running']);
    if (!session.running && !session.interrupted) void saveChat(key);
    return void runHooks(loadHooks, key);
  }
  const { messages, isNewer } =
    isOpen || isRunning
      ? await completed(key, fields.messages, transcript ?? [], { running: isRunning, isHeard })
      : { messages: settleMessages(fields.messages), isNewer: false };
  const waiting = await presentQueue(key, fields.queued, !isRunning);
  const isUnsaid = ({ id }: QueueItem) => !messages.some(({ cp }) => cp === id);
  if (!isStillWanted()) return;

  if (front) restoreHistory(key, 'in the file');
  if (!front && transcript && !isRunning) restoreHistory(key, transcript);
  const queued = waiting.queued.filter(isUnsaid);
  const queuePaused = (isHub && queued.length > 0) || undefined;
  asKnown(() => patchSession(key, { ...fields, messages, queued, queuePaused, running: isRunning, loaded: true }));
  startFollowing(key, number, fields.messages, [
    ...(foreignLevel ? (['perm'] as const) : []),
    ...((shown?.running ?? false) === isRunning ? [] : (['running'] as const)),
  ]);
  if (!isRunning && !queuePaused) void returnLeftQueue(key, waiting.left.filter(isUnsaid));
  if (!isRunning && (isNewer || !filed)) void saveChat(key);
  void runHooks(loadHooks, key);
}

/** Reads a conversation into the store, unless it is there: what is in memory is never older than the file. */
export function loadChat(key: string): Promise<void> {
  if (sessionOf(key).loaded) return Promise.resolve();
  const loading = loads.get(key) ?? readIntoStore(key).finally(() => loads.delete(key));
  loads.set(key, loading);
  return loading;
}
