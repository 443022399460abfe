/*
 * Shows the question that undoLibrary waits on, for as long as the store holds a conflict.
 * Cancelling undoes nothing and also drops the presses queued behind it, skipping passes over the
 * step without applying it, and forcing carries it out despite the other window's change. Until
 * the conflict is gone, runUndo ignores further presses.
 */
import { tx } from '@lumivane/core/i18n';
import { Modal } from '../../../kit/controls/index.ts';
import { bindingOf, formatShortcut } from '../../../kit/shortcuts/index.ts';
import { useAppStore } from '../app-store.ts';

/** Asks before an undo or redo overwrites what another window has changed since. */
export function UndoConflictDialog() {
  const conflict = useAppStore((app) => app.undoConflict);
  const answer = useAppStore((app) => app.resolveUndoConflict);
  if (!conflict) return null;
  // The label is empty when the step has none, and its paragraph is then left out.
  const { redo, label, names } = conflict;
  // One verb serves the title, the texts and the last button, so with redo true the title begins
  // with 重做.
  const what = redo ? tx('重做') : tx('撤销');
  // Closing the dialog in another way also answers, as a cancel; without an answer the running
  // undo would wait on.
  return (
    <Modal title={tx('{what}会覆盖另一个窗口的修改', { what })} onClose={() => answer('cancel')}>
      <div className="modal-msg">
        {label && <p>{tx('要{what}的一步：{label}', { what, label })}</p>}
        <p>
          {tx(
            '这一步改过的 {v0}，之后又在另一个窗口里被改过。{what}会把它恢复成这一步之前的样子，另一个窗口的修改就没了。',
            { v0: names.join(tx('、')), what },
          )}
        </p>
        <p className="hint">
          {tx('「跳过这一步」：不{what}它，保留另一个窗口的修改，下次 {v1} 接着{what2}更早的步骤。', {
            what,
            v1: formatShortcut(bindingOf('undo')) || what,
            what2: what,
          })}
        </p>
      </div>
      <div className="modal-actions">
        <button type="button" className="btn s" onClick={() => answer('cancel')}>
          {tx('取消')}
        </button>
        <button type="button" className="btn s" onClick={() => answer('skip')}>
          {tx('跳过这一步')}
        </button>
        {/* biome-ignore lint/a11y/noAutofocus: Enter answers the question */}
        <button type="button" className="btn p red" autoFocus onClick={() => answer('force')}>
          {tx('仍然{what}', { what })}
        </button>
      </div>
    </Modal>
  );
}
