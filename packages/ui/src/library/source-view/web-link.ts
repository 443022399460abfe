import { isRecord, parseJson } from '@lumivane/core/formats';

export interface WebLink {
  title: string;
  address: string;
  /** The site's name. */
  site: string;
}

/** What a `.weblink` file says; null when it names no page of the web. */
export function parseWebLink(text: string): WebLink | null {
  const file = parseJson(text);
  if (!isRecord(file) || typeof file.url !== 'string') return null;
  const url = URL.parse(file.url);
  if (url?.protocol !== 'https:' && url?.protocol !== 'http:') return null;
  const title = typeof file.title === 'string' ? file.title.trim() : '';
  return { title, address: url.href, site: url.hostname.replace(/^www\./, '') };
}
