/*
 * Takes a conversation, its files or both back to before a chosen message, and offers to undo a
 * restore that is still on record. `RewindButton` works out whether there is a checkpoint or a
 * conversation to go back to and opens the dialog. The dialog asks for a plan, adjusts it to the
 * user's ticks and passes the result to `rewindHubChat`; a failure keeps it open and leads to a
 * new plan. `StoredUndoPill` works apart from that, from the restores that the service lists for
 * the folder.
 */
import { tx } from '@lumivane/core/i18n';
import { Undo2 } from 'lucide-react';
import { useMemo, useState } from 'react';
import { cleanErrorText } from '../../frame/app/index.ts';
import { IconButton, Modal } from '../../kit/controls/index.ts';
import { rewindTarget, rewindUndos, sessionOf, useSession } from '../chat/index.ts';
import type { ChatViewProps } from '../chat-places/index.ts';
import { Pill } from '../composer/index.ts';
import { corvash } from '../hub/index.ts';
import {
  focusComposer,
  isPhonePage,
  type MessageSlotProps,
  OthersChoice,
  parseUnifiedDiff,
  previewOf,
  Spinner,
  useAnswer,
} from '../thread/index.ts';
import { useShell } from './choice.ts';
import { FileTicks } from './FileTicks.tsx';
import { ChangedFiles } from './HubTurnFilesButton.tsx';
import { confirmed, filesToRestore, movedText, restorePlanText, rewindHubChat, undoRewind } from './rewinding.ts';

