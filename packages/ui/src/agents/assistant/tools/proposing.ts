/*
 * The tools that change cards. Each only adds to the conversation's proposals, or corrects one of them.
 */
import {
  type AddCard,
  type Change,
  type ChangeEntry,
  fingerprint,
  type Proposal,
  subtreeCards,
} from '@lumivane/ai/reading-tools';
import { type Card, cardKey, type MapNode, type MindMap, newId } from '@lumivane/core/formats';
import { mt, tx } from '@lumivane/core/i18n';
import { type EditOverlay, findNode, isInSubtree } from '@lumivane/core/library';
import { linkWebPictures } from '../../../text/markdown/index.ts';
import { dropProposalPictures, proposalsOf, proposalsSettled, setProposals } from '../../chat/index.ts';
import {
  applyPartExcerpts,
  asKnown,
  type CardSpec,
  cardBrief,
  changedFields,
  countArg,
  excerptOf,
  holdPictures,
  library,
  normalizeCardRef,
  noteProposedCard,
  parsePlace,
  parseSpecs,
  placedFields,
  placeMoreQuotes,
  placementReport,
  placeQuote,
  resolveCard,
  resolveNodeRef,
  textArg,
} from '../../library-tools/index.ts';
import { type CardToolCall, draftFor, mapKeyFor } from './call.ts';
import { addEntry, deleteEntry, editEntry, isLocated, moveEntry } from './entries.ts';

const MOST_PROPOSALS = 300;

const proposal = (change: Change, entry: ChangeEntry): Proposal => ({ id: newId(), entry, selected: true, change });

/**
 * The limit is checked before anything is stored, so a call adds its whole batch or nothing: with
 * 298 waiting, a card with two children makes 301, and the list stays at 298.
 */
function propose(key: string, ...added: Proposal[]): void {
  const all = [...proposalsOf(key), ...added];
  if (all.length > MOST_PROPOSALS)
    throw new Error(
      mt(
        '待确认的提议太多了：先停下，请用户过目',
        'Too many proposals are waiting: stop here and let the user review them',
      ),
    );
  setProposals(key, all);
}

/**
 * Replaces fields in place. The proposal keeps its id, its position in the list and, unless given,
 * its selected state.
 */
const revise = (key: string, id: string, fields: Partial<Proposal>): void =>
  setProposals(
    key,
    proposalsOf(key).map((each) => (each.id === id ? { ...each, ...fields } : each)),
  );

/**
 * Resolves against the draft, so a node that is merely proposed can be named too. Callers may use
 * `map!` afterwards, because a missing map has thrown here.
 */
function nodeIn(map: MindMap | undefined, reference: unknown, draft: EditOverlay): MapNode {
  if (!map) throw new Error(mt('这个集合还没有脑图', 'This collection has no map yet'));
  try {
    return resolveNodeRef(map, reference, draft);
  } catch (error) {
    // The shared resolver's message names a tool of another set; the model must be sent to the one
    // it can call.
    throw new Error((error as Error).message.replace('app_map_outline', 'view_map'));
  }
}

/**
 * The card that a new node hangs under. A parent that is missing or not in the map falls back to
 * the root's card, and a map that the draft does not know gives undefined.
 */
const cardAt = (draft: EditOverlay, { map = '', parent }: AddCard): Card | undefined => {
  const shown = draft.map(map);
  return shown && draft.card((findNode(shown, parent ?? '')?.node ?? shown.root).card);
};

/**
 * Collects the card and its nested children first and proposes them in one go at the end. If a
 * quote or a child throws on the way, no proposal has been stored.
 */
