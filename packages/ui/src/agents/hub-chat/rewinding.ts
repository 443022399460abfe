import type { CpFailure, MovedHead, PlanFail, PlanOk } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { useAppStore } from '../../frame/app/index.ts';
import {
  type ChatSession,
  lastTransfer,
  noteChangedFiles,
  offerRewindUndo,
  patchSession,
  returnToComposer,
  rewindTarget,
  saveChat,
  sessionOf,
  truncateChat,
  whileRewinding,
} from '../chat/index.ts';
import { corvash } from '../hub/index.ts';

export function restorePlanText({ reason, error }: PlanFail | CpFailure): string {
  if (reason === 'running') return tx('这段对话正在运行，等它结束后才能还原文件');
  if (reason === 'shared') return tx('这个文件夹里还有别的 Corvash 对话在运行，不能还原文件');
  if (reason === 'empty') return tx('这一轮之后文件没有变化');
  return reason === 'none' || reason === 'git' ? tx('没有这一轮的文件检查点') : error;
}

export function movedText({ from, to }: MovedHead): string {
  if (from === to) return tx('这之后有新的提交。提交都不动，改回的内容会显示为未提交的改动。');
  return tx('那时项目在 {from}，现在在 {to}。提交都不动；要找回 {from} 上的文件，先切换过去。', { from, to });
}

function setSession(key: string, session: string | undefined): void {
  const { harness } = sessionOf(key);
  patchSession(key, { harness: harness && { ...harness, session: session || undefined } });
}

/** With `also`, the files that others may have changed and that are restored all the same. */
export interface ConfirmedPlan extends PlanOk {
  also: string[];
}

/** What the restore will change. */
export function filesToRestore({ files, foreign, unsure, meanwhile, also }: ConfirmedPlan): PlanOk['files'] {
  const stays = new Set([...foreign, ...unsure, ...meanwhile]).difference(new Set(also));
  return files.filter(({ path }) => !stays.has(path));
}

/** The same plan with the files that the user has ticked, and the marks of those that may be theirs. */
export function confirmed(plan: PlanOk, ticks: ReadonlyMap<string, boolean>): ConfirmedPlan {
  const choices = [...plan.foreign, ...plan.unsure, ...plan.meanwhile];
  const meanwhile = new Set(plan.meanwhile);
  const lossless = new Set(plan.lossless);
  const deleted = new Set(plan.files.flatMap(({ path, status }) => (status === 'D' ? path : [])));
  // What goes may be a copy of a file that was to come back.
  if (plan.lossless.some((path) => !deleted.has(path) && ticks.get(path) === false))
    for (const path of deleted) lossless.delete(path);
  return {
    ...plan,
    files: plan.files.map((file) => (meanwhile.has(file.path) ? { ...file, meanwhile: true } : file)),
    also: choices.filter((path) => ticks.get(path) ?? lossless.has(path)),
  };
}

async function rewind(
  sid: string,
  index: number,
  plan: ConfirmedPlan | undefined,
  conversation: boolean,
): Promise<void> {
  const { messages, harness, project: root, running, forkBase } = sessionOf(sid);
  const target = rewindTarget(messages, index);
  if (running) throw new Error(tx('上一条还在进行中'));
  if (!target || !harness || !root) throw new Error(tx('找不到这段对话'));
  const { drop, keep, toTransfer } = target;
  const result = plan
    ? await corvash().cpRestore({
        sid,
        root,
        token: plan.token,
        also: plan.also,
        ...(conversation && { harness, rollback: { drop, keep } }),
      })
    : await corvash().rollback({ sid, root, harness, drop, keep });
  const cpUndo = 'undo' in result ? result.undo : undefined;
  if (!result.ok) {
    const label = tx('上次还原文件时被打断了，文件可能只还原了一部分');
    if (cpUndo && 'recovered' in result && !result.recovered)
      offerRewindUndo(sid, { label, warns: true, run: () => undoRewind(sid, { cpUndo }) });
    throw new Error(result.error);
  }

  const restored = (plan ? filesToRestore(plan) : []).map(({ path }) => `${root}/${path}`);
  if (plan) noteChangedFiles(sid, restored, true);
  if (conversation) setSession(sid, result.session);
  if (conversation && toTransfer) {
    const at = lastTransfer(messages);
    patchSession(sid, {
      messages: messages.with(at, { ...messages[at]!, transfer: { ...messages[at]!.transfer, locked: true } }),
    });
    await truncateChat(sid, at + 1);
  } else if (conversation) {
    await truncateChat(sid, index);
    // A session that is gone takes along what it was told of copied messages. A transfer's text is sent again by itself.
    const untold = messages[index - 1]?.transfer?.handoff ? 0 : index;
    patchSession(sid, { interrupted: undefined, ...(!result.session && { forkBase: untold || undefined }) });
    returnToComposer(sid, messages[index]!);
  }
  const former = { harness: { ...harness, session: result.former ?? harness.session }, forkBase, messages };
  const files = conversation ? tx('文件已还原，对话回到转接点') : tx('文件已还原');
  const isBefore = conversation && !toTransfer;
  offerRewindUndo(sid, {
    label: isBefore ? tx('已回到这一轮之前') : files,
    ...(isBefore && { text: messages[index]!.text }),
    run: () => undoRewind(sid, { cpUndo, ...(conversation && { session: former }) }),
  });
  if (plan || target.cp) {
    const note = plan ? tx('已还原 {n} 个文件', { n: restored.length }) : tx('只回退对话，文件没有还原。');
    const moved = plan?.moved && plan.moved.from !== plan.moved.to ? ` ${movedText(plan.moved)}` : '';
    useAppStore.getState().showToast(note + moved);
  }
  await saveChat(sid);
}

/** Goes back to before the user message at `index`: the files by a confirmed `plan`, and the conversation if asked. */
export const rewindHubChat = (key: string, index: number, plan: ConfirmedPlan | undefined, conversation: boolean) =>
  whileRewinding(key, () => rewind(key, index, plan, conversation));

interface Former {
  /** Brings the files back. */
  cpUndo?: string;
  /** The conversation as it was, if that went back too. */
  session?: Pick<ChatSession, 'messages' | 'forkBase' | 'harness'>;
}

/** Fails when nothing has changed. */
export const undoRewind = (sid: string, { cpUndo, session }: Former): Promise<void> =>
  whileRewinding(sid, async () => {
    const root = sessionOf(sid).project;
    const result = cpUndo && root && (await corvash().cpUndo({ sid, root, undo: cpUndo }));
    if (result && !result.ok) throw new Error(result.error);
    if (session) {
      setSession(sid, session.harness?.session);
      const { messages, forkBase } = session;
      patchSession(sid, { messages, forkBase, restore: undefined, restoreAttachments: undefined });
    }
    await saveChat(sid);
  });
