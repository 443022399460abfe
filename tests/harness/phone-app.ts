/*
 * Runs the built application in a phone-sized browser page and plays its native side from the test
 * process. A call from the app goes through the phoneNative binding to the table of natives, and
 * its result comes back as a promise. The other way, evaluating in the app's page invokes the
 * handlers that the app registered on the global object. Web pages run in a pane with a browser
 * context of its own, so they share no storage with the app, and what they post is passed on to
 * the app with the page's address.
 */
import { devices, type Page } from 'playwright-core';
import { openPage, plainBrowser } from './pages.ts';
import { currentScope } from './scope.ts';

/**
 * The optional members exist only once the app has registered its handlers, so calls to them
 * before that are silently dropped.
 */
interface AppGlobals {
  __phoneShell?: unknown;
  phoneNative(call: string, ...args: unknown[]): Promise<unknown>;
  /** The app's calls into its page. */
  tellPage?: (event: object) => void;
  openLink?: (address: string) => void;
}

interface Sent {
  method?: string;
  headers?: Record<string, string>;
  body?: string;
}

/**
 * Stands in for what is native in the phone app: its key store, its requests, its links and the pane for web pages. Of
 * the network it reaches one address.
 */
export async function openPhoneApp(reachable: string) {
  const phone = { ...devices['Pixel 7'], locale: 'zh-CN' };
  const scope = currentScope();
  const context = await (await plainBrowser()).newContext(phone);
  scope.resources.defer(() => context.close());
  await scope.watch(context);
  const pane = await context.newPage();
  // The same object is returned to the test, which can thus read what the app stored or change
  // what its next read gives. Null means that nothing is stored.
  const keyStore: { text: string | null } = { text: null };
  let visible = false;
  let app: Page;
  const tell = (event: { url: string; posted?: string }) =>
    app.evaluate((said) => (globalThis as unknown as AppGlobals).tellPage?.(said), event);

  const natives: Record<string, (...args: never[]) => unknown> = {
    read: () => keyStore.text,
    write: (text: string | null) => {
      keyStore.text = text;
    },
    // Does not wait for the page to load, and swallows a failed or interrupted navigation, so the
    // app gets no error from it.
    open: (url: string) => void pane.goto(url).catch(() => {}),
    setVisible: (shown: boolean) => {
      visible = shown;
    },
    exec: (script: string) => pane.evaluate(script),
    async fetch(url: string, { method = 'GET', headers = {}, body }: Sent) {
      // Compares whole origins, so `reachable` must be scheme, host and port without a path or a
      // closing slash. The error rejects the app's own fetch, as a lost connection would.
      if (new URL(url).origin !== reachable) throw new Error('unreachable');
      const answer = await fetch(url, { method, headers, ...(body !== undefined && { body }) });
      return { status: answer.status, text: await answer.text() };
    },
  };
  await context.exposeBinding('phonePosted', ({ page }, posted: string) => {
    // The app may have been closed meanwhile.
    tell({ url: page.url(), posted }).catch(() => {});
  });
  // Runs before the scripts of each page that the pane loads, so these find the bridge from their
  // first line.
  await context.addInitScript(() => {
    const { phonePosted } = globalThis as unknown as { phonePosted(text: string): void };
    Object.assign(globalThis, { JXBridge: { post: (text: string) => phonePosted(text) } });
  });

  app = await openPage('application', {
    ...phone,
    async prepare(page) {
      // Bound before the app loads, as its first scripts may already call. Names without an entry
      // in the table, here setRect and close, resolve to undefined and change nothing.
      await page.exposeBinding('phoneNative', (_, call: string, ...args) => natives[call]?.(...(args as never[])));
      await page.addInitScript(() => {
        const global = globalThis as unknown as AppGlobals;
        const native =
          (call: string) =>
          (...args: unknown[]) =>
            global.phoneNative(call, ...args);
        const own = globalThis.fetch;
        globalThis.fetch = async (target, init) => {
          // Relative addresses resolve against the page, so the app's own files still load the
          // normal way and only foreign origins go through the native side.
          if (new URL(String(target), location.href).origin === location.origin) return own(target, init);
          const { method, headers, body } = init ?? {};
          const answer = (await global.phoneNative('fetch', target, { method, headers, body })) as {
            status: number;
            text: string;
          };
          // Only plain data crosses the binding, so status and text are made into a Response
          // again; the answer's headers are not carried over.
          return new Response(answer.text, { status: answer.status });
        };
        const names = ['open', 'setRect', 'setVisible', 'close', 'exec'];
        global.__phoneShell = {
          pairingStore: { read: native('read'), write: native('write') },
          webPane: {
            ...Object.fromEntries(names.map((name) => [name, native(name)])),
            on: (handler: (event: object) => void) => {
              // Holds one handler: a later registration replaces the earlier.
              global.tellPage = handler;
            },
          },
          onRemoteLink: (handler: (address: string) => void) => {
            global.openLink = handler;
          },
        };
      });
    },
  });
  return {
    app,
    /** The web page inside the app. */
    pane,
    keyStore,
    isPaneVisible: () => visible,
    openLink: (address: string) =>
      app.evaluate((link) => (globalThis as unknown as AppGlobals).openLink?.(link), address),
  };
}
