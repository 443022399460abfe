import { useAppStore } from '../../frame/app/index.ts';
import { hasOpenLayer, isComposing } from '../../kit/controls/index.ts';
import { matchShortcut } from '../../kit/shortcuts/index.ts';
import { cancelGesture, keyOwners } from '../places/index.ts';
import { togglePlay } from '../session/index.ts';
import { useArrangeView } from '../state/index.ts';
import { followHeldKey } from './held-key.ts';
import { followKeyboard, usesPointer } from './keyboard.ts';

export { keyReleased } from './held-key.ts';

const NO_TEXT = ['range', 'checkbox', 'radio', 'color', 'file', 'button'].map((type) => `[type=${type}]`).join();
const TEXT = `input:not(${NO_TEXT}), textarea, select, [contenteditable=true]`;
const PRESSED = 'button, a[href], summary, [role=menuitem], [role=option], [role=tab]';
/** These are moved by the keys that lead elsewhere in an editor. */
const MOVED = 'input, [role=slider], [role=spinbutton], [role=separator], [role=radio], [role=tab]';
const MOVING = /^(Arrow|Page|Home$|End$)/;

const inMusic = () => useAppStore.getState().mode === 'music';

function onKeyDown(event: KeyboardEvent): void {
  if (!inMusic() || event.defaultPrevented || isComposing(event) || hasOpenLayer()) return;
  const isOn = (selector: string) => event.target instanceof Element && event.target.closest(selector) !== null;
  // A button or list that was clicked keeps the focus; Space is meant for it only when it was reached by keys.
  const playsAfterClick = usesPointer && event.code === 'Space';
  if (isOn(TEXT) && !(playsAfterClick && isOn('select'))) return;
  if (isOn(PRESSED) && !playsAfterClick && (event.code === 'Space' || event.code === 'Enter')) return;
  if (isOn(MOVED) && MOVING.test(event.key)) return;
  if (event.key === 'Escape' && cancelGesture()) {
    event.preventDefault();
    return;
  }
  const { focus } = useArrangeView.getState();
  // A held key leads on or moves something on, but deletes, copies or adds no second time.
  const goesOn = !event.repeat || MOVING.test(event.key);
  if (keyOwners.all().some(({ area, take }) => (area === undefined || (area === focus && goesOn)) && take(event))) {
    event.preventDefault();
    return;
  }
  if (!matchShortcut(event, 'music.play') || event.repeat) return;
  event.preventDefault();
  void togglePlay();
}

// Whoever holds a note must hear of the key's end, wherever the focus went meanwhile.
const onKeyUp = (event: KeyboardEvent) => {
  for (const { takeUp } of keyOwners.all()) takeUp?.(event);
};

/** "Select all" outside a text field would mark what the whole page says; it begins at the page, a pointer's selection does not. */
const onSelectStart = (event: Event) => {
  if (inMusic() && event.target === document.body) event.preventDefault();
};

/** One listener for all editors, so that a key never does two things. Gives the function that removes it. */
export function installMusicKeys(): () => void {
  const ends = [followHeldKey(), followKeyboard()];
  const listening = new AbortController();
  const { signal } = listening;
  window.addEventListener('keydown', onKeyDown, { signal });
  window.addEventListener('keyup', onKeyUp, { signal });
  document.addEventListener('selectstart', onSelectStart, { signal });
  return () => {
    listening.abort();
    for (const end of ends) end();
  };
}
