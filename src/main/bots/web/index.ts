/*
 * Gives bots web search and page reading, and gives downloads a guarded fetch that refuses private
 * hosts. Page reads and downloads share `transport`, so both are judged twice: `isPrivateHost`
 * judges the host as written before a hop, and the agent's own lookup judges the addresses behind
 * the name while connecting. That same lookup also notes in `fake` whether a proxy makes up
 * addresses, which `fakeIp` reports.
 */
import { lookup as lookupNow } from 'node:dns';
import { lookup } from 'node:dns/promises';
import type { WebPort } from '@lumivane/ai/bots/ports';
import { isPrivateHost, isPrivateIp } from '@lumivane/ai/guard';
import { BROWSER_UA, duckDuckGoText, FetchBlocked, webFetchText } from '@lumivane/ai/web';
import { BOT_MAX } from '@lumivane/core/bots';
import { mt } from '@lumivane/core/i18n';
import { Agent } from 'undici';
import { webSearch } from '../../models/index.ts';

/** Whether a proxy answers names with made-up addresses, and resolves them itself later. Unknown until something was looked up. */
let fake: boolean | null = null;

/**
 * Made-up addresses are those that `isPrivateIp` counts as private in general, but not once it is
 * told that they came from a lookup.
 */
const isFake = (address: string) => isPrivateIp(address) && !isPrivateIp(address, { resolved: true });

/** Connects to the very addresses that were judged: asked a second time, a name may answer otherwise. */
const dispatcher = new Agent({
  connect: {
    lookup(host, { all }, answer) {
      lookupNow(host, { all: true }, (error, addresses = []) => {
        const [first] = addresses;
        if (error) {
          answer(
            new Error(mt(`找不到主机 ${host}：${error.message}`, `Cannot resolve host ${host}: ${error.message}`)),
            [],
          );
          return;
        }
        // A lookup that succeeds overwrites the earlier finding, so the value follows a proxy
        // being switched on or off.
        fake = addresses.some(({ address }) => isFake(address));
        const isPrivate = addresses.some(({ address }) => isPrivateIp(address, { resolved: true }));
        // One private address among several refuses the whole host, as does an empty answer. With
        // `all` the caller expects the list, otherwise a single address and its family.
        if (!first || isPrivate) answer(new FetchBlocked('private', host), []);
        else answer(null, all ? addresses : first.address, first.family);
      });
    },
  },
});

/** One request to the outside; redirects are not followed. */
async function pinnedFetch(url: string, init: RequestInit): Promise<Response> {
  if (!/^https?:\/\//i.test(url))
    throw new Error(mt('只支持 http / https 网址', 'Only http / https URLs are supported'));
  try {
    return await fetch(url, Object.assign({ dispatcher, redirect: 'manual' }, init));
  } catch (error) {
    // `fetch` wraps a failure to connect in an error of its own, with the real one as `cause`.
    // Unwrapping it lets callers recognise a blocked address.
    const { cause } = error as { cause?: unknown };
    throw cause instanceof FetchBlocked ? new FetchBlocked('private', url) : error;
  }
}

/** How requests get out. Tests put another way here. */
export const transport = { fetch: pinnedFetch };

/**
 * `URL` keeps the brackets of an IPv6 host: `[::1]` becomes `::1`.
 */
const hostOf = ({ hostname }: URL) => hostname.replace(/^\[|\]$/g, '');
/**
 * Ten minutes for one hop. The signal also covers the body, so reading a download has to end
 * within it.
 */
const LONGEST_HOP = 10 * 60_000;

/** For downloads: the last answer of a chain of public addresses, with its body unread. */
export async function fetchGuarded(
  address: string,
  signal?: AbortSignal,
): Promise<{ response: Response; finalUrl: string }> {
  let url = new URL(address);
  // Hops count from 0: were the limit 3, three redirects would be followed and a fourth would
  // throw.
  for (let hop = 0; ; hop++) {
    if (isPrivateHost(hostOf(url))) throw new FetchBlocked('private', url.href);
    const limit = AbortSignal.timeout(LONGEST_HOP);
    const response = await transport.fetch(url.href, {
      headers: { 'user-agent': BROWSER_UA },
      redirect: 'manual',
      signal: signal ? AbortSignal.any([signal, limit]) : limit,
    });
    // A 3xx answer without a location, such as 304, counts as the final one.
    const location = response.status >= 300 && response.status < 400 && response.headers.get('location');
    if (!location) return { response, finalUrl: url.href };
    void response.body?.cancel().catch(() => {});
    if (hop >= BOT_MAX.redirects) throw new FetchBlocked('redirects', url.href);
    url = new URL(location, url);
  }
}

const ADDRESS = /https?:\/\/[^\s<>"'`()（）[\]{}，。、]+/g;

const addressesIn = (text: string): string[] => [
  ...new Set((text.match(ADDRESS) ?? []).map((address) => address.replace(/[.,;:!?]+$/, ''))),
];

const WELL_KNOWN = 'example.com';

export const webPort: WebPort = {
  async search(query, { subscription, signal }) {
    // A failed search falls through to DuckDuckGo, but an aborted one throws here.
    const found = subscription && (await webSearch(query, signal).catch(() => signal?.throwIfAborted()));
    const text = found || (await duckDuckGoText(query));
    return { text, urls: addressesIn(text) };
  },
  async fetch(address, { signal }) {
    let finalUrl = address;
    try {
      const text = await webFetchText(address, {
        ...(signal && { signal }),
        redirects: BOT_MAX.redirects,
        fetch: (url, init) => transport.fetch(url, init),
        // Notes the address before judging it, so `finalUrl` ends as the last one asked about.
        guard(url) {
          finalUrl = url.href;
          return !isPrivateHost(hostOf(url));
        },
      });
      return { ok: true, text, finalUrl };
    } catch (error) {
      if (error instanceof FetchBlocked) return { ok: false, blocked: error.blocked, url: error.url };
      throw error;
    }
  },
  async fakeIp() {
    if (fake !== null) return fake;
    // Set before the lookup begins, so that later calls do not start another. The first caller
    // gets false without waiting, and a failed lookup leaves it so.
    fake = false;
    void lookup(WELL_KNOWN, { all: true }).then(
      (addresses) => {
        fake = addresses.some(({ address }) => isFake(address));
      },
      () => {},
    );
    return fake;
  },
};
