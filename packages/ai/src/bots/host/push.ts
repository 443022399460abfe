import { BOT_MS, type PendingCard } from '@lumivane/core/bots';
import { createQueue, type Queue } from '@lumivane/core/queue';
import type { Engine, VaultState } from './engine.ts';

interface Unseen {
  library: VaultState;
  /** When the card began to wait. */
  at: number;
  /** It has waited unseen for long enough. */
  due: boolean;
  /** Devices that have been told. */
  sent: Set<string>;
  card: PendingCard;
}

/** Phones that are told of waiting cards once their owner has left the computer. */
export interface PhonePushes {
  queue: Queue;
  unseen: Map<string, Unseen>;
  lastPush: Map<string, number>;
  /** What waits to look again: the computer's own idle time under the empty text, else a device. */
  retries: Set<string>;
}

export const createPhonePushes = (): PhonePushes => ({
  queue: createQueue(),
  unseen: new Map(),
  lastPush: new Map(),
  retries: new Set(),
});

const delayOf = ({ options }: Engine) => options.pushMs ?? BOT_MS.push;

/** A card waits: when nobody sees it for a while, phones hear of it. */
export function awaitOwner(library: VaultState, card: PendingCard): void {
  const { host } = library;
  const { pushes, ports } = host;
  if (!ports.push || pushes.unseen.has(card.card.id)) return;
  const unseen: Unseen = { library, at: ports.clock.now(), due: false, sent: new Set(), card };
  pushes.unseen.set(card.card.id, unseen);
  ports.clock.after(delayOf(host), () => {
    unseen.due = true;
    void pushPhones(host);
  });
}

export const pushPhones = (host: Engine): Promise<void> =>
  host.pushes.queue(() => push(host)).catch((error) => host.ports.log('bot-push', String(error).slice(0, 200)));

function later(host: Engine, key: string, ms: number): void {
  const { retries } = host.pushes;
  if (retries.has(key)) return;
  retries.add(key);
  host.ports.clock.after(Math.max(1000, ms), () => {
    retries.delete(key);
    void pushPhones(host);
  });
}

async function push(host: Engine): Promise<void> {
  const { ports, pushes, status } = host;
  if (!ports.push || status !== 'ok') return;
  for (const [id, { library }] of pushes.unseen) if (!library.cards.has(id)) pushes.unseen.delete(id);
  const isWatched = ({ card }: Unseen) => host.clients.isWatched(card.chatId);
  const open = [...pushes.unseen.values()].filter(({ library }) => library.active);
  // Whoever looks on may go without an answer.
  if (open.some((card) => card.due && isWatched(card))) later(host, '', delayOf(host));
  const waiting = open.filter((card) => !isWatched(card));
  const due = waiting.filter((card) => card.due);
  if (due.length === 0) return;

  const devices = await ports.store.pushDevices.get().catch(() => []);
  if (devices.length === 0) return;
  const idle = (await ports.push.localIdleSec()) * 1000;
  if (idle < delayOf(host)) return later(host, '', delayOf(host) - idle);

  const now = ports.clock.now();
  const untold = devices.filter((device) => due.some(({ sent }) => !sent.has(device)));
  const free = untold.filter((device) => {
    const since = now - (pushes.lastPush.get(device) ?? Number.NEGATIVE_INFINITY);
    // Negative after the clock was set back.
    if (since >= BOT_MS.pushGap || since < 0) return true;
    later(host, device, BOT_MS.pushGap - since);
    return false;
  });
  if (free.length === 0) return;
  for (const device of free) pushes.lastPush.set(device, now);
  for (const { sent } of waiting) for (const device of free) sent.add(device);
  const { botId, chatId } = due.at(-1)!.card;
  await ports.push.send(free, { count: waiting.length, botId, chatId });
}
