const LONGEST = 48;

/** An address as a link shows it: without its scheme and `www.`, and cut where it gets long. */
export function shortUrl(address: string): string {
  let text: string;
  try {
    const { host, pathname, search } = new URL(address);
    const path = `${pathname === '/' ? '' : pathname}${search}`;
    text = host.replace(/^www\./, '') + path;
    text = decodeURI(text);
  } catch {
    text = address;
  }
  return text.length > LONGEST ? `${text.slice(0, LONGEST - 1)}…` : text;
}
