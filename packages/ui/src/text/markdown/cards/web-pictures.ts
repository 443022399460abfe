// The address of a web picture can carry out what its writer has read. One that ends like this is loaded on a click.
import { mt } from '@lumivane/core/i18n';
import { cardMdToHtml } from './card-html.ts';
import { liteMarkdown } from './lite.ts';

const MARK = '#load-on-click';

export const loadsOnClick = (address: string): boolean => address.endsWith(MARK);

/** The web pictures of a card's text, in any place that shows it, that would load by themselves. */
function loadingIn(text: string): Set<string> {
  const template = document.createElement('template');
  template.innerHTML = cardMdToHtml(text) + liteMarkdown(text);
  const addresses = Array.from(
    template.content.querySelectorAll<HTMLElement>('img[data-src]'),
    (image) => image.dataset.src!,
  );
  return new Set(addresses.filter((address) => /^http/i.test(address) && !loadsOnClick(address)));
}

/** The text as an agent may save it: web pictures that were not in it `before` load only when the user asks. */
export function withPicturesOnClick(text: string, before = ''): string {
  if (!/!\[|<img/i.test(text)) return text;
  const known = loadingIn(before);
  const added = loadingIn(text).difference(known);
  if (added.size === 0) return text;
  // The longest first, since one address may begin another.
  const found = [...added].sort((a, b) => b.length - a.length).map(RegExp.escape);
  const marked = text.replace(new RegExp(found.join('|'), 'g'), (address) => address + MARK);
  if (loadingIn(marked).isSubsetOf(known)) return marked;
  throw new Error(
    mt(
      '网页图片的地址要原样写，不要用转义字符',
      'Write the addresses of web pictures as they are, without escaped characters',
    ),
  );
}
