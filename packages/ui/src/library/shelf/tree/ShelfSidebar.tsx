/*
 * Draws the sidebar of the shelf as one `nav`: a row for the top level, the tree of what holds
 * other sets, and the sets used last. The shelf snapshot supplies the sets and the nesting, while
 * the store's `at` decides which row is marked as current. Clicks go through the capture handlers
 * of `useWaitForCards` before a button gets them, and key presses bubble up to one handler on the
 * `nav`.
 */
import { tx } from '@lumivane/core/i18n';
import type { SetEntry } from '@lumivane/core/library';
import { Library } from 'lucide-react';
import { moveFocus } from '../../sources/index.ts';
import { useCoverUrl } from '../covers/cover-url.ts';
import { openClickedSet } from '../open-set.ts';
import { showInShelf, useShelfStore } from '../shelf-store.ts';
import { useWaitForCards } from '../wait-for-cards.ts';
import { draggedKey, useSetDrop } from './drag-sets.ts';
import { takeItemKey } from './item-keys.ts';
import { itemMenuAtPointer } from './item-menu.ts';
import { hasKids } from './questions.ts';
import { ShelfTree } from './ShelfTree.tsx';
import { type Shelf, useShelf } from './use-shelf.ts';

const MOST_RECENT = 8;

/**
 * A set with an empty `opened` counts by its creation, so a new set can rank among those opened.
 * The values are compared as strings.
 */
const lastUsed = ({ meta }: SetEntry): string => meta.opened || meta.created;

/** The sets that can be opened, the latest used first. */
const recentSets = ({ vault, tree, own }: Shelf): SetEntry[] =>
  [...vault.sets.values()]
    .filter(({ id }) => !hasKids(tree, id) || own.has(id))
    .sort((a, b) => (lastUsed(a) < lastUsed(b) ? 1 : -1))
    .slice(0, MOST_RECENT);

/** The library at a glance: the way up, what holds other sets, and what was used last. */
export function ShelfSidebar() {
  const shelf = useShelf();
  const at = useShelfStore((state) => state.at);
  // The null target makes the top row a drop place for the top level; `takes` refuses the drop if
  // all that is dragged already lies there.
  const { over, drop } = useSetDrop(null);
  const waits = useWaitForCards();
  // This return has to stay below the hooks, since React needs the same hooks in the same order on
  // every render.
  if (!shelf) return null;
  return (
    <nav
      className="shelf-side"
      {...waits}
      aria-label={tx('集合库')}
      onKeyDown={(event) => {
        // Moving the focus comes first, and only a key it doesn't take reaches `takeItemKey`. The
        // top row's button has no `data-key`, so nothing can be renamed or removed from there.
        if (!moveFocus(event, '.shelf-row-open')) takeItemKey(event, true);
      }}
    >
      <div className={['shelf-row', at === null && 'on', over && 'over'].filter(Boolean).join(' ')} {...drop}>
        <button
          type="button"
          className="shelf-row-open"
          aria-current={at === null || undefined}
          onClick={() => showInShelf(null)}
        >
          <Library size={15} aria-hidden />
          <span className="shelf-row-name">{tx('集合库')}</span>
          <span className="shelf-count">{shelf.vault.sets.size}</span>
        </button>
      </div>
      <ShelfTree parent={null} selected={at} />
      <h2 className="side-heading">{tx('最近打开')}</h2>
      {recentSets(shelf).map((set) => (
        <RecentSet key={set.id} set={set} />
      ))}
    </nav>
  );
}

function RecentSet({ set }: { set: SetEntry }) {
  const cover = useCoverUrl(set);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the button inside does what the keyboard needs
    <div className="shelf-row" {...draggedKey(set.id)} onContextMenu={itemMenuAtPointer(set.id)}>
      <button
        type="button"
        className="shelf-row-open"
        data-key={set.id}
        onClick={(event) => openClickedSet(set.id, event)}
      >
        <img className="shelf-thumb" src={cover} alt="" draggable={false} />
        <span className="shelf-row-name">{set.meta.name || set.id}</span>
      </button>
    </div>
  );
}
