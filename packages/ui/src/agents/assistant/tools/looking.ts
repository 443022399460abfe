/*
 * Answers the assistant's requests to look at things: pages of a source, searches in sources and
 * cards, the full text of cards, and the mind map. The arguments come as the model wrote them, so
 * they go through the argument and reference helpers before the library is asked. Results are
 * text, or a reply that can carry a picture. The map view also lists the conversation's waiting
 * proposals, with the node and card ids that later calls can refer to.
 */
import type { Proposal } from '@lumivane/ai/reading-tools';
import type { ToolReply } from '@lumivane/core/channels';
import { type Card, mapKey } from '@lumivane/core/formats';
import { mt } from '@lumivane/core/i18n';
import { useAppStore } from '../../../frame/app/index.ts';
import { proposalsOf } from '../../chat/index.ts';
import {
  cardDetailText,
  countArg,
  findCardsText,
  library,
  lines,
  listed,
  mapOutlineText,
  readingSourceRef,
  readSource,
  requiredArg,
  requiredList,
  resolveCard,
  textArg,
} from '../../library-tools/index.ts';
import { loadCardAttachment } from '../composer/card-pictures.ts';
import { type CardToolCall, draftFor, mapKeyFor } from './call.ts';

const MOST_CARDS = 30;
const OUTLINE_LENGTH = 40_000;

/**
 * Without a page argument the page open in the app counts, but just when the app shows the same
 * source of the same set; otherwise page 1. A missing `to` becomes the page itself, so one page is
 * read.
 */
export function readPage({ set, args }: CardToolCall) {
  const source = readingSourceRef(set, textArg(args.source));
  const open = useAppStore.getState();
  const page = countArg(args.page) ?? (open.set === set && open.source === source ? open.page : 1);
  return readSource({ set, source, page, to: countArg(args.to) ?? page, image: args.image, offset: args.offset });
}

export const searchSource = ({ set, args }: CardToolCall) =>
  readSource({
    set,
    source: readingSourceRef(set, textArg(args.source)),
    find: requiredArg(args.query, 'query'),
    page: args.page,
  });

/**
 * `set` comes after the spread, so a `set` among the arguments cannot lead to another collection.
 * The cut phrase names a tool that the assistant's table does not have.
 */
export const searchCards = ({ set, args }: CardToolCall): string =>
  findCardsText({ ...args, set }).replace(/(，或用|, or) app_search_notes/, '');

function cardOrNone(reference: unknown, set: string): Card[] {
  try {
    return [library().card(resolveCard(reference, set))!];
  } catch {
    // The reply says why.
    return [];
  }
}

export async function readCards({ key, set, args }: CardToolCall): Promise<ToolReply> {
  const asked = requiredList(args.cards, 'cards');
  const references = asked.slice(0, MOST_CARDS);
  const cards = references.flatMap((reference) => cardOrNone(reference, set));
  const texts = references.map((reference) => cardDetailText(key, reference, set));
  if (asked.length > MOST_CARDS)
    texts.push(
      mt(
        `（一次最多读 ${MOST_CARDS} 张，后面的没有读）`,
        `(at most ${MOST_CARDS} cards at a time; the rest were not read)`,
      ),
    );
  // The picture depends on how many cards were asked for, not on how many were found. With two or
  // more, nothing is loaded and `image` stays undefined.
  const [image] = asked.length === 1 ? (await loadCardAttachment(library(), cards)).images : [];
  return { ok: true, text: texts.join('\n\n'), image };
}

function proposalLine({ change, entry }: Proposal): string {
  if (change.kind !== 'add') return `- ${change.kind}: ${entry.text}`;
  const parent = change.parent ? ` (parent node:${change.parent})` : '';
  return `- add: node:${change.node} card:${change.card.id} ${entry.text}${parent}`;
}

function outline(key: string): string {
  const text = mapOutlineText(key);
  if (text.length <= OUTLINE_LENGTH) return text;
  const rest = mt(
    '……（脑图太大，后面的没有列出；用 search_cards 找卡片）',
    '… (the map is too large to list whole; find cards with search_cards)',
  );
  // Cuts at a line break so that no node's line is split: with breaks at 39,980 and 40,050, the
  // text ends at 39,980.
  return lines(text.slice(0, text.lastIndexOf('\n', OUTLINE_LENGTH)), rest);
}

export function viewMap(call: CardToolCall): string {
  const key = mapKeyFor(call, draftFor(call.key)) ?? '';
  const others = library()
    .mapsOf(call.set)
    .filter((map) => mapKey(map) !== key)
    .map(({ title }) => title);
  // These are the proposals of the whole conversation, whichever map they belong to.
  const waiting = proposalsOf(call.key).map(proposalLine);
  return lines(
    library().map(key)
      ? outline(key)
      : mt(
          '这个集合还没有脑图；应用第一张卡片时会建一张。',
          'This collection has no map yet; one is made when the first card is applied.',
        ),
    others.length > 0 && mt(`别的脑图：${listed(others)}`, `Other maps: ${listed(others)}`),
    waiting.length > 0 && mt('你的提议，还没有应用：', 'Your proposals, not applied yet:'),
    ...waiting,
  );
}
