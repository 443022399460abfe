import { remark } from '@lumivane/ai/chat';
import type { BranchTree, Requests } from '@lumivane/core/channels';
import { changeBetween, withChange } from '@lumivane/core/conversations';
import { mt, tx } from '@lumivane/core/i18n';
import { folderName } from '@lumivane/core/projects';
import {
  type ChatMessage,
  cutTranscript,
  encodeMessages,
  patchSession,
  piTargets,
  platform,
  recap,
  sessionOf,
  toast,
  withBranch,
} from '../state/index.ts';
import { sendConfig } from './config.ts';
import { tellChanges } from './follow.ts';
import { readHistory, replaceHistory } from './history.ts';
import { noteChangedFiles, onTurnEnd, registerSendContext, rewindHooks, runHooks } from './hooks.ts';
import { dropProposalPictures, proposalsOf } from './proposals.ts';
import { offerRewindUndo } from './rewind-undo.ts';
import { saveChat } from './save.ts';
import { returnSaid } from './unsent.ts';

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

/** By conversation, files that are no longer as its model remembers them. */
const restored = new Map<string, Set<string>>();

registerSendContext((key) => {
  const files = [...(restored.get(key) ?? [])].join('\n');
  return files
    ? mt(
        `我还原过这些文件，它们现在和前面说的不一样。要用到时请重新读：\n${files}`,
        `I have restored these files, and they are no longer as described above. Read them again before you rely on them:\n${files}`,
      )
    : undefined;
});
onTurnEnd((key) => void restored.delete(key));

/** For files that a restore has changed while the conversation about them stays. */
export function noteRestoredFiles(key: string, paths: string[]): void {
  if (paths.length === 0) return;
  restored.set(key, new Set([...(restored.get(key) ?? []), ...paths]));
  if (sessionOf(key).project) noteChangedFiles(key, paths, true);
}

/**
 * Drops the messages from `index` on, here and in the model's history, unless there are more than those `seen` by who
 * decided it. An outside shell keeps its own. Gives what brings back the model's history.
 */
export async function truncateChat(
  key: string,
  index: number,
  seen = sessionOf(key).messages.length,
): Promise<(() => Promise<unknown>) | undefined> {
  let bringBack: (() => Promise<unknown>) | undefined;
  const { messages, sideBase, forkBase, engine } = sessionOf(key);
  function refuseIfLonger(isBusy = false): void {
    if (isBusy || sessionOf(key).messages.length > seen) throw new Error(tx('这段对话在别处又接着聊了，所以原样保留'));
  }
  refuseIfLonger();
  if (engine === 'harness') patchSession(key, { forkBase: forkBase && Math.min(forkBase, index) });
  else if (engine === 'pro') {
    await sendConfig(key);
    const view = encodeMessages(messages);
    const tip = await platform().agent.proRewind(
      key,
      piTargets(messages, index),
      view,
      recap(messages.slice(0, index)),
    );
    if (tip) bringBack = () => platform().agent.proSwitchBranch(key, tip, encodeMessages(sessionOf(key).messages));
  } else {
    const history = (await readHistory(key)) ?? [];
    // Another window may have sent something a moment ago, or a phone have waited long for its line.
    const isBusy = await platform().agent.running(key);
    refuseIfLonger(isBusy || sessionOf(key).running);
    await replaceHistory(key, cutTranscript(history, messages, index));
    bringBack = () => replaceHistory(key, history);
  }
  // What another window has begun to ask since then stays.
  const shortened = withChange(sessionOf(key).messages, changeBetween(messages, messages.slice(0, index)));
  patchSession(key, { messages: shortened, sideBase: sideBase && Math.min(sideBase, index) });
  await runHooks(rewindHooks, key);
  return bringBack;
}

