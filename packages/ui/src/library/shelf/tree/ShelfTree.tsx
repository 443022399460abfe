/*
 * Draws the nested rows of the shelf by mutual recursion: `ShelfTree` picks the keys below a
 * parent, and `TreeRow` draws one of them and, when it is open, another `ShelfTree` one level
 * deeper. Which rows are open is kept in the shelf store, while `selected` is handed down
 * unchanged through the levels.
 */
import type { SetKey } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { ChevronRight, Folder, FolderOpen, Layers } from 'lucide-react';
import { openClickedSet } from '../open-set.ts';
import { showInShelf, toggleOpen, useShelfStore } from '../shelf-store.ts';
import { draggedKey, useSetDrop } from './drag-sets.ts';
import { itemMenuAtPointer } from './item-menu.ts';
import { hasKids, isGroup, setsUnder } from './questions.ts';
import { type Shelf, useShelf } from './use-shelf.ts';

interface ShelfTreeProps {
  parent: SetKey | null;
  /**
   * Sets the indent of a row, 4 + depth * 14 pixels: 4 at the top, 32 at depth 2.
   */
  depth?: number;
  selected: SetKey | null;
}

/** What lies below a parent; at the top level only what holds other sets. */
export function ShelfTree({ parent, depth = 0, selected }: ShelfTreeProps) {
  const shelf = useShelf();
  if (!shelf) return null;
  const { tree, vault } = shelf;
  // Groups stay even when they are empty. Any other key needs an entry in the vault, and at the
  // top level children too: a childless set is left out there, but listed once it lies in a group.
  const keys = (tree.children.get(parent) ?? []).filter(
    (key) => isGroup(tree, key) || (vault.sets.has(key) && (parent !== null || hasKids(tree, key))),
  );
  return keys.map((key) => <TreeRow key={key} shelf={shelf} at={key} depth={depth} selected={selected} />);
}

interface TreeRowProps {
  shelf: Shelf;
  at: SetKey;
  depth: number;
  selected: SetKey | null;
}

function TreeRow({ shelf, at: key, depth, selected }: TreeRowProps) {
  const { tree, nameOf } = shelf;
  const parent = hasKids(tree, key);
  // An empty group is a folder too: its chevron is disabled, yet a click shows it in the shelf
  // instead of opening it as a set.
  const folder = parent || isGroup(tree, key);
  // A key can stay in `open` after its last child has gone, so the row counts as open only while
  // it has children.
  const open = useShelfStore((state) => state.open.has(key)) && parent;
  const { over, drop } = useSetDrop(key);
  const Icon = open ? FolderOpen : folder ? Folder : Layers;
  const className = ['shelf-row', key === selected && 'on', over && 'over'].filter(Boolean).join(' ');
  // The count covers all levels but not the groups themselves: a group with set A, which holds set
  // B, shows 2.
  return (
    <>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the buttons inside do what the keyboard needs */}
      <div
        className={className}
        style={{ paddingInlineStart: 4 + depth * 14 }}
        {...draggedKey(key)}
        {...drop}
        onContextMenu={itemMenuAtPointer(key)}
      >
        <button
          type="button"
          className="shelf-chevron"
          tabIndex={-1}
          disabled={!parent}
          aria-label={open ? tx('收起') : tx('展开')}
          aria-expanded={parent ? open : undefined}
          onClick={() => toggleOpen(key)}
        >
          {parent && <ChevronRight size={13} aria-hidden />}
        </button>
        <button
          type="button"
          className="shelf-row-open"
          data-key={key}
          aria-current={key === selected || undefined}
          title={nameOf(key)}
          onClick={(event) => (folder ? showInShelf(key) : openClickedSet(key, event))}
        >
          <Icon size={15} aria-hidden />
          <span className="shelf-row-name">{nameOf(key)}</span>
          {parent && <span className="shelf-count">{setsUnder(tree, key).length}</span>}
        </button>
      </div>
      {open && <ShelfTree parent={key} depth={depth + 1} selected={selected} />}
    </>
  );
}
