/*
 * Loads one web address into memory and gives null when that fails, so that a caller needs no
 * catch. Redirects are followed by hand, which lets the host of each hop be checked before it is
 * asked. A name is checked again where the connection looks it up, on the addresses it resolves
 * to. One deadline, joined with the caller's own stop, covers the hops and the body together.
 */
import { lookup } from 'node:dns';
import { isPrivateHost, isPrivateIp } from '@lumivane/ai/guard';
import { Agent, fetch } from 'undici';
import type { Download } from './io.ts';

const MAX_BYTES = 300 * 2 ** 20;
const TIMEOUT_MS = 120_000;
const MAX_REDIRECTS = 10;

interface Limits {
  isRefused(host: string): boolean;
  maxBytes: number;
}

/** Anybody who can edit a shared page chooses these addresses. */
const isLocal = (host: string) =>
  process.env.KQ_NOTION_ALLOW_LOCAL !== '1' &&
  (/^[\d.]+$|:/.test(host) ? isPrivateIp(host, { resolved: true }) : isPrivateHost(host));

/** Reaches nothing on this computer or its network, neither through a redirect nor through a name. */
export async function download(
  address: string,
  stop?: AbortSignal,
  { isRefused = isLocal, maxBytes = MAX_BYTES }: Partial<Limits> = {},
): Promise<Download | null> {
  const signal = AbortSignal.any([AbortSignal.timeout(TIMEOUT_MS), ...(stop ? [stop] : [])]);
  const dispatcher = new Agent({
    connect: {
      lookup: (host, options, answer) =>
        lookup(host, { ...options, all: true }, (error, found = []) => {
          // One refused address refuses the whole name, since the connection might take any of
          // those found.
          const [first] = found;
          if (!first || found.some((each) => isRefused(each.address))) answer(error ?? new Error('Refused'), []);
          else answer(null, options.all ? found : first.address, first.family);
        }),
    },
  });
  try {
    let url = new URL(address);
    for (let hop = 0; hop <= MAX_REDIRECTS; hop++) {
      // The hostname of an IPv6 address keeps its brackets, which the check must not see.
      if (!/^https?:$/.test(url.protocol) || isRefused(url.hostname.replace(/^\[|\]$/g, ''))) break;
      const { ok, status, headers, body } = await fetch(url, { signal, dispatcher, redirect: 'manual' });
      const next = status >= 300 && status < 400 && headers.get('location');
      if (next) {
        await body?.cancel();
        url = new URL(next, url);
        continue;
      }
      // A missing length counts as 0 and passes; the loop below then counts the bytes that really
      // come.
      if (!ok || !body || Number(headers.get('content-length')) > maxBytes) break;
      const chunks: Uint8Array[] = [];
      let size = 0;
      for await (const chunk of body) {
        size += chunk.length;
        if (size > maxBytes) return null;
        chunks.push(chunk);
      }
      return { data: Buffer.concat(chunks), type: headers.get('content-type') ?? '' };
    }
    return null;
  } catch {
    return null;
  } finally {
    void dispatcher.destroy();
  }
}
