import { tx } from '@lumivane/core/i18n';
import { isInName } from '@lumivane/core/text';
import { Search } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { PaneWaiting } from '../../../kit/controls/index.ts';
import { UnreadableFiles, useUnreadable } from '../../reading/index.ts';
import { CopiesNotice } from '../../versions/index.ts';
import { useSetDeleteUndo } from '../deletion/undo-scope.ts';
import { FirstStart } from '../first-start/FirstStart.tsx';
import { OrphanFilesButton } from '../orphans/OrphanFilesButton.tsx';
import { useSetList } from '../set-list.ts';
import { useShelfStore } from '../shelf-store.ts';
import { hasKids, isGroup } from '../tree/questions.ts';
import { useShelf } from '../tree/use-shelf.ts';
import { useWaitForCards } from '../wait-for-cards.ts';
import { ShelfGrid } from './ShelfGrid.tsx';
import { ShelfHeader } from './ShelfHeader.tsx';

/** The library: the sets of the top level or of one parent, the latest used first. */
export function ShelfScreen() {
  useSetDeleteUndo();
  const shelf = useShelf();
  const loaded = useShelfStore((state) => state.loaded);
  const chosen = useShelfStore((state) => state.at);
  const at = chosen !== null && shelf?.tree.parent.has(chosen) ? chosen : null;
  const [filter, setFilter] = useState('');
  const all = useSetList();
  const here = useSetList(at);
  const unreadable = useUnreadable(() => true);
  const box = useRef<HTMLDivElement>(null);
  const waits = useWaitForCards();
  // biome-ignore lint/correctness/useExhaustiveDependencies: another place is looked at anew
  useEffect(() => setFilter(''), [at]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: what is found begins at the top
  useEffect(() => void box.current?.scrollIntoView({ block: 'start' }), [at, filter]);
  // Until the nesting is known, everything would stand at the top level for a moment.
  if (!shelf || !loaded) return <PaneWaiting />;
  if (shelf.vault.sets.size === 0 && shelf.tree.groups.size === 0 && unreadable.length === 0) return <FirstStart />;

  const wanted = filter.trim();
  const rows = wanted ? all.filter(({ name }) => isInName(wanted, name)) : here.filter(({ depth }) => depth === 0);
  // The list leaves out groups that hold nothing; here they wait for their first set.
  const empty = wanted ? [] : (shelf.tree.children.get(at) ?? []).filter((key) => isGroup(shelf.tree, key));
  const tiles = [...rows, ...empty.filter((key) => !hasKids(shelf.tree, key)).map((key) => ({ key, pick: false }))];
  return (
    <div className="shelf" ref={box} {...waits}>
      <ShelfHeader shelf={shelf} at={at} filter={filter} onFilter={setFilter} />
      {!waits['aria-busy'] && <UnreadableFiles paths={unreadable} />}
      {at === null && !wanted && <CopiesNotice />}
      {at !== null && !wanted && <OrphanFilesButton set={at} />}
      {tiles.length === 0 ? (
        <div className="empty shelf-none">
          <Search size={28} strokeWidth={1.4} aria-hidden />
          <p>{wanted ? tx('没有名字里带「{text}」的集合', { text: wanted }) : tx('这里还没有集合')}</p>
        </div>
      ) : (
        <ShelfGrid shelf={shelf} rows={tiles} />
      )}
    </div>
  );
}
