import { type QueueChange, queueChange, type Waiting, withQueueChange } from '@lumivane/core/conversations';
import { tx } from '@lumivane/core/i18n';
import { mayDo } from '../../../frame/app/index.ts';
import {
  EMPTY_SESSION,
  isHubChat,
  lastQuestionId,
  patchSession,
  platform,
  type QueueItem,
  sessionOf,
  toast,
  useChatStore,
} from '../state/index.ts';
import { steer } from './sent.ts';
import { takeBack } from './unsent.ts';

// The main process has the one list of what waits for a turn. A page shows it with its own changes that are on their way.

interface OnTheWay {
  change: QueueChange<QueueItem>;
  /** Gives the ids of those that it has taken off; nothing where nobody knows. */
  arrived: Promise<string[] | undefined>;
}

const onTheWay = new Map<string, OnTheWay[]>();
/** The lists as they were told last. */
const lists = new Map<string, readonly Waiting[]>();
let isFollowing = false;

/** The main process takes a message off itself as soon as it stands in the conversation. */
const withoutSaid = <Item extends { id: string }>(key: string, items: Item[]): Item[] => {
  const { messages } = sessionOf(key);
  return items.filter(({ id }) => !messages.some(({ cp }) => cp === id));
};

function tellQueue(key: string, before: readonly QueueItem[], now: readonly QueueItem[]): void {
  const change = isFollowing ? null : queueChange(withoutSaid(key, [...before]), now);
  if (!change) return;
  const arrived = platform()
    .agent.sync.changeQueue(key, change as unknown as QueueChange)
    .catch((error) => {
      console.warn(error);
      return undefined;
    })
    .then((taken) => {
      const others = onTheWay.get(key)!.filter((each) => each !== told);
      if (others.length > 0) onTheWay.set(key, others);
      else onTheWay.delete(key);
      // It takes back nothing that has left it before.
      if (taken && lists.has(key)) showQueue(key, lists.get(key)!);
      return taken;
    });
  const told = { change, arrived };
  onTheWay.set(key, [...(onTheWay.get(key) ?? []), told]);
}

useChatStore.subscribe(({ sessions }, { sessions: before }) => {
  if (sessions === before) return;
  for (const [key, { loaded, queued }] of Object.entries(sessions)) {
    const { queued: old } = before[key] ?? EMPTY_SESSION;
    if (loaded && queued !== old) tellQueue(key, old, queued);
  }
});

/** Resolves when the window that runs the turn has heard what was changed here, or will before anything else. */
export const queueTold = async (key: string): Promise<void> =>
  void (await Promise.all((onTheWay.get(key) ?? []).map(({ arrived }) => arrived)));

/** Takes messages off the queue, and gives those that no other page has taken off before. */
export async function takeOff(key: string, items: QueueItem[]): Promise<QueueItem[]> {
  if (items.length === 0) return items;
  const queued = sessionOf(key).queued.filter(({ id }) => !items.some((item) => item.id === id));
  patchSession(key, { queued, ...(queued.length === 0 && { queuePaused: undefined }) });
  const taken = await onTheWay.get(key)?.at(-1)?.arrived;
  // Rather twice than not at all.
  return taken ? items.filter(({ id }) => taken.includes(id)) : items;
}

const withOwn = (key: string, queue: QueueItem[]): QueueItem[] =>
  (onTheWay.get(key) ?? []).reduce((all, { change }) => withQueueChange(all, change), queue);

const waitingIn = (queue: readonly Waiting[]): QueueItem[] =>
  queue.flatMap(({ unsaid, isOthers, ...item }) => (unsaid ? [] : (item as unknown as QueueItem)));

export const isWaiting = (key: string, id: string): boolean => lists.get(key)?.some((item) => item.id === id) === true;

/** Whether another device has written a message that waits. */
export const isOthers = (key: string, id: string): boolean =>
  lists.get(key)?.some((item) => item.id === id && item.isOthers) === true;

/** By conversation, the last question when the user stopped its turn here. */
const stopped = new Map<string, string | undefined>();
export const noteStopped = (key: string): void => void stopped.set(key, lastQuestionId(sessionOf(key).messages));

export const tellOfReturn = (key: string): void =>
  toast(
    sessionOf(key).autoRun?.state === 'running'
      ? tx('全自动进行时不收消息，已经放回输入框。关掉「全自动」就能接手')
      : tx('这条消息没有赶上刚才那一轮，已经放回输入框'),
  );

async function returnUnsaid(key: string, items: QueueItem[]): Promise<void> {
  const own = await takeBack(key, items);
  const isExpected = stopped.get(key) === lastQuestionId(sessionOf(key).messages);
  if (own.length > 0 && !isExpected) tellOfReturn(key);
}

/** Takes what is told to wait, and gives back what no turn will say. */
export function showQueue(key: string, queue: readonly Waiting[]): void {
  lists.set(key, queue);
  if (!sessionOf(key).loaded) return;
  const queued = withoutSaid(key, withOwn(key, waitingIn(queue)));
  isFollowing = true;
  patchSession(key, { queued, queuePaused: queued.length > 0 ? sessionOf(key).queuePaused : undefined });
  isFollowing = false;
  const unsaid = withoutSaid(key, queue.filter((item) => item.unsaid) as unknown as QueueItem[]);
  if (unsaid.length > 0) returnUnsaid(key, unsaid).catch(console.warn);
}

/** Asks what waits, and shows it where the conversation is read already. Its file may have some as well. */
export async function presentQueue(key: string, isInFile = false): Promise<QueueItem[]> {
  const queue = await platform()
    .agent.sync.queue(key, isInFile)
    .catch(() => lists.get(key) ?? []);
  showQueue(key, queue);
  return waitingIn(queue);
}

/** For a conversation that was just read: its queue may have moved on meanwhile, and a page have ended that was sending. */
export function handOverQueue(key: string): void {
  const session = sessionOf(key);
  if (isHubChat(session)) return;
  showQueue(key, lists.get(key) ?? []);
  if (!session.running || !mayDo('operate')) return;
  for (const item of sessionOf(key).queued) if (!isOthers(key, item.id)) steer(key, item).catch(console.warn);
}
