/*
 * Lays out the shelf's rows as tiles and handles clicks and keys for all of them in one place.
 * What is picked lives in the shelf store, where `PickedBar` and other views can change it; which
 * tile has the focus is kept here. Clicks are caught on their way down, so a click that picks
 * never reaches the tile's own handler, which would open it.
 */
import type { SetKey } from '@lumivane/core/formats';
import { type KeyboardEvent, type MouseEvent, useEffect, useState } from 'react';
import { moveFocus } from '../../sources/index.ts';
import type { SetRow } from '../set-list.ts';
import { useShelfStore } from '../shelf-store.ts';
import { takeItemKey } from '../tree/item-keys.ts';
import type { Shelf } from '../tree/use-shelf.ts';
import { GroupCard } from './GroupCard.tsx';
import { PickedBar } from './PickedBar.tsx';
import { SetTile } from './SetTile.tsx';

/** So many tiles are drawn with the frame; the others as soon as it is known where they lie. */
const FIRST = 24;

const pick = (picked: readonly SetKey[]): void => useShelfStore.setState({ picked });

/**
 * Gives `undefined` for anything outside a tile's main button, such as its menu button or the gaps
 * between tiles.
 */
const keyAt = (event: { target: EventTarget }): SetKey | undefined =>
  (event.target as Element).closest<HTMLElement>('.tile-open')?.dataset.key;

/** The tiles of sets and parents. With ⌘ or Shift held, a click picks several, to be moved together. */
export function ShelfGrid({ shelf, rows }: { shelf: Shelf; rows: readonly Pick<SetRow, 'key' | 'pick' | 'info'>[] }) {
  const picked = useShelfStore((state) => state.picked);
  const [focused, setFocused] = useState<SetKey>();
  const keys = rows.map(({ key }) => key);
  // The tile focused last keeps the Tab stop. If it has left the rows the first tile takes over,
  // so the grid stays reachable by keyboard.
  const stop = focused !== undefined && keys.includes(focused) ? focused : keys[0];

  // A frame callback runs before the browser paints; the timeout inside it runs after, so the mark
  // falls behind the first paint.
  useEffect(() => void requestAnimationFrame(() => setTimeout(() => performance.mark('shelf painted'))), []);
  const onClick = (event: MouseEvent) => {
    const key = keyAt(event);
    // The key picked last is where a range with Shift begins, which is why the order of `picked`
    // matters.
    const last = picked.at(-1);
    if (key === undefined) return;
    if (event.ctrlKey || event.metaKey) {
      pick(picked.includes(key) ? picked.filter((other) => other !== key) : [...picked, key]);
    } else if (event.shiftKey && last !== undefined) {
      // Sorted, so that a range can also run backwards.
      const [from, to] = [keys.indexOf(last), keys.indexOf(key)].sort((a, b) => a - b) as [number, number];
      // Joins the range to what was picked and puts the clicked key last, as the start of the next
      // range. With rows A to D and D picked, Shift on B gives B, C, D and then, reordered, C, D,
      // B.
      pick(
        [...new Set([...keys.slice(from, to + 1), ...picked])].sort((a, b) => Number(a === key) - Number(b === key)),
      );
    } else return void (picked.length > 0 && pick([]));
    // Reached after picking alone. A plain click has returned above, clearing what was picked, and
    // goes on to open its tile.
    event.preventDefault();
    event.stopPropagation();
  };
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    // Escape is used up here just while something is picked; otherwise it goes the way of the
    // other keys, first to `moveFocus` and, if that doesn't take it, to `takeItemKey`.
    if (event.key === 'Escape' && picked.length > 0) {
      event.preventDefault();
      pick([]);
    } else if (!moveFocus(event, '.tile-open', true)) takeItemKey(event);
  };
  // Focus on something that isn't a tile's main button, such as the bar for picked sets, leaves
  // `focused` as it was.
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the buttons inside are what is pressed
    <div
      className="shelf-grid"
      onClickCapture={onClick}
      onFocus={(event) => setFocused(keyAt(event) ?? focused)}
      onKeyDown={onKeyDown}
    >
      {rows.map(({ key, pick: leaf, info }, place) => {
        const tile = { stop: key === stop, picked: picked.includes(key) };
        // A row that is no single set, or has no entry to show, is drawn as a folder.
        return leaf && info ? (
          <SetTile key={key} set={info} first={place < FIRST} {...tile} />
        ) : (
          <GroupCard key={key} shelf={shelf} at={key} {...tile} />
        );
      })}
      {picked.length > 0 && <PickedBar keys={picked} />}
    </div>
  );
}
