import type { OptKey, RemoteKvrChoice, RemoteKvrMode, RemoteKvrUpdate, SteerMode } from '@lumivane/core/channels';
import { newId, parseJson } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { nameOnDevice } from '../../../frame/app/index.ts';
import {
  type ChatMessage,
  defaultPerm,
  isHubChat,
  lastQuestionId,
  openAnswer,
  patchSession,
  platform,
  sessionOf,
  splitKey,
  toast,
  toastError,
} from '../state/index.ts';
import { asKnown, showPresent } from './follow.ts';
import { returnToComposer, type SendOptions, withoutQuestion } from './sent.ts';
import { dropUnsent, keepUnsent } from './unsent.ts';
import { isWaiting, presentQueue } from './waiting.ts';

// A phone runs no shell. It asks the computer to carry on there, whose window then shows this page what happens.

/** Whether this page is a phone's and the conversation is on an outside shell. */
export const isOnPhoneHub = (key: string): boolean => platform().viaRemote !== undefined && isHubChat(sessionOf(key));

const OPTIONS: Record<OptKey, true> = {
  ...{ speed: true, ultra: true, summary: true, style: true },
  ...{ fallback: true, web: true, verbosity: true, planRun: true },
};

function choiceOf(key: string): RemoteKvrChoice | undefined {
  const { harness } = sessionOf(key);
  if (!harness) return undefined;
  const names = ['shell', 'model', 'effort', ...(Object.keys(OPTIONS) as OptKey[])] as const;
  const chosen = names.flatMap((name) => (harness[name] === undefined ? [] : [[name, harness[name]]]));
  return Object.fromEntries(chosen) as unknown as RemoteKvrChoice;
}

const placeOf = (key: string): string => `kq:unconfirmed:${nameOnDevice(key)}`;
const MOST_UNCONFIRMED = 20;
const onTheWay = new Set<string>();

/** What the computer may have or not, with the words of each. */
function unconfirmedIn(key: string): [command: string, text: string][] {
  const list = parseJson(localStorage.getItem(placeOf(key)) ?? '');
  return Array.isArray(list) ? list : [];
}

function keepUnconfirmed(key: string, list: [command: string, text: string][]): void {
  try {
    if (list.length > 0) localStorage.setItem(placeOf(key), JSON.stringify(list.slice(-MOST_UNCONFIRMED)));
    else localStorage.removeItem(placeOf(key));
  } catch {
    // Without room for it, it is a new message when it is sent again.
  }
}

/** Whether the message has arrived and was answered since: the same words are another one then. */
function isAnswered(key: string, command: string, text: string): boolean {
  const { messages, running } = sessionOf(key);
  const cp = platform().viaRemote!.receiptOf(splitKey(key).chatId, command, text);
  const at = messages.findIndex((message) => message.cp === cp);
  return at >= 0 && !(running && at === messages.findLastIndex(({ role }) => role === 'user'));
}

/**
 * The id of a message that is sent now. The same words as in one that was never confirmed are that message again, also
 * after a reload: the computer may have it already.
 */
function commandFor(key: string, text: string): string {
  const open = unconfirmedIn(key).filter(([command, said]) => onTheWay.has(command) || !isAnswered(key, command, said));
  const [command = newId()] = open.find(([known, said]) => said === text && !onTheWay.has(known)) ?? [];
  onTheWay.add(command);
  keepUnconfirmed(key, [...open.filter(([known]) => known !== command), [command, text]]);
  return command;
}

function confirm(key: string, command: string): void {
  const others = unconfirmedIn(key).filter(([known]) => known !== command);
  keepUnconfirmed(key, others);
}

const SESSION_LIMIT = 20_000;

/** The shell tells its session only some time after a conversation has begun. */
async function sessionFor(key: string): Promise<string> {
  const end = Date.now() + SESSION_LIMIT;
  while (!sessionOf(key).harness?.session && Date.now() < end) await new Promise((resolve) => setTimeout(resolve, 200));
  return sessionOf(key).harness?.session ?? '';
}

