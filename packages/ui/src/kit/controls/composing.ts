import { isComposing } from './layers.ts';

/** Milliseconds. Letters that stand for longer are saved as they are. */
const LONGEST = 3000;

let isFollowing = false;
let composing: PromiseWithResolvers<void> | undefined;

/** They follow compositions by themselves. */
const EDITORS = '.cm-editor, .xterm';

/** The key that chooses or drops a word sends, saves and closes nothing. In Safari it comes after the end of the composition. */
function keepWordKey(event: KeyboardEvent): void {
  if (!['Enter', 'Escape', 'Tab'].includes(event.key) || !isComposing(event)) return;
  if (event.target instanceof Element && event.target.closest(EDITORS)) return;
  event.stopImmediatePropagation();
  if (event.key === 'Enter') event.preventDefault();
}

/** Follows the input methods by which words are composed from letters that nobody means to keep. */
export function followComposing(): void {
  if (isFollowing) return;
  isFollowing = true;
  const end = () => {
    const { resolve } = composing ?? {};
    composing = undefined;
    // The editor takes the word in after this event.
    if (resolve) setTimeout(resolve);
  };
  const follow = (event: Event) => {
    if ((event as InputEvent).isComposing) composing ??= Promise.withResolvers();
    else end();
  };
  window.addEventListener('keydown', keepWordKey, true);
  document.addEventListener('input', follow, true);
  document.addEventListener('compositionend', end, true);
}

/** Resolves when no word is half composed, or one has been for long. */
export async function wordComposed(): Promise<void> {
  if (!composing) return;
  const longest = new Promise<void>((resolve) => setTimeout(resolve, LONGEST));
  await Promise.race([composing.promise, longest]);
}

/** For saving at a pause in typing of so many milliseconds. A half-composed word is waited for, but not long. */
export function saveAfter(pause: number, save: () => void): ReturnType<typeof setTimeout> {
  return setTimeout(() => {
    if (!composing) return save();
    void wordComposed().then(save);
  }, pause);
}
