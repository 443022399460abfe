import { isRecord, parseJson } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { keyOnDevice, nameOnDevice } from '../../../frame/app/index.ts';
import { lockOfThisPage, openPages } from '../../../kit/platform/index.ts';
import {
  type ChatMessage,
  platform,
  type QueueItem,
  sessionOf,
  splitKey,
  toast,
  useChatStore,
} from '../state/index.ts';
import { imagesOf, returnToComposer, sentImages } from './sent.ts';

// The device keeps a copy of each message that leaves its box, or comes back, until the main process says that the
// message stands on the disk, or the box has it.

const PREFIX = 'kq:unsent:';

interface Unsent {
  key: string;
  text: string;
  /** The computer knew nothing of the conversation yet. */
  isNew: boolean;
  /** What is attached lies only in the page that sends it. */
  attached?: boolean;
  /** The lock of the page that sends it. */
  page?: string;
}

export const dropUnsent = (id: string): void => localStorage.removeItem(PREFIX + id);

/** What the user hears of a message that an earlier page could not send. */
export const returnedText = (attached = false): string =>
  attached
    ? tx('有一条消息没能送到电脑，文字已经放回输入框，附的图片和文件要再附一次')
    : tx('有一条消息没能送到电脑，已经放回输入框');

const sentHere = new Set<string>();

/** Whether this page has sent that message. */
export const isSentHere = (id: string): boolean => sentHere.has(id);

/** Remembers a message under its id until the computer has it; gives the function that forgets it. */
export function keepUnsent(key: string, id: string, text: string, attached = false): () => void {
  if (!text.trim() && !attached) return () => {};
  sentHere.add(id);
  const kept: Unsent = {
    key: nameOnDevice(key),
    text,
    isNew: !sessionOf(key).created,
    attached,
    page: lockOfThisPage(),
  };
  try {
    localStorage.setItem(PREFIX + id, JSON.stringify(kept));
  } catch {
    // Without room for it, it lives as long as the page.
  }
  return () => dropUnsent(id);
}

interface Kept extends Unsent {
  id: string;
}

function allUnsent(): Kept[] {
  return Object.keys(localStorage).flatMap((name) => {
    const kept = name.startsWith(PREFIX) && parseJson(localStorage.getItem(name) ?? '');
    const key = isRecord(kept) ? keyOnDevice(String(kept.key)) : undefined;
    return key === undefined ? [] : [{ ...(kept as unknown as Unsent), key, id: name.slice(PREFIX.length) }];
  });
}

/** What this page has sent to a conversation and the disk may not have. It is not kept any more. */
export function takeUnsent(key: string): { id: string; text: string }[] {
  const own = allUnsent().filter((kept) => kept.key === key && kept.page === lockOfThisPage());
  for (const { id } of own) dropUnsent(id);
  return own;
}

export const tellOfOther = (): void => toast(tx('有一条没送出的消息，已经放在另一台设备的输入框里'));

/** What earlier pages have left, where no locks tell which pages are open: over the local network a phone has none. */
const before = new Set(Object.keys(localStorage).map((name) => name.replace(PREFIX, '')));

let latest: Promise<unknown> = Promise.resolve();

/** The windows of a device share what it keeps, and its message boxes. */
function oneAtATime<T>(work: () => Promise<T>): Promise<T> {
  if (navigator.locks) return navigator.locks.request('kq:unsent', work);
  const done = latest.then(work);
  latest = done.catch(() => {});
  return done;
}

/** What this page wanted to take back, and never heard whether it has it. */
const unanswered = new Set<string>();

/** Puts messages that wait into this device's box, but for those that somebody else has by now. Gives the others. */
export const takeBack = (key: string, items: QueueItem[]): Promise<QueueItem[]> =>
  oneAtATime(async () => {
    const known = allUnsent().map(({ id }) => id);
    const added = items.filter(({ id }) => !known.includes(id));
    // This page may end before it hears the answer.
    for (const { id, text, images, files } of added) keepUnsent(key, id, text, !!(images ?? files));
    const ids = items.map(({ id }) => id);
    const taken = await platform()
      .agent.sync.takeBack(key, ids)
      .catch(() => null);
    // What became of them is asked later, perhaps by the next page.
    if (!taken) {
      for (const id of ids) unanswered.add(id);
      return [];
    }
    const own = items.filter(({ id }) => taken.includes(id));
    for (const item of own) returnToComposer(key, item, sentImages.get(item.id));
    for (const { id } of [...added, ...own]) dropUnsent(id);
    return own;
  });

