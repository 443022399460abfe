import type { MouseEvent as ReactMouseEvent } from 'react';
import { useAppStore, useOutline, whenOpen, whenSetRead } from '../../frame/app/index.ts';

let latest: MouseEvent | undefined;

/** The library while cards of it are still being read. */
function beingRead() {
  const { vault, localReadingDeferred } = useAppStore.getState();
  return localReadingDeferred ? vault : useOutline.getState().outline;
}

/** The user's last click on the shelf happens when all of the library is there; one that opens a set waits only for that. */
function defer(event: ReactMouseEvent): void {
  const library = beingRead();
  const target = (event.target as Element).closest('button') ?? event.target;
  const { key = '' } = (target as HTMLElement).dataset;
  const isSet = event.type === 'click' && library?.sets.has(key) === true;
  if (!library || (isSet && useAppStore.getState().vault && library.firstSets.has(key))) return;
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
  const opening = useOutline(({ outline }) => outline !== null);
  const reading = useAppStore((app) => app.localReadingDeferred);
  return { 'aria-busy': opening || reading || undefined, onClickCapture: defer, onContextMenuCapture: defer };
}
