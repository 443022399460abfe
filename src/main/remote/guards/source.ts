import { isIPv6 } from 'node:net';
import { type Headers, stripPort } from './origin.ts';

/** A header in which a proxy on this computer names its client. */
export type ProxyHeader = 'cf-connecting-ip' | 'x-forwarded-for';

const LOOPBACK = ['127.0.0.1', '::1'];

/** An IPv6 address as its network, since one network holds countless addresses; an IPv4 address as it is. */
export function subnet(address: string): string {
  if (!isIPv6(address)) return address;
  const [before = '', after] = address.split('::');
  const groups = (text: string | undefined) => (text ? text.split(':') : []);
  const written = [...groups(before), ...groups(after)].length;
  if (after === undefined ? written !== 8 : written > 7) return address;
  const gap = Array.from({ length: 8 - written }, () => '0');
  const all = [...groups(before), ...gap, ...groups(after)];
  const network = all.slice(0, 4).map((group) => group.toLowerCase().replace(/^0+(?=.)/, ''));
  return `${network.join(':')}::/64`;
}

const tidy = (address: string | undefined): string =>
  (address ?? '')
    .trim()
    .replace(/^::ffff:/i, '')
    .replace(/^\[/, '')
    .replace(/\]$/, '')
    .slice(0, 64);

const first = (value: Headers[string]): string | undefined => (typeof value === 'string' ? value : value?.[0]);

/**
 * Who a request comes from. A proxy's header is believed only from this computer itself and under the name by which
 * that very proxy is reached; `headersOf` tells which ones belong to a name.
 */
export function clientIp(
  peer: string | undefined,
  headers: Headers,
  headersOf: (host: string) => readonly ProxyHeader[],
): string {
  const own = tidy(peer);
  if (!own) return 'unknown';
  if (!LOOPBACK.includes(own)) return subnet(own);
  const trusted = headersOf(stripPort(first(headers.host)));
  for (const name of trusted) {
    // The proxy nearest to us adds its client at the end.
    const client = tidy(first(headers[name])?.split(',').at(-1));
    if (client) return subnet(client);
  }
  return own;
}
