import type { BranchMessage, BranchTree, Requests } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import {
  type ChatMessage,
  cutTranscript,
  encodeMessages,
  parseMessages,
  patchSession,
  piTargets,
  platform,
  recap,
  sessionOf,
  settleMessages,
  startedCall,
} from '../state/index.ts';
import { noteChangedFiles, rewindHooks, runHooks } from './hooks.ts';
import { handOverHistory, readHistory, replaceHistory } from './load.ts';
import { sendConfig } from './options.ts';
import { dropProposalPictures, proposalsOf } from './proposals.ts';
import { imagesOf, returnToComposer } from './queue.ts';
import { saveChat } from './save.ts';

type RestoredFiles = ReturnType<Requests['agent:rewindFiles']>;

/** Rewinds at work, by session key. A new turn waits for them. */
export const rewinds = new Map<string, Promise<unknown>>();

/** Runs a job during which no turn of the conversation starts in this window. */
export function whileRewinding<T>(key: string, job: () => Promise<T>): Promise<T> {
  const done = job().finally(() => rewinds.delete(key));
  rewinds.set(
    key,
    done.catch(() => {}),
  );
  return done;
}

/** Drops the messages from `index` on, here and in the model's history. An outside shell keeps its own. */
export async function truncateChat(key: string, index: number): Promise<void> {
  const { messages, sideBase, forkBase, engine } = sessionOf(key);
  if (engine === 'harness') patchSession(key, { forkBase: forkBase && Math.min(forkBase, index) });
  else if (engine === 'pro') {
    await Promise.all([handOverHistory(key), sendConfig(key)]);
    const view = encodeMessages(messages);
    await platform().agent.proRewind(key, piTargets(messages, index), view, recap(messages.slice(0, index)));
  } else {
    const history = (await readHistory(key)) ?? [];
    // A phone may have waited long for its line.
    const now = sessionOf(key);
    if (now.running || now.messages.length > messages.length)
      throw new Error(tx('这段对话在别处又接着聊了，所以原样保留'));
    await replaceHistory(key, cutTranscript(history, messages, index));
  }
  patchSession(key, { messages: messages.slice(0, index), sideBase: sideBase && Math.min(sideBase, index) });
  await runHooks(rewindHooks, key);
}

/** While it lasts, the chat file has a remark that it was interrupted, which only a crash leaves there. */
async function restoreFiles(key: string, turnIds: string[]): Promise<RestoredFiles> {
  const note = tx('恢复文件时中断了，可能只恢复了一部分。请再回退一次。');
  const answer = sessionOf(key).messages.findLast(({ role }) => role === 'assistant');
  const marked = answer && { ...answer, note };
  const replace = (from?: ChatMessage, to?: ChatMessage) =>
    patchSession(key, { messages: sessionOf(key).messages.map((message) => (message === from ? to! : message)) });
  replace(answer, marked);
  await saveChat(key);
  try {
    return await platform()
      .agent.rewindFiles(key, turnIds)
      .finally(() => replace(marked, answer?.note === note ? { ...answer, note: undefined } : answer));
  } catch (error) {
    await saveChat(key);
    throw error;
  }
}

interface RewindOptions {
  code?: boolean;
  chat?: boolean;
  others?: string[];
  /** Hears that the message is back, which may be long before everything is saved. */
  onReturned?(): void;
}

/**
 * Goes back to before the user message at `index`. With `code` the project's files are restored, with `chat` the
 * conversation is shortened and the message returns to the composer. What turns that are not shown have changed is
 * restored for those in `others`. Gives the restored files.
 */
export async function rewindChat(
  key: string,
  index: number,
  { code, chat, others = [], onReturned }: RewindOptions,
): Promise<RestoredFiles> {
  const { messages, running, project } = sessionOf(key);
  const message = messages[index];
  if (running || rewinds.has(key) || message?.role !== 'user') return [];
  const ownTurns = messages.slice(index).flatMap(({ role, cp }) => (role === 'user' && cp ? [cp] : []));
  const turnIds = [...(code ? ownTurns : []), ...others];

  return whileRewinding(key, async () => {
    const restored = turnIds.length > 0 ? await restoreFiles(key, turnIds) : [];
    const paths = restored.map(({ path }) => path);
    if (project) noteChangedFiles(key, paths, true);
    if (chat) {
      await truncateChat(key, index);
      dropProposalPictures(proposalsOf(key));
      patchSession(key, { ops: undefined, reviewReport: undefined });
      returnToComposer(key, message, await imagesOf(key, message.cp, message).catch(() => undefined));
      onReturned?.();
    }
    await saveChat(key);
    return restored;
  });
}

const messagesOf = (branch: BranchMessage[]): ChatMessage[] =>
  branch.map((message) => ({
    ...message,
    tools: message.tools.map(({ id, name, args, status, at }) => ({ ...startedCall(id, name, args), status, at })),
  }));

/** Pi joins the texts of an answer in its own way, and knows a message as it was sent. */
function isSame(shown: ChatMessage | undefined, other: ChatMessage): boolean {
  if (shown?.role !== other.role) return false;
  if (shown.cp && other.cp) return shown.cp === other.cp;
  const [text, otherText] = [shown, other].map(({ sent, text }) => (sent ?? text).replace(/\s/g, ''));
  return text === otherText;
}

export async function branchTree(key: string): Promise<BranchTree> {
  await handOverHistory(key);
  return platform().agent.proTree(key);
}

/** Shows another branch of a Dudor conversation. What it shares with the shown one keeps its details. */
export async function switchBranch(key: string, tip: string): Promise<void> {
  if (sessionOf(key).running || rewinds.has(key)) return;
  await whileRewinding(key, async () => {
    await Promise.all([handOverHistory(key), sendConfig(key)]);
    const { messages, sideBase } = sessionOf(key);
    const branch = await platform().agent.proSwitchBranch(key, tip, encodeMessages(messages));
    const others = settleMessages(branch instanceof Uint8Array ? parseMessages(branch) : messagesOf(branch));
    const parting = others.findIndex((message, at) => !isSame(messages[at], message));
    const common = parting < 0 ? others.length : parting;
    patchSession(key, {
      messages: [...messages.slice(0, common), ...others.slice(common)],
      sideBase: sideBase && Math.min(sideBase, common),
    });
    await runHooks(rewindHooks, key);
    await saveChat(key);
  });
}
