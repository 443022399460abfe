/*
 * Builds the filter engine and wraps it for `judge`, `hiding` and `scriptlets`. Cached and
 * downloaded filters both reach `filtersOf` as serialized bytes; after a download a worker does
 * the parsing, which would hold up this thread, and its result is saved as the next cache. For
 * hiding, the script in the page reports the names it finds, and `onMessage` sends back the style
 * rules that match them.
 */
import { once } from 'node:events';
import { readFile } from 'node:fs/promises';
import { Worker } from 'node:worker_threads';
import { adsAndTrackingLists, FiltersEngine, fetchResources, Request, type RequestType } from '@ghostery/adblocker';
import { LOGIN_EXCEPTIONS } from '@lumivane/core/ad-filters';
import { tx } from '@lumivane/core/i18n';
import type { GuestRequest, GuestScript, GuestVerdict } from '@lumivane/runtime/guests';
import { saveFile } from '../save/index.ts';

/** Tells which classes, ids and links the document has, and takes the style rules that hide some of them. */
const HIDING = `(() => {
  const seen = new Set();
  const added = new Set([document]);
  let timer;
  globalThis.hide = (rules) => {
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(rules);
    document.adoptedStyleSheets = [...document.adoptedStyleSheets, sheet];
  };
  function look() {
    timer = undefined;
    const found = { classes: [], ids: [], hrefs: [] };
    const note = (kind, value) => value && seen.size < 20000 && seen.size < seen.add(kind + value).size && found[kind].push(value);
    for (const root of added) for (const element of [root, ...(root.querySelectorAll?.('[id], [class], a[href]') ?? [])]) {
      if (!(element instanceof Element)) continue;
      note('ids', element.getAttribute('id'));
      note('hrefs', element.getAttribute('href'));
      for (const name of element.classList) note('classes', name);
    }
    added.clear();
    if (Object.values(found).some((list) => list.length)) post(JSON.stringify(found));
  }
  new MutationObserver((changes) => {
    for (const { addedNodes } of changes) for (const node of addedNodes) added.add(node);
    if (added.size > 200) { added.clear(); added.add(document); }
    timer ??= setTimeout(look, 100);
  }).observe(document, { childList: true, subtree: true });
  look();
})();`;

async function download(url: string): Promise<Response> {
  const failed = (reason: string | number) => new Error(tx('下载广告规则失败（{reason}）', { reason }));
  const reply = await fetch(url, { signal: AbortSignal.timeout(120_000) }).catch((error) => {
    throw failed(error.cause?.code ?? error.message);
  });
  // A web page instead of a list, as some networks answer with status 200, would otherwise be
  // parsed as rules.
  if (!reply.ok || reply.headers.get('content-type')?.includes('html')) throw failed(reply.status);
  return reply;
}

function filtersOf(bytes: Uint8Array) {
  const engine = FiltersEngine.deserialize(bytes);
  // Added on each load and not stored in the cache, so changed exceptions take effect without a
  // new download.
  engine.updateFromDiff({ added: LOGIN_EXCEPTIONS });

  type Question = Partial<Parameters<FiltersEngine['getCosmeticsFilters']>[0]>;
  function cosmetics(url: string, question: Question) {
    const { hostname, domain } = Request.fromRawDetails({ url });
    // Everything is switched off first, and the question, spread last, switches on just what it
    // needs.
    const nothing = { getBaseRules: false, getInjectionRules: false, getExtendedRules: false, getRulesFromDOM: false };
    return engine.getCosmeticsFilters({ url, hostname, domain, ...nothing, ...question });
  }
  // `JSON.stringify` makes the rules a valid string literal, whatever quotes or line breaks they
  // hold.
  const hide = (styles: string) => (styles ? `hide(${JSON.stringify(styles)})` : '');

  const hiding: Omit<GuestScript, 'world'> = {
    // `HIDING` has to come first, as it defines the `hide` that the appended call uses. Pages
    // other than http and https get no script.
    source: ({ url }) => (/^https?:/.test(url) ? HIDING + hide(cosmetics(url, { getBaseRules: true }).styles) : null),
    onMessage(text, frame) {
      const { classes, ids, hrefs } = JSON.parse(text);
      const { styles } = cosmetics(frame.url, {
        classes,
        ids,
        hrefs,
        getRulesFromDOM: true,
        getRulesFromHostname: false,
      });
      // The frame may be gone by the time the rules are found.
      if (styles) frame.evaluate(hide(styles)).catch(() => {});
    },
  };

  return {
    hiding,

    /** A page that the user goes to is never blocked. */
    judge({ url, sourceUrl, type, isMainFrame }: GuestRequest): GuestVerdict {
      if (isMainFrame) return true;
      // A document that is not the main frame is an embedded one, which the engine calls
      // `sub_frame`. Other types differ in case only: `Script` becomes `script`.
      const kind = (type === 'Document' ? 'sub_frame' : type.toLowerCase()) as RequestType;
      const { match, redirect } = engine.match(Request.fromRawDetails({ url, sourceUrl, type: kind }));
      // Without a replacement, true lets the request through and false blocks it.
      if (!redirect) return !match;
      // `image/gif;base64` gives the type `image/gif` and a body decoded from base64; with no
      // encoding named, the body is taken as text.
      const [contentType, encoding] = redirect.contentType.split(';');
      return { type: contentType!, body: Buffer.from(redirect.body, encoding === 'base64' ? 'base64' : 'utf8') };
    },

    /** Each in a scope of its own: they declare the same names. */
    scriptlets: (url: string): string =>
      cosmetics(url, { getInjectionRules: true })
        .scripts.map((code) => `try { (function () {${code}\n})(); } catch {}\n`)
        .join(''),
  };
}

export type Filters = ReturnType<typeof filtersOf>;

/** Nothing where there is no cache, or one that another version of the engine wrote. */
export const cachedFilters = (file: string): Promise<Filters | undefined> =>
  readFile(file)
    .then((bytes) => filtersOf(new Uint8Array(bytes)))
    .catch(() => undefined);

export async function fetchFilters(file: string): Promise<Filters> {
  // One failed download rejects the whole, before the cache file is touched.
  const [resources, ...lists] = await Promise.all([
    fetchResources(download),
    ...adsAndTrackingLists.map(async (url) => (await download(url)).text()),
  ]);
  // The line break keeps the last rule of one list apart from the first of the next.
  const workerData = { lists: lists.join('\n'), resources };
  // `once` also rejects when the worker emits an error, so a failure to parse reaches the caller.
  const [bytes] = await once(new Worker(new URL('./filter-worker.ts', import.meta.url), { workerData }), 'message');
  // A failed save is only logged; the filters still serve until the application quits.
  await saveFile(file, bytes).catch(console.error);
  return filtersOf(bytes);
}
