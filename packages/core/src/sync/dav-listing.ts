import { decodeAddress } from '../text/index.ts';

export interface DavEntry {
  /** Not percent-decoded. */
  href: string;
  dir: boolean;
  size: number;
  mtime: number;
  etag: string;
  /** Why the server could tell nothing of it. */
  failure?: number;
}

const PREFIX = '(?:[\\w-]+:)?';

/** Reads the text of the first such element; that of a self-closing one is empty. */
function element(name: string): (text: string) => string {
  // Two searches: one pattern would scan to the end again from every opening tag that is never closed.
  const opening = new RegExp(`<${PREFIX}${name}(?:\\s[^<>]*)?(?<!/)>`, 'i');
  const closing = new RegExp(`</${PREFIX}${name}\\s*>`, 'i');
  return (text) => {
    const found = opening.exec(text);
    const rest = found ? text.slice(found.index + found[0].length) : '';
    return rest.slice(0, Math.max(0, rest.search(closing))).trim();
  };
}

const RESPONSE = new RegExp(`<${PREFIX}response(?:\\s[^<>]*)?>`, 'i');
const hrefIn = element('href');
const typeIn = element('resourcetype');
const sizeIn = element('getcontentlength');
const timeIn = element('getlastmodified');
const tagIn = element('getetag');

const STATUS = /status>\s*HTTP\/[\d.]+\s+(\d{3})/gi;
function failureIn(response: string): { failure?: number } {
  const all = Array.from(response.matchAll(STATUS), ([, status]) => Number(status));
  return all.length === 0 || all.some((status) => status < 300) ? {} : { failure: all[0] };
}

const NAMED: Record<string, string> = { quot: '"', amp: '&', lt: '<', gt: '>', '#39': "'" };
const decode = (text: string) => text.replace(/&(quot|amp|lt|gt|#39);/g, (_, name: string) => NAMED[name]!);

/** The entries of a reply to PROPFIND. Never fails: whoever takes it for a whole listing must check that first. */
export function parseDavListing(text: string): DavEntry[] {
  return text
    .split(RESPONSE)
    .slice(1)
    .map((response) => ({
      href: decode(hrefIn(response)),
      dir: /collection/i.test(typeIn(response)),
      size: Number(sizeIn(response)) || 0,
      mtime: Date.parse(timeIn(response)) || 0,
      etag: decode(tagIn(response)).replace(/^W\//, ''),
      ...failureIn(response),
    }))
    .filter(({ href }) => href !== '');
}

/** Those character references that the parser leaves as they are written. */
export const decodeRest = (text: string): string =>
  text.replace(/&(?:apos|#(\d{1,6})|#x([\da-f]{1,5}));/gi, (_, decimal?: string, hex?: string) =>
    String.fromCodePoint(decimal ? Number(decimal) : hex ? Number.parseInt(hex, 16) : 39),
  );

/** The names along an href's path. Each server encodes in its own way, so only these can be compared. */
export function namesIn(href: string): string[] {
  const segments = decodeRest(href)
    .replace(/^https?:\/\/[^/]*/i, '')
    .split('/');
  return segments.filter(Boolean).map(decodeAddress);
}
