import type { BotId, QueuedWords } from '@lumivane/core/bots';
import { isRecord, newId, parseJson } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { returnedText } from '../../agents/chat/index.ts';
import {
  type Draft,
  draftOf,
  newAttachment,
  removeAttachment,
  returnDraft,
  setDraftText,
  showUnderway,
  takeDraft,
} from '../../agents/composer/index.ts';
import { useAppStore } from '../../frame/app/index.ts';
import { lockOfThisPage, openPages } from '../../kit/platform/index.ts';
import {
  askBots,
  botErrorCode,
  botErrorText,
  botsState,
  connectBots,
  connectOthers,
  LOCAL_HOST,
  newBotChat,
  useBotsStore,
} from '../store/index.ts';

const CHUNK = 4_000_000;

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

/** A message that has left its box. It is kept beyond its page until the bot's host has it. */
interface Outgoing {
  id: string;
  botId: BotId;
  /** None for a new one. */
  chatId?: string | undefined;
  text: string;
  images: string[];
  files: string[];
  steer?: boolean;
  /** What is attached lies only in the page that sends it. */
  isAttaching?: boolean;
  at: number;
  /** The page that sends it, by its lock. */
  page: string;
}

const PREFIX = 'kq:bots-outgoing:';
const FORMER_QUEUE = 'kq:bots-queue';

function keep(message: Outgoing): void {
  try {
    localStorage.setItem(PREFIX + message.id, JSON.stringify(message));
  } catch {
    // Without room for it, it lives as long as the page.
  }
}

const forget = ({ id }: Outgoing): void => localStorage.removeItem(PREFIX + id);

function allKept(): Outgoing[] {
  const kept = Object.keys(localStorage).flatMap((name) => {
    const message = name.startsWith(PREFIX) && parseJson(localStorage.getItem(name) ?? '');
    return isRecord(message) ? (message as unknown as Outgoing) : [];
  });
  return kept.sort((a, b) => a.at - b.at);
}

const hostOf = (botId: BotId) => botsState().hosts[botsState().via[botId] ?? LOCAL_HOST];

const untilOnline = (botId: BotId): Promise<void> =>
  new Promise((resolve) => {
    const look = () => {
      if (!hostOf(botId)?.online) return;
      stop();
      resolve();
    };
    const stop = useBotsStore.subscribe(look);
    setTimeout(look, 1000);
  });

/** Sends it until the host has surely heard it, which knows the message when it comes again. */
async function tellHost({ botId, chatId, id, text, images, files, steer }: Outgoing): Promise<void> {
  const message = {
    chatId: chatId!,
    id,
    text,
    ...(images.length > 0 && { images }),
    ...(files.length > 0 && { files }),
  };
  for (let mayHaveCome = false; ; ) {
    try {
      await askBots('chat.send', { ...message, mode: steer ? 'steer' : 'free' });
      return;
    } catch (error) {
      const code = botErrorCode(error) ?? '';
      mayHaveCome ||= code === 'unsure';
      const isAway = mayHaveCome && ['unsure', 'offline'].includes(code);
      if (!isAway || !hostOf(botId)?.caps.includes('queue-v1')) throw error;
      await untilOnline(botId);
    }
  }
}

/** By draft: the chat that its first message has begun, for those that were sent before it was there. */
const begun = new Map<string, { chatId: string; at: number }>();

async function chatFor({ botId, at }: Outgoing, isNew: boolean): Promise<string> {
  const known = begun.get(draftKey(botId, undefined));
  if (known && at < known.at) return known.chatId;
  const chatId = isNew ? await newBotChat(botId) : (await askBots('chats.create', { botId })).id;
  begun.set(draftKey(botId, undefined), { chatId, at: Date.now() });
  return chatId;
}

const underWay = new Map<string, Promise<void>>();

