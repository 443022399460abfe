/*
 * Collects the hosts that a command line names, as host names or as formatted IPv4 and IPv6
 * addresses. Each reading of the command is searched twice over: URLs first, then the remaining
 * text cut into pieces, where a host must show itself by its form or by the option before it. The
 * generators may yield null for what is no host, and `hostsInCommand` drops that and merges
 * repeats.
 */
import { formatIpv4, formatIpv6, hostOfUrl, parseIpv4, parseIpv6 } from '../addresses.ts';
import { wordSet } from './facts.ts';
import { readingsOf } from './powershell.ts';
import { unquoteWord } from './unquote.ts';

const URL_TAIL = /:\/\/[^\s'"`<>|;()]+/g;
const HOST_OPTIONS = wordSet('--host --hostname --server --proxy');
const HOST_NAME = /^[\p{L}\p{N}][\p{L}\p{N}.-]*$/u;
/** Endings that are no common file extension, so that `main.py` and `README.md` are not taken for hosts. */
const DOMAIN_ENDING =
  /(^localhost|\.(com|org|net|edu|gov|mil|int|io|dev|app|ai|co|me|info|biz|xyz|top|site|online|cloud|cn|uk|de|fr|jp|kr|ru|us|eu|tv|local|localhost|internal|lan|test|example|xn--[a-z\d-]+))$/;
const NUMERIC = /^(0x[\da-f]*|\d+)(\.(0x[\da-f]*|\d+)){0,3}\.?$/i;
const MAX_HOST_LENGTH = 253;

/** In lower case and ASCII; null for what is no name. */
function hostName(text: string): string | null {
  if (text.length > MAX_HOST_LENGTH || !HOST_NAME.test(text) || NUMERIC.test(text)) return null;
  return hostOfUrl(`http://${text}`);
}

function* hostsInPiece(piece: string, afterHostOption: boolean): Generator<string | null> {
  for (const [, inner = ''] of piece.matchAll(/\[([^[\]]*)\]/g)) {
    const groups = parseIpv6(inner);
    if (groups) yield formatIpv6(groups);
  }
  const parts = piece.split('@');
  for (const [index, part] of parts.entries()) {
    const head = part.split('/', 1)[0] ?? '';
    // Fewer than two colons, as in `db:5432`, is a name with a port and not IPv6.
    const groups = head.startsWith('[') || head.split(':').length < 3 ? null : parseIpv6(head);
    if (groups) {
      yield formatIpv6(groups);
      continue;
    }
    const names = head.split(':');
    const afterUser = index > 0 && parts[index - 1] !== '' && (names.length > 1 || head.includes('.'));
    if (afterHostOption || afterUser || /^[\w.-]{2,}:[/~]/.test(part)) yield hostName(names[0] ?? '');
    for (const name of names) {
      const address = name.length <= MAX_HOST_LENGTH && NUMERIC.test(name) ? parseIpv4(name) : null;
      // A plain number like 8080 lies below 2 ** 24 and is skipped, while 2130706433 is 127.0.0.1.
      if (address !== null && (address >= 2 ** 24 || name.split('.').length >= 4)) yield formatIpv4(address);
      const domain = /\.|^localhost$/i.test(name) ? hostName(name) : null;
      if (domain && DOMAIN_ENDING.test(domain)) yield domain;
    }
  }
}

function* hostsIn(text: string): Generator<string | null> {
  for (const [tail] of text.matchAll(URL_TAIL)) if (!tail.startsWith(':///')) yield hostOfUrl(`http${tail}`);
  const pieces = text.replace(URL_TAIL, ' ').split(/[\s'"`;&|<>()=,]+/);
  // Splitting at `=` too puts `--host=db` and `--host db` in the same shape, the option just
  // before its value.
  for (const [index, piece] of pieces.entries()) yield* hostsInPiece(piece, HOST_OPTIONS.has(pieces[index - 1] ?? ''));
}

/** Host names and addresses named anywhere in a command, however they are quoted. */
export function hostsInCommand(command: string, windows = false): string[] {
  const hosts = new Set<string>();
  const readings = readingsOf(command, windows).flatMap(({ text }) => [text, unquoteWord(text)]);
  for (const form of new Set([command, ...readings, command.replaceAll('\\', '')]))
    for (const host of hostsIn(form)) if (host) hosts.add(host);
  return [...hosts];
}
