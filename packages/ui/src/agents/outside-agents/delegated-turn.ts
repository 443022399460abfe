// A task that one of the user's bots hands over. The main process has checked whose session it is, and holds it to the
// bot's rights for as long as the task lasts.
import type { CliTurnInput, CliTurnReply, CliTurnRequest, DelegatedTurn } from '@lumivane/core/channels';
import { hasCode } from '@lumivane/core/failures';
import { mt, tx } from '@lumivane/core/i18n';
import { cleanErrorText } from '../../frame/app/index.ts';
import {
  branchHubChat,
  type ChatMessage,
  copyChat,
  defaultPerm,
  forkSideChat,
  isHubChat,
  patchSession,
  sessionKey,
  sessionOf,
  splitKey,
  steerOrQueue,
  stopTurn,
  truncateChat,
  unqueueMessage,
  VIBE,
} from '../chat/index.ts';
import { endOfTurns, lookInto } from './delegated-looks.ts';
import { newChat, resumedChat, runTask } from './task.ts';

async function branch(from: string, upTo?: number): Promise<string> {
  const end = endOfTurns(sessionOf(from).messages, upTo);
  if (isHubChat(sessionOf(from))) return sessionKey(VIBE, await branchHubChat(from, end - 1));
  const key = await copyChat(from, { autoTitle: true });
  if (end < sessionOf(key).messages.length) await truncateChat(key, end);
  return key;
}

function besides(parent: string): Promise<string> {
  if (isHubChat(sessionOf(parent))) return forkSideChat(parent);
  const { length } = sessionOf(parent).messages;
  return copyChat(parent, { side: true, parent, sideBase: length, title: tx('侧边聊天'), autoTitle: true });
}

async function chatFor(request: CliTurnRequest, { action, upTo, target = '' }: DelegatedTurn): Promise<string> {
  const { resume, project } = request;
  if (!resume) return newChat(request);
  const key = await resumedChat(resume, project, action === 'side');
  if (action === 'fork') return branch(key, upTo);
  if (action === 'side') return besides(key);
  if (action !== 'transfer') return key;
  const { moveChat } = await import('../hub-chat/index.ts');
  const isPart = endOfTurns(sessionOf(key).messages, upTo) < sessionOf(key).messages.length;
  return moveChat(isPart ? await branch(key, upTo) : key, { shell: target, name: target });
}

/** What the bot may not do is written into the conversation too, and stays until the user takes it over. */
function bind(key: string, { owner, readOnly, noCommit, scope, model }: DelegatedTurn): void {
  const { botPrevPerm, perm = defaultPerm.get() } = sessionOf(key);
  patchSession(key, {
    ...{ botOwner: owner, botReadOnly: readOnly, botEditOnly: noCommit, botTools: scope },
    botPrevPerm: botPrevPerm ?? perm,
    ...(model && { model }),
  });
}

/** Tells the bot only when the user is waited for, and when that is over. */
function followCards(tell: (text: string) => void): (messages: ChatMessage[]) => void {
  let waiting = '';
  return (messages) => {
    const cards = messages.flatMap(({ approvals = [], asks = [] }) => [...approvals, ...asks]);
    const card = cards.find(({ status }) => status === 'wait');
    const id = String(card?.id ?? '');
    if (id === waiting) return;
    if (card) tell(waitingText(card.title));
    else tell(mt('审批或提问已处理，会话已继续', 'Approval or question handled; the session continued'));
    waiting = id;
  };
}

const waitingText = (title = '') =>
  [mt('等待你在 Zarize 原会话中处理', 'Waiting for you in the original Zarize chat'), title]
    .filter(Boolean)
    .join(' · ');

/** Or else the bot would begin again. */
const stoppedText = () =>
  mt(
    '主人在 Zarize 里停下了它。他没有叫你，就不要再开始。',
    'Your owner stopped it in Zarize. Do not begin it again unless they ask.',
  );

/** Gives whether the words went in, or the queued message was taken back. */
async function takeInput(key: string, mode: 'steer' | 'followUp' | 'withdraw', text: string): Promise<boolean> {
  if (mode === 'withdraw') {
    const item = sessionOf(key).queued.findLast((queued) => queued.auto === 'bot' && queued.text === text);
    return item !== undefined && unqueueMessage(key, item.id, true);
  }
  return new Promise((resolve) => steerOrQueue(key, text, { mode, auto: 'bot' }, resolve));
}

export async function runDelegated(
  request: CliTurnRequest,
  reply: (message: CliTurnReply) => void,
  setInput: (input: (message: unknown) => void) => void,
): Promise<void> {
  const { operation = { action: 'start' }, list, project, resume, prompt } = request;
  let key: string | undefined;
  let cancelled = false;
  const begun = Promise.withResolvers<void>();
  setInput((message) => {
    const input = message as CliTurnInput;
    if (input === 'cancel') {
      cancelled = true;
      if (key) void stopTurn(key);
    }
    if (input === 'cancel' || input === 'begin') begun.resolve();
    else if ('receipt' in input) {
      const { receipt, mode, text } = input;
      const taken = key ? takeInput(key, mode, text).catch(() => false) : Promise.resolve(false);
      void taken.then((accepted) => reply({ receipt, accepted }));
    }
  });
  try {
    if (list) return reply({ id: '', text: await lookInto(operation, project, resume, prompt) });
    const chat = await chatFor(request, operation);
    if (cancelled) throw new Error('CLI turn cancelled');
    key = chat;
    const { chatId } = splitKey(key);
    reply({ started: chatId });
    await begun.promise;
    if (cancelled) throw new Error('CLI turn cancelled');
    // Not before: the user may just have taken it over.
    bind(key, operation);
    const tell = (progress: string) => reply({ progress });
    // The words of a bot are not the user's, so the review of its calls must not take them for a wish.
    const text = await runTask(key, prompt, {
      auto: 'bot',
      follow: followCards(tell),
      asks: (title) => tell(waitingText(title)),
    });
    reply({ id: chatId, text });
  } catch (error) {
    const why = cleanErrorText(error);
    const byUser = !cancelled && hasCode(error, 'stopped');
    reply({ error: byUser ? stoppedText() : why, id: key && splitKey(key).chatId, ...(byUser && { stopped: true }) });
  }
}
