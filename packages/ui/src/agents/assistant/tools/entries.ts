/*
 * Proposals in the words of the review.
 */
import { type ChangeEntry, cardLabel, type QuotedPlace } from '@lumivane/ai/reading-tools';
import type { Card, CardPart } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { escapeMarkdown } from '../../../text/markdown/index.ts';
import { placeLabel, placeStatusText } from '../../library-tools/index.ts';

/**
 * Everything but the set may be missing, so addEntry can word a card that isn't a whole Card yet.
 */
type Words = Partial<Pick<Card, 'title' | 'excerpt' | 'note' | 'tags' | 'parts' | 'image' | 'source' | 'anchor'>> & {
  set: string;
};

const TITLE_LENGTH = 80;

/**
 * Compares JSON text, so the order of keys counts. A missing field and an empty string or list are
 * different.
 */
const isSame = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b);
/**
 * Makes each line a Markdown quote: 'a\nb' becomes '> a\n> b'. Empty text is returned as it is,
 * since the pattern would match there too and leave a bare '> '.
 */
const quoted = (text = '') => (text === '' ? '' : text.replace(/^/gm, '> '));
/**
 * Skips empty pieces and gives undefined when none is left, so that the row offers nothing to
 * unfold.
 */
const paragraphs = (...parts: (string | false | undefined)[]) => parts.filter(Boolean).join('\n\n') || undefined;
const tagsText = (tags: string[] = []) => escapeMarkdown(tags.map((tag) => `#${tag}`).join(' '));

function nameOf(card: Words | undefined): string {
  const title = card?.title;
  // A title of up to 80 characters goes in unescaped, so its Markdown is rendered. An empty or
  // longer one gives way to cardLabel's text, which is escaped.
  return title && title.length <= TITLE_LENGTH ? title : escapeMarkdown(cardLabel(card ?? {}));
}

/**
 * A piece without a source or an anchor is left out, so the list may be empty.
 */
const placesOf = (set: string, pieces: Pick<CardPart, 'source' | 'anchor'>[]): QuotedPlace[] =>
  pieces.flatMap(({ source, anchor }) => (source && anchor ? { set, source, anchor, label: placeLabel(anchor) } : []));

/** Whether the card knows its very sentence, not only a page. */
export const isLocated = ({ anchor }: Words): boolean =>
  anchor?.type === 'pdf' ? anchor.rects.length > 0 : anchor?.type === 'doc' && Boolean(anchor.quote);

/**
 * A card with an excerpt but no exact spot is still proposed, with a remark after its name that
 * the sentence wasn't found. Its own place comes before those of its parts, and the row's button
 * takes the first.
 */
export function addEntry(card: Words, parent: Card | undefined): ChangeEntry {
  const { set, excerpt, note, tags, image, parts = [] } = card;
  return {
    kind: 'add',
    text: nameOf(card) + (excerpt && !isLocated(card) ? tx('（没找到原句）') : ''),
    detail: paragraphs(
      quoted(excerpt),
      image && `![](${image})`,
      ...parts.map((part) => quoted(part.excerpt)),
      note,
      tagsText(tags),
      card.anchor && placeStatusText({ status: isLocated(card) ? 'found' : 'page', label: placeLabel(card.anchor) }),
      parent && tx('挂在「{parent}」下', { parent: nameOf(parent) }),
    ),
    places: placesOf(set, [card, ...parts]),
  };
}

/** Nothing when the two differ in nothing. */
export function editEntry(before: Card, after: Card): ChangeEntry | undefined {
  // Compared by position: if [a, b] becomes [a, c, b], both c and b count as new. Dropping the
  // last part leaves this empty, yet the field still counts as changed below.
  const newParts = (after.parts ?? []).filter((part, at) => !isSame(part, before.parts?.[at]));
  // The third item is the new text for the detail. Where it is undefined, as for the colour, the
  // field is only named in the heading; an empty string is shown as cleared.
  const fields: [field: keyof Card, label: string, shown?: string][] = [
    ['title', tx('标题'), after.title ?? ''],
    ['excerpt', tx('摘录'), quoted(after.excerpt)],
    ['parts', tx('合并段'), paragraphs(...newParts.map((part) => quoted(part.excerpt)))],
    ['note', tx('笔记'), after.note],
    ['tags', tx('标签'), tagsText(after.tags)],
    ['color', tx('颜色')],
    ['anchor', tx('原文位置')],
    ['image', tx('图片')],
  ];
  const changed = fields.filter(([field]) => !isSame(before[field], after[field]));
  if (changed.length === 0) return undefined;
  const what = changed.map(([, label]) => label).join(tx('、'));
  return {
    kind: 'edit',
    text: tx('「{name}」：{what}', { name: nameOf(before), what }),
    detail: paragraphs(
      ...changed.map(([, label, shown]) => shown !== undefined && `**${label}**\n\n${shown || tx('（清空）')}`),
    ),
    places: placesOf(after.set, [...(isSame(before.anchor, after.anchor) ? [] : [after]), ...newParts]),
  };
}

/**
 * Either card may be undefined, in which case nameOf labels an empty one. There is no detail and
 * no place, so the row gets neither button.
 */
export const moveEntry = (card: Card | undefined, parent: Card | undefined): ChangeEntry => ({
  kind: 'move',
  text: tx('把「{name}」挪到「{parent}」下', { name: nameOf(card), parent: nameOf(parent) }),
});

/**
 * Expects the card itself first, then those below it. Three cards give n = 2 and two bullets in
 * the detail; a card alone gives n = 0 and the shorter wording.
 */
export function deleteEntry([card, ...below]: (Card | undefined)[]): ChangeEntry {
  const [name, n] = [nameOf(card), below.length];
  return {
    kind: 'delete',
    text: n > 0 ? tx('删除「{name}」和它下面的 {n} 张', { name, n }) : tx('删除「{name}」', { name }),
    detail: paragraphs(quoted(card?.excerpt), card?.note, below.map((each) => `- ${nameOf(each)}`).join('\n')),
  };
}
