/*
 * Lets the user pick where a conversation goes on. `useTransferTargets` supplies the targets or a
 * refusal, and a click runs its `go`. The dialog closes only if the conversation has moved, so
 * after a failure another target can be tried. Targets that can't be used stay in the list,
 * disabled, with a note on the state of their shell.
 */
import type { TargetOption } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { CloudLightning } from 'lucide-react';
import { useEffect } from 'react';
import { openSettings } from '../../../frame/app/index.ts';
import { Modal } from '../../../kit/controls/index.ts';
import type { ChatMenuPartProps } from '../../chat-places/index.ts';
import { detectShells, stateMark, useHub } from '../../hub/index.ts';
import { Spinner } from '../../thread/index.ts';
import { ShellBadge } from '../shells.tsx';
import { useTransferTargets } from './targets.ts';
import { REVAZEZ } from './transfer.ts';
import '../hub-chat.css';
import './transfer.css';

/**
 * An unusable target is explained by its detected state, or not at all if the hub lacks its
 * catalog entry or detection. A usable one tells what becomes of the history, and any mode other
 * than `session` is described as portable context.
 */
function TargetNote({ target: { shell, ok, mode } }: { target: TargetOption }) {
  const listed = useHub(({ catalog }) => catalog.find(({ id }) => id === shell));
  const info = useHub(({ shells }) => shells.find(({ id }) => id === shell));
  if (!ok) return listed && info && stateMark(listed, info).text;
  if (shell === REVAZEZ.shell) return tx('在一段新对话里继续，原对话不动');
  return mode === 'session' ? tx('历史写进它自己的会话') : tx('便携上下文：历史作为文字，随下一条消息发过去');
}

export default function TransferDialog({ sessionKey, onClose }: ChatMenuPartProps) {
  const { targets, refusal, busy, go } = useTransferTargets(sessionKey);
  // Detection is started on opening only if the hub knows no shells yet; `TargetNote` needs them
  // to explain a disabled target.
  useEffect(() => {
    if (useHub.getState().shells.length === 0) void detectShells();
  }, []);
  // Targets ruled out as `same` are not listed. While the answer is pending this stays undefined
  // and not an empty list, which is what the spinner depends on.
  const others = targets?.filter(({ reason }) => reason !== 'same');
  return (
    <Modal title={tx('转接这段对话')} width={460} onClose={onClose}>
      <div className="modal-msg">{refusal ?? tx('带着历史换一个地方继续。这段对话的内容会被另一家的服务看到。')}</div>
      <div className="transfer-targets">
        {!others && !refusal && <Spinner />}
        {others?.map((target) => (
          <button
            key={target.shell}
            type="button"
            disabled={!target.ok}
            aria-busy={busy === target.shell}
            onClick={() => void go(target.shell).then((moved) => moved && onClose())}
          >
            {target.shell === REVAZEZ.shell ? (
              <CloudLightning size={18} aria-hidden />
            ) : (
              <ShellBadge shellId={target.shell} size={20} />
            )}
            <span>
              {target.name}
              <small>
                <TargetNote target={target} />
              </small>
            </span>
            {busy === target.shell && <Spinner />}
          </button>
        ))}
      </div>
      <div className="modal-actions">
        <button
          type="button"
          className="btn s"
          onClick={() => {
            onClose();
            openSettings('corvash');
          }}
        >
          {tx('Corvash 设置…')}
        </button>
        <button type="button" className="btn s" onClick={onClose}>
          {tx('取消')}
        </button>
      </div>
    </Modal>
  );
}
