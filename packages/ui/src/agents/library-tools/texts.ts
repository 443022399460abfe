/*
 * The library as text for a model.
 */
import { type Card, type CardAnchor, type CardHead, type MapNode, type MindMap, mapKey } from '@lumivane/core/formats';
import { mt } from '@lumivane/core/i18n';
import { baseName, cardsShown } from '@lumivane/core/library';
import { RELATION_KINDS } from '@lumivane/core/relations';
import { cleanErrorText } from '../../frame/app/index.ts';
import { useSplitStore } from '../../library/reading/index.ts';
import { relationCardTitle, resolveCard } from './card-lookups.ts';
import { noteKnownCard } from './known-cards.ts';
import { cardHeadOf, cardOf, library, mapOf, setName } from './library.ts';
import { cut, lines, listed, quoted, textArg } from './wording.ts';

const missing = () => mt('（卡片已丢失）', '(card missing)');
const picture = () => mt('[图片]', '[image]');

/**
 * Minutes don't roll over into hours and fractions of a second are dropped: 75.9 gives 1:15 and
 * 3725 gives 62:05.
 */
const clock = (seconds: number): string =>
  `${Math.floor(seconds / 60)}:${String(Math.floor(seconds % 60)).padStart(2, '0')}`;

/** The page or the time; empty for other places. */
function shortPlace(anchor: CardAnchor | undefined): string {
  if (anchor?.type === 'pdf') return `p.${anchor.page}`;
  if (anchor?.type !== 'media') return '';
  // Compared with undefined, so that an end of 0 would still count as a range.
  return anchor.t2 === undefined ? clock(anchor.t) : `${clock(anchor.t)}–${clock(anchor.t2)}`;
}

/** A place in words. */
export function placeLabel(anchor: CardAnchor | undefined): string {
  // Anchors count sections from 0, while readers and tools count from 1, so section 0 reads as
  // section 1. NaN marks every anchor that isn't in a document and sends it on to the page or
  // time.
  const section = anchor?.type === 'doc' ? Number(anchor.section) + 1 : Number.NaN;
  return Number.isNaN(section) ? shortPlace(anchor) : mt(`第 ${section} 节`, `section ${section}`);
}

/**
 * One line for a card: its title, then its excerpt, then the remark in brackets, with empty pieces
 * left out. The picture placeholder appears only when there is no excerpt. The remark is a
 * callback because a missing card has nothing to take it from.
 */
function described(card: Card | undefined, excerptLength: number, remark: (card: Card) => string | undefined): string {
  if (!card) return missing();
  const { title, excerpt, image } = card;
  const last = remark(card);
  return [
    title && `「${cut(title, 40)}」`,
    excerpt ? cut(excerpt, excerptLength) : image && picture(),
    last && `(${last})`,
  ]
    .filter(Boolean)
    .join(' ');
}

export const cardBrief = (card: Card | undefined): string => described(card, 70, ({ anchor }) => shortPlace(anchor));

/** A map with the key by which tools take it. The chat finds in this what a call's chip opens. */
export const mapMention = (map: MindMap): string =>
  mt(`脑图「${map.title}」（map: ${mapKey(map)}）`, `Map "${map.title}" (map: ${mapKey(map)})`);

/**
 * Lists a parent before its children, two spaces deeper per level. A node whose card is gone keeps
 * its line, so its id can still be used in a call.
 */
export const outlineLines = (nodes: readonly MapNode[], depth = 0): string[] =>
  nodes.flatMap(({ node, card, children }) => [
    `${'  '.repeat(depth)}- node:${node} card:${baseName(card)} ${described(library().card(card), 50, ({ color }) => color)}`,
    ...outlineLines(children, depth + 1),
  ]);

export function mapOutlineText(key: string): string {
  const map = mapOf(key);
  // Starts one level in, so that the free cards stand indented under their heading, which is left
  // out when there are none.
  const floats = outlineLines(map.floats ?? [], 1);
  const heading = mt('独立卡片（不连在主干上）：', 'Free-floating cards (not connected to the main tree):');
  return [mapMention(map), ...outlineLines([map.root]), ...(floats.length > 0 ? [heading] : []), ...floats].join('\n');
}

