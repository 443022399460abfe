// What a bot has found on the web, where it may go without asking, and what it has written itself.
import { getDomain } from 'tldts';
import { hostOfUrl } from '../../guard/index.ts';
import { type Message, type ToolResultMessage, textOf, toolCallsOf } from '../../messages/index.ts';
import { addressesIn, createKnownAddresses } from '../../web/index.ts';

/** Who owns it; null for a bare number, of which anybody can have as many as there are words. */
const ownerOf = (host: string | null) => host && getDomain(host, { validateHostname: false });

/** A host without its subdomains, also where many people share one, as below `github.io`: there everybody can have more. */
export const siteOf = (host: string): string => ownerOf(host) ?? host;

/** A text as a page may show it that got it in its address. */
function decoded(text: string): string {
  const once = text.replace(/(?:%[\da-f]{2})+/gi, (codes) => {
    try {
      return decodeURIComponent(codes);
    } catch {
      return ' ';
    }
  });
  return once === text ? text : decoded(once);
}

/** Results that may repeat what the bot has written, such as a command's or its own screen's, don't count. */
function addressesOf(
  tool: string,
  { content, details }: { content: ToolResultMessage['content']; details?: unknown },
): string[] {
  const { urls } = (details ?? {}) as { urls?: string[] };
  if (urls) return urls;
  if (tool !== 'web_fetch') return [];
  return addressesIn(textOf({ content }));
}

/** What `read_file` puts before each line. */
const LINE_NUMBER = /^\s*\d+\t/;

const textsIn = (value: unknown): string[] => {
  if (typeof value === 'string') return [value];
  return typeof value === 'object' && value !== null ? Object.values(value).flatMap(textsIn) : [];
};

const isWordSign = (sign = '') => /[\p{L}\p{N}-]/u.test(sign);

/** Whether a name stands in a text as a whole, perhaps behind a subdomain. */
const stands = (name: string, text: string): boolean =>
  text.split(name).some((before, at, all) => {
    const after = all[at + 1];
    return after !== undefined && !isWordSign(before.at(-1)) && !isWordSign(after[0]);
  });

/**
 * Of each site the first address that the bot has found. That one can't carry a secret out, as a choice among several could,
 * nor one on a site that the bot has named itself before: a page may only repeat what it was given.
 */
export function createFound(history: readonly Message[] = []) {
  const first = new Map<string, string>();
  const written: string[] = [];
  let calls: unknown[] = [];
  const known = createKnownAddresses();
  const ownLines = new Set<string>();

  const found = {
    isFree: (url: string): boolean => first.get(siteOf(hostOfUrl(url) ?? '')) === url,
    /** Whether an address is of the bot's own making: with its path too, if somebody may have `led` it. `said` are its owner's words. */
    isComposed(url: string, said: string, led: boolean): boolean {
      // Which port it is can tell something too.
      const port = URL.parse(url)?.port;
      const words = port && !said.includes(`:${port}`) ? '' : said;
      return (led || /[?#]/.test(url)) && !known.has(url, words);
    },
    /** Whether the bot itself has written every line of a text. */
    isOwn: (text: string): boolean =>
      text.trim() !== '' && text.split('\n').every((line) => ownLines.has(line.replace(LINE_NUMBER, '').trim())),
    wrote(args: unknown): void {
      calls.push(args);
      for (const line of textsIn(args).flatMap((text) => text.split('\n'))) ownLines.add(line.trim());
    },
    read(tool: string, result: Parameters<typeof addressesOf>[1]): void {
      const urls = addressesOf(tool, result);
      if (urls.length === 0) return;
      known.add(urls);
      written.push(...calls.map((args) => decoded(JSON.stringify(args) ?? '').toLowerCase()));
      calls = [];
      for (const url of urls) {
        const site = ownerOf(hostOfUrl(url));
        if (!site || first.has(site)) continue;
        // Other letters stand in the address as they were given.
        const names = [site, url.toLowerCase().split(/[/?#]+/)[1] ?? site];
        if (!written.some((text) => names.some((name) => stands(name, text)))) first.set(site, url);
      }
    },
  };
  for (const message of history) {
    for (const call of toolCallsOf(message)) found.wrote(call.arguments);
    if (message.role === 'toolResult') found.read(message.toolName, message);
  }
  return found;
}

export type Found = ReturnType<typeof createFound>;