export async function createCard(call: CardToolCall): Promise<string> {
  const { key, set, args } = call;
  const draft = draftFor(key);
  // In a collection without a map, a key is made up for one that is yet to be created. A parent
  // given in that case fails in `nodeIn`, as there is no map to find it in.
  const map = mapKeyFor(call, draft) ?? `${set}/${newId()}`;
  const parent = textArg(args.parent) ? nodeIn(draft.map(map), args.parent, draft).node : undefined;
  const [top] = parseSpecs([args], textArg(args.source));
  const added: Proposal[] = [];
  const replies: string[] = [];

  // Awaits one card after the other, so a parent's proposal stands before those of its children,
  // an order that `withdraw` relies on. `above` must be passed for children: their parent is not
  // in the draft yet, and `cardAt` would name the root instead.
  const add = async (spec: CardSpec, at: Pick<AddCard, 'parent' | 'position'>, above?: Card): Promise<void> => {
    const { id, fields, place } = spec;
    const placement = place && (await placeQuote(set, place, id));
    // `more_quotes` is an argument of the call itself and so belongs to the top card; children get
    // an empty list.
    const more = await placeMoreQuotes(set, spec === top ? args.more_quotes : [], placement?.source);
    // Either a quoted text or a found place in the source makes the card an excerpt; with neither
    // it is a topic.
    const kind = fields.excerpt || placement?.anchor ? 'excerpt' : 'topic';
    const excerpt = excerptOf(place, placement) ?? fields.excerpt;
    // Order matters in this spread: what was found in the source wins over the fields of the spec,
    // and id, set and kind win over both.
    const made = { ...fields, excerpt, ...placedFields(placement), parts: more.parts, id, set, kind, created: '' };
    const card = holdPictures(made);
    const change: AddCard = { kind: 'add', card, node: newId(), map, ...at };
    added.push(proposal(change, addEntry(card, above ?? cardAt(draft, change))));
    replies.push(
      `- node:${change.node} card:${id} ${cardBrief(card)}${placementReport(placement, more.missed, more.found)}`,
    );
    for (const child of spec.children) await add(child, { parent: change.node }, card);
  };
  // The model counts from 1 and the change from 0, so 1 becomes 0. Without a position it stays
  // undefined.
  const position = countArg(args.position);
  await add(top!, { parent, position: position && position - 1 });
  propose(key, ...added);
  return [mt('已提议，等用户确认：', 'Proposed, waiting for the user:'), ...replies].join('\n');
}

/** A card that is only proposed is found by its id or title, before those of the library. */
function cardToUpdate({ key, set, args }: CardToolCall): string {
  const reference = normalizeCardRef(args.card);
  const cards = proposalsOf(key).flatMap(({ change }) => (change.kind === 'add' ? change.card : []));
  const byId = cards.find((card) => card.id === reference || cardKey(card) === reference);
  if (byId) return cardKey(byId);
  // A title counts when exactly one proposed card bears it and no card of the collection does. Two
  // proposed cards of the same title, or one proposed and one in the library, are left to
  // `resolveCard`.
  const [only, second] = cards.filter(({ title }) => title === reference);
  const hasNamesake = () =>
    library()
      .known.cardsOf(set)
      .some(({ title }) => title === reference);
  return only && !second && !hasNamesake() ? cardKey(only) : resolveCard(args.card, set);
}

/**
 * Works in two phases. First the quotes are looked up, which takes time; then the draft and the
 * proposals are read afresh and changed without another await, so nothing can come between reading
 * and storing. The result goes into the card's waiting proposal if there is one, otherwise into a
 * new edit.
 */
export async function updateCard(call: CardToolCall): Promise<string> {
  const { key, args } = call;
  const target = cardToUpdate(call);
  const former = draftFor(key).card(target)!;
  const { set, source } = former;
  const fields = changedFields(args, former);
  const [place, appended] = [parsePlace(args), linkWebPictures(textArg(args.append_note))];
  // A cut-out gets a name of its own: the card's present picture stays until the change is applied.
  const placement = place && (await placeQuote(set, { source, ...place }, newId()));
  const more = await placeMoreQuotes(set, args.more_quotes, placement?.source ?? source);
  // A function rather than a value, because the card it applies to is chosen after the wait.
  // Corrected parts keep their place and new ones follow; an empty list becomes undefined. A quote
  // fills the excerpt just when none is set.
  const changed = (card: Card): Card => {
    const parts = [...(applyPartExcerpts(card.parts, args.part_excerpts) ?? []), ...more.parts];
    const next = { ...card, ...fields, ...placedFields(placement), parts: parts.length > 0 ? parts : undefined };
    if (!next.excerpt && place?.quote) next.excerpt = excerptOf(place, placement);
    return holdPictures({ ...next, note: [next.note, appended].filter(Boolean).join('\n\n') }, card);
  };

  // The user may have reviewed the list while the quotes were looked for.
  await proposalsSettled(key);
  // Must not reuse the draft from the start of the call, which may describe proposals that have
  // since been applied or taken back.
  const draft = draftFor(key);
  const earlier = proposalsOf(key).find(
    ({ change }) =>
      (change.kind === 'add' && cardKey(change.card) === target) ||
      (change.kind === 'edit' && cardKey(change.after) === target),
  );
  // The card was there at the start, but its proposal may have gone during the wait.
  if (!draft.card(target)) throw new Error(tx('卡片不存在：{card}', { card: target }));
  let after: Card;
  if (earlier?.change.kind === 'add') {
    const proposed = draft.card(target)!;
    // An excerpt that could not be found gives way to the quote that corrects it.
    const isCorrected = placement?.status === 'found' && place?.quote && !isLocated(proposed);
    // Clearing the excerpt is what lets `changed` take it from the new quote.
    after = changed(isCorrected ? { ...proposed, excerpt: undefined } : proposed);
    revise(key, earlier.id, {
      change: { ...earlier.change, card: after },
      entry: addEntry(after, cardAt(draft, earlier.change)),
    });
  } else {
    // A second edit builds on `after` of the first but keeps its `before`, so the entry shows the
    // whole difference from the library's card. For a title changed from A to B and then to C, it
    // compares A with C.
    const pending = earlier?.change.kind === 'edit' ? earlier.change : undefined;
    const before = pending?.before ?? asKnown(key, library().card(target)!);
    after = changed(pending?.after ?? before);
    const entry = editEntry(before, after);
    // No difference and no earlier edit: the list stays as it is. With an earlier edit, no
    // difference means that the new one undid it, and that proposal is removed below.
    if (!entry && !earlier)
      return (
        mt('卡片已经是这样了，没有提议改动。', 'The card is like that already; nothing was proposed.') +
        placementReport(placement, more.missed, more.found)
      );
    const change: Change = { kind: 'edit', before, after };
    if (!earlier) propose(key, proposal(change, entry!));
    else if (entry) revise(key, earlier.id, { change, entry });
    else
      setProposals(
        key,
        proposalsOf(key).filter((each) => each !== earlier),
      );
    noteProposedCard(key, before, after);
  }
  const head = mt('已提议修改，等用户确认：', 'Change proposed, waiting for the user: ');
  return `${head}card:${after.id} ${cardBrief(after)}${placementReport(placement, more.missed, more.found)}`;
}

