/*
 * Shows how many sets are picked and offers to move them or to drop the choice. It keeps no state:
 * the caller passes the keys, and cancelling empties `picked` in the shelf store.
 */
import type { SetKey } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { askInShelf } from '../open-dialog.ts';
import { useShelfStore } from '../shelf-store.ts';

/** What can be done with the picked sets. */
export function PickedBar({ keys }: { keys: readonly SetKey[] }) {
  // The dialog gets its own copy of the keys, since the list passed in is read-only.
  return (
    <div className="picked-bar" role="toolbar" aria-label={tx('选中的集合')}>
      <span>{keys.length === 1 ? tx('选了 1 个') : tx('选了 {n} 个', { n: keys.length })}</span>
      <button type="button" className="btn p" onClick={() => askInShelf({ kind: 'move', keys: [...keys] })}>
        {tx('移到…')}
      </button>
      <button type="button" className="btn s" onClick={() => useShelfStore.setState({ picked: [] })}>
        {tx('取消')}
      </button>
    </div>
  );
}
