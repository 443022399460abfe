import { hostOfUrl, isPrivateHost } from '@lumivane/ai/guard';
import { type Message, textOf, toolCallsOf } from '@lumivane/ai/messages';
import { addressesIn, createKnownAddresses, type KnownAddresses, resultAddresses, sitesIn } from '@lumivane/ai/web';
import { ChatMap } from '@lumivane/core/chat-memory';
import { tx } from '@lumivane/core/i18n';
import { isAtOrBelow } from '@lumivane/core/text';
import { browserCookies } from '../../browser/index.ts';
import { approveCall, levelOf, permGuard } from '../../guard/index.ts';

/** By conversation, what it may read: public sites, and the origins of private ones. */
const admitted = new ChatMap<Set<string>>();

/** The sites of which the user has refused to let it read where a page had led. */
const refused = new ChatMap<Set<string>>();

export function forgetAddresses(sid: string): void {
  admitted.delete(sid);
  refused.delete(sid);
  read.delete(sid);
}

const admit = (sid: string, place: string) =>
  void admitted.set(sid, (admitted.get(sid) ?? new Set<string>()).add(place));

export const siteOf = (url: string): string => (hostOfUrl(url) ?? url).replace(/^www\./, '');

/** The site on which the user has a tab of their own, unless they have refused it. */
export const ownSite = (sid: string, url: string): string | undefined =>
  refused.get(sid)?.has(siteOf(url)) ? undefined : siteOf(url);

interface Read {
  /** What searches have found. */
  found: KnownAddresses;
  /** Those and every link that was read. */
  links: KnownAddresses;
}

/** By conversation, the addresses that others have written. */
const read = new ChatMap<Read>();

function readBy(sid: string): Read {
  const known = read.get(sid) ?? { found: createKnownAddresses(), links: createKnownAddresses() };
  read.set(sid, known);
  return known;
}

export function noteFound(sid: string, text: string): void {
  readBy(sid).found.add(resultAddresses(text));
  readBy(sid).links.add(addressesIn(text));
}

/** A page of the user's own computer or network may be the agent's own work, so its links lead no further than itself. */
export function noteLinks(sid: string, page: string, links: string[]): void {
  const isPrivate = isPrivateHost(hostOfUrl(page) ?? '');
  readBy(sid).links.add([page, ...links.filter((link) => !isPrivate || siteOf(link) === siteOf(page))]);
}

/** Nobody else can have led an agent that has read nothing but what the user has typed. */
const isClean = (history: readonly Message[] | undefined, said: string): boolean =>
  history?.every((message) => {
    if (message.role === 'user') return said.includes(textOf(message));
    return message.role === 'assistant';
  }) ?? false;

const READS = /^(?:read_file|grep|glob|list_dir|browser_.*|web_.*)$/;

/** Whether the address stands in a file that was read before the agent could have written one. */
function standsInFile(url: string, history: readonly Message[] = []): boolean {
  const written = history.findIndex((message) => toolCallsOf(message).some(({ name }) => !READS.test(name)));
  return history
    .slice(0, written < 0 ? undefined : written)
    .some(
      (message) =>
        message.role === 'toolResult' && message.toolName === 'read_file' && addressesIn(textOf(message)).includes(url),
    );
}

