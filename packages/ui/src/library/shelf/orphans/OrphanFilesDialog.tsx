/*
 * Lists a set's own sources and offers to move or delete each one. Both ways open a second dialog
 * over the list, held in `moving` or `deleting`, and end in `closeWhenDone`, which closes the list
 * once it has run empty.
 */
import { glyphShortcuts, tx } from '@lumivane/core/i18n';
import type { SetEntry, SourceEntry } from '@lumivane/core/library';
import { FileText, Globe, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { cleanErrorText, useAppStore } from '../../../frame/app/index.ts';
import { ConfirmDialog, IconButton, Modal } from '../../../kit/controls/index.ts';
import { deleteSourceWithUndo, sourceName } from '../../sources/index.ts';
import { MoveSourceToSetDialog } from './MoveSourceToSetDialog.tsx';

/**
 * Used by the button and the dialog alike, so both show the same count.
 */
export const orphanTitle = (n: number): string =>
  n === 1 ? tx('未归入子集合的 1 个文件') : tx('未归入子集合的 {n} 个文件', { n });

interface OrphanFilesDialogProps {
  set: SetEntry;
  onClose: () => void;
}

/** The files of a parent set, to be moved into one of its sets or deleted. */
export function OrphanFilesDialog({ set, onClose }: OrphanFilesDialogProps) {
  const [moving, setMoving] = useState<SourceEntry | null>(null);
  const [deleting, setDeleting] = useState<SourceEntry | null>(null);
  const closeWhenDone = () => {
    // Asks the store again, because the `set` of this render may be out of date after the wait. A
    // set or vault that is gone counts as empty and closes the list too.
    if (!useAppStore.getState().vault?.sets.get(set.id)?.sources.length) onClose();
  };
  const remove = async (source: SourceEntry) => {
    try {
      await deleteSourceWithUndo(set.id, source.path, sourceName(source));
    } catch (error) {
      useAppStore.getState().showToast(cleanErrorText(error));
    }
    // Also runs after a failure; the source is then still counted, so the list stays open.
    closeWhenDone();
  };
  return (
    <Modal title={orphanTitle(set.sources.length)} width={460} onClose={onClose}>
      <ul className="orphan-list">
        {set.sources.map((source) => (
          <li key={source.path}>
            {source.kind === 'web' ? <Globe size={15} aria-hidden /> : <FileText size={15} aria-hidden />}
            <span title={source.path}>{sourceName(source)}</span>
            <button type="button" className="btn s" onClick={() => setMoving(source)}>
              {tx('移到…')}
            </button>
            <IconButton label={tx('删除')} onClick={() => setDeleting(source)}>
              <Trash2 size={15} aria-hidden />
            </IconButton>
          </li>
        ))}
      </ul>
      {moving && (
        <MoveSourceToSetDialog
          source={moving}
          start={set.id}
          onClose={() => setMoving(null)}
          onMoved={() => {
            // The move dialog has called `onClose` just before, so this second null changes
            // nothing.
            setMoving(null);
            closeWhenDone();
          }}
        />
      )}
      {deleting && (
        <ConfirmDialog
          title={tx('删除「{deleting}」？', { deleting: sourceName(deleting) })}
          message={glyphShortcuts(
            tx('文件会移到书库的回收站（.trash 文件夹）。{v0}删完马上可以撤销（⌘Z 或工具栏的撤销）。', { v0: '' }),
          )}
          ok={tx('删除')}
          danger
          onDone={(confirmed) => {
            // Closes the question for either answer. `deleting` still holds the source on the next
            // line, since the setter affects only later renders.
            setDeleting(null);
            if (confirmed) void remove(deleting);
          }}
        />
      )}
    </Modal>
  );
}
