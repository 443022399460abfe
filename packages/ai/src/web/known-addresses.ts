/** Also the names of files, so these count only as part of an address. */
const FILE_ENDING = /\.(?:md|sh|py|rs|zip|mov|cc|ps)$/;

/** The sites that people have named in a text, each without `www.`. */
export function sitesIn(text: string): string[] {
  const named = text
    .toLowerCase()
    .matchAll(/(?<![[\p{L}\d@._\-\/=&%?#]--\p{Script=Han}])(https?:\/\/|www\.)?((?:[a-z\d\-]+\.)+[a-z\d\-]{2,})/gv);
  return Array.from(named).flatMap(([, start, name = '']) =>
    start !== undefined || !FILE_ENDING.test(name) ? name.replace(/^www\./, '') : [],
  );
}

/** Whether a text holds the whole address, not just its beginning. */
function holds(text: string, address: string): boolean {
  return text
    .split(address)
    .slice(1)
    .some((rest) => /^[.,;:!?]*(?:$|[\s"'<>()[\]{}|\\^`，。；：！？、）」])/.test(rest));
}

const bare = (url: string): string => (URL.parse(url)?.href ?? url).replace(/^https?:\/\/(?:www\.)?/, '');

/** Up to a bracket that was opened before the address. */
function withinBrackets(url: string): string {
  let open = 0;
  for (const [at, sign] of Array.from(url).entries()) {
    if (sign === '(') open++;
    if (sign === ')' && --open < 0) return Array.from(url).slice(0, at).join('');
  }
  return url;
}

/** All web addresses that stand in a text. */
export const addressesIn = (text: string): string[] =>
  (text.match(/https?:\/\/(?:[^\s"'<>[\]{}|\\^`，。；：！？、）」]|'(?=\w))+/gi) ?? []).map((url) =>
    withinBrackets(url).replace(/[.,;:!?]+$/, ''),
  );

const LATER_PAGE = /(?<=[?&](?:p|pg|page|paged|seite)=|\/(?:page|seite)[/-])\d{1,3}(?=$|[&/])/i;

/** The address of the page before in a list of several, in each way in which that may be written. */
function pagesBefore(address: string): string[] {
  const number = LATER_PAGE.exec(address);
  if (!number) return [];
  const [before, after] = [address.slice(0, number.index), address.slice(number.index + number[0].length)];
  const page = Number(number[0]) - 1;
  if (String(page + 1) !== number[0] || page < 1) return [];
  const first = before.replace(/(?:([?&])\w+=|(\/)\w+[/-])$/, '$1$2');
  const rest = after.replace(/^[&/]/, '');
  return [`${before}${page}${after}`, ...(page === 1 ? [first + rest, (first + rest).replace(/[?&/]$/, '')] : [])];
}

/**
 * What others have written, or the user: no address among these says anything. One that a model has put together itself
 * may carry out what it knows, in any part of it.
 */
export function createKnownAddresses() {
  const known = new Set<string>();
  return {
    add(urls: Iterable<string>): void {
      for (const url of urls) known.add(bare(url));
    },
    /** `said` are the user's own words. */
    has(url: string, said = ''): boolean {
      const address = bare(url);
      const { hostname, pathname, search, hash, username, password } = URL.parse(url) ?? {};
      const isStart = pathname === '/' && !search && !hash && !username && !password;
      return (
        known.has(address) ||
        holds(said, address) ||
        holds(said, url.replace(/^https?:\/\/(?:www\.)?/, '')) ||
        (isStart && sitesIn(said).includes(hostname!.replace(/^www\./, ''))) ||
        pagesBefore(address).some((page) => known.has(page) || holds(said, page))
      );
    },
  };
}

export type KnownAddresses = ReturnType<typeof createKnownAddresses>;
