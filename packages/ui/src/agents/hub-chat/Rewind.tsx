import { tx } from '@lumivane/core/i18n';
import { Undo2 } from 'lucide-react';
import { useMemo, useState } from 'react';
import { cleanErrorText } from '../../frame/app/index.ts';
import { IconButton, Modal } from '../../kit/controls/index.ts';
import { rewindTarget, sessionOf, useSession } from '../chat/index.ts';
import type { ChatViewProps } from '../chat-places/index.ts';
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
import { ChangedFiles } from './HubTurnFilesButton.tsx';
import { Pill } from './Pill.tsx';
import { restorePlanText, rewindHubChat, rewindUndoState, undoRewind } from './rewinding.ts';

function RewindDialog({
  sessionKey: sid,
  message,
  index,
  canRollBack,
  onClose,
}: MessageSlotProps & { canRollBack: boolean; onClose: () => void }) {
  const { messages, project: root = '' } = sessionOf(sid);
  const { cp: turn, toTransfer } = rewindTarget(messages, index) ?? {};
  const shown = messages.flatMap(({ kvrCp }) => kvrCp ?? []);
  const [wantsOthers, setWantsOthers] = useState(false);
  const [busy, setBusy] = useState(false);
  // A token confirms once, so each failure needs a new plan.
  const [failures, setFailures] = useState<string[]>([]);
  const asked = useAnswer(turn ? `${turn} ${failures.length} ${wantsOthers}` : '', () =>
    corvash().cpPlan({ sid, root, turn: turn!, ...(wantsOthers && { shown }) }),
  );
  const notShown = useAnswer(turn ?? '', () => corvash().cpNotShown({ sid, root, turn: turn!, shown }))?.value;
  const others = notShown?.ok ? notShown.files.map((file) => ({ ...file, edited: false })) : [];
  const plan = asked?.value?.ok ? asked.value : undefined;
  const diffs = useMemo(() => parseUnifiedDiff(plan?.patch ?? ''), [plan]);
  const answered =
    asked && (asked.value ? !asked.value.ok && restorePlanText(asked.value) : cleanErrorText(asked.error));
  const refusal = turn ? answered : tx('没有这一轮的文件检查点');
  const waiting = busy || (turn !== undefined && !asked);

  async function rewind(files: boolean, conversation: boolean): Promise<void> {
    setBusy(true);
    try {
      await rewindHubChat(sid, index, files ? plan : undefined, conversation);
      onClose();
      if (conversation) focusComposer(sid);
    } catch (error) {
      setFailures([...failures, cleanErrorText(error)]);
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
  const answer = asked?.value;
  const kept = answer && 'kept' in answer ? answer.kept : undefined;
  const limits = [
    toTransfer && tx('这一轮在转接之前：转接前的对话留在原来的外壳里不会改动，对话最多回到转接点，文件可以还原。'),
    plan?.foreign.length &&
      tx('这些文件在这一轮之后又被别处改过，还原会一起覆盖：{names}', { names: listed(plan.foreign) }),
    plan?.unsure.length &&
      tx(
        '这些文件说不准是谁改的（同时有别的对话在这个文件夹里工作，或这一轮中途断了），还原会把它们一起改回：{names}',
        { names: listed(plan.unsure) },
      ),
    kept?.length &&
      tx('这些文件会留着，因为它们是检查点之外的文件移走后剩下的唯一一份：{names}', {
        names: listed(kept.map(({ path, from }) => tx('{path}（原来是 {from}）', { path, from }))),
      }),
    plan?.nested && tx('子模块和嵌套仓库里的改动不在检查点里'),
    turn && tx('git 忽略的文件、密钥文件和很大的文件不在检查点里，不会还原'),
    plan?.truncated && tx('改动太多，预览只显示了一部分'),
  ];
  return (
    <Modal title={tx('回到这一轮之前')} width={plan ? 720 : 480} onClose={onClose}>
      <div className="hub-rewind">
        <blockquote className="rewind-message">{previewOf(message)}</blockquote>
        <p>{plan ? tx('会改回 {n} 个文件', { n: plan.files.length }) : refusal || <Spinner />}</p>
        {plan && <ChangedFiles files={plan.files} diffs={diffs} />}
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
        {canRollBack && !toTransfer && button(plan ? tx('只回退对话') : tx('回退对话'), false, true, !plan)}
        {plan && button(tx('只还原文件'), true, false, !canRollBack)}
        {plan &&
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
  const [askedFor, setAskedFor] = useState<string>();
  const { cp, drop, keep } = rewindTarget(sessionOf(sessionKey).messages, index) ?? {};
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

export function RewindUndoBar({ sessionKey }: ChatViewProps) {
  const undo = rewindUndoState((state) => state.undo);
  const running = useSession(sessionKey, (session) => session.running);
  const [busy, setBusy] = useState(false);
  if (undo?.k !== sessionKey || running) return null;
  const run = () => {
    setBusy(true);
    return undoRewind(undo).finally(() => setBusy(false));
  };
  const files = undo.conv ? tx('文件已还原，对话回到转接点') : tx('文件已还原');
  const done = undo.text === undefined ? files : tx('已回到这一轮之前');
  return (
    <Pill icon={Undo2} warns={undo.partial} actions={[{ label: tx('撤销'), disabled: busy, run }]}>
      {undo.partial ? tx('上次还原文件时被打断了，文件可能只还原了一部分') : done}
    </Pill>
  );
}

/** For a restore that a crash has left half done. */
export function CutRestorePill({ sessionKey: k }: ChatViewProps) {
  const root = useSession(k, ({ project = '', messages }) => (messages.some(({ kvrCp }) => kvrCp) ? project : ''));
  const running = useSession(k, (session) => session.running);
  const listed = useAnswer(root, () => corvash().cpList({ sid: k, root }))?.value;
  const [closed, setClosed] = useState(false);
  if (running && !closed) setClosed(true);
  if (closed || !listed?.ok || !listed.interrupted) return null;
  const close = () => setClosed(true);
  const run = () => undoRewind({ k, cpUndo: listed.interrupted, messages: [] }).then(close);
  return (
    <Pill icon={Undo2} warns actions={[!isPhonePage() && { label: tx('撤销'), run }]} onClose={close}>
      {tx('上次还原文件时被打断了，文件可能只还原了一部分')}
    </Pill>
  );
}