function RewindDialog({
  sessionKey: sid,
  message,
  index,
  canRollBack,
  onClose,
}: MessageSlotProps & { canRollBack: boolean; onClose: () => void }) {
  const { messages, project: root = '' } = sessionOf(sid);
  // `turn` is undefined for a message without a checkpoint. No plan is asked for then, and only
  // the conversation can go back.
  const { cp: turn, toTransfer } = rewindTarget(messages, index) ?? {};
  // The checkpoints of all the messages in this conversation, with those that have none left out.
  const shown = messages.flatMap(({ kvrCp }) => kvrCp ?? []);
  const [wantsOthers, setWantsOthers] = useState(false);
  // Holds only the paths that the user has touched, with false for an explicit untick. That keeps
  // an unticked file apart from one that was left at its preset.
  const [ticks, setTicks] = useState<ReadonlyMap<string, boolean>>(new Map());
  const [busy, setBusy] = useState(false);
  // A token confirms once, so each failure needs a new plan.
  const [failures, setFailures] = useState<string[]>([]);
  // The key decides when a new plan is fetched: `t1 0 false` becomes `t1 1 false` after a failure
  // and `t1 0 true` when the other files are wanted. Ticks are not in it, since they are applied
  // to the fetched plan.
  const asked = useAnswer(turn ? `${turn} ${failures.length} ${wantsOthers}` : '', () =>
    corvash().cpPlan({ sid, root, turn: turn!, ...(wantsOthers && { shown }) }),
  );
  // Depends on the turn alone, so failures and ticks do not repeat this request. If it fails, the
  // choice of other files is simply not offered.
  const notShown = useAnswer(turn ?? '', () => corvash().cpNotShown({ sid, root, turn: turn!, shown }))?.value;
  const others = notShown?.ok ? notShown.files.map((file) => ({ ...file, edited: false })) : [];
  const found = asked?.value?.ok ? asked.value : undefined;
  const plan = useMemo(() => found && confirmed(found, ticks), [found, ticks]);
  const changes = plan && filesToRestore(plan);
  // False also for a good plan that would change nothing. The file buttons then vanish and going
  // back in the conversation becomes the main action.
  const restores = Boolean(changes?.length);
  const diffs = useMemo(() => parseUnifiedDiff(found?.patch ?? ''), [found]);
  // Undefined while the answer is pending, false for a usable plan, and a text when the plan was
  // refused or the request failed. The two empty cases show the spinner if there are no changes to
  // count.
  const answered =
    asked && (asked.value ? !asked.value.ok && restorePlanText(asked.value) : cleanErrorText(asked.error));
  const refusal = turn ? answered : tx('没有这一轮的文件检查点');
  // Without a checkpoint there is no plan to wait for, so the buttons work at once.
  const waiting = busy || (turn !== undefined && !asked);

  // `files` and `conversation` choose the halves to take back. The plan is passed on only with
  // `files`, so going back in the conversation alone leaves the files untouched.
  async function rewind(files: boolean, conversation: boolean): Promise<void> {
    setBusy(true);
    try {
      await rewindHubChat(sid, index, files ? plan : undefined, conversation);
      onClose();
      if (conversation) focusComposer(sid);
    } catch (error) {
      // The longer list changes the key of `asked`, and that fetches the new plan.
      setFailures([...failures, cleanErrorText(error)]);
      // What was ticked may hold something else in the new plan.
      setTicks(new Map([...ticks].filter(([, on]) => !on)));
      // Cleared here alone, because success closes the dialog.
      setBusy(false);
    }
  }
  const button = (label: string, files: boolean, conversation: boolean, isMain: boolean) => (
    <button
      type="button"
      className={isMain ? 'btn p red' : 'btn s'}
      disabled={waiting}
      onClick={() => rewind(files, conversation)}
    >
      {label}
    </button>
  );
  const listed = (names: string[] = []) => names.join(tx('、'));
  // Builds one group of ticks from the plan's files whose paths are in `paths`. Changed paths are
  // added after the old ones, and in a Map the later entry wins, so the latest tick counts.
  const choice = (label: string, note: string, paths: string[] = []) => {
    const among = new Set(paths);
    return (
      <FileTicks
        label={label}
        note={note}
        files={plan?.files.filter(({ path }) => among.has(path)) ?? []}
        chosen={new Set(plan?.also)}
        onChange={(changed, on) => setTicks(new Map([...ticks, ...changed.map((path) => [path, on] as const)]))}
      />
    );
  };
  // Read from the raw answer and not from `found`, as a refused plan may also carry `kept` or
  // `moved`. The `in` tests are needed because not every kind of answer has these fields.
  const answer = asked?.value;
  const kept = answer && 'kept' in answer ? answer.kept : undefined;
  const moved = answer && 'moved' in answer ? answer.moved : undefined;
  // Each entry is a text or something falsy, and the falsy ones are filtered out before rendering.
  // The order here is the order on screen.
  const limits = [
    toTransfer && tx('这一轮在转接之前：转接前的对话留在原来的外壳里不会改动，对话最多回到转接点，文件可以还原。'),
    moved && movedText(moved),
    kept?.length &&
      tx('这些文件会留着，因为它们是检查点之外的文件移走后剩下的唯一一份：{names}', {
        names: listed(kept.map(({ path, from }) => tx('{path}（原来是 {from}）', { path, from }))),
      }),
    plan?.nested && tx('子模块和嵌套仓库里的改动不在检查点里'),
    turn && tx('git 忽略的文件、密钥文件和很大的文件不在检查点里，不会还原'),
    plan?.truncated && tx('改动太多，预览只显示了一部分'),
  ];
  // One button is the main one. With both halves available it is the combined one; with files
  // alone, the file button; with the conversation alone, that button. Before a transfer, going
  // back in the conversation alone is not offered.
  return (
    <Modal title={tx('回到这一轮之前')} width={plan ? 720 : 480} onClose={onClose}>
      <div className="hub-rewind">
        <blockquote className="rewind-message">{previewOf(message)}</blockquote>
        <p>{changes ? tx('会改回 {n} 个文件', { n: changes.length }) : refusal || <Spinner />}</p>
        {changes && restores && <ChangedFiles files={changes} diffs={diffs} />}
        {choice(
          tx('也改回命令运行时变了的文件'),
          tx('命令运行时变了，可能是你的。不勾就留着不动；一开始就勾上的，改回去不会丢内容。'),
          plan?.meanwhile,
        )}
        {choice(
          tx('也改回你或别的程序后来改过的文件'),
          tx('不勾就留着不动。勾上的话，那些改动也会撤回。'),
          plan?.foreign,
        )}
        {choice(
          tx('也改回说不准是谁改的文件'),
          tx(
            '不勾就留着不动。它们变的时候，这段对话没有在用工具，或同时有别的对话在这个文件夹里工作，或这一轮中途断了。',
          ),
          plan?.unsure,
        )}
        {others.length > 0 && (
          <OthersChoice files={others} root={root} checked={wantsOthers} onChange={setWantsOthers} />
        )}
        {limits.filter(Boolean).map((limit) => (
          <p key={String(limit)} className="rewind-limit">
            {limit}
          </p>
        ))}
        {failures.length > 0 && (
          <p className="rewind-error" role="alert">
            {failures.at(-1)}
          </p>
        )}
      </div>
      <div className="modal-actions hub-rewind-actions">
        <button type="button" className="btn s" onClick={onClose}>
          {tx('取消')}
        </button>
        {canRollBack && !toTransfer && button(plan ? tx('只回退对话') : tx('回退对话'), false, true, !restores)}
        {restores && button(tx('只还原文件'), true, false, !canRollBack)}
        {restores &&
          canRollBack &&
          button(toTransfer ? tx('还原文件，对话回到转接点') : tx('还原文件并回到这里'), true, true, true)}
      </div>
    </Modal>
  );
}

