import { tx } from '@lumivane/core/i18n';
import type { SetEntry } from '@lumivane/core/library';
import { LoaderCircle, Plus } from 'lucide-react';
import type { ReactNode } from 'react';
import { useCoverUrl } from './covers/cover-url.ts';

export interface AddToSetRowProps {
  set: SetEntry;
  /** Something is being added to it. */
  busy?: boolean;
  disabled?: boolean;
  /** Stands in for the number of its sources. */
  right?: ReactNode;
  onPick: () => void;
}

/** A set to which something can be added. */
export function AddToSetRow({ set, busy = false, disabled, right, onPick }: AddToSetRowProps) {
  const cover = useCoverUrl(set);
  const { length } = set.sources;
  return (
    <button type="button" className="set-row" data-set={set.id} disabled={disabled} aria-busy={busy} onClick={onPick}>
      <img src={cover} alt="" />
      <span className="set-row-name">{set.meta.name || set.id}</span>
      {right ?? (
        <span className="set-row-right">{length === 0 ? tx('还没有原文') : tx('{length} 件', { length })}</span>
      )}
      {busy ? <LoaderCircle className="spinning" size={15} aria-hidden /> : <Plus size={15} aria-hidden />}
    </button>
  );
}
