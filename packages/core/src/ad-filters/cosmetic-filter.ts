import { normalDomain, withParents } from './domain.ts';

/** One line of a filter list that hides elements of pages, or keeps them from being hidden. */
export interface CosmeticFilter {
  /** Where it applies; empty stands for everywhere. */
  domains: string[];
  notDomains: string[];
  selector: string;
  exception: boolean;
}

const COSMETIC = /^([^#/|$@"!]*)#(@?)([?$%]?)#(.+)$/;

/** Whatever else follows a colon is an extension of some blocker, which no browser understands. */
const PSEUDO =
  /:(?!(?:not|is|where|has|(?:nth|nth-last)-(?:child|of-type)|lang|dir)\(|(?:(?:first|last|only)-(?:child|of-type)|empty|root|link|any-link|target|checked|disabled|enabled|:?before|:?after)(?![\w(-]))/;

/** A selector must not end the style rule that it is put into. */
function isUnsupported(selector: string): boolean {
  const bare = selector.replace(/\\./g, '').replace(/"[^"]*"|'[^']*'/g, '');
  return /[{}"';@]|\/\*/.test(bare) || PSEUDO.test(bare.replace(/::/g, ':'));
}

/** Reads one line: null when it hides nothing, `skip` when a phone can't honour it. */
export function parseCosmeticFilter(line: string): CosmeticFilter | 'skip' | null {
  const [, places = '', at, extended, text = ''] = COSMETIC.exec(line) ?? [];
  const selector = text.trim();
  if (!selector) return null;
  if (extended || selector.startsWith('^') || selector.startsWith('+js(') || isUnsupported(selector)) return 'skip';
  const filter: CosmeticFilter = { domains: [], notDomains: [], selector, exception: at === '@' };
  for (const place of places.trim() ? places.split(',') : []) {
    const isExcluded = place.trim().startsWith('~');
    const domain = normalDomain(place.trim().slice(Number(isExcluded)));
    if (domain) filter[isExcluded ? 'notDomains' : 'domains'].push(domain);
    else if (!isExcluded) return 'skip';
  }
  return filter;
}

export type HidingRule = Omit<CosmeticFilter, 'exception'>;

/** The exceptions for one selector. */
interface Exceptions {
  everywhere: boolean;
  domains: Set<string>;
  /** By domain, the exceptions that lie within it. */
  within: Map<string, string[]>;
}

function exceptionsOf(filters: readonly CosmeticFilter[]): Map<string, Exceptions> {
  const found = new Map<string, Exceptions>();
  for (const { exception, selector, domains } of filters) {
    if (!exception) continue;
    const known = found.get(selector) ?? { everywhere: false, domains: new Set(), within: new Map() };
    found.set(selector, known);
    if (domains.length === 0) known.everywhere = true;
    for (const domain of domains) {
      known.domains.add(domain);
      for (const parent of withParents(domain)) {
        const within = known.within.get(parent);
        if (within) within.push(domain);
        else known.within.set(parent, [domain]);
      }
    }
  }
  return found;
}

/** What remains to be hidden once every exception is worked into the filters that it concerns. */
export function hidingRules(filters: readonly CosmeticFilter[]): HidingRule[] {
  const exceptions = exceptionsOf(filters);
  return filters.flatMap(({ exception, ...rule }) => {
    const except = exceptions.get(rule.selector);
    if (exception || except?.everywhere) return [];
    if (!except) return rule;
    if (rule.domains.length === 0) return { ...rule, notDomains: [...rule.notDomains, ...except.domains] };
    const domains = rule.domains.filter((domain) => !withParents(domain).some((each) => except.domains.has(each)));
    if (domains.length === 0) return [];
    const within = domains.flatMap((domain) => except.within.get(domain) ?? []);
    return { ...rule, domains, notDomains: [...rule.notDomains, ...within] };
  });
}
