import { firstFocusable } from '../../kit/controls/index.ts';
import { useAppStore } from './app-store.ts';
import { isText } from './global-keys.ts';

/** Milliseconds in which what has changed may take the focus by itself. */
const PATIENCE = 100;

/** Where the focus was: the element, and at which place it stood in each of those around it. */
interface Place {
  element: HTMLElement;
  /** The `data-key` of the row that it stood in. */
  row?: string;
  around: { parent: Element; index: number }[];
  screen: string;
}

const shownScreen = (): string => {
  const { mode, screen, set, view, practice } = useAppStore.getState();
  return [mode, screen, mode === 'reading' && [set, view, practice]].join();
};

function placeOf(element: HTMLElement): Place {
  const around = [];
  for (let child: Element = element; child.parentElement; child = child.parentElement)
    around.push({ parent: child.parentElement, index: [...child.parentElement.children].indexOf(child) });
  const row = element.closest<HTMLElement>('[data-key]')?.dataset.key;
  return { element, row, around, screen: shownScreen() };
}

let last: Place | null = null;

/** Says that what a row shows has another `data-key` from now on, before its list draws it anew. */
export function followRow(from: string, to: string): void {
  if (last?.row === from) last.row = to;
}

/** The same row where its list has drawn it anew, maybe at another place. */
function sameRow({ around, row }: Place, main: Element | null): HTMLElement | undefined {
  if (!row) return undefined;
  const list = around.findLast(({ parent }) => parent.isConnected && (parent === main || !parent.contains(main)));
  const again = list?.parent.querySelector(`[data-key="${CSS.escape(row)}"]`);
  return again ? firstFocusable(again) : undefined;
}

const canHoldFocus = (element: HTMLElement): boolean =>
  element.isConnected && !element.matches(':disabled') && element.checkVisibility();

/** The element's row if that is still shown, or else what has taken the element's place or stands beside it. */
function neighbour(place: Place): HTMLElement | null {
  const { around, element, screen } = place;
  const main = document.querySelector<HTMLElement>('.main');
  if (screen !== shownScreen()) return main;
  const same = sameRow(place, main);
  if (same) return same;
  for (const { parent, index } of around) {
    if (!parent.isConnected || !parent.checkVisibility()) continue;
    if (parent === main || parent.contains(main)) return main;
    const children = [...parent.children];
    const nearest = [...children.slice(index), ...children.slice(0, index).reverse()];
    // One after the other: in a list of thousands, looking at all would take the window minutes.
    // And nobody who deletes something means to type: in a text, undo would only take back its words.
    const found = nearest
      .values()
      .map(firstFocusable)
      .find((stop) => stop !== undefined && (!isText(stop) || isText(element)));
    if (found) return found;
  }
  return main;
}

/**
 * Leads the focus on when what had it has gone: to its row or neighbour, or to the main area when that shows something
 * else. Otherwise a screen reader would begin at the top, without a word.
 */
export function keepFocusInPage(): () => void {
  const onFocus = ({ target }: FocusEvent) => {
    last = target instanceof HTMLElement ? placeOf(target) : null;
  };
  const onBlur = ({ target, relatedTarget }: FocusEvent) => {
    const left = last;
    if (relatedTarget || !left || left.element !== target) return;
    // Maybe only for a moment, as a button is while what it does goes on.
    const isDisabled = left.element.matches(':disabled');
    setTimeout(() => {
      if (last !== left || document.activeElement !== document.body) return;
      const place = canHoldFocus(left.element) ? isDisabled && left.element : neighbour(left);
      if (place) place.focus({ preventScroll: true });
    }, PATIENCE);
  };
  document.addEventListener('focusin', onFocus);
  document.addEventListener('focusout', onBlur);
  return () => {
    document.removeEventListener('focusin', onFocus);
    document.removeEventListener('focusout', onBlur);
  };
}
