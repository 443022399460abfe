import { isWholePage } from '../../kit/controls/index.ts';
import { type KeyArea, useArrangeView } from '../state/index.ts';

/** What lies over the page has the keyboard only until it closes. */
const OVER = '[role=dialog], [role=alertdialog], [role=menu], .menu-backdrop, .modal-backdrop';
const CONTROL = 'button, a, input, select, textarea, summary, [role=slider], [role=separator]';

/** Whether the pointer led here, and no key that leads from one control to the next. */
export let usesPointer = false;
/** A press decides by itself, whatever element it gives the focus. */
let isPress = false;

/**
 * Gives the keyboard to the area that an element says with `data-keys` it belongs to. With `data-keeps` it leaves the
 * keyboard to the areas named there, which go on with what it has changed, such as the place of the playhead.
 */
function give(target: EventTarget | null, pressed: boolean): void {
  if (!(target instanceof Element) || target.closest(OVER)) return;
  const { focus, inHand } = useArrangeView.getState();
  const keeps = target.closest<HTMLElement>('[data-keeps]')?.dataset.keeps?.split(' ');
  const area = target.closest<HTMLElement>('[data-keys]')?.dataset.keys as KeyArea | undefined;
  const next = keeps?.includes(focus) ? focus : (area ?? 'none');
  let chosen: typeof inHand = null;
  if (next === 'tracks' && keeps) chosen = 'place';
  else if (next === 'tracks' && !target.closest(CONTROL)) chosen = pressed ? 'clips' : inHand;
  if (next !== focus || chosen !== inHand) useArrangeView.setState({ focus: next, inHand: chosen });
}

/** Decides who has the keyboard: who was pressed last, or reached by keys. Gives the function that ends this. */
export function followKeyboard(): () => void {
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  window.addEventListener(
    'pointerdown',
    ({ target }) => {
      usesPointer = true;
      isPress = true;
      setTimeout(() => {
        isPress = false;
      });
      give(target, true);
    },
    options,
  );
  window.addEventListener(
    'keydown',
    ({ key }) => {
      if (key === 'Tab' || key.startsWith('Arrow')) usesPointer = false;
    },
    options,
  );
  // The page gets the focus when what had it is gone: that decides nothing.
  window.addEventListener('focusin', ({ target }) => isPress || isWholePage(target) || give(target, false), options);
  return () => listening.abort();
}