/** The thread hides it while a turn runs. */
export function RewindButton(props: MessageSlotProps) {
  const { sessionKey, message, index } = props;
  const rollsBack = useShell(sessionKey)?.caps.rollback;
  // Holds the `cp` of the message that was clicked. If this place in the thread comes to hold
  // another message, the comparison fails and the dialog does not carry over to it.
  const [askedFor, setAskedFor] = useState<string>();
  const { cp, drop, keep } = rewindTarget(sessionOf(sessionKey).messages, index) ?? {};
  // Needs both a shell that can roll back and something to drop or keep. With a checkpoint alone
  // the button still appears, for the files only.
  const canRollBack = Boolean(rollsBack && (drop || keep));
  if (!cp && !canRollBack) return null;
  return (
    <>
      <IconButton className="rewind-button" label={tx('回到这一轮之前')} onClick={() => setAskedFor(message.cp)}>
        <Undo2 size={14} />
      </IconButton>
      {askedFor && askedFor === message.cp && (
        <RewindDialog {...props} canRollBack={canRollBack} onClose={() => setAskedFor(undefined)} />
      )}
    </>
  );
}

/** For a restore that a crash has left half done, and for the last one when this page no longer remembers it. */
export function StoredUndoPill({ sessionKey: k }: ChatViewProps) {
  const root = useSession(k, ({ project = '' }) => project);
  const remembered = rewindUndos((all) => all[k] !== undefined);
  // Each turn may have made the restore a thing of the past. Without a checkpoint there was none.
  const turns = useSession(k, ({ messages, running }) =>
    running ? 0 : messages.filter(({ kvrCp }) => kvrCp).length || Number(messages.length === 0),
  );
  // The count is part of the question, so the list is fetched again after a turn that adds a
  // checkpoint. An undo that the page still remembers makes the question empty.
  const question = root && turns && !remembered ? `${turns} ${root}` : '';
  const listed = useAnswer(question, () => corvash().cpList({ sid: k, root }))?.value;
  const [closed, setClosed] = useState<string>();
  const { interrupted = undefined, restored = undefined } = listed?.ok ? listed : {};
  const cpUndo = interrupted ?? restored;
  // Closing hides this one undo, and a later one with another id shows again. On a phone page an
  // interrupted restore is still announced, but without the undo button; a completed one is not
  // shown there.
  if (!cpUndo || closed === cpUndo || (!interrupted && isPhonePage())) return null;
  const close = () => setClosed(cpUndo);
  // The pill closes once the undo has resolved; if it rejects, the pill stays.
  const run = () => undoRewind(k, { cpUndo }).then(close);
  return (
    <Pill
      icon={Undo2}
      warns={interrupted !== undefined}
      actions={[!isPhonePage() && { label: tx('撤销'), run }]}
      onClose={close}
    >
      {interrupted
        ? tx('上次还原文件时被打断了，文件可能只还原了一部分')
        : tx('文件还原过。撤销会找回还原前的文件，对话不变。')}
    </Pill>
  );
}