async function submit(key: string, text: string, command: string, isFirst: boolean, mode?: SteerMode): Promise<void> {
  const { chatId } = splitKey(key);
  const { startKvrChat, replyKvrChat } = platform().viaRemote ?? {};
  if (!startKvrChat || !replyKvrChat) throw new Error(tx('电脑端 Lumivane 需要更新'));
  if (!isFirst) {
    const expectedSession = mode && (await sessionFor(key));
    await replyKvrChat(chatId, text, command, expectedSession ? { expectedSession, mode } : undefined);
    return;
  }
  const { project, perm = defaultPerm.get() } = sessionOf(key);
  const choice = choiceOf(key);
  if (!project || !choice) throw new Error(tx('先选一个项目文件夹'));
  await startKvrChat(chatId, project, text, command, choice, perm === 'bypass' ? 'auto' : perm);
}

/** For a message that was shown as the latest, while somebody else's had come first. */
async function showInPlace(key: string): Promise<void> {
  await showPresent(key);
  await presentQueue(key);
}

/** Gives whether the computer has taken the message. If not, it is back in the composer. */
export async function sendToHub(key: string, text: string, options: SendOptions, mode?: SteerMode): Promise<boolean> {
  const { id, display = text, attach, images, auto } = options;
  // From here on it has the id by which the computer knows it.
  if (id) dropUnsent(id);
  if (images?.length) {
    toast(tx('从手机发给外壳的消息不能带图片'));
    returnToComposer(key, { text: display, ...attach }, images);
    return false;
  }
  const command = commandFor(key, text);
  const cp = platform().viaRemote!.receiptOf(splitKey(key).chatId, command, text);
  const isSent = keepUnsent(key, cp, auto ? '' : text);
  const { messages, running } = sessionOf(key);
  const question: ChatMessage = { role: 'user', text: display, tools: [], cp, ...attach };
  // Before it is drawn, which takes longer than the way to the computer.
  const submitted = submit(key, text, command, messages.length === 0, mode);
  // Shown until the computer's window sends the conversation as it is there.
  if (!running) asKnown(() => patchSession(key, { running: true, messages: [...messages, question, openAnswer()] }));
  try {
    await submitted;
    confirm(key, command);
    const isOvertaken = isWaiting(key, cp) || lastQuestionId(sessionOf(key).messages) !== cp;
    if (!running && isOvertaken) showInPlace(key).catch(console.warn);
    return true;
  } catch (error) {
    const session = sessionOf(key);
    if (session.messages.includes(question)) asKnown(() => patchSession(key, withoutQuestion(session, cp)));
    if (!auto) returnToComposer(key, { text: display, ...attach });
    toastError(error);
    return false;
  } finally {
    onTheWay.delete(command);
    isSent();
  }
}

/** Changes a message in the queue of the computer's window. Throws where it is too late. */
export async function changeHubQueue(key: string, id: string, mode: RemoteKvrMode): Promise<void> {
  const { viaRemote } = platform();
  if (!viaRemote?.queue || !viaRemote.replyKvrChat) throw new Error(tx('电脑端 Lumivane 需要更新'));
  const update: RemoteKvrUpdate = { expectedSession: sessionOf(key).harness?.session ?? '', mode };
  await viaRemote.replyKvrChat(splitKey(key).chatId, id, newId(), update);
}

const SETTLE = 250;
const settling = new Map<string, ReturnType<typeof setTimeout>>();

async function pushSettings(key: string): Promise<void> {
  const { messages, harness, perm } = sessionOf(key);
  const { updateKvrChat } = platform().viaRemote ?? {};
  if (messages.length === 0 || !harness?.session || !updateKvrChat) return;
  try {
    await updateKvrChat(splitKey(key).chatId, {
      expectedSession: harness.session,
      harness: choiceOf(key),
      ...(perm && perm !== 'bypass' && { perm }),
    });
  } catch (error) {
    toastError(error);
  }
  // It may have allowed less than was asked for.
  await showPresent(key).catch(console.warn);
}

/** Has the computer apply what was chosen here; of several choices in a row only the last one travels. */
export function pushHubSettings(key: string): void {
  clearTimeout(settling.get(key));
  settling.set(
    key,
    setTimeout(() => {
      settling.delete(key);
      void pushSettings(key);
    }, SETTLE),
  );
}
