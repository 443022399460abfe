/*
 * Turns cards into words for a model, with the pictures to send along. `cardAttachment` gives each
 * card an equal share of the length and hands one `images` list through `cardBlock` to
 * `attachImage`, so earlier cards claim picture places first. Within a card, `fieldsOf` sets the
 * order in which fields use up the share, and `clipAtBoundary` shortens those that don't fit.
 * `cardsAsText` is a shorter form with fixed cuts and no shared budget.
 */
import { type Card, type CardHead, type CardPart, cardKey } from '@lumivane/core/formats';
import { mt, tx } from '@lumivane/core/i18n';
import { baseName } from '@lumivane/core/library';

/** Lengths are in UTF-16 units. */
export const CARD_ATTACH = { maxCards: 10, perCard: 6000, total: 24_000, maxImages: 6 };

export interface CardImage {
  set: string;
  path: string;
}

export interface CardAttachment {
  /** For the model. */
  text: string;
  /** For the composer's chip. */
  label: string;
  images: CardImage[];
  shown: number;
  total: number;
}

const LABEL_LENGTH = 24;

const cardRef = (card: Card) => `card:${cardKey(card)}`;
const cutTo = (text: string, most: number) => (text.length > most ? `${text.slice(0, most)}…` : text);

/** A card in a few plain words. */
export function cardLabel({
  title,
  excerpt,
  note,
  image,
}: Pick<Card, 'title' | 'excerpt' | 'image'> & { note?: string }) {
  // An escaped mark keeps its character through `$1`, while bare markup vanishes because `$1` is
  // empty there: `\*a\* **b**` becomes `*a* b`. The early cut to 400 bounds the work on a long
  // excerpt.
  const words = (title || excerpt || note || '').slice(0, 400).replace(/\\([!-/:-@[-`{-~])|[*_`#>]/g, '$1');
  // Spreading splits by code points, so the cut at `LABEL_LENGTH` can't halve a surrogate pair.
  const characters = [...words.replace(/\s+/g, ' ').trim()];
  if (characters.length === 0) return image ? tx('图片') : tx('空卡片');
  return characters.slice(0, LABEL_LENGTH).join('') + (characters.length > LABEL_LENGTH ? '…' : '');
}

/** The source's file name and the place in it; empty without a source. */
function sourceLocation({ source, anchor }: Pick<CardPart, 'source' | 'anchor'>): string {
  if (!source) return '';
  const name = baseName(source);
  if (anchor?.type === 'pdf') return `${name} p.${anchor.page}`;
  if (anchor?.type !== 'media') return name;
  // `t` counts seconds: 125.7 gives 2:05. Minutes run on past the hour, so 3700 gives 61:40.
  return `${name} ${Math.floor(anchor.t / 60)}:${String(Math.floor(anchor.t % 60)).padStart(2, '0')}`;
}

/** Where the formula begins that is still open at the text's end; -1 when there is none. */
function openFormula(text: string): number {
  // An even number of pieces means an odd number of `$$`, so the last one is still open: `a $$x`
  // splits in two and gives 2.
  if (text.split('$$').length % 2 === 0) return text.lastIndexOf('$$');
  // Blanks in place of the pairs keep the positions.
  const dollars = [...text.replaceAll('$$', '  ').matchAll(/(?<!\\)\$/g)];
  // Escaped dollars are not counted. In `cost $x$ and $y` the third dollar has no partner, so its
  // index, 13, is returned.
  return dollars.length % 2 === 1 ? dollars.at(-1)!.index : -1;
}

/** Cuts a text at a line end, a blank or a full stop near the limit, and never inside a formula. */
export function clipAtBoundary(text: string, limit: number): string {
  if (text.length <= limit) return text;
  // The slice may end on the first half of a surrogate pair, which is dropped.
  let cut = text.slice(0, limit).replace(/[\ud800-\udbff]$/, '');
  const boundary = Math.max(...['\n', ' ', '。'].map((mark) => cut.lastIndexOf(mark)));
  // A boundary too far forward would waste text: with a limit of 1000, one at 700 is used and one
  // at 500 is ignored.
  if (boundary > 0.6 * limit) cut = cut.slice(0, boundary);
  const open = openFormula(cut);
  if (open >= 0) cut = cut.slice(0, open);
  // The notice comes on top of `limit`, so callers must leave room for it.
  return cut.trimEnd() + mt(`…（已截断，原文共 ${text.length} 字）`, `… (truncated; ${text.length} characters in all)`);
}

function fieldsOf(card: Card): { label: string; body?: string; image?: string }[] {
  const parts = (card.parts ?? []).map((part, index) => {
    const place = sourceLocation(part);
    const label = mt(
      `合并段 ${index + 1}${place && `（原文 ${place}）`}：`,
      `Merged part ${index + 1}${place && ` (source ${place})`}: `,
    );
    return { label, body: part.excerpt, image: part.image };
  });
  const fields = [
    { label: mt('标题：', 'Title: '), body: card.title },
    { label: mt('摘录：', 'Excerpt: '), body: card.excerpt },
    { label: mt('卡片主图', 'Main image'), image: card.image },
    ...parts,
    { label: mt('笔记：', 'Note: '), body: card.note },
    { label: mt('标签：', 'Tags: '), body: card.tags.join(mt('、', ', ')) },
  ];
  return fields.filter(({ body, image }) => body || image);
}

/**
 * The order of the checks matters: a failed picture takes no place, and one already in the list
 * counts as attached even when the list is full.
 */
function attachImage(image: CardImage, images: CardImage[], failed: ReadonlySet<string>): string {
  if (failed.has(`${image.set}/${image.path}`)) return mt('（图片读取失败）', ' (image failed to load)');
  if (!images.some(({ set, path }) => set === image.set && path === image.path)) {
    if (images.length >= CARD_ATTACH.maxImages) return mt('（图片未附上）', ' (image not attached)');
    images.push(image);
  }
  return mt('（图片已附上）', ' (image attached)');
}

/** One card within `budget` characters. Its pictures are added to `images` while there is room. */
export function cardBlock(
  card: Card,
  header: string,
  images: CardImage[],
  budget: number,
  failed: ReadonlySet<string>,
) {
  // One field gets at most half the budget, or 600 if that is more, so a long excerpt leaves room
  // for the note.
  const cap = Math.max(600, Math.floor(budget / 2));
  const lines = [header];
  let used = header.length;
  let truncated = false;
  for (const { label, body = '', image } of fieldsOf(card)) {
    // The 40 held back go to the truncation notice and the picture mark.
    const room = budget - used - label.length - 40;
    let text = clipAtBoundary(body, cap);
    // Only a lack of room counts here. A field that `cap` alone shortened carries its own notice,
    // and the fields after it still follow.
    truncated = room < 60 || text.length > room;
    if (room < 60) break;
    // Clips `body` again, not `text`, so the notice gives the full length and appears once.
    if (truncated) text = clipAtBoundary(body, room);
    const mark = image && attachImage({ set: card.set, path: image }, images, failed);
    const line = label + [text, mark].filter(Boolean).join(' ');
    lines.push(line);
    used += line.length + 1;
    if (truncated) break;
  }
  if (truncated) lines.push(mt('（后面的内容已截断）', '(the rest is truncated)'));
  return lines.join('\n');
}

/** Cards as the head of a prompt. `failed` names pictures that could not be read, each as set, slash and path. */
export function cardAttachment(cards: readonly Card[], failed: ReadonlySet<string> = new Set()): CardAttachment {
  const shown = cards.slice(0, CARD_ATTACH.maxCards);
  // One to four cards get 6000 each, five get 4800, ten get 2400. `Math.max` avoids a division by
  // zero when no card is given.
  const budget = Math.floor(Math.min(CARD_ATTACH.perCard, CARD_ATTACH.total / Math.max(1, shown.length)));
  const images: CardImage[] = [];
  const n = cards.length;
  const blocks = shown.map((card, index) => {
    const place = sourceLocation(card);
    const named = cardRef(card) + (place && mt(`，原文 ${place}`, `, source ${place}`));
    const header =
      n > 1 ? `【${index + 1}】${named}` : mt(`我选中了这张卡片（${named}）：`, `I selected this card (${named}):`);
    return cardBlock(card, header, images, budget, failed);
  });
  if (n > 1) {
    const k = shown.length;
    const only = k < n ? mt(`（只附上前 ${k} 张）`, ` (only the first ${k} are attached)`) : '';
    blocks.unshift(mt(`我选中了这 ${n} 张卡片${only}：`, `I selected these ${n} cards${only}:`));
  }
  return { text: blocks.join('\n\n'), label: cardsLabel(cards), images, shown: shown.length, total: n };
}

export function cardsLabel(cards: readonly CardHead[]): string {
  const label = cards[0] ? cardLabel(cards[0]) : '';
  return cards.length > 1 ? tx('{label} 等 {n} 张', { label, n: cards.length }) : label;
}

/** Cards in short, without pictures. */
export function cardsAsText(cards: readonly Card[], excerptLimit = 700): string {
  const textOf = (card: Card) => {
    const [excerpt, note] = [card.excerpt?.trim(), card.note.trim()];
    return [
      mt(`[卡片 ${cardRef(card)}]`, `[Card ${cardRef(card)}]`) + (card.title ? ` ${card.title}` : ''),
      excerpt && mt('摘录：', 'Excerpt: ') + cutTo(excerpt, excerptLimit),
      note && mt('笔记：', 'Note: ') + cutTo(note, 300),
    ]
      .filter(Boolean)
      .join('\n');
  };
  return cards.map(textOf).join('\n\n');
}
