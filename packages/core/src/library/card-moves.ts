import {
  type Card,
  type CardHead,
  type CardPart,
  cardKey,
  cardPath,
  cardToMarkdown,
  type MindMap,
  newId,
} from '../formats/index.ts';
import { tx } from '../i18n/index.ts';
import { withMovedSources } from './citations.ts';
import { VaultError } from './errors.ts';
import { record, revert } from './history.ts';
import type { LibraryState } from './library-state.ts';
import { cardsShown, changeNodes } from './map-tree.ts';
import { EditOverlay } from './overlay.ts';
import { baseName, parentOf } from './paths.ts';
import { bringPictures } from './pictures.ts';
import { isGone, isThere } from './reading.ts';
import { namesakesOf } from './steps-aside.ts';
import type { UndoStep, VaultPatch } from './types.ts';
import { writePatches } from './writing.ts';

/** Where cards went, by their former keys. */
export type MovedCards = ReadonlyMap<string, string>;

/** What else belongs to cards that go from one set to another, as changes of the library's files. */
export type Companions = (
  vault: LibraryState,
  set: string,
  target: string,
  moved: { cards: MovedCards; sources: ReadonlyMap<string, string> },
) => Promise<VaultPatch[]>;

/** The card with links to where other cards are now. */
export function withLinksTo(card: Card, moved: MovedCards): Card {
  const now = (key: string) => moved.get(key) ?? key;
  return card.links
    ? { ...card, links: card.links.map((link) => ({ ...link, to: now(link.to), v: now(link.v) })) }
    : card;
}

/** Has all maps and cards name the cards by their new keys. */
export function renameCards(overlay: EditOverlay, moved: MovedCards): void {
  for (const card of overlay.cardsLinkedTo(new Set(moved.keys()))) overlay.putCard(withLinksTo(card, moved));
  const now = (key: string) => moved.get(key) ?? key;
  const follow = (map: MindMap) =>
    changeNodes(map, (node) => (moved.has(node.card) ? { ...node, card: now(node.card) } : node));
  for (const map of overlay.allMaps()) {
    const after = follow(map);
    if (after !== map) overlay.putMap(after);
  }
}

/** Gives cards another set, each as `cards` has it there by its former key. Maps go on showing them. */
function placeCards(vault: LibraryState, overlay: EditOverlay, cards: ReadonlyMap<string, Card>): MovedCards {
  const moved = new Map<string, string>();
  for (const [former, card] of cards) {
    const there = overlay.card(cardKey(card));
    // A copied set has cards with the same ids, and a move that was cut off may have left this very card.
    const isSame = there && cardToMarkdown(there) === cardToMarkdown(card);
    const placed = there && !isSame ? { ...card, id: newId() } : card;
    if (!isSame) overlay.putCard(placed);
    overlay.deleteCard(former);
    moved.set(former, cardKey(placed));
  }
  renameCards(overlay, moved);
  for (const [from, to] of moved) vault.whereabouts.noteCard(from, to);
  return moved;
}

const piecesOf = (card: CardHead): (CardHead | CardPart)[] => [card, ...(card.parts ?? [])];

/** The source that a card was cut from, if it is the only one. */
function onlySource(card: CardHead): string | undefined {
  const [first, ...others] = piecesOf(card).flatMap(({ source }) => source ?? []);
  return others.every((path) => path === first) ? first : undefined;
}

/** The cards of a set that were cut from this source and from no other. */
const cardsOf = (vault: LibraryState, set: string, source: string): Card[] =>
  [...vault.cards.values()].filter((card) => card.set === set && onlySource(card) === source);

/**
 * The names by which a set's own cards know their source. Such a card goes along when its source leaves the set, so one
 * whose source isn't there was cut from a deleted one.
 */
export const namesQuoted = (vault: LibraryState, set: string): string[] =>
  vault.known
    .cardsOf(set)
    .flatMap((card) => onlySource(card) ?? [])
    .map(baseName);

/** Each card as it is in the other set, with its pictures there. `copy` is what lies there of it already. */
export async function cardsThere(
  vault: LibraryState,
  cards: readonly Card[],
  target: string,
  sources: ReadonlyMap<string, string> = new Map(),
  copy?: Card,
): Promise<Map<string, Card>> {
  const there = new Map<string, Card>();
  for (const card of cards) {
    const brought = await bringPictures(vault, card, target, copy);
    there.set(cardKey(card), { ...(withMovedSources(brought, sources) ?? brought), set: target });
  }
  return there;
}

/** What others have written in the cards that this window has yet to hear of. */
export const lookAtCards = (vault: LibraryState, cards: readonly CardHead[]): Promise<void> =>
  vault.reloadPaths(cards.map(cardPath));

interface Place {
  set: string;
  path: string;
}

