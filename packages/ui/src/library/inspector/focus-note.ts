import { useSyncExternalStore } from 'react';

let wanted = false;
const listeners = new Set<() => void>();

function setWanted(now: boolean): void {
  wanted = now;
  for (const listener of [...listeners]) listener();
}

const subscribe = (listener: () => void) => {
  listeners.add(listener);
  return () => listeners.delete(listener);
};

/** Follows the event that asks for the caret in the selected card's note; the inspector may open only after it. */
export function answerFocusNote(): () => void {
  const ask = () => setWanted(true);
  window.addEventListener('kq:focus-note', ask);
  return () => window.removeEventListener('kq:focus-note', ask);
}

export const useNoteWanted = (): boolean => useSyncExternalStore(subscribe, () => wanted);

export const noteFocused = (): void => setWanted(false);