function cardText(key: string): string {
  const { id, set, title, excerpt, parts = [], image, note, tags, color, source, anchor } = cardOf(key);
  const field = (zh: string, en: string, value: string | undefined) =>
    value && mt(`${zh}：${value}`, `${en}: ${value}`);
  // Looks through the maps of all sets, not just the card's own, since the answer must also say
  // when no map shows the card.
  const maps = library()
    .allMaps()
    .filter((map) => cardsShown(map).has(key));
  return lines(
    mt(`## card:${id}（集合 ${setName(set)}）`, `## card:${id} (collection ${setName(set)})`) +
      (title ? ` ${quoted(title)}` : ''),
    field('摘录', 'Excerpt', excerpt),
    ...parts.map((part, at) => {
      // A part without an excerpt is shown as a picture, so it keeps its line and the numbering of
      // the merged parts has no gaps. That number is the index by which applyPartExcerpts picks a
      // part.
      const file = part.source ? mt(`（${baseName(part.source)}）`, ` (${baseName(part.source)})`) : '';
      return field(`合并段 ${at + 1}`, `Merged part ${at + 1}`, (part.excerpt || picture()) + file);
    }),
    image && mt('（含一张图片）', '(includes an image)'),
    field('笔记', 'Note', note),
    tags.length > 0 && field('标签', 'Tags', listed(tags)),
    field('颜色', 'Color', color),
    field('出处', 'Source', source && `${baseName(source)} ${placeLabel(anchor)}`.trim()),
    field(
      '脑图',
      'Maps',
      maps.length > 0 ? listed(maps.map((map) => map.title)) : mt('（不在任何脑图里）', '(not in any map)'),
    ),
  );
}

/** A card in full, which the reader then knows. For a reference that names none, the reason stands in its place. */
export function cardDetailText(reader: string, reference: unknown, set?: string): string {
  // The failure becomes text under a heading with the given reference, so one bad reference
  // doesn't cost the caller the other cards.
  try {
    const key = resolveCard(reference, set);
    noteKnownCard(reader, library().card(key));
    return cardText(key);
  } catch (error) {
    return `## ${textArg(reference)}\n${cleanErrorText(error)}`;
  }
}

/** The link at this index of a card, with the id by which `app_relate` takes it. */
export function relationLine(key: string, index: number): string {
  const vault = library();
  const card = cardHeadOf(key);
  const { to, v, st } = card.links?.[index] ?? { to: '', v: '' };
  const nameOf = (one: CardHead | undefined) => (one ? cut(one.title || one.excerpt || '', 30) : missing());
  const [target, own] = [nameOf(vault.known.card(to)), nameOf(card)];
  const title = relationCardTitle(vault.known.card(v));
  // A relation is either one of the built-in kinds, which has its own label, or a card whose title
  // serves as the label.
  const label = RELATION_KINDS.get(v)?.label() ?? mt(`「${title}」（关系卡片）`, `"${title}" (relation card)`);
  const stage = st ? mt(` · 阶段 ${st}`, ` · stage ${st}`) : '';
  const sentence = mt(`「${target}」是「${own}」的${label}`, `"${target}" is the ${label} of "${own}"`);
  // The number in the id counts from 1, so index 0 ends in #1. The id must stay free of spaces and
  // be followed by some, because targets cuts it off at the first gap.
  return `link:${card.id}#${index + 1}  ${sentence}${stage}`;
}

/** What the other panes of split reading show of a set; empty when there are none. */
export function splitViewLine(set: string): string {
  const split = useSplitStore.getState();
  // The focused pane is left out, and a split that belongs to another set counts as none.
  const others = split.on && split.set === set ? split.panes.filter(({ id }) => id !== split.focus) : [];
  const items = others.flatMap(({ id, source }) => {
    if (source === null) return [];
    // A pane with no recorded pages falls back to a count of 0 and is then listed by name alone,
    // without a position.
    const [name, { page = 0, count = 0 } = {}] = [baseName(source), split.pages[id]];
    return count > 0 ? mt(`${name}（第 ${page} 页或节）`, `${name} (page or section ${page})`) : name;
  });
  return items.length > 0 ? mt(`分屏里另外开着：${listed(items)}`, `Also open in split view: ${listed(items)}`) : '';
}
