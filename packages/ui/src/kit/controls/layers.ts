import { type RefObject, useEffect, useMemo, useRef } from 'react';

interface Layer {
  /** Rises with every opening. */
  order: number;
  element: Element | null;
  isOpen: () => boolean;
  close: () => void;
  /** False for a state of the page itself, such as a selection, which only Escape has to do with. */
  covers: boolean;
}

const layers: Layer[] = [];
let openings = 0;

/** Whether a key belongs to an input method that is composing text. */
export const isComposing = (event: { isComposing?: boolean; keyCode?: number; nativeEvent?: KeyboardEvent }): boolean =>
  event.isComposing === true || event.nativeEvent?.isComposing === true || event.keyCode === 229;

/** Closes what lies on top: the last opened dialog, popover or window-filling view. False when nothing was open. */
export function closeTopLayer(): boolean {
  const top = layers.findLast(({ element, isOpen }) => (element === null || element.isConnected) && isOpen());
  top?.close();
  return top !== undefined;
}

/** Whether anything lies over the page that Escape would close. */
export const hasOpenLayer = (): boolean =>
  layers.some(({ element, isOpen, covers }) => covers && (element === null || element.isConnected) && isOpen());

/**
 * Lets Escape close something that lies over the page. Register it when it opens: the latest one is on top.
 * Gives the function that takes it off again.
 */
export function registerLayer(
  element: Element | null,
  isOpen: () => boolean,
  close: () => void,
  order = ++openings,
  covers = true,
): () => void {
  installEscape();
  const layer: Layer = { order, element, isOpen, close, covers };
  layers.push(layer);
  layers.sort((a, b) => a.order - b.order);
  return () => {
    const at = layers.indexOf(layer);
    if (at >= 0) layers.splice(at, 1);
  };
}

/** Registers the element as a layer for as long as it is open. */
export function useLayer(ref: RefObject<Element | null>, open: boolean, close: () => void, covers = true): void {
  const latest = useRef(close);
  latest.current = close;
  // Counted while rendering, where an outer layer comes before one inside it; effects run the other way round.
  const order = useMemo(() => (open ? ++openings : 0), [open]);
  useEffect(() => {
    if (!open) return;
    return registerLayer(
      ref.current,
      () => true,
      () => latest.current(),
      order,
      covers,
    );
  }, [open, ref, order, covers]);
}

let installed = false;

/**
 * Escape closes a menu before anything else can see the key; other layers only when nothing inside them used it, such
 * as a list of completions.
 */
export function installEscape(): void {
  if (installed || typeof window === 'undefined') return;
  installed = true;
  window.addEventListener(
    'keydown',
    (event) => {
      if (event.key !== 'Escape' || isComposing(event)) return;
      const menu = [...document.querySelectorAll('.menu-backdrop')].at(-1);
      if (!menu) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      menu.dispatchEvent(new MouseEvent('mousedown', { bubbles: true, cancelable: true }));
    },
    true,
  );
  window.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape' || event.defaultPrevented || isComposing(event)) return;
    if (!closeTopLayer()) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  });
}
