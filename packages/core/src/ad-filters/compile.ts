import { type CosmeticFilter, type HidingRule, hidingRules, parseCosmeticFilter } from './cosmetic-filter.ts';
import { type NetworkFilter, type PageFlag, parseNetworkFilter } from './network-filter.ts';
import { type WebKitRule, webkitLists } from './webkit.ts';

type AndroidRule = Pick<NetworkFilter, 'filter'> &
  Partial<Pick<NetworkFilter, 'caseSensitive' | 'types' | 'ifDomain' | 'unlessDomain' | 'party'>>;

/** What the Android app applies to its web pane. It never blocks a page that the user goes to. */
export interface AndroidFilters {
  /** Hosts blocked together with their subdomains, by the party that asks. */
  hosts: Record<'any' | '1p' | '3p', string[]>;
  block: AndroidRule[];
  /** These win over whatever blocks. */
  allow: AndroidRule[];
  /** Pages on which nothing is blocked or hidden, or only less is hidden. */
  pages: (AndroidRule & { page: PageFlag[] })[];
  hide: HidingRule[];
}

export interface CompiledFilters {
  webkit: WebKitRule[][];
  android: AndroidFilters;
  /** How many filters of each kind are in use. */
  network: number;
  cosmetic: number;
}

/** The longest line of the public lists has 5,500 characters. */
const MAX_LINE = 32_768;
const COMMENT = /^(?:!|\[|#(?:\s|$))/;

function androidRule({ filter, caseSensitive, types, ifDomain, unlessDomain, party }: NetworkFilter): AndroidRule {
  return {
    filter,
    ...(caseSensitive && { caseSensitive }),
    ...(types && { types }),
    ...(ifDomain.length > 0 && { ifDomain }),
    ...(unlessDomain.length > 0 && { unlessDomain }),
    ...(party && { party }),
  };
}

function androidFilters(network: readonly NetworkFilter[], hide: HidingRule[]): AndroidFilters {
  const result: AndroidFilters = { hosts: { any: [], '1p': [], '3p': [] }, block: [], allow: [], pages: [], hide };
  for (const filter of network) {
    const { exception, host, plainHost, party, page, types } = filter;
    if (page.size > 0) result.pages.push({ ...androidRule(filter), page: [...page] });
    // Without its end, `||ads.` or `||example` is only the beginning of a host.
    const isWholeHost = plainHost && /[\]/]$/.test(filter.filter);
    if (!exception && isWholeHost) result.hosts[party ?? 'any'].push(host!);
    else if (!exception) result.block.push(androidRule(filter));
    else if (page.size === 0 || types) result.allow.push(androidRule(filter));
  }
  return result;
}

/** Compiles filter lists for the phone's web pane, with at most `limit` rules in each WebKit list. */
export function compileFilters(lists: readonly string[], limit: number): CompiledFilters {
  const network: NetworkFilter[] = [];
  const cosmetic: CosmeticFilter[] = [];
  const lines = new Set(lists.flatMap((list) => list.split(/\r?\n/)));
  for (const untrimmed of lines) {
    if (untrimmed.length > MAX_LINE) continue;
    const line = untrimmed.trim();
    if (!line || COMMENT.test(line)) continue;
    const hiding = parseCosmeticFilter(line);
    const filter = hiding ?? parseNetworkFilter(line);
    if (filter === 'skip') continue;
    if ('selector' in filter) cosmetic.push(filter);
    else network.push(filter);
  }
  const hide = hidingRules(cosmetic);
  return {
    webkit: webkitLists(network, hide, limit),
    android: androidFilters(network, hide),
    network: network.length,
    cosmetic: cosmetic.length,
  };
}
