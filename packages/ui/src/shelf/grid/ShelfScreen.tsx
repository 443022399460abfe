/*
 * Shows the library as a grid of sets and groups, either the top level or the inside of one
 * parent. The place comes from the shelf store, while the filter and the focused tile are local
 * state. A filter searches the whole library by name; without one, the direct rows of the place
 * show, followed by its empty groups. Arrow-style movement and item keys are handled once, on the
 * grid around the tiles.
 */
import { tx } from '@lumivane/core/i18n';
import { Search } from 'lucide-react';
import { useEffect, useState } from 'react';
import { moveFocus } from '../../sources/index.ts';
import { useSetDeleteUndo } from '../deletion/use-undo.ts';
import { OrphanFilesButton } from '../orphans/OrphanFilesButton.tsx';
import { FirstStart } from '../samples/FirstStart.tsx';
import { type SetRow, useSetList } from '../set-list.ts';
import { useShelfStore } from '../shelf-store.ts';
import { takeItemKey } from '../tree/item-keys.ts';
import { isGroup } from '../tree/questions.ts';
import { useShelf } from '../tree/use-shelf.ts';
import { GroupCard } from './GroupCard.tsx';
import { SetTile } from './SetTile.tsx';
import { ShelfHeader } from './ShelfHeader.tsx';

/**
 * NFC makes an é typed as one character equal to an e with a separate accent, which would
 * otherwise not match.
 */
const withoutCase = (text: string): string => text.normalize('NFC').toLocaleLowerCase();

/** The library: the sets of the top level or of one parent, the latest used first. */
export function ShelfScreen() {
  useSetDeleteUndo();
  const shelf = useShelf();
  const chosen = useShelfStore((state) => state.at);
  // A chosen place that is no longer in the tree shows the top level instead.
  const at = chosen !== null && shelf?.tree.parent.has(chosen) ? chosen : null;
  const [filter, setFilter] = useState('');
  const all = useSetList();
  const here = useSetList(at);
  const [focused, setFocused] = useState('');
  // biome-ignore lint/correctness/useExhaustiveDependencies: another place is looked at anew
  useEffect(() => setFilter(''), [at]);
  // Has to stay below the hooks, which must run in the same order on each render.
  if (!shelf) return null;
  if (shelf.vault.sets.size === 0 && shelf.tree.groups.size === 0) return <FirstStart />;

  const wanted = withoutCase(filter.trim());
  // Spaces alone count as no filter, as the text is trimmed first.
  const rows = wanted
    ? all.filter(({ name }) => withoutCase(name).includes(wanted))
    : here.filter(({ depth }) => depth === 0);
  // Empty groups are added from the tree and left out of a search, so their names are not matched.
  const emptyGroups = wanted ? [] : (shelf.tree.children.get(at) ?? []).filter((key) => isEmptyGroup(key));
  // Keeps one row as the stop for the Tab key: the tile focused last, or the first row when that
  // one is filtered out or gone.
  const stop = rows.some(({ key }) => key === focused) ? focused : rows[0]?.key;
  // Rows with both `pick` and `info` are drawn as sets, the others as groups.
  const tile = ({ key, pick, info }: SetRow) =>
    pick && info ? (
      <SetTile key={key} set={info} stop={key === stop} />
    ) : (
      <GroupCard key={key} shelf={shelf} at={key} stop={key === stop} />
    );

  // The null test repeats the one above because TypeScript does not carry that narrowing into a
  // hoisted function.
  function isEmptyGroup(key: string): boolean {
    return shelf !== null && isGroup(shelf.tree, key) && !shelf.tree.children.get(key)?.length;
  }

  return (
    <div className="shelf">
      <ShelfHeader shelf={shelf} at={at} filter={filter} onFilter={setFilter} />
      {at !== null && !wanted && <OrphanFilesButton set={at} />}
      {rows.length + emptyGroups.length === 0 ? (
        <div className="empty shelf-none">
          <Search size={28} strokeWidth={1.4} aria-hidden />
          <p>{wanted ? tx('没有名字里带「{text}」的集合', { text: filter.trim() }) : tx('这里还没有集合')}</p>
        </div>
      ) : (
        // biome-ignore lint/a11y/noStaticElementInteractions: the keys move between the buttons inside
        <div
          className="shelf-grid"
          onFocus={(event) => setFocused((event.target as HTMLElement).dataset.key ?? focused)}
          onKeyDown={(event) => {
            // Movement between tiles comes first; takeItemKey gets only the keys that moveFocus
            // did not use.
            if (!moveFocus(event, '.tile-open', true)) takeItemKey(event);
          }}
        >
          {rows.map(tile)}
          {emptyGroups.map((key) => (
            <GroupCard key={key} shelf={shelf} at={key} stop={rows.length === 0} />
          ))}
        </div>
      )}
    </div>
  );
}
