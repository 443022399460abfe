import type { SteerMode } from '@lumivane/core/channels';
import { newId } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { platform, toast } from '../state/platform.ts';
import { patchSession, sessionOf } from '../state/store.ts';
import type { QueueItem } from '../state/types.ts';
import { publishChat } from './mirror.ts';
import {
  imagesOf,
  joinParagraphs,
  rememberImages,
  returnToComposer,
  type SendOptions,
  sentImages,
} from './outgoing.ts';
import { saveChatSoon } from './save.ts';

const RETRY_PAUSE = 100;
/** By then the main process knows of the turn. */
const START_LIMIT = 5000;

export interface QueueOptions extends SendOptions {
  /** Typed messages follow the turn unless this says otherwise; automatic ones interject. */
  mode?: SteerMode;
}

const queuedItem = (key: string, id: string) => sessionOf(key).queued.find((item) => item.id === id);

function setQueue(key: string, queued: QueueItem[]): void {
  patchSession(key, { queued, ...(queued.length === 0 && { queuePaused: undefined }) });
  // The window that runs the turn must know an item before the engine reports that it took it.
  publishChat(key);
  saveChatSoon(key);
}

function removeItem(key: string, id: string): void {
  const others = sessionOf(key).queued.filter((item) => item.id !== id);
  setQueue(key, others);
}

function changeItem(key: string, id: string, change: Partial<QueueItem>): void {
  const queued = sessionOf(key).queued.map((item) => (item.id === id ? { ...item, ...change } : item));
  setQueue(key, queued);
}

async function steer(key: string, item: QueueItem, mode: SteerMode): Promise<boolean> {
  const { id, send, text, auto } = item;
  const images = await imagesOf(key, id, item);
  return platform().agent.steer(key, id, send ?? text, images, mode, auto ? { auto: true } : undefined);
}

/** Queues a message for the running turn. False when the engine never took it; typed text is then back in the composer. */
export async function enqueue(key: string, text: string, options: QueueOptions): Promise<boolean> {
  const { display = text, images, attach, context, auto, skill, mode = auto ? 'steer' : 'followUp' } = options;
  const send = text.startsWith('/') ? joinParagraphs(text, context) : joinParagraphs(context, text);
  const item: QueueItem = {
    id: newId(),
    text: display,
    mode,
    auto,
    skill,
    ...attach,
    ...(send !== display && { send }),
  };
  rememberImages(item.id, images);
  setQueue(key, [...sessionOf(key).queued, item]);

  // The engine takes nothing while the turn is still being set up, which may wait for slow servers or for the user.
  const deadline = Date.now() + START_LIMIT;
  const isLost = async () =>
    Date.now() >= deadline &&
    !(await platform()
      .agent.running(key)
      .catch(() => false));
  for (let current = queuedItem(key, item.id); current; current = queuedItem(key, item.id)) {
    const taken = await steer(key, current, current.mode).catch(() => null);
    if (taken) return true;
    if (taken === null || !sessionOf(key).running || (await isLost())) break;
    await new Promise((resolve) => setTimeout(resolve, RETRY_PAUSE));
  }
  if (queuedItem(key, item.id)) {
    removeItem(key, item.id);
    if (!auto) returnToComposer(key, item, images);
  }
  return false;
}

/** Turns a follow-up into an interjection. */
export async function promoteQueued(key: string, id: string): Promise<void> {
  const item = queuedItem(key, id);
  if (!item || item.promoting || item.mode === 'steer') return;
  changeItem(key, id, { promoting: true });
  const taken = await steer(key, item, 'steer').catch(() => false);
  if (queuedItem(key, id)?.promoting) changeItem(key, id, { promoting: undefined, mode: taken ? 'steer' : 'followUp' });
}

/** Takes a message off the queue. With `strict` only when the engine confirms that it has not used it. */
export async function unqueueMessage(key: string, id: string, strict = false): Promise<boolean> {
  const { engine, queuePaused } = sessionOf(key);
  const withdrawn = platform()
    .agent.unqueue(key, id)
    .catch(() => false);
  if (!queuePaused && (strict || engine === 'pro' || engine === 'harness') && !(await withdrawn)) {
    toast(tx('已发送'));
    return false;
  }
  if (!queuedItem(key, id)) return false;
  removeItem(key, id);
  return true;
}

/** Takes a queued message back into the composer. */
export async function withdrawQueued(key: string, id: string): Promise<boolean> {
  const item = queuedItem(key, id);
  if (!item || !(await unqueueMessage(key, id, true))) return false;
  returnToComposer(key, item, sentImages.get(id));
  return true;
}
