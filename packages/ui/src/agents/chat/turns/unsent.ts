import { isRecord, parseJson } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { lockOfThisPage, openPages } from '../../../kit/platform/index.ts';
import { isHubChat, platform, sessionOf, splitKey, toast } from '../state/index.ts';
import { onChatFile } from './hooks.ts';
import { lastSaveFailed, saveChat } from './save.ts';
import { returnToComposer, steer } from './sent.ts';

// A message may wait for its pictures, and on a phone for its line: the page can end before the computer has it.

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

/** Drops what `keepUnsent` has kept; tells whether it was there. */
export function dropUnsent(id: string): boolean {
  const isKept = localStorage.getItem(PREFIX + id) !== null;
  localStorage.removeItem(PREFIX + id);
  return isKept;
}

/** What the user hears of a message that an earlier page could not send. */
export const returnedText = (attached = false): string =>
  attached
    ? tx('有一条消息没能送到电脑，文字已经放回输入框，附的图片和文件要再附一次')
    : tx('有一条消息没能送到电脑，已经放回输入框');

/** Remembers a message under its id until the computer has it; gives the function that says so. */
export function keepUnsent(key: string, id: string, text: string, attached = false): () => void {
  if (!text.trim() && !attached) return () => {};
  leftBefore();
  const kept: Unsent = { key, text, isNew: !sessionOf(key).created, attached, page: lockOfThisPage() };
  try {
    localStorage.setItem(PREFIX + id, JSON.stringify(kept));
  } catch {
    // Without room for it, it lives as long as the page.
  }
  return () => void dropUnsent(id);
}

/** Until the computer has saved a message that it took, a crash would still take it. */
export async function saveSent(key: string, isSent: () => void): Promise<void> {
  await saveChat(key);
  if (!lastSaveFailed(key)) return isSent();
  const stop = onChatFile((change) => {
    if (change.key !== key) return;
    stop();
    isSent();
  });
}

function allUnsent(): [id: string, unsent: Unsent][] {
  return Object.keys(localStorage).flatMap((name) => {
    const kept = name.startsWith(PREFIX) && parseJson(localStorage.getItem(name) ?? '');
    return isRecord(kept) ? [[name.slice(PREFIX.length), kept as unknown as Unsent]] : [];
  });
}

/** What earlier pages have left. The messages of this one must not come back while they are on their way. */
let left: Set<string> | undefined;
const leftBefore = () => (left ??= new Set(allUnsent().map(([id]) => id)));

const tellOfOther = () => toast(tx('有一条没送出的消息，已经放在另一台设备的输入框里'));

/**
 * Those of the messages that are for this device's message box. After a crash several devices come upon the same ones: in
 * the chat's file, and where the phone that wrote them has kept them.
 */
export async function claimUnsent<Message extends { id: string }>(messages: Message[]): Promise<Message[]> {
  if (messages.length === 0) return messages;
  const own = await platform().agent.sync.claimUnsent(messages.map(({ id }) => id));
  if (own.length < messages.length) tellOfOther();
  return messages.filter(({ id }) => own.includes(id));
}

async function giveBackUnsent(key: string): Promise<void> {
  const before = leftBefore();
  if (before.size === 0) return;
  const { messages, created } = sessionOf(key);
  const isNew = !created && messages.length === 0;
  const hasArrived = (id: string) =>
    sessionOf(key).messages.some(({ cp }) => cp === id) || sessionOf(key).queued.some((item) => item.id === id);
  const open = await openPages();
  let lost: { id: string; text: string; attached?: boolean }[] = [];
  for (const [id, unsent] of allUnsent()) {
    const isHere = unsent.key === key;
    const adopts = isNew && unsent.isNew && splitKey(unsent.key).collection === splitKey(key).collection;
    if (!before.has(id) || open.has(unsent.page) || !(isHere || adopts)) continue;
    before.delete(id);
    lost.push({ id, text: unsent.text, attached: unsent.attached });
  }
  for (const { id } of lost) {
    const waiting = sessionOf(key).queued.find((item) => item.id === id);
    // Its page may have ended before the running turn had it.
    if (waiting && !isHubChat(sessionOf(key))) steer(key, waiting).catch(console.warn);
    if (hasArrived(id)) dropUnsent(id);
  }
  lost = lost.filter(({ id }) => !hasArrived(id));
  // What another window has taken off the queue meanwhile is in its box.
  const left = lost.map(({ id }) => id);
  const free = left.length > 0 ? await platform().agent.sync.changeQueue(key, { put: [], left }) : [];
  if (platform().viaRemote && free.length < left.length) tellOfOther();
  const own = await claimUnsent(lost.filter(({ id }) => free.includes(id)));
  // Meanwhile it may have come back from the chat's file.
  const back = lost.filter(({ id }) => dropUnsent(id)).filter((message) => own.includes(message));
  for (const { text } of back) if (text) returnToComposer(key, { text });
  if (back.length > 0) toast(returnedText(back.some(({ attached }) => attached)));
}

/** Gives a conversation back what an earlier page could not send for it, or for a new one that went with that page. */
export async function returnUnsent(key: string): Promise<void> {
  const { locks } = navigator;
  const giveBack = () => giveBackUnsent(key);
  // After a crash several windows open at once, and each message is for one of them.
  await (locks ? locks.request('kq:unsent', giveBack) : giveBack());
}
