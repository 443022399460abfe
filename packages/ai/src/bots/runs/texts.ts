/*
 * Holds the sentences that stand in for a call's result, tell the model of interruptions and tell
 * the owner of failures. `mt` takes a Chinese and an English wording for the model, while `tx`
 * serves the owner. The texts are functions, so that `mt` runs at each use and not on loading.
 * Their openings matter: 'Not executed' says that nothing happened, while 'Uncertain' sends the
 * model to look first, so mixing them up could have an action done twice.
 */
import { mt, tx } from '@lumivane/core/i18n';
import { isDiskFull } from '../texts/index.ts';

/** What the model reads in place of a call's result. Each says plainly what happened to the call. */
export const callTexts = {
  // Also the message of the error with which `save` in saving.ts turns down a run that is no
  // longer current.
  stopped: () => mt('没有执行：这一轮已经停了。', 'Not executed: this run has been stopped.'),
  notPermitted: () => mt('没有执行：这次调用没有得到许可。', 'Not executed: this call has no permission.'),
  changed: () =>
    mt(
      '没有执行：这次调用和得到许可的那一次不一样了。还需要的话重新调用。',
      'Not executed: this call is no longer the one that was permitted. Call the tool again if it is still needed.',
    ),
  // With a `change` such as 'the price is 20' the first sentence ends in ': the price is 20';
  // without one it ends at 'permitted'.
  changedAround: (change?: string) =>
    mt(
      `没有执行：许可之后页面变了${change ? `：${change}` : ''}。什么也没按。重新读页面再决定。`,
      `Not executed: the page has changed since this was permitted${change ? `: ${change}` : ''}. Nothing was pressed. Read the page again and decide anew.`,
    ),
  unknown: () =>
    mt(
      '没有执行：没法判断这次调用会做什么。检查工具名和参数。',
      'Not executed: nobody can tell what this call would do. Check the tool and its arguments.',
    ),
  noRecord: () =>
    mt(
      '没有执行：这台电脑现在写不进执行记录（磁盘可能满了）。没有记录的事不做；在回复里告诉主人。',
      'Not executed: this computer cannot write its record of what bots do (the disk may be full), and nothing is done without one. Tell your owner in your reply.',
    ),
  failedDecision: () =>
    mt('没有执行：没能判断这次调用是否许可。', 'Not executed: it could not be decided whether this call is permitted.'),
  subCantAsk: () =>
    mt(
      '没有执行：这一步要先问主人，而子 agent 不能问。在报告里写明，由主 agent 来做。',
      'Not executed: this step needs the owner, whom a subagent cannot ask. Say so in your report and leave it to the main agent.',
    ),
  // For calls behind the one that waits. They were not refused, so the model may ask for them
  // again.
  skipped: () =>
    mt(
      '没有执行：同一条回复里前面有一步在等主人。还需要的话再调用一次。',
      'Not executed: an earlier call of the same reply had to wait for your owner. Call it again if it is still needed.',
    ),
  /** Until the owner answers, for whatever else happens in the chat. */
  waiting: () =>
    mt(
      '还没有执行：卡片在等主人回答。别重复这次调用；主人回答后会告诉你结果。',
      'Not executed yet: a card waits for your owner’s answer. Do not repeat this call; you will be told once it is answered.',
    ),
  drafted: () =>
    mt(
      '没有发出：留成了草稿，由主人过目后发送。别再写一份，接着做别的。',
      'Not sent: it was left as a draft for your owner to check and send. Do not write it again; carry on.',
    ),
  // Between `drafted` and `noDraft`: nothing was sent either way, but whether a draft exists is
  // open, so the owner is to look before another is written.
  maybeDrafted: () =>
    mt(
      '没有发出。中断时正在把它留成草稿，不确定留下了没有；请主人看看。',
      'Not sent. It was being left as a draft when the run was interrupted, and it is uncertain whether it was; ask your owner to look.',
    ),
  noDraft: () => mt('没有发出，草稿也没能留下。', 'Not sent, and it could not be left as a draft either.'),
  denied: () =>
    mt(
      '主人没有同意，没有执行。别换个办法做同一件事。',
      'Your owner said no; it was not executed. Do not try to do the same thing another way.',
    ),
  expired: () =>
    mt(
      '没有执行：主人没有在期限内回答。能做的接着做，做不了的在回复里写清楚。',
      'Not executed: your owner did not answer in time. Do what you can without it, and say clearly in your reply what you could not do.',
    ),
  screenExpired: () =>
    mt(
      '主人没有在期限内到屏幕上操作。别当作做过了；能做的接着做，做不了的在回复里写清楚。',
      'Your owner did not come to the screen in time. Do not assume that anything was done there; do what you can without it, and say clearly what you could not do.',
    ),
  cancelled: () => mt('没有执行：主人取消了。', 'Not executed: your owner cancelled it.'),
  // The start is on record but no outcome, so neither success nor failure may be claimed.
  uncertain: () =>
    mt(
      '不确定：这一步开始了，但没有记下结果，可能已经生效，也可能没有。先查清楚，别直接重做。',
      'Uncertain: this step had begun, but no outcome was recorded. It may or may not have taken effect. Find out first; do not simply do it again.',
    ),
  // Here the record itself can't be read, so not even the start is certain; the advice is the same
  // as for `uncertain`.
  unrecorded: () =>
    mt(
      '不确定：中断后读不到执行记录，这一步可能已经生效，也可能没有。先查清楚，别直接重做。',
      'Uncertain: after the interruption the record of what was done could not be read. This step may or may not have taken effect. Find out first; do not simply do it again.',
    ),
  // The outcome is on record and just the result is gone. Success forbids a repeat; an error still
  // asks for a look first, as a failed step may have had effects.
  ended: (ok: boolean) =>
    ok
      ? mt(
          '这一步在中断前已经成功做完，但结果没有留下来。别重做；要看结果就去查。',
          'This step had succeeded before the interruption, but its result was lost. Do not do it again; look it up if you need the result.',
        )
      : mt(
          '这一步在中断前以错误结束。出错前也可能已经生效，先查清楚再决定要不要重做。',
          'This step had ended with an error before the interruption. It may still have taken effect; find out before you do it again.',
        ),
  // Unlike `stopped`, it invites the model to call again; `stoppedText` picks it when a halt
  // reason is set.
  neverRan: () =>
    mt(
      '没有执行：轮到它之前就中断了。还需要的话再调用一次。',
      'Not executed: the run was interrupted before its turn. Call it again if it is still needed.',
    ),
  subMayHaveActed: () =>
    mt(
      '子 agent 被中断了，它的某一步可能已经生效。先查清楚，别直接重做。',
      'The subagent was interrupted, and one of its steps may have taken effect. Find out first; do not simply start over.',
    ),
  /** Follows the error of a tool that can't be taken back. */
  mayHaveActed: () =>
    mt(
      '出错不等于没做成：不确定有没有生效，先查清楚再决定要不要重做。',
      'An error does not mean that nothing happened: it is uncertain whether this took effect. Find out before you do it again.',
    ),
  screenDone: () =>
    mt(
      '主人说在屏幕上做好了。先 browser_read 看看现在的样子，再接着做。',
      'Your owner says that it is done on the screen. browser_read first to see how things stand, then carry on.',
    ),
  screenSkipped: () =>
    mt(
      '主人跳过了，没有在屏幕上操作。能做的接着做，做不了的在回复里写清楚。',
      'Your owner skipped it and did nothing on the screen. Do what you can without it, and say clearly what you could not do.',
    ),
};

