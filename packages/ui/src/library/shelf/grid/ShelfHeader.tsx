/*
 * Draws the head of the shelf for the place it is given: the steps above it, its name with a menu
 * unless it is the top level, the search field, and a button for a new set. The filter text
 * belongs to the caller, so each keystroke goes out through `onFilter` and comes back as a prop.
 * From the field, the keyboard reaches the first tile through the DOM.
 */
import type { SetKey } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { ChevronRight, Ellipsis, Plus, Search } from 'lucide-react';
import type { KeyboardEvent } from 'react';
import { useMayDo } from '../../../frame/app/index.ts';
import { IconButton, isComposing } from '../../../kit/controls/index.ts';
import { askInShelf } from '../open-dialog.ts';
import { showInShelf } from '../shelf-store.ts';
import { useSetDrop } from '../tree/drag-sets.ts';
import { itemMenuAtButton } from '../tree/item-menu.ts';
import { keysAbove } from '../tree/questions.ts';
import type { Shelf } from '../tree/use-shelf.ts';

interface ShelfHeaderProps {
  shelf: Shelf;
  /**
   * Null is the top level, which has no menu.
   */
  at: SetKey | null;
  filter: string;
  onFilter: (text: string) => void;
}

/** Where the shelf stands, with the way back up, a search by name, and a new set. */
export function ShelfHeader({ shelf, at, filter, onFilter }: ShelfHeaderProps) {
  // Without this right only the button for a new set is missing; path and search stay.
  const mayWrite = useMayDo('operate');
  // The leading null is the step to the top level, so a set directly below it still has one way
  // back. At the top level itself the list is empty.
  const above: (SetKey | null)[] = at === null ? [] : [null, ...keysAbove(shelf.tree, at)];
  const onKeyDown = (event: KeyboardEvent) => {
    // Keys that belong to an input method's composition, such as the Enter that accepts a word,
    // must not open a tile.
    if (isComposing(event)) return;
    // Looked up at the key press, so it is the first tile of the list as filtered by then. With no
    // tile, the key does nothing.
    const first = () => event.currentTarget.closest('.shelf')?.querySelector<HTMLElement>('.tile-open');
    if (event.key === 'ArrowDown') first()?.focus();
    else if (event.key === 'Enter' && filter.trim() !== '') first()?.click();
    else if (event.key === 'Escape' && filter !== '') onFilter('');
    else return;
    // Reached only by the keys handled above. Escape in an empty field has returned before, so it
    // keeps its usual effect.
    event.preventDefault();
  };
  return (
    <header className="shelf-head">
      <div className="shelf-path">
        {above.map((key) => (
          <Step key={key ?? ''} shelf={shelf} at={key} />
        ))}
        <h2>{at === null ? tx('集合库') : shelf.nameOf(at)}</h2>
        {at !== null && (
          <IconButton label={tx('更多操作')} aria-haspopup="menu" onClick={itemMenuAtButton(at)}>
            <Ellipsis size={16} aria-hidden />
          </IconButton>
        )}
      </div>
      <label className="shelf-find">
        <Search size={14} aria-hidden />
        <input
          className="text-input"
          type="search"
          value={filter}
          placeholder={tx('按名字找集合')}
          aria-label={tx('按名字找集合')}
          onChange={(event) => onFilter(event.currentTarget.value)}
          onKeyDown={onKeyDown}
        />
      </label>
      {mayWrite && (
        <button type="button" className="btn p" onClick={() => askInShelf({ kind: 'new', parent: at })}>
          <Plus size={15} aria-hidden />
          {tx('新建集合')}
        </button>
      )}
    </header>
  );
}

function Step({ shelf, at: key }: { shelf: Shelf; at: SetKey | null }) {
  const { over, drop } = useSetDrop(key);
  return (
    <>
      <button
        type="button"
        className={over ? 'shelf-step over' : 'shelf-step'}
        {...drop}
        onClick={() => showInShelf(key)}
      >
        {key === null ? tx('集合库') : shelf.nameOf(key)}
      </button>
      <ChevronRight size={14} aria-hidden />
    </>
  );
}
