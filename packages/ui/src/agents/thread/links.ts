/**
 * Collects web links from a tool's output or from an answer, listing no address twice. Matches
 * flow from found, which attaches a title only if it is not blank, into a map keyed by address;
 * take also trims closing punctuation and drops what does not parse as a URL. The first entry for
 * an address wins, so patterns that capture a title have to run before the bare one.
 */
export interface Link {
  url: string;
  title?: string;
}

const MARKDOWN_LINK = /\[(?<title>[^\]\n]{1,200})\]\((?<url>https?:\/\/[^\s)]+)\)/g;
const BARE_URL = /(?<url>https?:\/\/[^\s<>"'`()[\]{}（）「」《》，。；、！？]+)/g;
const IN_TOOL_OUTPUT = [
  MARKDOWN_LINK,
  /"title"\s*:\s*"(?<title>[^"\n]{1,200})"\s*,\s*"url"\s*:\s*"(?<url>https?:[^"]+)"/g,
  /"url"\s*:\s*"(?<url>https?:[^"]+)"\s*,\s*"title"\s*:\s*"(?<title>[^"\n]{1,200})"/g,
  /title:(?<title>[^\n]{0,400})\n[ \t]*url:[ \t]*(?<url>https?:\/\/\S+)/gi,
  BARE_URL,
];

export const isWebAddress = (text: string): boolean => /^https?:/i.test(text);

function* found(text: string, pattern: RegExp): Generator<Link> {
  for (const { groups } of text.matchAll(pattern)) {
    const title = groups?.title?.trim();
    yield { url: groups!.url!, ...(title && { title }) };
  }
}

function take(links: Map<string, Link>, link: Link): void {
  const url = link.url.replace(/[.,;:!?。，]+$/, '');
  if (!links.has(url) && URL.canParse(url)) links.set(url, { ...link, url });
}

/** The sites that a tool's output names, those with a title first. */
export function linksFromToolOutput(text: string, limit = 12): Link[] {
  const links = new Map<string, Link>();
  for (const pattern of IN_TOOL_OUTPUT) {
    for (const link of found(text, pattern)) {
      // Leaves only the inner loop, but a full map makes every later pattern stop at its first
      // match too.
      if (links.size >= limit) break;
      take(links, link);
    }
  }
  return [...links.values()];
}

/**
 * A fence that is never closed runs to the end of the text.
 */
export const withoutFencedCode = (text: string): string => text.replace(/```[\s\S]*?(?:```|$)/g, ' ');

/** The links of an answer, without those in its code. */
export function linksFromText(text: string): Link[] {
  const prose = withoutFencedCode(text).replace(/`[^`\n]*`/g, ' ');
  const links = new Map<string, Link>();
  for (const link of found(prose, MARKDOWN_LINK)) if (!links.has(link.url)) links.set(link.url, link);
  // Markdown links are blanked out first; otherwise an address ending in punctuation would be
  // found again, trimmed, and pass for a new one.
  for (const link of found(prose.replace(MARKDOWN_LINK, ' '), BARE_URL)) take(links, link);
  return [...links.values()];
}
