/*
 * Checks how ad filter lists are parsed and compiled into WebKit and Android rules. The first
 * tables test single patterns and lines; the later tests compile one small list and run its WebKit
 * rules through a simulated matcher. The same list goes into the Ghostery engine, whose answers
 * serve as the reference for blocking and hiding. A change to `LIST` therefore affects several
 * tests, including the exact Android output.
 */
import { FiltersEngine, Request } from '@ghostery/adblocker';
import { expect, it } from 'vitest';
import { compileFilters, parseCosmeticFilter, parseNetworkFilter, patternToRegex } from './index.ts';
import type { WebKitRule } from './webkit.ts';

// `^` becomes a class of separators, but is dropped at the end of a path, so that an address
// ending there matches too. Outer stars vanish, and `|` is an anchor only at the ends, which is
// why `a|b` gives undefined, as do patterns with fifty stars or non-ASCII letters.
it.each([
  ['', '.*'],
  ['*', '.*'],
  ['||tracker^', '^[^:]+://+([^:/]+\\.)?tracker[^a-zA-Z0-9_.%-]'],
  ['/banner/*/img^', '/banner/.*/img'],
  ['*ad*', 'ad'],
  ['|start', '^start'],
  ['.js?a=(1)|', '\\.js\\?a=\\(1\\)$'],
  ['^ad^x', '[^a-zA-Z0-9_.%-]ad[^a-zA-Z0-9_.%-]x'],
  ['a|b', undefined],
  ['a{2}', undefined],
  ['a\\b', undefined],
  ['广告', undefined],
  ['a*'.repeat(50), undefined],
])('turns the pattern %s into %s', (pattern, expected) => expect(patternToRegex(pattern)).toBe(expected));

// Excluding each listed type leaves `document` and `popup`, while including and excluding the same
// one leaves nothing, hence 'skip'. An unsupported `google.*` among the included domains drops the
// filter, but an excluded `~c.*` is merely ignored. `/ad[0-9]/` is a regular expression and
// skipped; `/ads/x` is an ordinary path.
it.each([
  ['@@||a.com^$document', { exception: true, host: 'a.com', plainHost: false, page: new Set(['document']) }],
  ['||a.com^$document', 'skip'],
  ['||A.com^$third-party', { host: 'a.com', plainHost: true, party: '3p', types: null }],
  ['||a.com^$~third-party,important', { plainHost: true, party: '1p' }],
  ['||a.com^$script', { host: 'a.com', plainHost: false, types: ['script'] }],
  ['||a.com/x^', { host: null, plainHost: false }],
  ['x$~script,~xhr,~image,~css,~font,~media,~websocket,~ping,~other', { types: ['document', 'popup'] }],
  ['x$script,~script', 'skip'],
  ['x$domain=a.com|~b.a.com|~c.*', { ifDomain: ['*a.com'], unlessDomain: ['*b.a.com'] }],
  ['x$domain=a.com|google.*', 'skip'],
  ['x$match-case,Script', { caseSensitive: true, types: ['script'] }],
  ['x$removeparam=y', 'skip'],
  ['/ad[0-9]/', 'skip'],
  ['/ad[0-9]/$script', 'skip'],
  ['/ads/x$script', { filter: '/ads/x' }],
])('reads %s', (line, expected) => {
  const filter = parseNetworkFilter(line);
  if (typeof expected === 'string') expect(filter).toBe(expected);
  else expect(filter).toMatchObject(expected);
});

// A brace is accepted inside a quoted attribute value, but not bare, where it could end the rule
// and begin another one.
it.each([
  ['a.com,~b.a.com## .ad ', { domains: ['a.com'], notDomains: ['b.a.com'], selector: '.ad', exception: false }],
  ['#@#.ad', { domains: [], notDomains: [], selector: '.ad', exception: true }],
  ['##a[href^="http://x:8/{"]:not(.b):has(> i):first-child', { selector: expect.stringContaining('http') }],
  ['##+js(x)', 'skip'],
  ['#?#div:has(a)', 'skip'],
  ['##^script', 'skip'],
  ['##div:has-text(x)', 'skip'],
  ['##a{}body{background:url(//x)}', 'skip'],
  ['google.*##.ad', 'skip'],
  ['||a.com/#x', null],
])('reads what %s hides', (line, expected) => {
  const filter = parseCosmeticFilter(line);
  // Null and 'skip' differ: `compileFilters` tries a line that gives null as a network filter, but
  // drops one that gives 'skip'.
  if (typeof expected === 'string' || !expected) expect(filter).toBe(expected);
  else expect(filter).toMatchObject(expected);
});

