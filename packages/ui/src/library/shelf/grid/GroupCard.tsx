/*
 * Draws a folder tile for a place on the shelf that holds sets, with up to four of their covers
 * and their number. The sets are gathered from the tree and looked up in the vault at each render.
 * A click shows the folder's content, the menu opens by right click or by button, and sets dragged
 * over the tile are handled by `useSetDrop`, whose `over` changes the tile's class.
 */
import type { SetKey } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import type { SetEntry } from '@lumivane/core/library';
import { Ellipsis, Folder } from 'lucide-react';
import { IconButton } from '../../../kit/controls/index.ts';
import { useCoverUrl } from '../covers/cover-url.ts';
import { showInShelf } from '../shelf-store.ts';
import { draggedKey, useSetDrop } from '../tree/drag-sets.ts';
import { itemMenuAtButton, itemMenuAtPointer } from '../tree/item-menu.ts';
import { setsUnder } from '../tree/questions.ts';
import type { Shelf } from '../tree/use-shelf.ts';

const MOST_COVERS = 4;

interface GroupCardProps {
  shelf: Shelf;
  at: SetKey;
  /** Whether the Tab key stops here. */
  stop: boolean;
  /** Picked together with others. */
  picked: boolean;
}

/** A parent set, or a group of the older lib form, as a folder on the shelf. */
export function GroupCard({ shelf, at: key, stop, picked }: GroupCardProps) {
  const { tree, vault, nameOf } = shelf;
  // An id without an entry in the vault yields an empty list, which `flatMap` drops. The number on
  // the tile therefore counts the sets that were found.
  const sets = setsUnder(tree, key).flatMap((id) => vault.sets.get(id) ?? []);
  // With seven sets the tile shows four covers, yet its line says 7.
  const covers = sets.slice(0, MOST_COVERS);
  const { over, drop } = useSetDrop(key);
  // The tile's main button is a Tab stop just when `stop` is set, and the menu button never is, so
  // the grid as a whole takes one stop.
  return (
    <article
      className={over ? 'tile group over' : 'tile group'}
      {...draggedKey(key)}
      {...drop}
      onContextMenu={itemMenuAtPointer(key)}
    >
      <button
        type="button"
        className="tile-open"
        data-key={key}
        tabIndex={stop ? 0 : -1}
        aria-pressed={picked || undefined}
        onClick={() => showInShelf(key)}
      >
        <span className="tile-cover" data-covers={covers.length}>
          {covers.map((set) => (
            <Cover key={set.id} set={set} />
          ))}
          {covers.length === 0 && <Folder size={40} strokeWidth={1.2} aria-hidden />}
        </span>
        <span className="tile-name" title={nameOf(key)}>
          <Folder size={14} aria-hidden />
          {nameOf(key)}
        </span>
        <span className="tile-line">{tx('{n} 个集合', { n: sets.length })}</span>
      </button>
      <IconButton
        label={tx('更多操作')}
        className="tile-more"
        tabIndex={-1}
        aria-haspopup="menu"
        onClick={itemMenuAtButton(key)}
      >
        <Ellipsis size={16} aria-hidden />
      </IconButton>
    </article>
  );
}

/**
 * A component of its own because `useCoverUrl` is a hook, and hooks can't be called in a loop
 * whose length changes.
 */
function Cover({ set }: { set: SetEntry }) {
  // The image isn't draggable, so that pulling at it drags the tile and not the picture.
  return <img src={useCoverUrl(set)} alt="" loading="lazy" decoding="async" draggable={false} />;
}