/** Whether a message that nobody says any more belongs into this device's box. */
async function isOwn(key: string, id: string): Promise<boolean> {
  const { whereIs, takeBack } = platform().agent.sync;
  const [place] = await whereIs(key, [id]);
  // The application may have begun anew since the message was taken away.
  return place === 'own' || (place === 'unknown' && (await takeBack(key, [id])).length > 0);
}

/** Puts a message that was said back into this device's box once `take` has taken it away, unless another device has. */
export const returnSaid = (key: string, message: ChatMessage, take: () => Promise<void>): Promise<void> =>
  oneAtATime(async () => {
    const { cp, text, images, files } = message;
    // This page may end before it hears the answer.
    const drop = cp ? keepUnsent(key, cp, text, !!(images ?? files)) : () => {};
    await take();
    // Rather twice than not at all.
    if (!cp || (await isOwn(key, cp).catch(() => true)))
      returnToComposer(key, message, await imagesOf(key, cp, message).catch(() => undefined));
    drop();
  });

async function settle(key: string): Promise<void> {
  const { messages, created } = sessionOf(key);
  const isNew = !created && messages.length === 0;
  // Before the pages: whoever sends something meanwhile counts as open.
  const all = allUnsent();
  const [open, own] = [await openPages(), lockOfThisPage()];
  const isLeft = ({ id, page }: Kept) => page !== own && (navigator.locks ? !open.has(page) : before.has(id));
  const isBeside = (kept: Kept) => isLeft(kept) && splitKey(kept.key).collection === splitKey(key).collection;
  // A new conversation goes with its page, and one that was deleted meanwhile has no box.
  const adopts = async (kept: Kept) =>
    isNew &&
    isBeside(kept) &&
    (kept.isNew || (await platform().agent.sync.look(kept.key).catch(console.warn)) === 'gone');
  const isMeant = await Promise.all(all.map((each) => each.key === key || adopts(each)));
  const kept = all.filter((_, at) => isMeant[at]);
  const back: Kept[] = [];
  for (const [chat, its] of Map.groupBy(kept, (each) => each.key)) {
    const idsOf = (list: Kept[]) => list.map(({ id }) => id);
    const places = await platform().agent.sync.whereIs(chat, idsOf(its));
    const at = (...wanted: typeof places) => its.filter((_, index) => wanted.includes(places[index]!));
    // What the model has heard, this page may show before anybody has saved it.
    const isShown = ({ id }: { id: string }) => sessionOf(chat).messages.some(({ cp }) => cp === id);
    const lost = at('unknown').filter((each) => isLeft(each) && !isShown(each));
    const free = lost.length > 0 ? await platform().agent.sync.takeBack(chat, idsOf(lost)) : [];
    const taken = [...at('taken'), ...lost.filter(({ id }) => !free.includes(id))];
    if (taken.length > 0) tellOfOther();
    const own = lost.filter(({ id }) => free.includes(id));
    // Another window may have just put it there: what that has noted arrives here a moment later.
    const isMissing = (each: Kept) => isLeft(each) || unanswered.delete(each.id);
    const returned = [...at('own').filter(isMissing), ...own];
    for (const { text } of returned) if (text) returnToComposer(key, { text });
    for (const { id } of [...at('said', 'waiting'), ...taken, ...returned]) dropUnsent(id);
    back.push(...returned);
  }
  if (back.length > 0) toast(returnedText(back.some(({ attached }) => attached)));
}

/** Asks what became of the messages that were sent here, and gives the conversation's box what never arrived. */
export const returnUnsent = (key: string): Promise<void> => oneAtATime(() => settle(key));

// Each time that a conversation's file was saved, some may have arrived there.
useChatStore.subscribe(({ sessions }, { sessions: before }) => {
  if (sessions === before) return;
  for (const [key, { updated }] of Object.entries(sessions))
    if (updated && updated !== before[key]?.updated && allUnsent().some((each) => each.key === key))
      returnUnsent(key).catch(console.warn);
});
