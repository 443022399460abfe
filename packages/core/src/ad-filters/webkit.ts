/*
 * Turns parsed network filters and hiding rules into WebKit content-blocker rules, packed into
 * lists of limited length. webkitLists sorts its input into four groups: loads, popups, hiding
 * everywhere and hiding on named sites. It has webkitRule build each trigger and passes each group
 * to split with the exceptions that concern it. Order carries meaning, since
 * `ignore-previous-rules` undoes only what stands above it in the same list.
 */
import type { HidingRule } from './cosmetic-filter.ts';
import { type NetworkFilter, type PageFlag, patternToRegex, type ResourceType } from './network-filter.ts';

export type WebKitAction = { type: 'block' | 'ignore-previous-rules' } | { type: 'css-display-none'; selector: string };

/** A content-blocker rule as iOS 15 and later read it. */
export interface WebKitRule {
  trigger: {
    'url-filter': string;
    'url-filter-is-case-sensitive'?: true;
    'if-domain'?: string[];
    'unless-domain'?: string[];
    'resource-type'?: readonly ResourceType[];
    'load-type'?: ['third-party' | 'first-party'];
  };
  action: WebKitAction;
}

/**
 * Only the address is required, so a whole NetworkFilter fits as well as a short literal.
 */
type Condition = Pick<NetworkFilter, 'filter'> & Partial<NetworkFilter>;

export function webkitRule(
  { filter, caseSensitive, ifDomain = [], unlessDomain = [], party }: Condition,
  types: readonly ResourceType[] | null | undefined,
  action: WebKitAction,
): WebKitRule {
  const trigger: WebKitRule['trigger'] = { 'url-filter': filter };
  if (caseSensitive) trigger['url-filter-is-case-sensitive'] = true;
  // With both kinds given, only `ifDomain` is written; hide moves its own domains into the address
  // to keep both.
  if (ifDomain.length > 0) trigger['if-domain'] = ifDomain;
  else if (unlessDomain.length > 0) trigger['unless-domain'] = unlessDomain;
  // Null or undefined leaves the key out, and the rule then holds for every resource type.
  if (types) trigger['resource-type'] = types;
  if (party) trigger['load-type'] = [party === '3p' ? 'third-party' : 'first-party'];
  return { trigger, action };
}

const BLOCK: WebKitAction = { type: 'block' };
const IGNORE: WebKitAction = { type: 'ignore-previous-rules' };

/** A page that the user goes to is the only document of its own site that is asked for from there. */
const ALWAYS_ALLOWED = [
  webkitRule({ filter: '.*', party: '1p' }, ['document'], IGNORE),
  webkitRule({ filter: '.*' }, ['popup'], IGNORE),
];

/** Exceptions hold only within their list, so each list repeats them, the first ones at least. */
function split(rules: readonly WebKitRule[], exceptions: readonly WebKitRule[], limit: number): WebKitRule[][] {
  // With a limit of 10, 7 exceptions and 12 rules, 5 exceptions are repeated, which leaves room
  // for 5 rules: three lists with 5, 5 and 2 of them. Exceptions past half the limit are dropped,
  // so the order in which callers pass them counts. The limit must be at least 1, and no rules
  // give no lists.
  const repeated = exceptions.slice(0, Math.floor(limit / 2));
  const room = limit - repeated.length;
  return Array.from({ length: Math.ceil(rules.length / room) }, (_, index) => [
    ...rules.slice(index * room, (index + 1) * room),
    ...repeated,
  ]);
}

function hide({ selector, domains, notDomains }: HidingRule): WebKitRule[] {
  const action: WebKitAction = { type: 'css-display-none', selector };
  const unlessDomain = notDomains.map((domain) => `*${domain}`);
  const rule = (condition: Condition) => webkitRule(condition, ['document'], action);
  if (domains.length === 0 || notDomains.length === 0) {
    return [rule({ filter: '.*', ifDomain: domains.map((domain) => `*${domain}`), unlessDomain })];
  }
  // One rule can't hold both kinds of domains, so the address names the page.
  return domains.map((domain) => rule({ filter: patternToRegex(`||${domain}^`)!, unlessDomain }));
}

/** Sorts all rules into lists of at most `limit`, which work side by side. */
export function webkitLists(
  network: readonly NetworkFilter[],
  hiding: readonly HidingRule[],
  limit: number,
): WebKitRule[][] {
  const blocking = network.filter(({ exception }) => !exception);
  const exceptions = network.filter(({ exception }) => exception);
  // `@@||a.com^$document` has a page flag but no types; kept here, it would allow requests to that
  // host from every page.
  const allowing = exceptions.filter(({ page, types }) => page.size === 0 || types);

  const wholeSites = exceptions
    .filter(({ page, host, ifDomain, party }) => page.has('document') && host && ifDomain.length === 0 && !party)
    .map(({ host }) => webkitRule({ filter: '.*', ifDomain: [`*${host}`] }, null, IGNORE));

  const loads = (filters: readonly NetworkFilter[], action: WebKitAction) =>
    filters.flatMap((filter) => {
      // Popups get lists of their own. A filter for popups alone is left with an empty array and
      // gives no rule, while null types stay unrestricted.
      const types = filter.types?.filter((type) => type !== 'popup');
      return types?.length === 0 ? [] : webkitRule(filter, types, action);
    });
  const popups = (filters: readonly NetworkFilter[], action: WebKitAction) =>
    filters.filter(({ types }) => types?.includes('popup')).map((filter) => webkitRule(filter, ['popup'], action));
  const shownOn = (...flags: PageFlag[]) => [
    ...wholeSites,
    ...exceptions
      .filter(({ page }) => flags.some((flag) => page.has(flag)))
      .map((filter) => webkitRule(filter, ['document'], IGNORE)),
  ];

  // Kept apart so that `generichide` cancels only the first group and `specifichide` only the
  // second.
  const everywhere = hiding.filter(({ domains }) => domains.length === 0);
  const somewhere = hiding.filter(({ domains }) => domains.length > 0);
  return [
    ...split(loads(blocking, BLOCK), [...ALWAYS_ALLOWED, ...wholeSites, ...loads(allowing, IGNORE)], limit),
    ...split(popups(blocking, BLOCK), [...wholeSites, ...popups(allowing, IGNORE)], limit),
    ...split(everywhere.flatMap(hide), shownOn('document', 'elemhide', 'generichide'), limit),
    ...split(somewhere.flatMap(hide), shownOn('document', 'elemhide', 'specifichide'), limit),
  ];
}
