// The addresses that a bot has found on the web, where it may go without asking.
import { hostOfUrl } from '../../guard/index.ts';
import { type ToolResultMessage, textOf } from '../../messages/index.ts';

/** Results that may repeat what the bot has written, such as a command's, don't count. */
export function addressesFound(
  tool: string,
  { content, details }: { content: ToolResultMessage['content']; details?: unknown },
): string[] {
  const { urls } = (details ?? {}) as { urls?: string[] };
  if (urls) return urls;
  if (tool !== 'web_fetch' && tool !== 'browser_read') return [];
  const found = textOf({ content }).match(/https?:\/\/[^\s"'<>()[\]{}|\\^`]+/g) ?? [];
  return found.map((url) => url.replace(/[.,;:!?]+$/, ''));
}

/** A host without its subdomains, of which anybody can have as many as there are words. */
export const siteOf = (host: string): string =>
  /[^.]+\.(?:(?:com?|org|net|ac|edu|gov)\.[a-z]{2}|[^.]+)$/.exec(host)?.[0] ?? host;

/** Adds the first address of each new site. That one can't carry a secret out, as a choice among several could. */
export function firstOfSites(urls: string[], known = new Map<string, string>()): Map<string, string> {
  for (const url of urls) {
    const site = siteOf(hostOfUrl(url) ?? '');
    if (site && !known.has(site)) known.set(site, url);
  }
  return known;
}
