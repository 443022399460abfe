import { hostOfUrl } from '@lumivane/ai/guard';
import { type Message, textOf } from '@lumivane/ai/messages';
import { normalizeBrowserUrl } from '@lumivane/ai/page-scripts';
import { resultAddresses } from '@lumivane/ai/web';
import { tx } from '@lumivane/core/i18n';
import { isAtOrBelow } from '@lumivane/core/text';
import { browserCookies } from '../../browser/index.ts';
import { approveCall, levelOf, permGuard } from '../../guard/index.ts';

/** By conversation, what it may read: public sites, and the origins of private ones. */
const admitted = new Map<string, Set<string>>();

/** The sites of which the user has refused to let it read where a page had led. */
const refused = new Map<string, Set<string>>();

export function forgetAddresses(sid: string): void {
  admitted.delete(sid);
  refused.delete(sid);
}

const admit = (sid: string, place: string) =>
  void admitted.set(sid, (admitted.get(sid) ?? new Set<string>()).add(place));

export const siteOf = (url: string): string => (hostOfUrl(url) ?? url).replace(/^www\./, '');

/** Also the names of files, so these count only as part of an address. */
const FILE_ENDING = /\.(?:md|sh|py|rs|zip|mov|cc|ps)$/;

/** The site on which the user has a tab of their own, unless they have refused it. */
export const ownSite = (sid: string, url: string): string | undefined =>
  refused.get(sid)?.has(siteOf(url)) ? undefined : siteOf(url);

/** Whether the user has named the site or one above it. */
function isNamed(text: string, site: string): boolean {
  const named = text
    .toLowerCase()
    .matchAll(/(?<![[\p{L}\d@._\-\/=&%?#]--\p{Script=Han}])(https?:\/\/|www\.)?((?:[a-z\d\-]+\.)+[a-z\d\-]{2,})/gv);
  return [...named].some(
    ([, start, name = '']) =>
      isAtOrBelow(site, name.replace(/^www\./, '')) && (start !== undefined || !FILE_ENDING.test(name)),
  );
}

/** Whether a text holds the whole address, not just its beginning. */
function holds(text: string, url: string): boolean {
  const bare = url.replace(/^https?:\/\//, '');
  return text
    .split(bare)
    .slice(1)
    .some((rest) => /^[.,;:!?]*(?:$|[\s"'<>()[\]{}|\\^`，。；：！？、）」])/.test(rest));
}

/** Whether the model wrote the address before a search had found it. What pages say of other sites counts for nothing, also in results. */
function isMadeUp(url: string, history: readonly Message[] = []): boolean {
  const first = history.find((message) => {
    if (message.role === 'assistant') return JSON.stringify(message.content).includes(url);
    const isSearch = message.role === 'toolResult' && message.toolName === 'web_search';
    return isSearch && resultAddresses(textOf(message)).some((address) => normalizeBrowserUrl(address) === url);
  });
  return first?.role !== 'toolResult';
}

/** Scripts can't read the cookies of sign-ins. These are such, too, but every visitor gets them. */
const ANYBODYS = /^(?:NID|AEC|__cf_bm|_cfuvid|cf_clearance|datr|__Secure-ENID)$/;

async function isSignedIn(url: string): Promise<boolean> {
  const host = hostOfUrl(url) ?? '';
  return (await browserCookies()).some(
    ({ domain, name, httpOnly }) => httpOnly && !ANYBODYS.test(name) && isAtOrBelow(host, domain.replace(/^\./, '')),
  );
}

/** Asks once for each site that the user has not named. The rules for reading web pages hold as well. */
async function admitSite(sid: string, url: string, signal?: AbortSignal, opens = false): Promise<void> {
  const call = { tool: 'web_fetch', input: { url } };
  const site = siteOf(url);
  const isKnown = admitted.get(sid)?.has(site) || isNamed(permGuard.typed(sid), site);
  // At this level nothing is opened that `web_fetch` would have to ask about.
  const isStrict = (opens && levelOf(sid) === 'plan') || permGuard.ruleAgainst(sid, call) !== undefined;
  if (!isKnown || isStrict) {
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
  const isOwn = new URL(url).search && !holds(permGuard.typed(sid), url) && isMadeUp(url, history);
  if (!isOwn || !(await isSignedIn(url))) return admitSite(sid, url, signal, true);
  const words = { host: siteOf(url), url };
  const title = tx('在你登录过的 {host} 上，打开 AI 自己写的网址', words);
  const detail = tx('{url}\n\n打开这样的网址，可能就已经替你发送或更改了什么，所以每次都问。', words);
  await approveCall(sid, call, { tool: 'web_fetch', title, detail }, signal, { confirm: true });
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
