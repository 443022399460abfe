/*
 * Lists the sets a source can go to and moves it as soon as one is picked, without a further
 * confirmation. Success closes the dialog and then tells the caller; failure leaves it open for
 * another try.
 */
import type { SetKey } from '@lumivane/core/formats';
import { glyphShortcuts, tx } from '@lumivane/core/i18n';
import type { SourceEntry } from '@lumivane/core/library';
import { useState } from 'react';
import { cleanErrorText, requireTypedSaved, useAppStore } from '../../../frame/app/index.ts';
import { Modal } from '../../../kit/controls/index.ts';
import { sourceName } from '../../sources/index.ts';
import { SetPicker } from '../SetPicker.tsx';
import { useSetList } from '../set-list.ts';

interface MoveSourceToSetDialogProps {
  source: SourceEntry;
  /** Offers the sets below this key; without one, all sets. */
  start?: SetKey | null;
  onClose: () => void;
  onMoved?: () => void;
}

/** Asks for the set that a source should move to. */
export function MoveSourceToSetDialog({ source, start = null, onClose, onMoved }: MoveSourceToSetDialogProps) {
  // The source's own set is no target, so the hint below can appear even when that set is in the
  // list.
  const rows = useSetList(start).filter(({ key }) => key !== source.set);
  const [target, setTarget] = useState<string | null>(null);
  const move = async (set: string, name: string) => {
    const { vault, showToast } = useAppStore.getState();
    setTarget(set);
    try {
      // Must come before the move: if it rejects, the source stays where it is.
      await requireTypedSaved();
      await vault?.moveSourceToSet(source.set, source.path, set);
      showToast(glyphShortcuts(tx('已移到「{name}」，摘录卡片也跟着过去了。⌘Z 撤销', { name })));
      onClose();
      onMoved?.();
    } catch (error) {
      showToast(cleanErrorText(error));
      // Gives up the marked row, as the dialog stays open after a failure.
      setTarget(null);
    }
  };
  return (
    <Modal title={tx('把「{v0}」移到', { v0: sourceName(source) })} width={420} onClose={onClose}>
      <SetPicker rows={rows} target={target} onPick={(set, name) => void move(set, name)} />
      {rows.length === 0 && <p className="hint">{tx('还没有别的集合')}</p>}
    </Modal>
  );
}
