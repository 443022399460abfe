/*
 * Gives the HTML of a chat text its frames and link labels by replacing patterns in the string.
 * Tables and code are wrapped first, then paragraphs with a lone formula are lifted out, and last
 * come bold leads and links.
 */
import { isBareLink, shortUrl } from '@lumivane/core/text';
import { escapeHtml } from '../../../kit/typeset/index.ts';
import { decodeEntities, elementEnd, textOf } from '../html.ts';
import { copyCodeButton } from '../image-html.ts';

const rowsForStripes = 6;

const wrapTable = (table: string): string => {
  // Without a body the search gives -1, which becomes 0, so the whole table is counted.
  const body = table.slice(Math.max(0, table.indexOf('<tbody')));
  // Splitting gives one piece more than there are row tags: 6 rows make 7 pieces, less 1 is 6,
  // enough for stripes.
  const rows = body.split('<tr>').length - 1;
  return `<div class="md-tbl${rows >= rowsForStripes ? ' zebra' : ''}">${table}</div>`;
};

const codeHead = (language = ''): string =>
  `<div class="md-pre-head"><span class="md-pre-lang">${language}</span>${copyCodeButton()}</div>`;

/** Paragraphs that hold one display formula and nothing else become blocks of their own. */
function liftFormulas(html: string): string {
  const start = '<p><span class="katex-display';
  let lifted = '';
  let from = 0;
  for (let at = html.indexOf(start); at >= 0; at = html.indexOf(start, at + 1)) {
    const end = elementEnd(html, at + 3, 'span');
    // More text behind the formula keeps the paragraph: `from` stays put, so a later slice copies
    // it unchanged.
    if (!html.startsWith('</p>', end)) continue;
    lifted += `${html.slice(from, at)}<div class="md-math">${html.slice(at + 3, end)}</div>`;
    from = end + 4;
  }
  return lifted + html.slice(from);
}

/**
 * A label that merely repeats the address gives way to the short form, with the full address as
 * title; any other label stays and the short form becomes the title.
 */
function decorateLink(link: string, href: string, label: string): string {
  const target = decodeEntities(href);
  const shown = shortUrl(target);
  if (!shown) return link;
  return isBareLink(textOf(label), target)
    ? `<a href="${href}" class="md-link bare" title="${href}">${escapeHtml(shown)}</a>`
    : `<a href="${href}" class="md-link" title="${escapeHtml(shown)}">${label}</a>`;
}

/** The HTML of a conversation's text: framed tables and code, formulas and leads as blocks, links that say where they go. */
export const decorateChatHtml = (html: string): string =>
  liftFormulas(
    html
      .replace(/<table[ >][\s\S]*?<\/table>/g, wrapTable)
      .replace(
        /^<pre>(<code(?: class="language-([^"]*)")?>[\s\S]*?<\/code>)<\/pre>/gm,
        (_, code, language) => `<div class="md-pre">${codeHead(language)}<pre>${code}</pre></div>`,
      ),
  )
    .replace(/<p>(?=<strong>((?:(?!<strong>|<\/strong>|<\/p>)[\s\S])*)<\/strong><\/p>)/g, '<p class="md-lead">')
    .replace(/<a href="([^"]*)" class="md-link"[^>]*>([\s\S]*?)<\/a>/g, decorateLink);