/**
 * Keeps the last two labels, so `m.blog.com` gives `blog.com`. That suits the `.com` hosts used
 * here.
 */
const siteOf = (url: string) => new URL(url).hostname.split('.').slice(-2).join('.');

function applies({ trigger }: WebKitRule, url: string, page: string, type: string): boolean {
  const { hostname } = new URL(page);
  // Rule domains start with a star, which is cut off. The dot put before both sides makes
  // `*news.com` match `news.com` and `live.news.com`, but not `badnews.com`.
  const isOn = (domains: string[]) => domains.some((domain) => `.${hostname}`.endsWith(`.${domain.slice(1)}`));
  const party = siteOf(url) === siteOf(page) ? 'first-party' : 'third-party';
  return (
    new RegExp(trigger['url-filter'], trigger['url-filter-is-case-sensitive'] ? '' : 'i').test(url) &&
    (!trigger['if-domain'] || isOn(trigger['if-domain'])) &&
    !(trigger['unless-domain'] && isOn(trigger['unless-domain'])) &&
    (!trigger['resource-type'] || trigger['resource-type'].includes(type as never)) &&
    (!trigger['load-type'] || trigger['load-type'][0] === party)
  );
}

/** What WebKit does: each list on its own, and in it the last word of `ignore-previous-rules`. */
function webkitActions(lists: WebKitRule[][], url: string, page: string, type: string): string[] {
  return lists.flatMap((list) => {
    const matching = list.filter((rule) => applies(rule, url, page, type)).map(({ action }) => action);
    // Gives -1 when nothing is ignored, so the slice below starts at 0 and keeps all matches. With
    // block, ignore, hide in that order, only the hiding is left.
    const ignored = matching.findLastIndex((action) => action.type === 'ignore-previous-rules');
    return matching.slice(ignored + 1).map((action) => ('selector' in action ? action.selector : action.type));
  });
}

const LIST = `[Adblock Plus 2.0]
! comment
# comment
||ads.com^
||cdn.com^$script,third-party
||own.com/track/$~third-party
/banner/*/img^
-ad.$image,domain=news.com|blog.com
&track=$~image,domain=~shop.com
||pops.com^$popup
||frames.com^$subdocument
@@||ads.com/allowed/
@@||cdn.com^$script,domain=friend.com
@@||trusted.com^$document
##.ad
##.box
news.com,blog.com##.teaser
blog.com#@#.ad
live.news.com#@#.teaser
@@||plain.com^$generichide
@@||bare.com^$elemhide
plain.com,bare.com##.own`;

/** Small lists, so that the exceptions must hold in each. */
const { webkit, android } = compileFilters([LIST.replaceAll('\n', '\r\n')], 16);
/**
 * Parses the same text as the compiled rules, so that both sides answer for the same filters.
 */
const engine = FiltersEngine.parse(LIST);

const ADDRESSES = [
  ...['https://ads.com/x.js', 'https://a.ads.com/', 'https://badads.com/x', 'https://ads.com/allowed/x.js'],
  ...['https://cdn.com/lib.js', 'http://own.com/track/1', 'https://x.com/banner/1/img?x', 'https://x.com/BANNER/img'],
  ...['https://x.com/a-ad.png', 'https://x.com/?a=1&track=2', 'https://frames.com/f', 'https://pops.com/'],
];
const PAGES = ['news.com', 'm.blog.com', 'shop.com', 'own.com', 'friend.com', 'trusted.com', 'cdn.com'];
/**
 * The keys are the request types of the engine, the values the resource types of WebKit.
 */
const TYPES = { script: 'script', image: 'image', xhr: 'fetch', sub_frame: 'document' } as const;