/** Messages of one chat keep their order. One that is refused returns to its box. */
function deliver(message: Outgoing, draft: Draft, isNew: boolean): void {
  const { botId, text } = message;
  let key = draftKey(botId, message.chatId);
  let stopShowing = showUnderway(key, message.id, text);
  const work = async () => {
    try {
      if (draft.attachments.length > 0) Object.assign(message, await uploadAll(botId, draft));
      if (message.chatId === undefined) {
        message.chatId = await chatFor(message, isNew);
        key = draftKey(botId, message.chatId);
        stopShowing();
        stopShowing = showUnderway(key, message.id, text);
      }
      message.isAttaching = false;
      message.text ||= message.images.length > 0 ? tx('请看图片') : tx('请看我上传的文件');
      keep(message);
      await tellHost(message);
    } catch (error) {
      returnDraft(key, draft);
      useAppStore.getState().showToast(botErrorText(error));
    }
    forget(message);
    stopShowing();
  };
  const order = message.chatId ?? botId;
  // At once where nothing is under way: the page is drawn anew only after this.
  const done = underWay.get(order)?.then(work) ?? work();
  underWay.set(order, done);
  void done.then(() => underWay.get(order) === done && underWay.delete(order));
}

/** Sends what the composer holds. While the bot is at work it waits with the host, unless `steer` has it told at once. */
export function sendFromComposer(botId: BotId, chatId: string | undefined, steer = false): void {
  const key = draftKey(botId, chatId);
  const { text, attachments } = draftOf(key);
  const message: Outgoing = {
    ...{ id: newId(), botId, chatId, text: text.trim(), images: [], files: [], steer },
    ...{ isAttaching: attachments.length > 0, at: Date.now(), page: lockOfThisPage() },
  };
  keep(message);
  deliver(message, takeDraft(key), true);
}

/** What earlier versions have kept in the page until the bot was free. */
function takeFormerQueue(): void {
  const stored = parseJson(localStorage.getItem(FORMER_QUEUE) ?? '');
  const { chats } = botsState();
  for (const [chatId, items] of Object.entries(isRecord(stored) ? stored : {}))
    for (const item of Array.isArray(items) ? items : []) {
      const { id, text = '', images = [], files = [] } = item;
      const botId = chats[chatId]?.botId ?? '';
      keep({ id: `q${id}`, botId, chatId, text, images, files, at: Date.now(), page: '' });
    }
  localStorage.removeItem(FORMER_QUEUE);
}

/** Whoever sent it so long ago may not want it any more. */
const TOO_OLD = 3_600_000;

function resume(open: ReadonlySet<string | undefined>): void {
  const page = lockOfThisPage();
  for (const message of allKept()) {
    if (message.page === page || open.has(message.page)) continue;
    const { botId, chatId, text, images, files, at, isAttaching } = message;
    const draft = { text, attachments: attachmentsOf({ images, files }) };
    if (!isAttaching && Date.now() - at < TOO_OLD) {
      const own = { ...message, page };
      keep(own);
      deliver(own, draft, false);
      continue;
    }
    returnDraft(draftKey(botId, chatId), draft);
    forget(message);
    useAppStore.getState().showToast(returnedText(isAttaching));
  }
}

/** Goes on with what pages have left behind that are gone: a phone ends those that it doesn't show. */
export async function resumeOutgoing(): Promise<void> {
  await Promise.all([connectBots(), connectOthers()]);
  takeFormerQueue();
  const { locks } = navigator;
  const take = async () => resume(await openPages());
  // After a crash several windows open at once.
  await (locks ? locks.request(PREFIX, take) : take());
}

const attachmentsOf = ({ images = [], files = [] }: Pick<QueuedWords, 'images' | 'files'>) =>
  [
    ...images.map((path) => ({ kind: 'image' as const, path })),
    ...files.map((path) => ({ kind: 'file' as const, path })),
  ].map(({ kind, path }) => newAttachment({ kind, path, name: path.replace(/^.*\//, '') }));

/** Takes a waiting message back into the composer, or drops it. */
export async function withdrawQueued(botId: BotId, chatId: string, item: QueuedWords, drop = false): Promise<void> {
  const key = draftKey(botId, chatId);
  const attachments = attachmentsOf(item);
  // At first, since the page may end before the host has answered.
  if (!drop) returnDraft(key, { text: item.text, attachments });
  try {
    await askBots('chat.queue', { chatId, id: item.id, change: 'take' });
  } catch (error) {
    useAppStore.getState().showToast(botErrorText(error));
    const { text } = draftOf(key);
    if (drop) return;
    if (text.startsWith(item.text)) setDraftText(key, text.slice(item.text.length).trimStart());
    for (const { id } of attachments) removeAttachment(key, id);
  }
}
