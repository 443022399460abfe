import { type QueueChange, queueChange, type Waiting, withQueueChange } from '@lumivane/core/conversations';
import {
  EMPTY_SESSION,
  patchSession,
  platform,
  type QueueItem,
  sessionOf,
  turns,
  useChatStore,
} from '../state/index.ts';
import { saveChatSoon } from './save.ts';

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
  const queued = sessionOf(key).queued.filter(({ id }) => !items.some((item) => item.id === id));
  patchSession(key, { queued, ...(queued.length === 0 && { queuePaused: undefined }) });
  const taken = await onTheWay.get(key)?.at(-1)?.arrived;
  // Rather twice than not at all.
  return taken ? items.filter(({ id }) => taken.includes(id)) : items;
}

const withOwn = (key: string, queue: readonly Waiting[]): QueueItem[] =>
  (onTheWay.get(key) ?? []).reduce((all, { change }) => withQueueChange(all, change), queue as unknown as QueueItem[]);

function showAs(key: string, queued: QueueItem[]): void {
  const { queuePaused } = sessionOf(key);
  isFollowing = true;
  patchSession(key, { queued, queuePaused: queued.length > 0 ? queuePaused : undefined });
  isFollowing = false;
}

/** For a message that somebody else has sent or is taking off: that is not for this page to say. */
export const hideQueued = (key: string, id: string): void =>
  showAs(
    key,
    sessionOf(key).queued.filter((item) => item.id !== id),
  );

export function showQueue(key: string, queue: readonly Waiting[]): void {
  lists.set(key, queue);
  if (!sessionOf(key).loaded) return;
  showAs(key, withoutSaid(key, withOwn(key, queue)));
  if (turns.has(key)) saveChatSoon(key);
}

/**
 * For a conversation that is being read. What its file has beside the list was `left` there by a crash, or comes from another
 * computer; where it has left the queue here, it goes again once the list knows of it.
 */
export async function presentQueue(
  key: string,
  stored: QueueItem[],
  atRest: boolean,
): Promise<{ queued: QueueItem[]; left: QueueItem[] }> {
  const known = ((await platform()
    .agent.sync.queue(key, atRest)
    .catch(() => null)) ?? []) as unknown as QueueItem[];
  const left = stored.filter(({ id }) => !known.some((item) => item.id === id));
  return { queued: [...known, ...left], left };
}
