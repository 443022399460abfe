import { finishBeforeClosing } from '../session/index.ts';

const MODIFIERS = ['Shift', 'Control', 'Alt', 'AltGraph', 'Meta'];

let held: string | null = null;
let release = () => {};
let released = Promise.resolve();

/** Resolves once the key that is down has been let go, so that all it changes becomes one step of undo. */
export const keyReleased = (): Promise<void> => released;

function letGo(): void {
  held = null;
  release();
}

function onKeyDown({ key, code, repeat }: KeyboardEvent): void {
  if (MODIFIERS.includes(key) || (repeat && code === held)) return;
  // What one key has changed comes before whatever the next one does.
  letGo();
  held = code;
  released = new Promise((done) => {
    release = done;
  });
}

/** A Mac tells of no key's end while Command is down. */
const onKeyUp = ({ key, code }: KeyboardEvent) => {
  if (code === held || key === 'Meta') letGo();
};

/** Follows the key that is down. Gives the function that ends this. */
export function followHeldKey(): () => void {
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  window.addEventListener('keydown', onKeyDown, options);
  window.addEventListener('keyup', onKeyUp, options);
  window.addEventListener('pointerdown', letGo, options);
  window.addEventListener('blur', letGo, options);
  const stop = finishBeforeClosing(async () => letGo());
  return () => {
    listening.abort();
    stop();
    letGo();
  };
}
