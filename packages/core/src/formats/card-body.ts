import type { Card } from './card.ts';

/** A text as a markdown blockquote. */
export const quoteBlock = (text: string): string =>
  text
    .split('\n')
    .map((line) => (line ? `> ${line}` : '>'))
    .join('\n');

/** The markdown link to a picture of the set, as seen from a card's file. */
export const imageLink = (image: string): string => `![](../${image})`;

const partMarker = (number: number): string => `<!-- part ${number} -->`;

/** Whether a quote that opens the body is the excerpt when nothing else tells it from the note. */
const quotesSource = (card: Pick<Card, 'kind' | 'source' | 'anchor' | 'origin'>): boolean =>
  card.kind === 'excerpt' || Boolean(card.source || card.anchor || card.origin);

/**
 * Where only the card's nature tells excerpt and note apart and would tell it wrongly,
 * an empty block marks the border.
 */
function needsEmptyBlock(card: Card): boolean {
  if (card.image || card.parts?.length) return false;
  if (card.excerpt) return !quotesSource(card);
  const blank = /^\n*/.exec(card.note)?.[0].length ?? 0;
  if (card.note[blank] !== '>') return false;
  return blank > 0 || quotesSource(card) || `${card.note}\n`.includes('\n\n\n');
}

/** The markdown under the front matter: excerpt, picture, parts and note. */
export function writeBody(card: Card): string {
  const blocks: string[] = [];
  if (card.excerpt) blocks.push(quoteBlock(card.excerpt));
  if (needsEmptyBlock(card)) blocks.push('');
  if (card.image) blocks.push(imageLink(card.image));
  card.parts?.forEach((part, index) => {
    const marker = partMarker(index + 1);
    blocks.push(part.excerpt ? `${marker}\n${quoteBlock(part.excerpt)}` : marker);
    if (part.image) blocks.push(imageLink(part.image));
  });
  if (card.note) blocks.push(card.note);
  return blocks.join('\n\n');
}

const unquote = (quote: string): string => quote.slice(quote[1] === ' ' ? 2 : 1).replace(/\n> ?/g, '\n');

/** Where the quote that begins here ends: here, when none does. */
function quoteEnd(body: string, start: number): number {
  if (body[start] !== '>') return start;
  let end = body.indexOf('\n', start);
  while (end >= 0 && body[end + 1] === '>') end = body.indexOf('\n', end + 1);
  return end < 0 ? body.length : end;
}

/** The place after the empty line between two blocks. */
function afterGap(body: string, at: number): number {
  if (body.startsWith('\n\n', at)) return at + 2;
  return body[at] === '\n' ? at + 1 : at;
}

/** A body without picture and parts, where a quote may be the excerpt or open the note. */
function readPlainBody(body: string, card: Card): void {
  const end = quoteEnd(body, 0);
  const ownQuote = quotesSource(card);
  const marked = body.startsWith('\n\n', end) && (end + 2 === body.length || body.startsWith('\n\n', end + 2));
  if (end && (ownQuote || marked)) {
    card.excerpt = unquote(body.slice(0, end));
    const next = afterGap(body, end);
    card.note = body.slice(ownQuote ? next : afterGap(body, next));
  } else {
    card.note = /^\n\n+>/.test(body) ? body.slice(2) : body;
  }
}

/** Where a line that the writer puts between blocks stands, from here on; -1 when it is gone. */
function findBlock(body: string, line: string, from: number): number {
  for (let at = from; at >= 0; at = body.indexOf(line, at + 1)) {
    const end = at + line.length;
    const alone = end === body.length || body[end] === '\n';
    if (alone && body.startsWith(line, at) && (at === from || body.startsWith('\n\n', at - 2))) return at;
  }
  return -1;
}

/** Fills in what a card's body says: the excerpt, those of the parts and the note. */
export function readBody(body: string, card: Card): void {
  if (!card.image && !card.parts?.length) {
    readPlainBody(body, card);
    return;
  }
  let at = 0;
  // Text that someone put between the blocks goes to the note.
  const loose: string[] = [];
  const stepOver = (line: string): boolean => {
    const found = findBlock(body, line, at);
    if (found < 0) return false;
    if (found > at) loose.push(body.slice(at, found - 2));
    at = found + line.length;
    return true;
  };
  const takeQuote = (start: number): string => {
    const end = quoteEnd(body, start);
    if (end > start) at = end;
    return unquote(body.slice(start, end));
  };
  const takeImage = (image: string | undefined) => {
    if (image && stepOver(imageLink(image).toWellFormed())) at = afterGap(body, at);
  };

  const excerpt = takeQuote(0);
  if (excerpt) card.excerpt = excerpt;
  if (at) at = afterGap(body, at);
  takeImage(card.image);
  card.parts?.forEach((part, index) => {
    if (!stepOver(partMarker(index + 1))) return;
    const quote = takeQuote(at + 1);
    if (quote) part.excerpt = quote;
    at = afterGap(body, at);
    takeImage(part.image);
  });
  card.note = [...loose, body.slice(at)].filter(Boolean).join('\n\n');
}