/** While it lasts, the chat file has a remark that it was interrupted, which only a crash leaves there. */
async function restoreFiles(key: string, turnIds: string[], edited: string[]): Promise<RestoredFiles> {
  const note = tx('恢复文件时中断了，可能只恢复了一部分。请再回退一次。');
  const answer = sessionOf(key).messages.findLast(({ role }) => role === 'assistant');
  const marked = answer && { ...answer, ...remark(note) };
  const replace = (from?: ChatMessage, to?: ChatMessage) =>
    patchSession(key, { messages: sessionOf(key).messages.map((message) => (message === from ? to! : message)) });
  replace(answer, marked);
  await saveChat(key);
  try {
    return await platform()
      .agent.rewindFiles(key, turnIds, edited)
      .finally(() =>
        replace(marked, answer?.note === note ? { ...answer, note: undefined, noteSource: undefined } : answer),
      );
  } catch (error) {
    await saveChat(key);
    throw error;
  }
}

interface RewindOptions {
  code?: boolean;
  chat?: boolean;
  others?: string[];
  edited?: string[];
  /** Hears that the message is back, which may be long before everything is saved. */
  onReturned?(): void;
}

/**
 * Goes back to before the user message at `index`. With `code` the project's files are restored, with `chat` the
 * conversation is shortened and the message returns to the composer. What turns that are not shown have changed is
 * restored for those in `others`, and files that somebody else has changed since only if they are in `edited`. Gives the
 * restored files.
 */
export async function rewindChat(
  key: string,
  index: number,
  { code, chat, others = [], edited = [], onReturned }: RewindOptions,
): Promise<RestoredFiles> {
  const { messages, running, project, sideBase } = sessionOf(key);
  const message = messages[index];
  if (running || rewinds.has(key) || message?.role !== 'user') return [];
  const ownTurns = messages.slice(index).flatMap(({ role, cp }) => (role === 'user' && cp ? [cp] : []));
  const turnIds = [...(code ? ownTurns : []), ...others];

  return whileRewinding(key, async () => {
    const files = turnIds.length > 0 ? await restoreFiles(key, turnIds, edited) : [];
    const paths = files.map(({ path }) => path);
    if (!chat) noteRestoredFiles(key, paths);
    else if (project) noteChangedFiles(key, paths, true);
    let bringBack: Awaited<ReturnType<typeof truncateChat>>;
    if (chat) {
      await returnSaid(key, message, async () => {
        bringBack = await truncateChat(key, index, messages.length);
        dropProposalPictures(proposalsOf(key));
        patchSession(key, { ops: undefined, reviewReport: undefined });
        await tellChanges(key).catch(console.warn);
      });
      onReturned?.();
    }
    await saveChat(key);
    let areFilesBack = paths.length === 0;
    const undo = () =>
      whileRewinding(key, async () => {
        // What follows may fail, and is tried again without them.
        if (!areFilesBack) await platform().agent.undoRewind(key);
        areFilesBack = true;
        if (bringBack) {
          await bringBack();
          patchSession(key, { messages, sideBase, restore: undefined, restoreAttachments: undefined });
          if (project) noteChangedFiles(key, paths, true);
        } else noteRestoredFiles(key, paths);
        await saveChat(key);
      });
    if (bringBack || paths.length > 0)
      offerRewindUndo(key, {
        label: bringBack ? tx('已回到这条消息之前') : tx('文件已还原'),
        ...(bringBack && { text: message.text }),
        run: undo,
      });
    return files;
  });
}

export const branchTree = (key: string): Promise<BranchTree> => platform().agent.proTree(key);

/** Shows another branch of a Dudor conversation. What it shares with the shown one keeps its details. */
export async function switchBranch(key: string, tip: string): Promise<void> {
  if (sessionOf(key).running || rewinds.has(key)) return;
  await whileRewinding(key, async () => {
    await sendConfig(key);
    const { messages, sideBase } = sessionOf(key);
    const branch = await platform().agent.proSwitchBranch(key, tip, encodeMessages(messages));
    const { messages: others, common } = withBranch(messages, branch);
    patchSession(key, {
      messages: others,
      sideBase: sideBase && Math.min(sideBase, common),
    });
    await runHooks(rewindHooks, key);
    await saveChat(key);
    const turns = sessionOf(key).messages.flatMap(({ role, cp }) => (role === 'user' && cp ? cp : []));
    const differing = await platform().agent.differingFiles(key, turns);
    noteRestoredFiles(key, differing);
    const files = differing.map(folderName).join(tx('、'));
    if (files) toast(tx('切换分支不会改文件。这些文件现在和这个分支留下的不一样：{files}', { files }));
  });
}
