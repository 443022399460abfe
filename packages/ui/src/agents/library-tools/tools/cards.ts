/*
 * Adds, changes, moves and deletes cards and their map nodes for an agent, and answers with a text
 * on how it went. Loose arguments are first resolved into keys and, for new cards, into a tree of
 * `CardSpec`. Locating quotes is awaited next, and only then does a synchronous callback given to
 * `editLibrary` write to the overlay. The library can change during those awaits, so the callbacks
 * look up maps, nodes and cards again through the overlay. What a reader has seen of a card is
 * noted after adding and updating, which lets a later update refuse to overwrite text the reader
 * has not read.
 */
import { type Card, cardKey, isRecord, type MapNode, newId } from '@lumivane/core/formats';
import { mt, tx } from '@lumivane/core/i18n';
import {
  createCard,
  deleteNode,
  type EditOverlay,
  findNode,
  insertNodes,
  moveNode as moveNodeIn,
  topmostNodes,
} from '@lumivane/core/library';
import { linkWebPictures } from '../../../text/markdown/index.ts';
import { cardMention, resolveCard, resolveNodeRef } from '../card-lookups.ts';
import { newsIn, noteKnownCard, type Replaced } from '../known-cards.ts';
import { type Args, cardOf, editLibrary, library, mapOf } from '../library.ts';
import { givenSet, resolveColor, resolveMapRef } from '../lookups.ts';
import {
  applyPartExcerpts,
  excerptOf,
  type Placement,
  parsePlace,
  placedFields,
  placeMoreQuotes,
  placementReport,
  placeQuote,
  type QuotePlace,
  quoteNotFound,
} from '../quotes.ts';
import { cardBrief, mapMention, outlineLines } from '../texts.ts';
import { countArg, cut, firstOf, lines, listArg, requiredList, textArg } from '../wording.ts';

const MOST_CARDS = 500;
const DEEPEST = 50;
const MOST_MISSES = 30;

/** A card that is about to be made. */
export interface CardSpec {
  /**
   * Chosen while parsing, because `placeQuote` needs the id before the card itself exists.
   */
  id: string;
  fields: Pick<Card, 'title' | 'excerpt' | 'note' | 'color' | 'tags'>;
  place?: QuotePlace;
  /**
   * Stays unset until `placeCardQuotes` has run, and for good when the card has no `place`.
   */
  placement?: Placement;
  children: CardSpec[];
}

/**
 * One leading `#` is dropped before duplicates are removed, so `#law` and `law` give a single tag.
 * The first occurrence decides the order, and empty tags vanish.
 */
