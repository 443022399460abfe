import type { BotId } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { type Draft, returnDraft, takeDraft } from '../../agents/composer/index.ts';
import { useAppStore } from '../../frame/app/index.ts';
import { preference } from '../../kit/preferences/index.ts';
import { askBots, botErrorCode, botErrorText, botsState, type ChatView, newBotChat } from '../store/index.ts';
import { isRunning } from './lines.ts';

/** A message that waits until the bot has time for it. All windows share the queue. */
export interface QueuedSend {
  id: number;
  text: string;
  images: string[];
  files: string[];
}

const CHUNK = 4_000_000;

const texts = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((one) => typeof one === 'string') : [];

function readQueue(stored: unknown): QueuedSend[] {
  return (Array.isArray(stored) ? stored : []).flatMap((item) =>
    typeof item?.text === 'string' && typeof item.id === 'number'
      ? { id: item.id, text: item.text, images: texts(item.images), files: texts(item.files) }
      : [],
  );
}

export const queuedSends = preference<Record<string, QueuedSend[]>>('bots-queue', {}, (stored) =>
  typeof stored === 'object' && stored !== null
    ? Object.fromEntries(Object.entries(stored).map(([chat, items]) => [chat, readQueue(items)]))
    : undefined,
);

function changeQueue(chatId: string, change: (items: QueuedSend[]) => QueuedSend[]): void {
  const { [chatId]: items = [], ...rest } = queuedSends.get();
  const next = change(items);
  queuedSends.set(next.length > 0 ? { ...rest, [chatId]: next } : rest);
}

/** Only one window at a time touches the queue, so that a message goes out once. */
const withQueue = <Result>(work: () => Promise<Result>): Promise<Result> =>
  navigator.locks ? navigator.locks.request('kq:bots-queue', work) : work();

export const draftKey = (botId: BotId, chatId: string | undefined): string => `bot:${chatId ?? botId}`;

async function upload(botId: BotId, file: File): Promise<string> {
  const bytes = new Uint8Array(await file.arrayBuffer());
  let id: string | undefined;
  for (let at = 0; ; at += CHUNK) {
    const done = at + CHUNK >= bytes.length;
    const part = { botId, bytes: bytes.subarray(at, at + CHUNK), ...(id ? { upload: id } : { name: file.name }), done };
    const answer = await askBots('files.put', part);
    id = answer.upload;
    if (done) return answer.path!;
  }
}

async function uploadAll(botId: BotId, { attachments }: Draft): Promise<{ images: string[]; files: string[] }> {
  const images: string[] = [];
  const files: string[] = [];
  for (const attachment of attachments) {
    // Noted on the attachment, so that a message which fails and is sent again copies nothing twice.
    attachment.path ??= await upload(botId, attachment.file!);
    (attachment.kind === 'image' ? images : files).push(attachment.path);
  }
  return { images, files };
}

const send = (chatId: string, { text, images, files }: Omit<QueuedSend, 'id'>, mode: 'new' | 'steer') =>
  askBots('chat.send', {
    chatId,
    text,
    mode,
    ...(images.length > 0 && { images }),
    ...(files.length > 0 && { files }),
  });

/** Whether the bot has time for what is queued. Of a chat whose lines have not come yet nobody knows. */
export const isFree = (view: ChatView | undefined): boolean =>
  view !== undefined && view.lines.length > 0 && !isRunning(view.messages);

const sending = new Set<string>();

/** Sends what the composer holds, or keeps it for later while the bot is at work and `steer` is not wanted. */
export async function sendFromComposer(botId: BotId, openChat: string | undefined, steer = false): Promise<void> {
  let key = draftKey(botId, openChat);
  if (sending.has(key)) return;
  sending.add(key);
  const draft = takeDraft(key);
  let left = false;
  try {
    const attached = await uploadAll(botId, draft);
    const chatId = openChat ?? (await newBotChat(botId));
    key = draftKey(botId, chatId);
    const alone = attached.images.length > 0 ? tx('请看图片') : tx('请看我上传的文件');
    const message = { text: draft.text.trim() || alone, ...attached };
    const running = isRunning(botsState().views[chatId]?.messages ?? []);
    if (running && !steer) {
      const id = Date.now() + Math.random();
      await withQueue(async () => changeQueue(chatId, (items) => [...items, { id, ...message }]));
      return;
    }
    left = true;
    await send(chatId, message, running ? 'steer' : 'new');
  } catch (error) {
    // It may have arrived, and must not be sent twice.
    if (!left || botErrorCode(error) !== 'unsure') returnDraft(key, draft);
    useAppStore.getState().showToast(botErrorText(error));
  } finally {
    sending.delete(draftKey(botId, openChat));
  }
}

/** Takes a waiting message out of the queue, and sends it. */
async function sendQueued(chatId: string, id: number | undefined, mode: 'new' | 'steer'): Promise<void> {
  await withQueue(async () => {
    const items = queuedSends.get()[chatId] ?? [];
    const item = id === undefined ? items[0] : items.find((one) => one.id === id);
    if (!item || (mode === 'new' && !isFree(botsState().views[chatId]))) return;
    changeQueue(chatId, (all) => all.filter((one) => one.id !== item.id));
    try {
      await send(chatId, item, mode);
    } catch (error) {
      if (botErrorCode(error) !== 'unsure') changeQueue(chatId, (all) => [item, ...all]);
      useAppStore.getState().showToast(botErrorText(error));
    }
  });
}

export const steerQueued = (chatId: string, id: number): Promise<void> => sendQueued(chatId, id, 'steer');
/** The bot has time for the next message. */
export const sendNextQueued = (chatId: string): Promise<void> => sendQueued(chatId, undefined, 'new');

/** Takes a waiting message back into the composer. */
export const withdrawQueued = (botId: BotId, chatId: string, id: number, drop = false): Promise<void> =>
  withQueue(async () => {
    const item = queuedSends.get()[chatId]?.find((one) => one.id === id);
    changeQueue(chatId, (all) => all.filter((one) => one.id !== id));
    if (!item || drop) return;
    const key = draftKey(botId, chatId);
    const attachments = [
      ...item.images.map((path) => ({ kind: 'image' as const, path })),
      ...item.files.map((path) => ({ kind: 'file' as const, path })),
    ].map(({ kind, path }, at) => ({ id: -at - Date.now(), kind, path, name: path.replace(/^.*\//, '') }));
    returnDraft(key, { text: item.text, attachments });
  });