export function moveNode(call: CardToolCall): string {
  const { key, args } = call;
  const draft = draftFor(key);
  const mapKey = mapKeyFor(call, draft) ?? '';
  const map = draft.map(mapKey);
  // Both nodes come from the same draft map, so they can be compared by identity with its root and
  // with the present parent.
  const [node, parent] = [nodeIn(map, args.node, draft), nodeIn(map, args.parent, draft)];
  if (node === map!.root) throw new Error(tx('根节点不能移动'));
  if (isInSubtree(node, parent.node)) throw new Error(tx('不能移到自己的子节点下'));
  // Counted from 1 among the siblings after the move. For a node at index 1 that stays under its
  // parent, wanted place 3 gives 3, as the node itself still takes up a slot; wanted place 1 gives
  // 0.
  const wanted = countArg(args.position);
  const now = findNode(map!, node.node)!;
  // The library counts the siblings as they stand before the move.
  const position = wanted && wanted - (now.parent === parent && wanted - 1 > now.index ? 0 : 1);
  const entry = moveEntry(draft.card(node.card), draft.card(parent.card));
  propose(key, proposal({ kind: 'move', map: mapKey, node: node.node, parent: parent.node, position }, entry));
  return mt('已提议，等用户确认：', 'Proposed, waiting for the user: ') + entry.text;
}

/** Takes back the proposal of a node, and all that builds on it. */
function withdraw(key: string, node: string): string {
  // One pass is enough because a parent's addition stands before its children's. Withdrawing A,
  // with B added under A and C moved to B, takes all three: B joins `nodes` before the move is
  // looked at. Edits stay, since they name a card and no node.
  const nodes = new Set([node]);
  const gone = proposalsOf(key).filter(({ change }) => {
    if (change.kind === 'edit') return false;
    const builds = nodes.has(change.node) || (change.kind !== 'delete' && nodes.has(change.parent ?? ''));
    if (builds && change.kind === 'add') nodes.add(change.node);
    return builds;
  });
  setProposals(
    key,
    proposalsOf(key).filter((each) => !gone.includes(each)),
  );
  dropProposalPictures(gone);
  return mt(`已撤回 ${gone.length} 项提议。`, `Withdrew ${gone.length} proposal(s).`);
}

export function deleteNode(call: CardToolCall): string {
  const { key, args } = call;
  const draft = draftFor(key);
  const mapKey = mapKeyFor(call, draft) ?? '';
  const node = nodeIn(draft.map(mapKey), args.node, draft);
  if (node === draft.map(mapKey)!.root) throw new Error(tx('根节点不能删除'));
  // A node that is itself just a proposal is taken back instead of getting a deletion on top.
  if (proposalsOf(key).some(({ change }) => change.kind === 'add' && change.node === node.node))
    return withdraw(key, node.node);
  const going = subtreeCards(node);
  // A card may go as it is now, or with a proposed edit applied.
  const versions = going.flatMap((card) => [draft.card(card), library().card(card)].flatMap((each) => each ?? []));
  // Equal fingerprints fall together in the Set, so a card with a proposed edit adds two and one
  // whose versions are equal adds one.
  const cards = [...new Set(versions.map((card) => fingerprint(asKnown(key, card))))];
  const entry = deleteEntry(going.map((card) => draft.card(card)));
  propose(key, proposal({ kind: 'delete', map: mapKey, node: node.node, cards }, entry));
  return mt('已提议，等用户确认：', 'Proposed, waiting for the user: ') + entry.text;
}