const tagsArg = (tags: unknown): string[] => [
  ...new Set(
    listArg(tags)
      .map((tag) => textArg(tag).replace(/^#/, ''))
      .filter(Boolean),
  ),
];

/**
 * A title has to stay on one line: each line break, with the blanks around it, becomes one space.
 * An empty title becomes undefined, so that callers can test for it.
 */
const titleArg = (title: unknown): string | undefined => textArg(title).replace(/\s*\n\s*/g, ' ') || undefined;

const mapToChange = (args: Args): string => resolveMapRef(args.map, givenSet(args.set, 'change'), 'change');

/**
 * Turns the given cards into specs, calling itself for the children. Nothing is written here, so
 * an error in a deeply nested card leaves the library as it was.
 */
export function parseSpecs(cards: unknown[], source: string, path = 'cards', depth = 1): CardSpec[] {
  // Every card recurses once more, even with no children. The length test lets a card on level 50
  // pass with an empty list, and only a real card on level 51 throws.
  if (cards.length > 0 && depth > DEEPEST)
    throw new Error(mt(`卡片最多嵌套 ${DEEPEST} 层`, `Cards can be nested ${DEEPEST} levels deep at most`));
  return cards.map((card, index) => {
    // Anything that is not a record, such as a plain string, is taken as the title of a card
    // without other fields.
    const args = isRecord(card) ? card : { title: card };
    const own = parsePlace(args);
    // The shared source is only a default: `own` is spread last, so a source in it wins.
    const place = own && source ? { source, ...own } : own;
    const fields = {
      title: titleArg(args.title),
      excerpt: linkWebPictures(textArg(args.excerpt)) || place?.quote,
      note: linkWebPictures(textArg(args.note)),
      color: resolveColor(args.color),
      tags: tagsArg(args.tags),
    };
    // Grows with the nesting, so an error can name the exact card, for example
    // `cards[1].children[0]`.
    const at = `${path}[${index}]`;
    if (!fields.title && !fields.excerpt && !fields.note)
      throw new Error(
        mt(
          `${at} 是空的：至少要有 title、excerpt、quote 或 note`,
          `${at} is empty: it needs a title, excerpt, quote or note`,
        ),
      );
    return {
      id: newId(),
      fields,
      place,
      children: parseSpecs(listArg(args.children), source, `${at}.children`, depth + 1),
    };
  });
}

/**
 * Lists each parent before its children. The list holds the same objects as the tree, which
 * matters: what `placeCardQuotes` writes to a spec through the list is what `makeNodes` later
 * reads through the tree.
 */
const flatten = (specs: CardSpec[]): CardSpec[] => specs.flatMap((spec) => [spec, ...flatten(spec.children)]);

/** Locates the quotes of the cards, and tells the model how that went. */
async function placeCardQuotes(specs: CardSpec[], set: string): Promise<string> {
  const counts = { found: 0, page: 0, none: 0 };
  const misses: string[] = [];
  for (const spec of specs) {
    if (!spec.place) continue;
    // Must be done before `makeNodes` runs, which takes both the anchor and the final excerpt from
    // the spec.
    spec.placement = await placeQuote(set, spec.place, spec.id);
    spec.fields.excerpt = excerptOf(spec.place, spec.placement);
    const { status, why = quoteNotFound() } = spec.placement;
    // A quote on a web page has its own status but is reported among the found ones; `counts` has
    // no key for it.
    counts[status === 'web' ? 'found' : status]++;
    const { title, excerpt, note } = spec.fields;
    if (status === 'page' || status === 'none') misses.push(`${cut(title || excerpt || note, 20)}: ${why}`);
  }
  const { found, page, none } = counts;
  return lines(
    found + page + none > 0 &&
      mt(
        `原文定位：${found} 张找到了原句，${page} 张只记了页码，${none} 张没有记位置`,
        `Source locations: ${found} quote(s) found, ${page} recorded by page only, ${none} not recorded`,
      ),
    ...firstOf(misses, MOST_MISSES),
    misses.length > 0 &&
      mt(
        '这些卡片已经建好了。要补上位置，从 app_read_source 的文字里逐字复制原句，用 app_update_card 传 quote、source 和 page。',
        'These cards were made all the same. To locate one, copy its quote verbatim from app_read_source and pass quote, source and page to app_update_card.',
      ),
  );
}

/**
 * Creates the cards in the overlay and returns the nodes that show them. Nothing hangs in the map
 * until the caller passes the result to `insertNodes`.
 */
const makeNodes = (overlay: EditOverlay, set: string, specs: CardSpec[]): MapNode[] =>
  specs.map(({ id, fields, placement, children }) => {
    // A card with excerpt text or a located anchor is an excerpt; one with just a title or note is
    // a topic.
    const kind = fields.excerpt || placement?.anchor ? 'excerpt' : 'topic';
    const card = createCard(overlay, { ...fields, ...placedFields(placement), id, set, kind });
    return { node: newId(), card: cardKey(card), children: makeNodes(overlay, set, children) };
  });

export async function addCards(args: Args, reader: string): Promise<string> {
  const key = mapToChange(args);
  const { set, root } = mapOf(key);
  // Without `parent_node` the new cards go under the root. Only the node's id is kept, since the
  // node is resolved again inside the edit.
  const parent = textArg(args.parent_node) ? resolveNodeRef(mapOf(key), args.parent_node).node : root.node;
  const trees = parseSpecs(requiredList(args.cards, 'cards'), textArg(args.source));
  const specs = flatten(trees);
  const n = specs.length;
  // Nested cards count too: 10 cards with 49 children each make 500 and pass, and one more is
  // refused. The test stands before the quotes are located, so an oversized call does not wait for
  // that.
  if (n > MOST_CARDS)
    throw new Error(
      mt(
        `一次最多添加 ${MOST_CARDS} 张卡片，分几次添加`,
        `At most ${MOST_CARDS} cards can be added at once; use several calls`,
      ),
    );

  const located = await placeCardQuotes(specs, set);
  const nodes = await editLibrary(tx('添加 {n} 张卡片', { n }), (overlay) => {
    const map = mapOf(key, overlay);
    // The user may have deleted it while the quotes were looked for.
    const { node } = resolveNodeRef(map, `node:${parent}`);
    // Takes `trees`, not the flat `specs`; with the flat list, nested cards would be made a second
    // time.
    const made = makeNodes(overlay, set, trees);
    overlay.putMap(insertNodes(map, node, made));
    return made;
  });
  // The reader supplied these texts, so they are noted as known; the cards are read back from the
  // library in the form in which they were saved.
  for (const { id } of specs) noteKnownCard(reader, library().card(`${set}/${id}`));
  return lines(
    mapMention(mapOf(key)),
    mt(`已在 node:${parent} 下添加 ${n} 张卡片：`, `Added ${n} card(s) under node:${parent}:`),
    ...outlineLines(nodes),
    located,
  );
}

/** The fields of a card that the arguments replace. */
export function changedFields(args: Args, { excerpt = '', note }: Card): Partial<Card> {
  // Null counts as not given, but an empty string counts as given and clears the field. The key is
  // then present even if its value is undefined, and `updateCard` relies on that when it counts
  // the keys and tests them with `in`.
  const isGiven = (name: string) => args[name] !== undefined && args[name] !== null;
  return {
    ...(isGiven('title') && { title: titleArg(args.title) }),
    ...(isGiven('excerpt') && { excerpt: linkWebPictures(textArg(args.excerpt), excerpt) || undefined }),
    ...(isGiven('note') && { note: linkWebPictures(textArg(args.note), note) }),
    ...(isGiven('color') && { color: resolveColor(args.color) }),
    ...(isGiven('tags') && { tags: tagsArg(args.tags) }),
  };
}

export async function updateCard(args: Args, reader: string): Promise<string> {
  const key = resolveCard(args.card, givenSet(args.set, 'change'));
  const former = cardOf(key);
  const { id, set, source, anchor } = former;
  const fields = changedFields(args, former);
  const [place, appended] = [parsePlace(args), linkWebPictures(textArg(args.append_note))];
  // `part_excerpts` rewrites parts that exist, whereas `more_quotes` only adds new ones. The
  // difference matters below, where just the former can lose text.
  const replacesParts = listArg(args.part_excerpts).length > 0;
  const hasParts = listArg(args.more_quotes).length > 0 || replacesParts;
  if (Object.keys(fields).length === 0 && !place && !appended && !hasParts)
    throw new Error(mt('没有给要改的字段', 'No field to change was given'));

  // The card's present source serves as the default, so a quote can be given without repeating the
  // source.
  const placement = place && (await placeQuote(set, { source, ...place }, id));
  // Further quotes are looked for in the source where the main quote was placed, if there was one,
  // and otherwise in the card's own.
  const more = await placeMoreQuotes(set, args.more_quotes, placement?.source ?? source);
  let news: Replaced[] = [];
  const card = await editLibrary(tx('修改卡片'), (overlay) => {
    const before = cardOf(key, overlay);
    news = newsIn(reader, before);
    // Only fields that are replaced whole can lose unread text. If the note changed since the last
    // reading, a new `note` is refused, while `append_note` alone goes through because it keeps
    // what is there.
    const lost = news.filter((field) => field in fields || (field === 'parts' && replacesParts)).join(', ');
    if (lost)
      throw new Error(
        mt(
          `没有改：这张卡片的 ${lost} 在你上次读过之后又变了，整个替换会丢掉新写的内容。先用 app_read_cards 再读一遍。`,
          `Not changed: the ${lost} of this card changed after you last read it, and what is new would be lost. Read it again with app_read_cards first.`,
        ),
      );
    // Later spreads win: the stored card, then the given fields, then the new location. Starting
    // from `before` and not from `former` keeps changes saved while the quotes were located.
    const changed: Card = { ...before, ...fields, ...placedFields(placement), updated: new Date().toISOString() };
    // A quote fills the excerpt only when none is left; an existing or newly given excerpt stays.
    if (!changed.excerpt && place?.quote) changed.excerpt = excerptOf(place, placement);
    // Runs after the spread, so `note` and `append_note` can come together: "A" and "B" give "A",
    // a blank line and "B". With no note, the appended text stands alone.
    if (appended) changed.note = [changed.note, appended].filter(Boolean).join('\n\n');
    const parts = [...(applyPartExcerpts(before.parts, args.part_excerpts) ?? []), ...more.parts];
    if (parts.length > 0) changed.parts = parts;
    overlay.putCard(changed);
    return changed;
  });
  noteKnownCard(reader, library().card(key), news);
  // The report names the reading assistant's tools.
  const report = placementReport(placement, more.missed, more.found)
    .replace(' read_page', ' app_read_source')
    .replace(' update_card', ' app_update_card');
  const kept = placement?.status === 'none' && anchor ? mt('\n原来的位置没有变。', '\nIts former location stays.') : '';
  return mt(`已修改 card:${id} `, `Changed card:${id} `) + cardBrief(card) + report + kept;
}

export async function moveNode(args: Args): Promise<string> {
  const key = mapToChange(args);
  const moved = await editLibrary(tx('移动节点'), (overlay) => {
    const map = mapOf(key, overlay);
    const [node, parent] = [resolveNodeRef(map, args.node), resolveNodeRef(map, args.parent_node)];
    const position = countArg(args.position);
    const now = findNode(map, node.node);
    // The library counts the siblings as they stand before the move.
    const countsItself = position !== undefined && now?.parent === parent && position - 1 > now.index;
    moveNodeIn(overlay, key, node.node, parent.node, position && position - (countsItself ? 0 : 1));
    return { node, parent };
  });
  const [what, under] = [moved.node, moved.parent].map(
    ({ node, card }) => `node:${node} ${cardBrief(library().card(card))}`,
  );
  return lines(mapMention(mapOf(key)), mt(`已把 ${what} 移到 ${under} 下面`, `Moved ${what} under ${under}`));
}

export async function deleteNodes(args: Args): Promise<string> {
  const key = mapToChange(args);
  const deleted = await editLibrary(tx('删除卡片'), (overlay) => {
    const map = mapOf(key, overlay);
    const nodes = requiredList(args.nodes, 'nodes').map((reference) => resolveNodeRef(map, reference));
    // Compared as objects: `resolveNodeRef` has to return the nodes of this very `map`.
    if (nodes.includes(map.root)) throw new Error(tx('根节点不能删除'));
    // A chosen node below another chosen one goes with it, and deleting it separately would look
    // for a node that is gone. Hence `n` counts only the topmost nodes.
    const tops = topmostNodes(map, new Set(nodes.map(({ node }) => node)));
    for (const { node } of tops) deleteNode(overlay, key, node);
    // Null in the overlay marks a card that this edit removes. `cardOf` is called without the
    // overlay on purpose: the library still holds the card until the edit is done, so it can be
    // named in the report.
    const cards = [...overlay.cards].filter(([, card]) => card === null).map(([gone]) => cardMention(cardOf(gone)));
    return { n: tops.length, cards };
  });
  const { n, cards } = deleted;
  return lines(
    mapMention(mapOf(key)),
    mt(
      `已删除 ${n} 个节点和它们的下级；${cards.length} 张不再出现在任何脑图里的卡片也一起删除了（app_undo 可以撤销）。`,
      `Deleted ${n} node(s) with all below them, and the ${cards.length} card(s) that no map shows any more (app_undo takes it back).`,
    ),
    ...firstOf(cards, MOST_MISSES),
  );
}