it('blocks the requests that the blocker on the computer blocks', () => {
  // Differences are collected instead of asserted one by one, so a failure lists them together.
  // There are 12 addresses, 7 pages and 4 types, or 336 combinations before the skipped frames.
  const differing: unknown[] = [];
  const seen = new Set<boolean>();
  for (const url of ADDRESSES)
    for (const host of PAGES)
      for (const [type, name] of Object.entries(TYPES)) {
        const sourceUrl = `https://${host}/`;
        // Frames of a page's own site are let through together with the page itself.
        if (name === 'document' && siteOf(url) === siteOf(sourceUrl)) continue;
        const request = Request.fromRawDetails({ url, sourceUrl, type: type as keyof typeof TYPES });
        const isTrusted = host === 'trusted.com';
        // On `trusted.com` no block is expected whatever the engine says, because the `$document`
        // exception covers the whole page.
        const expected = engine.match(request).match && !isTrusted;
        const blocked = webkitActions(webkit, url, sourceUrl, name).includes('block');
        seen.add(blocked);
        if (blocked !== expected) differing.push({ url, host, type, blocked });
      }
  expect(differing).toEqual([]);
  // Both blocked and unblocked requests must have occurred; otherwise two sides that never block
  // would agree and pass.
  expect(seen.size).toBe(2);
});

it('blocks a window only where it is named, and never a page that the user goes to', () => {
  // By default the address is its own page, as when the user opens it directly. A popup is given
  // the page that opened it.
  const actions = (url: string, type: string, page = url) => webkitActions(webkit, url, page, type);
  expect(actions('https://ads.com/', 'document')).not.toContain('block');
  // `||ads.com^` names no type, so it leaves windows alone; `||pops.com^$popup` names them and
  // blocks.
  expect(actions('https://ads.com/', 'popup', 'https://news.com/')).toEqual([]);
  expect(actions('https://pops.com/', 'popup', 'https://news.com/')).toEqual(['block']);
  expect(actions('https://pops.com/', 'popup', 'https://trusted.com/')).toEqual([]);
});

// `live.news.com` loses `.teaser` and `blog.com` loses `.ad` through their own exceptions.
// `generichide` leaves `plain.com` only the rule written for it, and `elemhide` takes even that
// from `bare.com`.
it.each([
  ['news.com', ['.ad', '.box', '.teaser']],
  ['live.news.com', ['.ad', '.box']],
  ['blog.com', ['.box', '.teaser']],
  ['plain.com', ['.own']],
  ['bare.com', []],
  ['trusted.com', []],
])('hides on %s: %j', (host, selectors) => {
  const url = `https://${host}/`;
  expect(webkitActions(webkit, url, url, 'document').toSorted()).toEqual(selectors);
  const { styles } = engine.getCosmeticsFilters({ url, hostname: host, domain: siteOf(url), classes: ['ad', 'box'] });
  const isTrusted = host === 'trusted.com';
  // `trusted.com` is checked against the WebKit rules only. Elsewhere the engine must agree both
  // on what is hidden and on what is not.
  if (!isTrusted)
    for (const each of ['.ad', '.box', '.teaser', '.own']) expect(styles.includes(each)).toBe(selectors.includes(each));
});

it('keeps lists within their limit, and hosts apart for Android', () => {
  expect(Math.max(...webkit.map((list) => list.length))).toBeLessThanOrEqual(16);
  // Only `||ads.com^` blocks a whole host for all types. `||own.com/track/` has a path and
  // `||cdn.com^` a type, so they belong in `block`, and both party lists stay empty.
  expect(android.hosts).toEqual({ any: ['ads.com'], '1p': [], '3p': [] });
  expect(android.pages.map(({ page }) => page)).toEqual([['document'], ['generichide'], ['elemhide']]);
  // The two identical lines count once, so `block` holds a single rule. With no `^` or `/` at the
  // end, it must not be listed as a host.
  const { android: beginnings } = compileFilters(['||ads.example', '||ads.example'], 16);
  expect(beginnings).toMatchObject({ hosts: { any: [] }, block: [{ filter: expect.stringMatching(/example$/) }] });
});

it('survives lists made to hurt', () => {
  // The first four are single lines beyond the length limit of 32,768; the shortest has 4 × 10,000
  // = 40,000 characters. The last is made of tiny broken lines, which do reach the parsers.
  const lists = [
    'a*'.repeat(1e6),
    `x$${'script,'.repeat(1e5)}`,
    '#'.repeat(1e6),
    '##"\\'.repeat(1e4),
    '\0\n$\n@@\n|\n##\n',
  ];
  const started = performance.now();
  const { network, cosmetic } = compileFilters(lists, 30_000);
  expect([network, cosmetic]).toEqual([expect.any(Number), 0]);
  // A generous bound, meant to catch parsing time that grows out of proportion to the input.
  expect(performance.now() - started).toBeLessThan(5000);
});
