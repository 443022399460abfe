/*
 * Supplies what page code expects of a browser, without one. `createProfile` keeps what the pages
 * of a device have in common: stored items, the list of pages, and locks. `pageGlobals` lays one
 * page's view over it, with timers that belong to the page's `Life`, and enters the page in that
 * list. When a page ends, its life must end first and `left` be called after, so that its locks
 * pass to pages that still live.
 */
import type { Life } from './clock.ts';
import type { Globals } from './program.ts';

/** Stands for whatever a page without a screen may touch in vain. */
const nothing: unknown = new Proxy(function nothing() {}, {
  // Two symbols get real answers, since a conversion must end in a primitive and a loop must end.
  // Any other property, call or `new` gives the same object back, so a chain like `history.a.b()`
  // goes through. Awaiting it never finishes, because its `then` calls nothing back.
  get: (_, name) => (name === Symbol.toPrimitive ? () => '' : name === Symbol.iterator ? () => [].values() : nothing),
  set: () => true,
  apply: () => nothing,
  construct: () => nothing as object,
});

type Changed = (key: string, oldValue: string | null, newValue: string | null) => void;

/**
 * Storages given the same map share their items; without one, each has its own. `changed` gets
 * null for an item that is absent.
 */
export function createStorage(items = new Map<string, string>(), changed: Changed = () => {}) {
  const getItem = (name: string) => items.get(name) ?? null;
  function put(name: string, text: string | null): void {
    const former = getItem(name);
    if (text === null) items.delete(name);
    else items.set(name, text);
    // Storing "a" over "a", or removing what isn't there, changes nothing and is not told.
    if (text !== former) changed(name, former, text);
  }
  const storage = {
    getItem,
    // Made text first, as in a browser: a number 1 is read back as "1", and null is stored as
    // "null" instead of removing the item.
    setItem: (name: string, text: string) => put(name, String(text)),
    removeItem: (name: string) => put(name, null),
    clear: () => items.clear(),
    key: (index: number) => [...items.keys()][index] ?? null,
  };
  // `Object.keys` on the storage gives the stored names. That takes both traps: the names, and a
  // descriptor for each that says enumerable. It must also say configurable, as the target itself
  // has no such property. Items are read by `getItem`, not as properties.
  return new Proxy(storage, {
    ownKeys: () => [...items.keys()],
    getOwnPropertyDescriptor: (_, name) => ({ configurable: true, enumerable: true, value: items.get(String(name)) }),
    get: (target, name) => (name === 'length' ? items.size : Reflect.get(target, name)),
  });
}

/** What the pages of one device share. */
export function createProfile() {
  const stored = new Map<string, string>();
  const pages = new Map<Life, EventTarget>();
  // For each lock that is taken: the page that has it, and those waiting in the order they came.
  const held = new Map<string, { life: Life; next: { life: Life; wake(): void }[] }>();

  function release(name: string): void {
    // Wakes all living waiters, and each looks again in `request`. With B and C waiting, B runs
    // first and takes the lock; C finds it taken and queues behind B.
    const next = (held.get(name)?.next ?? []).filter(({ life }) => !life.isOver());
    held.delete(name);
    for (const { wake } of next) wake();
  }

  return {
    stored,
    /** The storage as one page sees it; the others hear of its changes. */
    storageFor(life: Life, events: EventTarget) {
      pages.set(life, events);
      return createStorage(stored, (key, oldValue, newValue) => {
        // The event goes through the other page's own life, a millisecond later, so a page that
        // ends before then hears nothing.
        for (const [other, target] of pages)
          if (other !== life)
            other.later(1, () =>
              target.dispatchEvent(Object.assign(new Event('storage'), { key, oldValue, newValue })),
            );
      });
    },
    locksFor: (life: Life) => ({
      async request(name: string, ...rest: unknown[]) {
        // The work is the last argument, whether or not options stand before it.
        const work = rest.at(-1) as (lock: object) => unknown;
        // A loop, since several are woken at once and just one can have the lock. Nothing is
        // awaited between finding it free and taking it, so no other page can slip in.
        while (held.has(name)) await new Promise<void>((wake) => void held.get(name)!.next.push({ life, wake }));
        // Its page has ended meanwhile.
        if (life.isOver()) return new Promise(() => {});
        held.set(name, { life, next: [] });
        try {
          return await work({ name });
        } finally {
          // For an ended page `left` does the release. By the time its work finishes, the lock may
          // belong to another page, which would lose it here.
          if (!life.isOver()) release(name);
        }
      },
      query: async () => ({ held: [...held.keys()].map((name) => ({ name })) }),
    }),
    /** A page has ended. */
    left(life: Life): void {
      pages.delete(life);
      for (const [name, lock] of [...held]) if (lock.life === life) release(name);
    },
  };
}

