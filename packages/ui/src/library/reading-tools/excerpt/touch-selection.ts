/** How long a touched selection has to rest until it is offered, in milliseconds. */
const REST = 400;
/** Below the fingers, and clear of the system's own menu above the selection. */
export const BELOW_FINGERS = 92;

export const isTouched = (): boolean => matchMedia('(pointer: coarse)').matches;

/** On a touch screen no click follows a selection: calls back once it rests. Gives the function that ends this. */
export function followTouchSelection(column: () => Element | null, offer: (selection: Selection) => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const rested = () => {
    const selection = getSelection();
    if (selection && !selection.isCollapsed && column()?.contains(selection.anchorNode)) offer(selection);
  };
  const changed = () => {
    clearTimeout(timer);
    if (isTouched()) timer = setTimeout(rested, REST);
  };
  document.addEventListener('selectionchange', changed);
  return () => {
    clearTimeout(timer);
    document.removeEventListener('selectionchange', changed);
  };
}
