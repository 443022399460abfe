import { normalDomain } from './domain.ts';

/** As WebKit names them. `document` is a page or a frame. */
export type ResourceType = (typeof DEFAULT_TYPES)[number] | 'document' | 'popup';

export type PageFlag = 'document' | 'generichide' | 'specifichide' | 'elemhide';

/** One line of a filter list that lets requests through or blocks them. */
export interface NetworkFilter {
  exception: boolean;
  /** A regular expression within what WebKit's `url-filter` understands. */
  filter: string;
  caseSensitive: boolean;
  /** Null stands for all. */
  types: ResourceType[] | null;
  /** Domains of pages, each after a `*` that includes its subdomains. */
  ifDomain: string[];
  unlessDomain: string[];
  /** Only requests to the page's own site, or only those to others. */
  party: '1p' | '3p' | null;
  /** Set when the pattern is a host and nothing else. */
  host: string | null;
  /** The host is blocked or allowed whatever is asked of it. */
  plainHost: boolean;
  /** What an exception switches off for a whole page. */
  page: Set<PageFlag>;
}

const DEFAULT_TYPES = [
  'image',
  'svg-document',
  'style-sheet',
  'script',
  'font',
  'media',
  'fetch',
  'websocket',
  'ping',
  'other',
] as const;

const TYPE_OPTIONS = new Map<string, readonly ResourceType[]>([
  ['image', ['image', 'svg-document']],
  ['stylesheet', ['style-sheet']],
  ['css', ['style-sheet']],
  ['script', ['script']],
  ['font', ['font']],
  ['media', ['media']],
  ['object', ['media']],
  ['xmlhttprequest', ['fetch']],
  ['xhr', ['fetch']],
  ['websocket', ['websocket']],
  ['ping', ['ping']],
  ['other', ['other']],
  ['subdocument', ['document']],
  ['frame', ['document']],
  ['popup', ['popup']],
]);

const PAGE_OPTIONS = new Map<string, PageFlag>([
  ['document', 'document'],
  ['doc', 'document'],
  ['generichide', 'generichide'],
  ['ghide', 'generichide'],
  ['specifichide', 'specifichide'],
  ['shide', 'specifichide'],
  ['elemhide', 'elemhide'],
  ['ehide', 'elemhide'],
]);

const PARTY_OPTIONS = new Map([
  ['third-party', '3p'],
  ['3p', '3p'],
  ['first-party', '1p'],
  ['1p', '1p'],
] as const);

const HARMLESS_OPTIONS = new Set(['important']);
const OPTIONS = /^~?[\w-]+(?:=[^,]*)?(?:,~?[\w-]+(?:=[^,]*)?)*$/;

const SEPARATOR = '[^a-zA-Z0-9_.%-]';
const PRINTABLE = /^[!-~]*$/;
/** Each one multiplies the work of matching; the public lists need no more than four. */
const MAX_WILDCARDS = 10;

/** Turns a filter's address pattern into a regular expression, or nothing where WebKit can't express it. */
export function patternToRegex(pattern: string): string | undefined {
  if (!PRINTABLE.test(pattern) || /[{}\\]/.test(pattern)) return;
  if (pattern.split('*').length > MAX_WILDCARDS + 1) return;
  const atHost = pattern.startsWith('||');
  const atStart = !atHost && pattern.startsWith('|');
  let rest = pattern.slice(atHost ? 2 : Number(atStart));
  const atEnd = rest.endsWith('|');
  if (atEnd) rest = rest.slice(0, -1);
  if (rest.includes('|')) return;
  if (!atHost && rest.endsWith('^')) rest = rest.slice(0, -1);

  let body = rest.replace(/[*^.+?$()[\]]/g, (char) => {
    if (char === '*') return '.*';
    return char === '^' ? SEPARATOR : `\\${char}`;
  });
  if (!atHost && !atStart) body = body.replace(/^(?:\.\*)+/, '');
  if (!atEnd) body = body.replace(/(?:\.\*)+$/, '');
  const start = atHost ? '^[^:]+://+([^:/]+\\.)?' : atStart ? '^' : '';
  return start + body + (atEnd ? '$' : '') || '.*';
}

function hostOf(pattern: string): string | null {
  if (!pattern.startsWith('||')) return null;
  return normalDomain(pattern.slice(2).replace(/[/^]$/, '')) ?? null;
}

/** A regular expression between slashes, with or without options. */
function isRegex(text: string): boolean {
  const after = text.slice(text.lastIndexOf('/') + 1);
  return text.startsWith('/') && (after === '' || after.startsWith('$'));
}

function splitOptions(text: string): [pattern: string, options: string[]] {
  const at = text.lastIndexOf('$');
  const options = text.slice(at + 1);
  return at >= 0 && OPTIONS.test(options) ? [text.slice(0, at), options.split(',')] : [text, []];
}

/** Adds the domains of one option to the filter. False when the filter would apply to more than it names. */
function addDomains(filter: NetworkFilter, value: string): boolean {
  for (const entry of value.split('|')) {
    const isExcluded = entry.startsWith('~');
    const domain = normalDomain(isExcluded ? entry.slice(1) : entry);
    if (domain) filter[isExcluded ? 'unlessDomain' : 'ifDomain'].push(`*${domain}`);
    else if (!isExcluded) return false;
  }
  return true;
}

/** Reads one line; `skip` for one that a phone can't honour. */
export function parseNetworkFilter(line: string): NetworkFilter | 'skip' {
  const exception = line.startsWith('@@');
  const text = exception ? line.slice(2) : line;
  if (isRegex(text)) return 'skip';
  const [pattern, options] = splitOptions(text);
  const filter = patternToRegex(pattern);
  if (filter === undefined) return 'skip';

  const host = hostOf(pattern);
  const result: NetworkFilter = {
    exception,
    filter,
    caseSensitive: false,
    types: null,
    ifDomain: [],
    unlessDomain: [],
    party: null,
    host,
    plainHost: host !== null,
    page: new Set(),
  };
  const included = new Set<ResourceType>();
  const excluded = new Set<ResourceType>();

  for (const option of options) {
    const isNegated = option.startsWith('~');
    const [key = '', ...values] = option.slice(Number(isNegated)).split('=');
    const name = key.toLowerCase();
    const party = PARTY_OPTIONS.get(name as '1p');
    if (party) {
      result.party = (party === '3p') === isNegated ? '1p' : '3p';
      continue;
    }
    if (HARMLESS_OPTIONS.has(name)) continue;
    result.plainHost = false;
    const types = TYPE_OPTIONS.get(name);
    const flag = exception && PAGE_OPTIONS.get(name);
    if (types) for (const type of types) (isNegated ? excluded : included).add(type);
    else if (name === 'match-case') result.caseSensitive = true;
    else if (flag) result.page.add(flag);
    else if ((name !== 'domain' && name !== 'from') || !addDomains(result, values.join('='))) return 'skip';
  }

  if (included.size > 0) result.types = [...included];
  if (excluded.size > 0) {
    const types: readonly ResourceType[] = result.types ?? [...DEFAULT_TYPES, 'document', 'popup'];
    result.types = types.filter((type) => !excluded.has(type));
    if (result.types.length === 0) return 'skip';
  }
  return result;
}
