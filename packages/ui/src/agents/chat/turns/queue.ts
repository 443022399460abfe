import type { SteerMode } from '@lumivane/core/channels';
import { isReport } from '@lumivane/core/conversations';
import { hasCode } from '@lumivane/core/failures';
import { newId } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import {
  isQueuePaused,
  joinParagraphs,
  patchSession,
  platform,
  type QueueItem,
  sessionOf,
  toast,
  toastError,
} from '../state/index.ts';
import { changeHubQueue, isOnPhoneHub } from './phone-hub.ts';
import { saveChat } from './save.ts';
import { rememberImages, returnToComposer, type SendOptions, sentImages, steer } from './sent.ts';
import { dropUnsent, keepUnsent, takeBack } from './unsent.ts';
import { presentQueue, queueTold, takeOff, tellOfReturn } from './waiting.ts';

// What waits for the running turn, and its way back into the composer.

/** What still waits when a turn has ended goes back to who wrote it. Reports go on waiting. */
export async function giveUpQueue(key: string): Promise<void> {
  const automatic = sessionOf(key).queued.filter((item) => item.auto && !isReport(item));
  await takeOff(key, automatic);
  // The main process knows the end of each turn that it has begun.
  if (sessionOf(key).queued.length > 0) await presentQueue(key);
}

const RETRY_PAUSE = 100;
/** By then the main process knows of the turn. */
const START_LIMIT = 5000;

export interface QueueOptions extends SendOptions {
  /** Typed messages follow the turn unless this says otherwise; automatic ones interject. */
  mode?: SteerMode;
}

const queuedItem = (key: string, id: string) => sessionOf(key).queued.find((item) => item.id === id);

const setQueue = (key: string, queued: QueueItem[]): void =>
  patchSession(key, { queued, ...(queued.length === 0 && { queuePaused: undefined }) });

function removeItem(key: string, id: string): void {
  const others = sessionOf(key).queued.filter((item) => item.id !== id);
  setQueue(key, others);
}

function changeItem(key: string, id: string, change: Partial<QueueItem>): void {
  const queued = sessionOf(key).queued.map((item) => (item.id === id ? { ...item, ...change } : item));
  setQueue(key, queued);
}

/** Gives the running turn a message that waits. False when that never took it. */
export async function handOver(key: string, id: string): Promise<boolean> {
  // The engine takes nothing while the turn is still being set up, which may wait for slow servers or for the user.
  const deadline = Date.now() + START_LIMIT;
  const isLost = async () =>
    Date.now() >= deadline &&
    !(await platform()
      .agent.running(key)
      .catch(() => false));
  for (let item = queuedItem(key, id); item; item = queuedItem(key, id)) {
    const taken = await steer(key, item).catch((error) => hasCode(error, 'known') || null);
    if (taken) return true;
    if (taken === null || !sessionOf(key).running || (await isLost())) return false;
    await new Promise((resolve) => setTimeout(resolve, RETRY_PAUSE));
  }
  return false;
}

/** Has a message of a queue that was paused follow the running turn. If that ends first, it keeps its place. */
export async function followOn(key: string, id: string): Promise<void> {
  changeItem(key, id, { promoting: undefined, mode: 'followUp' });
  await queueTold(key);
  await handOver(key, id);
}

/** Queues a message for the running turn. False when the engine never took it; typed text is then back in the composer. */
export async function enqueue(key: string, text: string, options: QueueOptions): Promise<boolean> {
  const { display = text, images, attach, context, auto, skill, relayed, mode = auto ? 'steer' : 'followUp' } = options;
  const send = text.startsWith('/') ? joinParagraphs(text, context) : joinParagraphs(context, text);
  const item: QueueItem = {
    id: relayed?.id ?? options.id ?? newId(),
    text: display,
    mode,
    auto,
    skill,
    ...attach,
    ...(send !== display && { send }),
  };
  rememberImages(item.id, images);
  keepUnsent(key, item.id, auto ? '' : display);
  setQueue(key, [...sessionOf(key).queued.filter(({ id }) => id !== item.id), item]);
  if (relayed && !(await saveChat(key))) {
    removeItem(key, item.id);
    return false;
  }
  if (await relayed?.stored()) return true;
  // The window that runs the turn must know an item before the engine reports that it took it.
  await queueTold(key);

  if (await handOver(key, item.id)) return true;
  const unused = queuedItem(key, item.id);
  // Nobody sits at the composer to send a phone's message again: it keeps its place.
  if (!unused || isReport(unused) || (relayed && !auto)) return false;
  if (auto) await takeOff(key, [unused]);
  else if ((await takeBack(key, [unused])).length > 0) tellOfReturn(key);
  return false;
}

/** Turns a follow-up into an interjection. */
export async function promoteQueued(key: string, id: string): Promise<void> {
  const item = queuedItem(key, id);
  if (!item || item.promoting || item.mode === 'steer') return;
  if (isOnPhoneHub(key)) return changeHubQueue(key, id, 'promote').catch(toastError);
  changeItem(key, id, { promoting: true });
  const taken = await steer(key, item, 'steer').catch(() => false);
  if (queuedItem(key, id)?.promoting) changeItem(key, id, { promoting: undefined, mode: taken ? 'steer' : 'followUp' });
}

/** Whether the engine has not used a message; the user hears why not. */
async function mayLeave(key: string, id: string, strict: boolean): Promise<boolean> {
  const { engine } = sessionOf(key);
  const { agent } = platform();
  const withdrawn = agent.unqueue(key, id).catch(() => false);
  if (isQueuePaused(sessionOf(key)) || !(strict || engine === 'pro' || engine === 'harness') || (await withdrawn))
    return true;
  const [place] = await agent.sync.whereIs(key, [id]).catch(() => []);
  const isElsewhere = engine !== 'harness' && ['taken', 'own', 'leaving', 'unknown'].includes(place!);
  toast(isElsewhere ? tx('这条消息刚在别处撤回了，没有发送') : tx('已发送'));
  return false;
}

/** Takes a message off the queue. With `strict` only when the engine confirms that it has not used it. */
export async function unqueueMessage(key: string, id: string, strict = false): Promise<boolean> {
  if (isOnPhoneHub(key)) {
    return changeHubQueue(key, id, 'withdraw').then(
      () => true,
      (error) => {
        toastError(error);
        return false;
      },
    );
  }
  if (!(await mayLeave(key, id, strict))) return false;
  const item = queuedItem(key, id);
  if (!item || (await takeOff(key, [item])).length === 0) return false;
  dropUnsent(id);
  return true;
}

/** Takes a queued message into this device's composer, whoever has written it. */
export async function withdrawQueued(key: string, id: string): Promise<boolean> {
  const item = queuedItem(key, id);
  if (!item) return false;
  if (!isOnPhoneHub(key)) return (await mayLeave(key, id, true)) && (await takeBack(key, [item])).length > 0;
  const isOwn = await unqueueMessage(key, id, true);
  if (isOwn) returnToComposer(key, item, sentImages.get(id));
  return isOwn;
}
