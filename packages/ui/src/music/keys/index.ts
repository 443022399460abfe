import { useAppStore } from '../../frame/app/index.ts';
import { hasOpenLayer, isComposing } from '../../kit/controls/index.ts';
import { matchShortcut } from '../../kit/shortcuts/index.ts';
import { cancelGesture, keyOwners } from '../places/index.ts';
import { togglePlay } from '../session/index.ts';

const NO_TEXT = ['range', 'checkbox', 'radio', 'color', 'file', 'button'].map((type) => `[type=${type}]`).join();
const TEXT = `input:not(${NO_TEXT}), textarea, select, [contenteditable=true]`;
const PRESSED = 'button, a[href], summary, [role=menuitem], [role=option], [role=tab]';

/** Whether a key belongs to whatever has the focus, and to no editor. */
export const belongsToFocus = ({ target }: KeyboardEvent): boolean =>
  target instanceof Element && target.closest(TEXT) !== null;

/** Views beside the editors, such as the mixer: what is deleted or moved there is not what an editor has selected. */
const APART = '[data-keys=apart]';
/** Typing notes, and the library, which takes only its own. */
const EVERYWHERE = 20;

/** A button or list that was clicked keeps the focus; Space is meant for it only when it was reached by keys. */
let usesPointer = false;
const onPointerDown = () => {
  usesPointer = true;
};

const inMusic = () => useAppStore.getState().mode === 'music';

function onKeyDown(event: KeyboardEvent): void {
  if (event.key === 'Tab' || event.key.startsWith('Arrow')) usesPointer = false;
  if (!inMusic() || event.defaultPrevented || isComposing(event) || hasOpenLayer()) return;
  const isOn = (selector: string) => event.target instanceof Element && event.target.closest(selector) !== null;
  const playsAfterClick = usesPointer && event.code === 'Space';
  if (belongsToFocus(event) && !(playsAfterClick && isOn('select'))) return;
  if (isOn(PRESSED) && !playsAfterClick && (event.code === 'Space' || event.code === 'Enter')) return;
  if (event.key === 'Escape' && cancelGesture()) {
    event.preventDefault();
    return;
  }
  const apart = isOn(APART);
  const owners = keyOwners.all().filter(({ order = 0 }) => !apart || order <= EVERYWHERE);
  if (owners.some(({ take }) => take(event))) {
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

/** One listener for all editors, so that a key never does two things. Gives the function that removes it. */
export function installMusicKeys(): () => void {
  window.addEventListener('keydown', onKeyDown);
  window.addEventListener('keyup', onKeyUp);
  window.addEventListener('pointerdown', onPointerDown, true);
  return () => {
    window.removeEventListener('keydown', onKeyDown);
    window.removeEventListener('keyup', onKeyUp);
    window.removeEventListener('pointerdown', onPointerDown, true);
  };
}
