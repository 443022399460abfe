import { mt } from '@lumivane/core/i18n';
import { readBody } from './body.ts';
import { BROWSER_UA, explainFailure, type FetchOptions, limited, requestFailed } from './fetch.ts';
import { attribute, matchTags, oneLine, plainText, tokenize } from './html.ts';

const RESULTS_PAGE = 'https://html.duckduckgo.com/html/';
const TIME_LIMIT_MS = 20_000;
const MAX_RESULTS = 10;

/** Results link to a page that passes the visitor on. */
const targetOf = (href: string): string =>
  (URL.canParse(href, RESULTS_PAGE) && new URL(href, RESULTS_PAGE).searchParams.get('uddg')) || href;

function resultsOf(html: string) {
  const tokens = tokenize(html);
  const results: { title: string; address: string; snippet?: string }[] = [];
  for (const [start, end] of matchTags(tokens)) {
    const tag = tokens[start];
    if (tag.name !== 'a') continue;
    const classes = attribute(tag, 'class')?.split(/\s+/) ?? [];
    const text = oneLine(plainText(tokens.slice(start + 1, end)));
    const last = results.at(-1);
    if (classes.includes('result__a')) results.push({ title: text, address: targetOf(attribute(tag, 'href') ?? '') });
    else if (last && classes.includes('result__snippet')) last.snippet ??= text;
  }
  return results.slice(0, MAX_RESULTS);
}

/** The results' own addresses in such a text, and none that a page has put into its title or snippet. */
export const resultAddresses = (text: string): string[] =>
  Array.from(text.matchAll(/^\d+\. .*\n {3}(\S+)$/gm), ([, address = '']) => address);

/** Searches the web where the model's provider has no search of its own. */
export async function duckDuckGoText(query: string, { signal, fetch: send = fetch }: FetchOptions = {}) {
  const { status, body } = await send(`${RESULTS_PAGE}?q=${encodeURIComponent(query.toWellFormed())}`, {
    headers: { 'user-agent': BROWSER_UA },
    signal: limited(TIME_LIMIT_MS, signal),
  })
    .then(async (response) => ({ status: response.status, ...(await readBody(response)) }))
    .catch((error) => explainFailure(error, signal));
  signal?.throwIfAborted();
  const entries = resultsOf(body).map(({ title, address, snippet }, index) =>
    [`${index + 1}. ${title}`, address, snippet].filter(Boolean).join('\n   '),
  );
  // It answers those whom it takes for robots with a success too, but with another one.
  if (entries.length === 0 && status !== 200) {
    throw requestFailed(
      mt(
        `DuckDuckGo 拒绝了这次搜索（HTTP ${status}），不代表没有结果。过一会儿再试，或者用 web_fetch 直接读可能有答案的网址。`,
        `DuckDuckGo refused this search (HTTP ${status}), which does not mean that there are no results. Try again later, or read a likely address with web_fetch.`,
      ),
    );
  }
  if (entries.length === 0) return mt(`没有搜到「${query}」的结果`, `No results found for "${query}"`);
  const heading = mt(`搜索「${query}」的结果（DuckDuckGo）：`, `Results for searching "${query}" (DuckDuckGo):`);
  return [heading, ...entries].join('\n\n');
}