/**
 * What changes with a source that goes to another set. Cards that were cut from it alone go along. One that was also cut
 * from others stays with them, and remembers where its first piece came from.
 */
export async function cardsFollowing(vault: LibraryState, from: Place, to: Place): Promise<VaultPatch[]> {
  await lookAtCards(vault, cardsOf(vault, from.set, from.path));
  const namesakes = namesakesOf(vault, from.set, [from.path]);
  const own = cardsOf(vault, from.set, from.path).filter((card) => !namesakes.has(cardKey(card)));
  const sources = new Map([[from.path, to.path]]);
  const there = await cardsThere(vault, own, to.set, sources);
  const overlay = new EditOverlay(vault);
  const moved = placeCards(vault, overlay, there);
  for (const card of overlay.allCards()) {
    if (namesakes.has(cardKey(card))) continue;
    const { source, anchor, origin, ...rest } = card;
    if (origin?.set === from.set && origin.source === from.path)
      overlay.putCard({ ...card, origin: { ...origin, set: to.set, source: to.path } });
    else if (card.set === from.set && source === from.path)
      overlay.putCard({ ...rest, origin: { set: to.set, source: to.path, ...(anchor && { anchor }) } });
  }
  return [...overlay.toPatches(), ...(await companionsOf(vault, from.set, to.set, moved, sources))];
}

function placeOf(file: string): Place {
  const end = file.indexOf('/');
  return { set: file.slice(0, end), path: file.slice(end + 1) };
}

/** For the trash, which may be empty, and tells no less then. */
const isMissing = async (vault: LibraryState, path: string): Promise<boolean> => !(await isThere(vault.fs, path));

/**
 * Undo or redo, with the cards that others have cut since then from a source that moves. Where others have moved it on, it
 * stays there with its cards.
 */
export async function revertWithCards(vault: LibraryState, redo: boolean, seen: number): Promise<UndoStep | undefined> {
  const next = (redo ? vault.redoStack : vault.undoStack).at(-1);
  // One that has failed on the way may have moved the source already.
  for (const { kind, key, before, after } of (next && !vault.steps.halfway.has(next) && next.patches) || []) {
    const path = kind === 'move' ? ((redo ? before : after) as string) : key;
    // What was written in a deleted source is undone in the trash, until that is emptied.
    const isTrashed = path.startsWith('.trash/');
    const isLost =
      kind === 'move'
        ? await (isTrashed ? isMissing(vault, path) : isGone(vault.fs, path))
        : isTrashed && (await isMissing(vault, parentOf(path)));
    if (!isLost) continue;
    vault.skipStep(redo);
    throw new VaultError(tx('找不到原文：{path}', { path: kind === 'move' ? path : baseName(path) }));
  }
  const step = await revert(vault, redo, seen);
  for (const { kind, before, after } of step?.patches ?? []) {
    if (kind !== 'move') continue;
    const [from, to] = (redo ? [before, after] : [after, before]).map((file) => placeOf(file as string));
    await writePatches(vault, await cardsFollowing(vault, from!, to!));
    vault.announce();
  }
  return step;
}

const companions = new Set<Companions>();

/** Has what belongs to cards go with them to another set. */
export const registerCompanions = (find: Companions): unknown => companions.add(find);

export async function companionsOf(
  vault: LibraryState,
  set: string,
  target: string,
  cards: MovedCards,
  sources: ReadonlyMap<string, string> = new Map(),
): Promise<VaultPatch[]> {
  if (cards.size === 0) return [];
  return (await Promise.all([...companions].map((find) => find(vault, set, target, { cards, sources })))).flat();
}

/** Whether the card can leave its set: nothing there shows it any more, and its source doesn't lie there. */
const canLeave = (vault: LibraryState, card: Card): boolean =>
  !piecesOf(card).some(({ source }) => source) &&
  !vault.allMaps().some((map) => map.set === card.set && cardsShown(map).has(cardKey(card)));

/**
 * Cards that have found a place in a map of another set belong to that one from now on, unless their own set still needs
 * them. This joins the step `after` which they came there.
 */
export async function adoptCards(
  vault: LibraryState,
  keys: Iterable<string>,
  target: string,
  after: UndoStep,
): Promise<void> {
  const strays = () =>
    [...keys].flatMap((key) => {
      const card = vault.cards.get(key);
      return card && card.set !== target && canLeave(vault, card) ? card : [];
    });
  await lookAtCards(vault, strays());
  const cards = strays();
  if (cards.length === 0 || vault.lastChange !== after) return;
  const there = await cardsThere(vault, cards, target);
  const overlay = new EditOverlay(vault);
  const moved = placeCards(vault, overlay, there);
  const patches = overlay.toPatches();
  for (const set of new Set(cards.map((card) => card.set)))
    patches.push(...(await companionsOf(vault, set, target, moved)));
  await record(vault, { ...after, patches }, (previous) => previous === after);
}
