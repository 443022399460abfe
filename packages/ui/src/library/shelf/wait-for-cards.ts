import type { MouseEvent as ReactMouseEvent } from 'react';
import { useOutline, whenOpen } from '../../frame/app/index.ts';

let latest: MouseEvent | undefined;

/** The user's last click on the shelf happens when all of the library is there. */
function defer(event: ReactMouseEvent): void {
  if (!useOutline.getState().outline) return;
  event.preventDefault();
  event.stopPropagation();
  const click = event.nativeEvent;
  const target = (event.target as Element).closest('button') ?? event.target;
  latest = click;
  whenOpen(() => click === latest && target.dispatchEvent(new MouseEvent(click.type, click)));
}

/** For what shows the shelf while its cards are still being read. */
export function useWaitForCards() {
  const busy = useOutline(({ outline }) => outline !== null);
  return { 'aria-busy': busy || undefined, onClickCapture: defer, onContextMenuCapture: defer };
}
