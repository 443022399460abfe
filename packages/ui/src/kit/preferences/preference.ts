import { useSyncExternalStore } from 'react';

/** One remembered choice of this device, shared by all windows. */
export interface Preference<T> {
  readonly key: string;
  get(): T;
  /** Remembers the value; where the storage refuses it, the value still holds until the page is closed. */
  set(value: T): void;
  /** Calls back after every change, and tells whether another window made it. */
  subscribe(listener: (elsewhere: boolean) => void): () => void;
  /** The value as a React hook. */
  use(): T;
}

const onStorage = new Map<string, () => void>();
let listening = false;

function followOtherWindows(key: string, changed: () => void): void {
  onStorage.set(key, changed);
  if (listening || typeof window === 'undefined') return;
  listening = true;
  window.addEventListener('storage', (event) => {
    if (event.key === null) for (const tell of onStorage.values()) tell();
    else onStorage.get(event.key)?.();
  });
}

function readStored(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

/**
 * Defines a preference under `kq:` and its name. `check` turns what was stored into a valid value or `undefined`,
 * which gives the initial value; it is never trusted to be of this version.
 */
export function preference<T>(
  name: string,
  initial: T,
  check: (stored: unknown) => T | undefined = (stored) =>
    typeof stored === typeof initial ? (stored as T) : undefined,
): Preference<T> {
  const key = `kq:${name}`;
  const listeners = new Set<(elsewhere: boolean) => void>();
  let text: string | null | undefined;
  let value = initial;

  const read = (): void => {
    const stored = readStored(key);
    if (stored === text) return;
    text = stored;
    value = initial;
    if (stored === null) return;
    try {
      value = check(JSON.parse(stored)) ?? initial;
    } catch {
      // A value of another make counts as none.
    }
  };
  const tell = (elsewhere: boolean): void => {
    for (const listener of [...listeners]) listener(elsewhere);
  };

  followOtherWindows(key, () => {
    const before = text;
    read();
    if (text !== before) tell(true);
  });

  const subscribe = (listener: (elsewhere: boolean) => void) => {
    listeners.add(listener);
    return () => void listeners.delete(listener);
  };
  const self: Preference<T> = {
    key,
    subscribe,
    get() {
      if (text === undefined) read();
      return value;
    },
    set(next) {
      const written = JSON.stringify(next);
      if (text !== undefined && written === text) return;
      text = written;
      value = next;
      try {
        localStorage.setItem(key, written);
      } catch {
        // A full or closed storage costs only the memory of it.
      }
      tell(false);
    },
    use: () => useSyncExternalStore(subscribe, self.get),
  };
  return self;
}
