import { wait } from './wait.ts';

/** Milliseconds without a key, a finger or a pen. */
const REST = 3000;

/** Where a message is written. Its text outlives the page, and what is above it has to be the latest. */
const MESSAGE = '.vibe-text';

/** What is typed into a terminal ends with that. */
const FIELD = `:read-write:not(${MESSAGE}, .xterm *)`;

let lastTouch = Number.NEGATIVE_INFINITY;

/** Notes when the user writes or draws. */
export function followWriting(): void {
  const touched = () => {
    lastTouch = performance.now();
  };
  for (const type of ['input', 'pointerdown', 'pointerup']) addEventListener(type, touched, { capture: true });
}

/** Whether a page that begins anew would take the field or the pen from somebody who goes on writing. */
export const isWriting = (): boolean =>
  document.activeElement?.matches(FIELD) === true || performance.now() - lastTouch < REST;

export const isInMessage = (): boolean => document.activeElement?.matches(MESSAGE) === true;

/** Puts the cursor behind the message that the page before this one was loaded over. */
export async function returnToMessage(): Promise<void> {
  for (let tries = 0; tries < 100 && document.activeElement === document.body; tries++) {
    const box = [...document.querySelectorAll<HTMLTextAreaElement>(MESSAGE)].find((one) => one.checkVisibility());
    if (box) {
      box.focus({ preventScroll: true });
      return box.setSelectionRange(box.value.length, box.value.length);
    }
    await wait(100);
  }
}
