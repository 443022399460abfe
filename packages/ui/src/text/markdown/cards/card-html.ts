import { mdToHtml } from '../render.ts';

/** The HTML of a card's text, with the classes that cards are styled by and without copy buttons. */
export const cardMdToHtml = (text: string): string =>
  mdToHtml(text, { breaks: true })
    .replace(/<(ul|ol)(?=[ >])/g, '<$1 class="md-list"')
    .replace(/<input (?=[^>]*type="checkbox")/g, '<input class="md-check" ')
    .replace(/<table(?=[ >])/g, '<div class="md-table-wrap"><table class="md-table"')
    .replaceAll('</table>', '</table></div>')
    .replace(/<button [^>]*class="img-copy"[^>]*>[\s\S]*?<\/button>/g, '')
    .replace(/<pre>(?=<code)/g, '<pre class="md-code">')
    .trim();