/** A run that was only halted goes on later, and may then want the call again. */
export const stoppedText = ({ halt }: { halt?: string }): string => (halt ? callTexts.neverRan() : callTexts.stopped());

/** Tells of a call's result after the conversation has moved on without it. */
export const lateResult = (tool: string, args: string, text: string): string =>
  mt(
    `［系统：先前等主人回答的 ${tool} ${args} 现在有了结果］\n${text}`,
    `[System: ${tool} ${args}, which waited for your owner, now has its result]\n${text}`,
  );

/**
 * The brackets mark it as the system's, like `lateResult` and `nextDay`, and not as words of the
 * owner.
 */
export const goOn = (): string =>
  mt('［系统：你被中断了。从停下的地方接着做。］', '[System: you were interrupted. Carry on from where you stopped.]');

/** For a run that has waited over a midnight: its prompt still names the day on which it began. */
export const nextDay = (today: string): string => mt(`［系统：今天是 ${today}。］`, `[System: today is ${today}.]`);

/** Tells the owner why a run could not go on. */
export function failureText(error: unknown): string {
  // Copes with more than Errors: an Error gives its message, the thrown string 'boom' gives
  // 'boom', and null is read as {} and ends up as 'null'. A full disk overrides these, as
  // `isDiskFull` looks at the error itself.
  const { message = String(error) } = (error ?? {}) as { message?: string };
  return isDiskFull(error) ? tx('磁盘满了，这一轮停下了。腾出一些空间，再让它做一次。') : message;
}
