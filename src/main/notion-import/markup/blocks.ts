/*
 * Converts Notion's block markup to markdown by recursion over lines that carry a depth. The
 * converter cuts the lines into blocks: a container element runs to its closing tag, while a text
 * block takes the deeper lines after it as children. Both convert their inner lines first and then
 * wrap the result as a callout, list item, quote or heading. Text within a block is left to the
 * inline converter.
 */
import { ATTRIBUTES, attribute, collectBlock, elements, type Line, linesOf } from './elements.ts';
import { link, notionInline, type Resolver } from './inline.ts';

const CALLOUTS: [kind: string, icons: RegExp, colours?: RegExp][] = [
  ['warning', /[⚠🚧☢☣]/u, /yellow|orange/],
  ['danger', /[❗‼🚨⛔🛑❌]/u, /red/],
  ['tip', /[💡✨🌟⭐]/u],
  ['info', /[ℹ📌📎]/u, /blue/],
  ['success', /[✅✔☑]/u, /green/],
  ['question', /[❓🤔]/u],
];

const CONTAINER = new RegExp(
  `^<(table|callout|details|columns|column|synced_block|synced_block_reference|meeting-notes|summary|notes|transcript)${ATTRIBUTES}>`,
);
const LEAF = new RegExp(`^<(empty-block|table_of_contents|breadcrumb|unknown|embed|bookmark)${ATTRIBUTES}/?>`);
const LIST_ITEM = /^(?:[-*+]|\d+[.)]) /;

/**
 * The first row that matches by icon or colour wins, so the order of the table counts: 💡 on red_bg
 * gives danger, which stands before tip.
 */
export const calloutKind = (icon: string, colour: string): string =>
  CALLOUTS.find(([, icons, colours]) => icons.test(icon) || colours?.test(colour))?.[0] ?? 'note';

export function notionTable(markup: string, resolver: Resolver, indent = ''): string[] {
  const rows = [...markup.matchAll(elements('tr'))].map(([, , , row = '']) =>
    [...row.matchAll(elements('td|th'))].map(([, , , cell = '']) => notionInline(cell, resolver, true).trim()),
  );
  // At least one column, and shorter rows are filled up to the widest.
  const width = rows.reduce((most, row) => Math.max(most, row.length), 1);
  const line = (cell: (column: number) => string) =>
    `${indent}| ${Array.from({ length: width }, (_, column) => cell(column)).join(' | ')} |`;
  const lines = rows.map((row) => line((column) => row[column] || ' '));
  const separator = line(() => '---');
  // Markdown needs the separator under the first row, so that row becomes the header whatever the
  // markup says.
  return lines.length > 0 ? lines.toSpliced(1, 0, separator) : [];
}

/**
 * The second step trims lines that hold nothing but the prefix, so a blank line under "> " becomes
 * ">". Lines with text keep the two trailing spaces of a hard break.
 */
const prefixed = (text: string, prefix: string) => text.replace(/^/gm, prefix).replace(/^([> ]*?) +$/gm, '$1');
const quoted = (...parts: string[]) => prefixed(parts.filter(Boolean).join('\n'), '> ');

/** A toggle becomes a callout that is folded. */
const folded = (title: string, body: string) => quoted(`[!note]- ${title.replaceAll('\n', ' ')}`.trim(), body);

/** The lines between an element's tags, with what shares a line with them. */
function contentOf(lines: Line[], name: string, opening: string): Line[] {
  // Text right after the opening tag gets the depth of the line below it. Left shallower, it would
  // take the following lines as its children.
  const depth = lines[1]?.depth ?? 0;
  return lines
    .map((line, at) => (at === 0 ? { depth, text: line.text.slice(opening.length) } : line))
    .map((line, at) => (at === lines.length - 1 ? { ...line, text: line.text.replace(`</${name}>`, '') } : line))
    .filter(({ text }) => text.trim());
}

