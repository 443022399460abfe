import { createStore, del, get, set, type UseStore } from 'idb-keyval';

export interface KvStore {
  get(key: string): Promise<unknown>;
  set(key: string, value: unknown): Promise<void>;
  del(key: string): Promise<void>;
}

/** Values in a database of the page's own, which is opened on first use. */
export function kvStore(name: string): KvStore {
  let opened: UseStore | undefined;
  const store = () => (opened ??= createStore(name, 'kv'));
  return {
    get: async (key) => get(key, store()),
    set: async (key, value) => set(key, value, store()),
    del: async (key) => del(key, store()),
  };
}
