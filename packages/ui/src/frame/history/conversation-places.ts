import type { NavSource } from './sources.ts';

/** What a collection of conversations tells of itself. A key is the collection's, two colons and the conversation's id. */
export interface ConversationStore {
  active(): string | null;
  count(): number;
  has(key: string): boolean;
  /** Whether it is shown beside another screen. */
  isSide(key: string): boolean;
  open(id: string): unknown;
  subscribe(listener: () => void): () => void;
}

/** The open conversations as places; those beside another screen never count. */
export function conversationPlaces(store: ConversationStore): NavSource {
  return {
    current() {
      const key = store.active();
      return key === null || store.isSide(key) ? null : key;
    },
    exists: (key) => store.has(key) && !store.isSide(key),
    go: async (key) => store.open(key.slice(key.indexOf('::') + 2)),
    subscribe(listener) {
      let known = `${store.count()} ${store.active()}`;
      return store.subscribe(() => {
        const now = `${store.count()} ${store.active()}`;
        if (now === known) return;
        known = now;
        listener();
      });
    },
  };
}