/** Their result pages tell nobody else what is looked for. */
const SEARCH =
  /^https:\/\/(?:www\.)?(?:google\.com\/search|bing\.com\/search|duckduckgo\.com\/|baidu\.com\/s)\?(?:q|wd)=[^&#]*$/;

/** By these signs some search engines send people on to another site, with all that they have written. */
const LEADS_ON = /!|%21|\\|%5c/i;

/** Scripts can't read the cookies of sign-ins. These are such, too, but every visitor gets them. */
const ANYBODYS = /^(?:NID|AEC|__cf_bm|_cfuvid|cf_clearance|datr|__Secure-ENID)$/;

async function isSignedIn(url: string): Promise<boolean> {
  const host = hostOfUrl(url) ?? '';
  return (await browserCookies()).some(
    ({ domain, name, httpOnly }) => httpOnly && !ANYBODYS.test(name) && isAtOrBelow(host, domain.replace(/^\./, '')),
  );
}

/** Whether the user has named the site or allowed it. */
const isKnown = (sid: string, site: string): boolean =>
  admitted.get(sid)?.has(site) || sitesIn(permGuard.typed(sid)).some((name) => isAtOrBelow(site, name));

/** Asks once for each site that the user has not named. The rules for reading web pages hold as well. */
async function admitSite(sid: string, url: string, signal?: AbortSignal, opens = false): Promise<void> {
  const call = { tool: 'web_fetch', input: { url } };
  const site = siteOf(url);
  // At this level nothing is opened that `web_fetch` would have to ask about.
  const isStrict = (opens && levelOf(sid) === 'plan') || permGuard.ruleAgainst(sid, call) !== undefined;
  if (!isKnown(sid, site) || isStrict) {
    const words = { host: site, url };
    const title = tx('让 AI 打开、阅读 {host}', words);
    const detail = tx(
      '{url}\n\n网页会带着你在内置浏览器里的登录状态打开。允许后，这段对话里在 {host} 上打开和阅读不再询问。',
      words,
    );
    await approveCall(sid, call, { tool: 'web_fetch', title, detail }, signal);
  }
  admit(sid, site);
}

/** Before the agent opens an address, with the user's sign-ins. */
export async function admitAddress(
  sid: string,
  url: string,
  signal?: AbortSignal,
  history?: readonly Message[],
): Promise<void> {
  const call = { tool: 'web_fetch', input: { url } };
  permGuard.denied(sid, call);
  const { approvePrivate, privateTarget } = await import('../web/index.ts');
  const target = await privateTarget(url);
  if (target) {
    await approvePrivate(target, url, { sid, signal });
    return admit(sid, new URL(url).origin);
  }
  const said = permGuard.typed(sid);
  const { found, links } = readBy(sid);
  const words = { host: siteOf(url), url };
  if (new URL(url).search && !found.has(url, said) && (await isSignedIn(url))) {
    const title = tx('在你登录过的 {host} 上，打开 AI 自己写的网址', words);
    const detail = tx('{url}\n\n打开这样的网址，可能就已经替你发送或更改了什么，所以每次都问。', words);
    await approveCall(sid, call, { tool: 'web_fetch', title, detail }, signal, { confirm: true });
  } else if (
    isKnown(sid, siteOf(url)) &&
    ((permGuard.isRefused(sid, url) && !createKnownAddresses().has(url, said)) ||
      !(
        links.has(url, said) ||
        (SEARCH.test(url) && !LEADS_ON.test(url)) ||
        isClean(history, said) ||
        standsInFile(url, history)
      ))
  ) {
    const title = tx('打开 AI 自己写的 {host} 的网址', words);
    const detail = tx('{url}\n\n它不在你的话里，也不是读到的链接，里面可能带着你说过的话或文件里的内容。', words);
    await approveCall(sid, call, { tool: 'web_fetch', title, detail }, signal);
  } else await admitSite(sid, url, signal, true);
  links.add([url]);
  admit(sid, siteOf(url));
}

/** The same for where a page has led by itself, before the model learns what is there. */
export async function admitArrival(sid: string, url: string, signal?: AbortSignal): Promise<void> {
  const { protocol, origin } = URL.parse(url) ?? {};
  const known = admitted.get(sid);
  if (!protocol?.startsWith('http') || !origin || known?.has(origin) || known?.has(siteOf(url))) return;
  permGuard.denied(sid, { tool: 'web_fetch', input: { url } });
  const { approvePrivate, privateTarget } = await import('../web/index.ts');
  const target = await privateTarget(url);
  try {
    if (!target) return await admitSite(sid, url, signal);
    await approvePrivate(target, url, { sid, signal });
    admit(sid, origin);
  } catch (error) {
    if (!signal?.aborted) refused.set(sid, (refused.get(sid) ?? new Set<string>()).add(siteOf(url)));
    throw error;
  }
}
