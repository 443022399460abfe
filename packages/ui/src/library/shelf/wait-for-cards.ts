import type { MouseEvent as ReactMouseEvent, SyntheticEvent } from 'react';
import { useAppStore, waitsToOpen } from '../../frame/app/index.ts';

/** Milliseconds after which a set opens that is still being read: a phone's line may be slow, or down. */
const PATIENCE = 300;

let latest: MouseEvent | undefined;
let passing = false;

/** The user's last click on the shelf happens when all of the library is there; one that opens a set waits only for that. */
function defer(event: ReactMouseEvent): void {
  if (passing) return;
  const { vault } = useAppStore.getState();
  const target = (event.target as Element).closest('button') ?? event.target;
  const { key = '' } = (target as HTMLElement).dataset;
  const isSet = event.type === 'click' && vault?.sets.has(key) === true;
  const click = event.nativeEvent;
  const again = () => {
    if (click !== latest) return;
    latest = undefined;
    passing = isSet;
    target.dispatchEvent(new MouseEvent(click.type, click));
    passing = false;
  };
  if (!vault || !waitsToOpen(again, isSet ? key : undefined)) return;
  latest = click;
  if (isSet) setTimeout(again, PATIENCE);
  event.preventDefault();
  event.stopPropagation();
}

/** Has the set read on which the pointer or the keyboard rests: it may be opened next, and would have to be read then. */
function foresee({ target }: SyntheticEvent): void {
  const { vault } = useAppStore.getState();
  const set = (target as Element).closest<HTMLElement>('[data-key]')?.dataset.key ?? '';
  if (vault?.isRead() && vault.sets.has(set) && !vault.isRead(set)) vault.read(set).catch(() => {});
}

/** For what shows the shelf while its cards are still being read. */
export function useWaitForCards() {
  const isRead = useAppStore(({ vault }) => vault?.isRead() === true);
  return {
    'aria-busy': !isRead || undefined,
    onClickCapture: defer,
    onContextMenuCapture: defer,
    onPointerOver: foresee,
    onFocus: foresee,
  };
}
