function ipv4Part(text: string): number {
  if (/^0x[\da-f]*$/i.test(text)) return Number.parseInt(text.slice(2) || '0', 16);
  if (/^0[0-7]*$/.test(text)) return Number.parseInt(text, 8);
  return /^[1-9]\d*$/.test(text) ? Number(text) : Number.NaN;
}

/** The classic notations: one to four parts, each decimal, octal or hexadecimal. */
export function parseIpv4(text: string): number | null {
  const parts = text.trim().replace(/\.$/, '').split('.').map(ipv4Part);
  const last = parts.pop() ?? Number.NaN;
  if (parts.length > 3 || !parts.every((part) => part <= 255) || !(last < 256 ** (4 - parts.length))) return null;
  return parts.reduce((sum, part, index) => sum + part * 256 ** (3 - index), last);
}

/** The eight groups of an address. */
export function parseIpv6(text: string): number[] | null {
  let rest = text.trim().toLowerCase().replace(/^\[/, '').replace(/\]$/, '').split('%', 1)[0] ?? '';
  if (!rest.includes(':') || rest.length > 64) return null;
  const dotted = /:(\d+)\.(\d+)\.(\d+)\.(\d+)$/.exec(rest);
  if (dotted) {
    const [a = 0, b = 0, c = 0, d = 0] = dotted.slice(1).map(Number);
    if (Math.max(a, b, c, d) > 255) return null;
    rest = `${rest.slice(0, dotted.index)}:${(a * 256 + b).toString(16)}:${(c * 256 + d).toString(16)}`;
  }
  const [head = [], tail, extra] = rest.split('::').map((half) => (half === '' ? [] : half.split(':')));
  const missing = 8 - head.length - (tail?.length ?? 0);
  if (extra || (tail ? missing < 1 : missing !== 0)) return null;
  const groups = [...head, ...Array<string>(missing).fill('0'), ...(tail ?? [])];
  return groups.every((group) => /^[\da-f]{1,4}$/.test(group))
    ? groups.map((group) => Number.parseInt(group, 16))
    : null;
}

export const formatIpv4 = (address: number): string =>
  [24, 16, 8, 0].map((shift) => (address >>> shift) & 255).join('.');

export const formatIpv6 = (groups: number[]): string =>
  hostOfUrl(`http://[${groups.map((group) => group.toString(16)).join(':')}]`) ?? '';

/** In ASCII and lower case, an IPv6 address without its brackets; null when the address has no host. */
export function hostOfUrl(url: string): string | null {
  try {
    return new URL(url).hostname.replace(/^\[|\]$|\.$/g, '') || null;
  } catch {
    return null;
  }
}

/** Proxies answer every lookup from this range, so it says nothing about a name that resolved to it. */
const BENCHMARKING = '198.18.0.0/15';
const PRIVATE_RANGES = `0.0.0.0/8 10.0.0.0/8 100.64.0.0/10 127.0.0.0/8 168.63.129.16/32 169.254.0.0/16 172.16.0.0/12
  192.0.0.0/24 192.168.0.0/16 224.0.0.0/3`.split(/\s+/);

function inRange(address: number, range: string): boolean {
  const [base = '', bits] = range.split('/');
  const offset = address - (parseIpv4(base) ?? 0);
  return offset >= 0 && offset < 2 ** (32 - Number(bits));
}

/** `resolved` says that the address came from a name lookup, not from text that somebody wrote. */
export function isPrivateIp(address: string, { resolved = false } = {}): boolean {
  const isPrivate = (value: number) =>
    PRIVATE_RANGES.some((range) => inRange(value, range)) || (!resolved && inRange(value, BENCHMARKING));
  const ipv4 = parseIpv4(address);
  if (ipv4 !== null) return isPrivate(ipv4);
  const groups = parseIpv6(address);
  if (!groups) return false;
  const [g0 = 0, g1 = 0, g2 = 0, g3 = 0, g4 = 0, g5 = 0, g6 = 0, g7 = 0] = groups;
  const embedded = g6 * 0x10000 + g7;
  const zeroPrefix = g0 + g1 + g2 + g3 === 0;
  if (zeroPrefix && (g4 === 0 ? g5 === 0 || g5 === 0xffff : g4 === 0xffff && g5 === 0)) return isPrivate(embedded);
  if (g0 === 0x64 && g1 === 0xff9b) return g2 === 1 || isPrivate(embedded);
  if (g0 === 0x2002) return isPrivate(g1 * 0x10000 + g2);
  return (
    (g0 & 0xfe00) === 0xfc00 || g0 >= 0xfe80 || (g0 === 0x2001 && g1 === 0xdb8) || (g0 === 0x100 && g1 + g2 + g3 === 0)
  );
}

const INTERNAL_NAME =
  /(^|\.)(localhost|localdomain|local|internal|intranet|lan|home\.arpa|localtest\.me|lvh\.me|vcap\.me)$/;
const WILDCARD_DNS = /\.(nip\.io|sslip\.io|xip\.io|traefik\.me)$/;

/** Whether a host is, by its spelling alone, this computer, a private network or a metadata service. */
export function isPrivateHost(host: string): boolean {
  const name = host.trim().toLowerCase().replace(/\.$/, '');
  if (parseIpv4(name) !== null || parseIpv6(name)) return isPrivateIp(name);
  if (!name.includes('.') || INTERNAL_NAME.test(name)) return true;
  if (!WILDCARD_DNS.test(name)) return false;
  const prefix = name.replace(WILDCARD_DNS, '');
  const label = prefix.slice(prefix.lastIndexOf('.') + 1);
  const pieces = prefix.split(/[.-]/);
  if (parseIpv6(label.replaceAll('-', ':'))) return isPrivateIp(label.replaceAll('-', ':'));
  const last = pieces.at(-1) ?? '';
  return isPrivateIp(/^[\da-f]{8}$/.test(last) ? `0x${last}` : pieces.slice(-4).join('.'));
}
