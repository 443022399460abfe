import type { SteerMode } from '@lumivane/core/channels';
import { hasCode } from '@lumivane/core/failures';
import { newId } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import {
  joinParagraphs,
  patchSession,
  platform,
  type QueueItem,
  sessionOf,
  toast,
  toastError,
  useChatStore,
} from '../state/index.ts';
import { changeHubQueue, isOnPhoneHub } from './phone-hub.ts';
import { saveChat, saveChatSoon } from './save.ts';
import { rememberImages, returnToComposer, type SendOptions, sentImages, steer } from './sent.ts';
import { claimUnsent, dropUnsent, keepUnsent, saveSent } from './unsent.ts';
import { hideQueued, queueTold, takeOff } from './waiting.ts';

// What waits for the running turn, and its way back into the composer.

const tellOfReturn = (key: string) =>
  toast(
    sessionOf(key).autoRun?.state === 'running'
      ? tx('全自动进行时不收消息，已经放回输入框。关掉「全自动」就能接手')
      : tx('这条消息没有赶上刚才那一轮，已经放回输入框'),
  );

/** How often the model has got a report with these words. */
export const timesHeard = (key: string, text: string): number =>
  sessionOf(key).messages.filter(({ role, sent, unsent }) => role === 'user' && !unsent && sent?.includes(text)).length;

/** Keeps a report from the background for the user's next message, unless its own card does. */
export function holdReport(key: string, text: string, display: string): void {
  const { held = [], messages } = sessionOf(key);
  const outboxes = messages.flatMap(({ tools }) => tools.flatMap(({ wf, sub }) => (wf ?? sub)?.outbox ?? []));
  if ([...held, ...outboxes].some((outbox) => outbox.text === text)) return;
  patchSession(key, { held: [...held, { text, display, earlier: timesHeard(key, text) }] });
  saveChatSoon(key);
}

/** Typed words go back into the composer, and reports with the user's next message. */
function giveBack(key: string, item: QueueItem, images = sentImages.get(item.id)): void {
  if (!item.auto) returnToComposer(key, item, images);
  else if (item.auto === true) holdReport(key, item.send ?? item.text, item.text);
}

/** Empties the queue. What the user typed goes back into the composer. */
export async function returnQueueToComposer(key: string, unasked = false): Promise<void> {
  const { queued } = sessionOf(key);
  if (queued.length === 0) return;
  const own = await takeOff(key, queued);
  if (unasked && own.some(({ auto }) => !auto)) tellOfReturn(key);
  for (const item of own) giveBack(key, item);
}

/** The same for what a crash has left in the file, where every device finds it; tells whether this one has it now. */
export async function claimLeftQueue(key: string, left: QueueItem[]): Promise<boolean> {
  if (left.length === 0) return false;
  // The line may break before it answers, and the page end meanwhile.
  for (const { id, text, auto } of left) if (!auto) keepUnsent(key, id, text);
  const typed = (await takeOff(key, left)).filter(({ auto }) => !auto);
  const claimed = await claimUnsent(typed).catch(() => null);
  if (claimed) for (const { id } of left) dropUnsent(id);
  // Rather twice than not at all.
  const own = claimed ?? typed;
  for (const item of own) returnToComposer(key, item, sentImages.get(item.id));
  return claimed !== null && claimed.length > 0;
}

const RETRY_PAUSE = 100;
const QUEUE_DELAY = 500;
/** By then the main process knows of the turn. */
const START_LIMIT = 5000;

export interface QueueOptions extends SendOptions {
  /** Typed messages follow the turn unless this says otherwise; automatic ones interject. */
  mode?: SteerMode;
}

const queuedItem = (key: string, id: string) => sessionOf(key).queued.find((item) => item.id === id);

function setQueue(key: string, queued: QueueItem[]): void {
  patchSession(key, { queued, ...(queued.length === 0 && { queuePaused: undefined }) });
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

/** A phone keeps what waits for as long as that does, since a computer that is started anew gives it to one device. */
const hasLeft = (key: string, id: string): Promise<void> =>
  new Promise((resolve) => {
    const look = () => {
      if (platform().viaRemote && queuedItem(key, id)) return;
      stop();
      resolve();
    };
    const stop = useChatStore.subscribe(look);
    look();
  });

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
  const isSent = keepUnsent(key, item.id, auto ? '' : display);
  setQueue(key, [...sessionOf(key).queued.filter(({ id }) => id !== item.id), item]);
  if (relayed && !(await saveChat(key))) {
    removeItem(key, item.id);
    return false;
  }
  if (await relayed?.stored()) return true;
  // The window that runs the turn must know an item before the engine reports that it took it.
  await queueTold(key);

  // The engine takes nothing while the turn is still being set up, which may wait for slow servers or for the user.
  const deadline = Date.now() + START_LIMIT;
  const isLost = async () =>
    Date.now() >= deadline &&
    !(await platform()
      .agent.running(key)
      .catch(() => false));
  for (let current = queuedItem(key, item.id); current; current = queuedItem(key, item.id)) {
    const taken = await steer(key, current).catch((error) => (hasCode(error, 'known') ? 'known' : null));
    if (taken === 'known') {
      hideQueued(key, item.id);
      isSent();
      return true;
    }
    if (taken) {
      void saveSent(key, () => void hasLeft(key, item.id).then(isSent));
      return true;
    }
    if (taken === null || !sessionOf(key).running || (await isLost())) break;
    await new Promise((resolve) => setTimeout(resolve, RETRY_PAUSE));
  }
  // Nobody sits at the composer to send a phone's message again: it keeps its place.
  const unused = queuedItem(key, item.id);
  if (unused && !relayed && (await takeOff(key, [unused])).length > 0 && !auto) {
    returnToComposer(key, item, images);
    tellOfReturn(key);
  }
  isSent();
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

/** Whether a message that is no longer the engine's to give was taken back elsewhere. The queue tells a moment later. */
async function isTakenBack(key: string, id: string): Promise<boolean> {
  await new Promise((resolve) => setTimeout(resolve, QUEUE_DELAY));
  const { messages, engine } = sessionOf(key);
  return engine !== 'harness' && !queuedItem(key, id) && !messages.some(({ cp }) => cp === id);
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
  const { engine, queuePaused } = sessionOf(key);
  const withdrawn = platform()
    .agent.unqueue(key, id)
    .catch(() => false);
  if (!queuePaused && (strict || engine === 'pro' || engine === 'harness') && !(await withdrawn)) {
    toast((await isTakenBack(key, id)) ? tx('这条消息刚在别处撤回了，没有发送') : tx('已发送'));
    return false;
  }
  const item = queuedItem(key, id);
  return item !== undefined && (await takeOff(key, [item])).length > 0;
}

/** Takes a queued message back into the composer. */
export async function withdrawQueued(key: string, id: string): Promise<boolean> {
  const item = queuedItem(key, id);
  if (!item || !(await unqueueMessage(key, id, true))) return false;
  returnToComposer(key, item, sentImages.get(id));
  return true;
}
