import type { LookupAddress } from 'node:dns';
import { lookup } from 'node:dns/promises';
import { isPrivateHost, isPrivateIp, type PermCard } from '@lumivane/ai/guard';
import { duckDuckGoText, webFetchText } from '@lumivane/ai/web';
import { tx } from '@lumivane/core/i18n';
import { Agent } from 'undici';
import { approveCall } from '../../guard/index.ts';
import { webSearch } from '../../models/index.ts';

/** Each rejects when the fetch must not go on. */
export interface PageJudge {
  /** A redirect leads to another public site. */
  redirected(url: string): void;
  /** A redirect or a name leads to this computer or a private network; `url` has that address as its host. */
  turnsPrivate(url: string, from: string): Promise<void>;
}

const resolveName = (host: string) => lookup(host, { all: true });

function withHost(url: URL, { address, family }: LookupAddress): string {
  const changed = new URL(url);
  changed.hostname = family === 6 ? `[${address.split('%')[0]}]` : address;
  return changed.href;
}

const hostOf = ({ hostname }: URL) => hostname.replace(/^\[|\]$/g, '');

/** Where a name leads on this computer or in a private network, with that address as the host. */
function inwardOf(url: URL, addresses: LookupAddress[]): string | undefined {
  const inward = addresses.find((each) => isPrivateIp(each.address, { resolved: true }));
  return inward && !isPrivateHost(hostOf(url)) ? withHost(url, inward) : undefined;
}

/** The same for an address that a browser opens; itself, where its host is written as a private one. */
export async function privateTarget(address: string, resolve = resolveName): Promise<string | undefined> {
  const url = new URL(address);
  if (isPrivateHost(hostOf(url))) return url.href;
  return inwardOf(url, await resolve(hostOf(url)).catch(() => []));
}

interface Visit {
  sid: string;
  root?: string;
  signal?: AbortSignal;
  /** What else the card says. */
  card?: Partial<PermCard>;
}

/** The one card for private addresses, whichever tool an agent opens them with. `from` is what led there. */
export function approvePrivate(target: string, from: string, { sid, root, signal, card }: Visit): Promise<void> {
  const detail = from === target ? target : `${from}\n→ ${target}`;
  const shown = { tool: 'web_fetch', title: tx('读取网页'), ...card, detail };
  return approveCall(sid, { tool: 'web_fetch', input: { url: target } }, shown, signal, { root });
}

/** Reads a page whose address, as it is written, has been allowed. Wherever else that leads goes before the judge. */
export async function readPage(address: string, judge: PageJudge, signal?: AbortSignal, resolve = resolveName) {
  const judged = new Set<string>();
  const resolved = new Map<string, LookupAddress[]>();

  async function guard(url: URL): Promise<boolean> {
    const isRedirect = judged.size > 0;
    if (judged.has(url.origin)) return true;
    judged.add(url.origin);
    const host = hostOf(url);
    if (isRedirect && isPrivateHost(host)) await judge.turnsPrivate(url.href, address);
    else if (isRedirect) judge.redirected(url.href);
    const addresses = await resolve(host).catch(() => []);
    resolved.set(host, addresses);
    const inward = inwardOf(url, addresses);
    if (inward) await judge.turnsPrivate(inward, url.href);
    return true;
  }

  // Connects to the addresses that were judged: asked a second time, a name may answer otherwise.
  const dispatcher = new Agent({
    connect: {
      lookup(host, { all }, answer) {
        const addresses = resolved.get(host) ?? [];
        const [first] = addresses;
        if (!first) answer(new Error(`getaddrinfo ENOTFOUND ${host}`), []);
        else answer(null, all ? addresses : first.address, first.family);
      },
    },
  });
  try {
    return await webFetchText(address, {
      signal,
      guard,
      fetch: (url, init) => fetch(url, Object.assign({ dispatcher }, init)),
    });
  } finally {
    void dispatcher.destroy();
  }
}

/** Through the model provider's own search where there is one. */
export async function searchWeb(query: string, signal?: AbortSignal): Promise<string> {
  const found = await webSearch(query, signal).catch(() => signal?.throwIfAborted());
  return found || duckDuckGoText(query, { signal });
}