export type Profile = ReturnType<typeof createProfile>;

interface PageNeeds {
  life: Life;
  profile: Profile;
  sessionStorage: unknown;
  random(): number;
  reload(): void;
  WebSocket?: unknown;
  console: { error: unknown };
}

/** The globals of a page that nobody looks at. */
export function pageGlobals({ life, profile, sessionStorage, random, reload, WebSocket, console }: PageNeeds): Globals {
  const events = new EventTarget();
  // Each 0, 1 and 8 becomes a hex digit and the 4 stays. A `random` of 0.5 gives "8", and the same
  // seed gives the same ids again.
  const uuid = () =>
    '10000000-1000-4000-8000-100000000000'.replace(/[018]/g, () => Math.floor(random() * 16).toString(16));
  const documents = Object.assign(new EventTarget(), {
    hidden: false,
    visibilityState: 'visible',
    activeElement: null,
  });
  const own: Globals = {
    ...life.globals,
    localStorage: profile.storageFor(life, events),
    sessionStorage,
    navigator: {
      onLine: true,
      language: 'zh',
      languages: ['zh'],
      userAgent: '',
      platform: 'Linux',
      locks: profile.locksFor(life),
    },
    location: {
      href: 'http://a/',
      origin: 'http://a',
      host: 'a',
      protocol: 'http:',
      pathname: '/',
      search: '',
      hash: '',
      reload,
    },
    document: new Proxy(documents, {
      get(target, name) {
        // What the page asks of the document beyond events and the three fields above leads to
        // `nothing`.
        if (!(name in target)) return nothing;
        const value = Reflect.get(target, name);
        // Bound so that the methods of `EventTarget` run on the target itself and not on the
        // proxy.
        return typeof value === 'function' ? value.bind(target) : value;
      },
    }),
    addEventListener: events.addEventListener.bind(events),
    removeEventListener: events.removeEventListener.bind(events),
    dispatchEvent: events.dispatchEvent.bind(events),
    // About one frame at 60 a second. Through `life`, so no frame comes after the page has ended.
    requestAnimationFrame: (work: () => void) => life.later(16, work),
    requestIdleCallback: (work: () => void) => life.later(1, work),
    crypto: {
      randomUUID: uuid,
      getRandomValues: (bytes: Uint8Array) => bytes.map(() => Math.floor(random() * 256)),
      subtle: crypto.subtle,
    },
    Math: Object.create(Math, { random: { value: random } }),
    WebSocket,
    console,
    isSecureContext: false,
    reportError: console.error,
    matchMedia: () => ({ matches: false, addEventListener() {}, removeEventListener() {} }),
    history: nothing,
    indexedDB: nothing,
    customElements: nothing,
    navigation: nothing,
    PageTransitionEvent: Event,
    fetch: () => Promise.reject(new Error('offline')),
  };
  // One object under three names. Own names win even where their value is undefined, and the rest
  // comes from the real global object. What the page sets on `window` stays in `own`.
  own.window =
    own.self =
    own.globalThis =
      new Proxy(own, {
        get: (_, name: string) => (name in own ? own[name] : (globalThis as Globals)[name]),
        has: (_, name) => name in own || name in globalThis,
      });
  return own;
}

/**
 * The keys of what `pageGlobals` returns. `loadPrograms` needs them before there is a page, so a
 * global added above must be added here too.
 */
export const pageGlobalNames = [
  ...['setTimeout', 'setInterval', 'setImmediate', 'clearTimeout', 'clearInterval', 'clearImmediate'],
  ...['Date', 'performance', 'localStorage', 'sessionStorage', 'navigator', 'location', 'document'],
  ...['addEventListener', 'removeEventListener', 'dispatchEvent', 'requestAnimationFrame', 'requestIdleCallback'],
  ...['crypto', 'Math', 'WebSocket', 'console', 'isSecureContext', 'reportError', 'matchMedia', 'history', 'indexedDB'],
  ...['customElements', 'navigation', 'PageTransitionEvent', 'fetch', 'window', 'self', 'globalThis'],
];
