import type { MouseEvent as ReactMouseEvent } from 'react';
import { useAppStore, useOutline, whenOpen, whenSetRead } from '../../frame/app/index.ts';

let latest: MouseEvent | undefined;

/** The user's last click on the shelf happens when all of the library is there; one that opens a set waits only for that. */
function defer(event: ReactMouseEvent): void {
  const { vault } = useAppStore.getState();
  const library = vault ?? useOutline.getState().outline;
  const target = (event.target as Element).closest('button') ?? event.target;
  const { key = '' } = (target as HTMLElement).dataset;
  const isSet = event.type === 'click' && library?.sets.has(key) === true;
  if (!library || vault?.isRead(isSet ? key : undefined)) return;
  event.preventDefault();
  event.stopPropagation();
  const click = event.nativeEvent;
  latest = click;
  const again = () => click === latest && target.dispatchEvent(new MouseEvent(click.type, click));
  if (isSet) whenSetRead(library, key, again);
  else whenOpen(again);
}

/** For what shows the shelf while its cards are still being read. */
export function useWaitForCards() {
  const isRead = useAppStore(({ vault }) => vault?.isRead() === true);
  return { 'aria-busy': !isRead || undefined, onClickCapture: defer, onContextMenuCapture: defer };
}
