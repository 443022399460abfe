import { useSyncExternalStore } from 'react';
import { useLibraryFolder } from '../../frame/app/index.ts';
import { type Preference, preference } from '../../kit/preferences/index.ts';

/** The library that holds what was kept when all had one list in common. */
const first = preference<string>('browser-first-library', '');

/** A preference with a value for each library, so that none learns what was done while another was open. */
export function libraryPreference<T>(
  name: string,
  initial: T,
  check: (stored: unknown) => T | undefined,
): Omit<Preference<T>, 'key'> {
  const all = new Map<string, Preference<T>>();
  const listeners = new Set<(elsewhere: boolean) => void>();
  const tell = (elsewhere: boolean) => {
    for (const listener of [...listeners]) listener(elsewhere);
  };

  function current(): Preference<T> {
    const { path } = useLibraryFolder.getState();
    if (path && !first.get()) first.set(path);
    const key = !path || path === first.get() ? name : `${name}@${path}`;
    const known = all.get(key);
    if (known) return known;
    const made = preference(key, initial, check);
    all.set(key, made);
    made.subscribe((elsewhere) => current() === made && tell(elsewhere));
    return made;
  }
  useLibraryFolder.subscribe(() => tell(true));

  const get = () => current().get();
  const subscribe = (listener: (elsewhere: boolean) => void) => {
    listeners.add(listener);
    return () => void listeners.delete(listener);
  };
  return {
    get,
    subscribe,
    set: (value) => current().set(value),
    use: () => useSyncExternalStore(subscribe, get),
  };
}
