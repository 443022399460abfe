import { preference } from '../../kit/preferences/index.ts';

export const SEARCH_ENGINES = {
  Bing: 'https://www.bing.com/search?q=',
  Google: 'https://www.google.com/search?q=',
  Baidu: 'https://www.baidu.com/s?wd=',
  DuckDuckGo: 'https://duckduckgo.com/?q=',
};
export type SearchEngine = keyof typeof SEARCH_ENGINES;

export const searchEngine = preference<SearchEngine>('browser-search', 'Bing', (stored) =>
  Object.hasOwn(SEARCH_ENGINES, String(stored)) ? (stored as SearchEngine) : undefined,
);

export const searchAddress = (words: string): string =>
  SEARCH_ENGINES[searchEngine.get()] + encodeURIComponent(words.trim().toWellFormed());

export const isWebAddress = (url: unknown): url is string =>
  typeof url === 'string' && /^https?:\/\//i.test(url) && URL.canParse(url);

export const hostOf = (url: string): string => URL.parse(url)?.host.replace(/^www\./, '') ?? '';

/** Without its scheme and `www.`. */
export const bareAddress = (url: string): string => url.replace(/^https?:\/\/(www\.)?/i, '');

const LOCAL = /^(([\w-]+\.)*localhost|\d{1,3}(\.\d{1,3}){3}|\[[\da-f:]+\])(:\d+)?([/?#]|$)/i;
const WITH_PORT = /^[a-z][\w.-]*:\d{2,5}([/?#]|$)/i;
const DOMAIN = /^([\p{L}\d_-]+\.)+([a-z]{2,}|xn--[a-z\d]+|中国)\.?([/?#]|$)/iu;
const OTHER_SCHEME = /^([a-z][a-z\d+.-]*:\/\/|(about|blob|chrome|data|file|javascript|mailto|view-source):\S)/i;

const SIGN_IN = /^[^\s:@/?#]+:[^\s@/?#]*@/;

/** What a person typed as a web address; null when it is none. */
export function webAddress(typed: string): string | null {
  const text = typed.trim();
  // "name:password@example.com" is one too: a search would hand over the password.
  const place = OTHER_SCHEME.test(text) ? text : text.replace(SIGN_IN, '');
  const scheme = LOCAL.test(place) || WITH_PORT.test(place) ? 'http://' : DOMAIN.test(place) ? 'https://' : '';
  const url = /\s/.test(text) ? text : scheme + text;
  return isWebAddress(url) ? new URL(url).href : null;
}

/** The address, or a search for the words. Null for another kind of address, which no search engine should see. */
export const addressOrSearch = (typed: string): string | null =>
  webAddress(typed) ?? (OTHER_SCHEME.test(typed.trim()) ? null : searchAddress(typed));
