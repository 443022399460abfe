import type { Calls } from './calls.ts';
import { wait } from './wait.ts';

/** How long a page that the computer has forgotten may take to save what was written in it. */
const SAVING_MS = 30_000;

/** Knows what was done in this page and is in no file yet. */
export function createUnsaved(calls: Calls, askToSave: () => void) {
  let hasWords = false;
  let saved = Promise.withResolvers<void>();

  const holdsWork = () => hasWords || calls.isWriting();

  return {
    /** Whether the interface holds words that it has yet to write. */
    hasWords: () => hasWords,
    /** The same, or a file is being written. */
    holdsWork,
    report(holdsWords: boolean): void {
      if (holdsWords && !hasWords) saved = Promise.withResolvers();
      if (!holdsWords) saved.resolve();
      hasWords = holdsWords;
    },
    /** Has the interface save what it holds, as before a window closes. */
    async settle(): Promise<void> {
      const end = Date.now() + SAVING_MS;
      // One write may follow from another, and words come while others are being saved.
      for (let calm = 0; calm < 2 && Date.now() < end; calm = holdsWork() ? 0 : calm + 1) {
        if (hasWords) {
          askToSave();
          await Promise.race([saved.promise, wait(end - Date.now())]);
        }
        await wait(100);
      }
    },
  };
}