function container([opening, name = '', attributes = '']: string[], lines: Line[], resolver: Resolver): string {
  const inner = contentOf(lines, name, opening ?? '');
  // Joined again because rows and cells may span lines.
  if (name === 'table') return notionTable(inner.map(({ text }) => text).join('\n'), resolver).join('\n');
  if (name === 'callout') {
    const kind = calloutKind(attribute(attributes, 'icon'), attribute(attributes, 'color'));
    return quoted(`[!${kind}]`, convert(inner, resolver));
  }
  // Columns, synced blocks and the like leave just their content.
  if (name !== 'details') return convert(inner, resolver);
  const title = /^<summary>(.*)<\/summary>\s*$/.exec(inner[0]?.text ?? '')?.[1];
  return folded(notionInline(title ?? '', resolver), convert(inner.slice(title === undefined ? 0 : 1), resolver));
}

function textBlock(text: string, children: string, resolver: Resolver): string {
  const [, leaf, attributes = ''] = LEAF.exec(text) ?? [];
  const url = attribute(attributes, 'url') || attribute(attributes, 'src');
  // What could not be brought over stays reachable.
  const own = leaf ? url && link(attribute(attributes, 'alt') || url, url) : notionInline(text, resolver);
  // Two spaces before a newline make it a line break in markdown.
  const broken = own.replaceAll('\n', '  \n');
  const marker = LIST_ITEM.exec(own)?.[0];
  if (marker) {
    // Children line up with the item's text: three spaces under "1. ", two under "- ".
    const indent = ' '.repeat(marker.length);
    // A nested list may follow directly, but other content needs a blank line to be a paragraph of
    // its own.
    const below = children && `${LIST_ITEM.test(children) ? '\n' : '\n\n'}${prefixed(children, indent)}`;
    return broken.replaceAll('\n', `\n${indent}`) + below;
  }
  if (/^>( |$)/.test(own)) return quoted([broken.slice(2), children].filter(Boolean).join('\n\n'));
  if (own.startsWith('▶ ')) return folded(own.slice(2), children);
  // A heading ends with its line, so breaks become spaces. Its children follow unindented, and a
  // toggle's sign is dropped.
  const heading = /^▶?(#{1,6} .*)/s.exec(own)?.[1]?.replaceAll('\n', ' ');
  return [heading ?? broken, children].filter(Boolean).join('\n\n');
}

function convert(lines: Line[], resolver: Resolver): string {
  // Code and math become empty strings, so tags quoted there open or close nothing, while the
  // indexes still match those of the lines.
  const markup = lines.map(({ text, verbatim }) => (verbatim ? '' : text));
  /** Of what a child encloses, only its first line may stand deeper. */
  const endOfBlock = (at: number) => {
    const name = CONTAINER.exec(markup[at] ?? '')?.[1];
    return name ? collectBlock(markup, at, name).last : at;
  };
  let result = '';
  let afterItem = false;
  for (let at = 0; at < lines.length; at++) {
    const { text, depth, verbatim } = lines[at] as Line;
    const first = at;
    const opening = CONTAINER.exec(markup[at] ?? '');
    let block = text;
    if (opening) {
      at = collectBlock(markup, first, opening[1] ?? '').last;
      block = container(opening, lines.slice(first, at + 1), resolver);
    } else if (!verbatim) {
      // A child that is a container is taken whole, since its inner lines may stand at depth 0, as
      // the rows of an indented table do.
      while ((lines[at + 1]?.depth ?? -1) > depth) at = endOfBlock(at + 1);
      block = textBlock(text, convert(lines.slice(first + 1, at + 1), resolver), resolver);
    }
    // Skipped before afterItem changes, so an empty block between two items doesn't split their
    // list.
    if (!block) continue;
    const isItem = LIST_ITEM.test(block);
    result += (result && (isItem && afterItem ? '\n' : '\n\n')) + block;
    afterItem = isItem;
  }
  return result;
}

/** A page's content as markdown. In Notion's markup every line is a block of its own. */
export const notionMarkdown = (markup: string, resolver: Resolver): string => convert(linesOf(markup), resolver);
