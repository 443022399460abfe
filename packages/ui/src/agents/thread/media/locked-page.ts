const ASKING =
  'link, meta[http-equiv], base, iframe, frame, object, embed, fencedframe, script[type="speculationrules" i]';

/**
 * A web page's text under a content policy. That doesn't cover connections which a page only prepares, or makes for what
 * is then refused, nor where it leads by itself, though a host's name alone can carry words out. Scripts could do all this
 * too: a page that may run them belongs into a frame that can't connect.
 */
export function lockedPage(text: string, policy: string): string {
  let locked = text;
  // What is written out may be read otherwise than before.
  for (let round = 0; round < 10; round++) {
    const page = new DOMParser().parseFromString(locked, 'text/html');
    const asking = [page, ...Array.from(page.querySelectorAll('template'), ({ content }) => content)].flatMap((part) =>
      Array.from(part.querySelectorAll(ASKING)),
    );
    if (round > 0 && asking.length === 0) {
      const head = `<meta http-equiv="Content-Security-Policy" content="${policy}"><meta http-equiv="x-dns-prefetch-control" content="off">`;
      return `<!doctype html>${head}${locked}`;
    }
    for (const element of asking) element.remove();
    locked = page.documentElement.outerHTML;
  }
  return '';
}
