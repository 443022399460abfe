import { networkInterfaces } from 'node:os';
import type { RemoteAddress } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';

type Interfaces = ReturnType<typeof networkInterfaces>;

function kindOf(name: string, address: string): string {
  const [first = 0, second = 0] = address.split('.').map(Number);
  if (first === 100 && second >= 64 && second < 128) return tx('Tailscale（在外面也能连）');
  return /^(en|eth|wl|wi)/i.test(name) ? tx('局域网（同一个 Wi-Fi）') : name;
}

/** Every IPv4 address of this computer by which others can reach it. */
export const addresses = (interfaces: Interfaces = networkInterfaces()): RemoteAddress[] =>
  Object.entries(interfaces).flatMap(([name, entries = []]) =>
    entries
      .filter(({ family, internal }) => family === 'IPv4' && !internal)
      .map(({ address }) => ({ address, kind: kindOf(name, address) })),
  );

/**
 * What opens a place of the interface on a device that knows this computer by the address `page`, or by its app. Nothing
 * where the address leads here no more: a relay keeps the link, so it holds no right to anything.
 */
export function linkTo(place: string, page: string | undefined, leadsHere: (host: string) => boolean) {
  const host = page && URL.parse(page)?.hostname;
  if (!host) return `lumivane://${place}`;
  return leadsHere(host) ? `${page}/?open=${encodeURIComponent(place)}` : undefined;
}

export interface Reachable {
  lan: string[];
  ts: string | null;
  pub: string | null;
}

/** What the pairing code's picture says: the phone app tries each address with the code. */
export function pairLink(code: string, host: string, { lan, ts, pub }: Reachable): string {
  const query = new URLSearchParams({ c: code, h: host });
  if (pub) query.set('u', pub);
  if (ts) query.set('t', ts);
  for (const address of lan) query.append('l', address);
  return `lumivane://remote?${query}`;
}
