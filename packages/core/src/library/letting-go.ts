import { type Card, type CardHead, cardPath, textsOfCard } from '../formats/index.ts';
import { type ItemRef, letTextGo, readHead, reloadItem } from './items.ts';
import type { LibraryState } from './library-state.ts';
import { cardsShown } from './map-tree.ts';
import { setOf } from './paths.ts';
import { MOST_TEXTS } from './read-parts.ts';
import { allPatches, setsOf } from './steps-aside.ts';
import type { VaultPatch } from './types.ts';

export interface Limits {
  /** So many characters may the texts of closed sets have. */
  texts: number;
  /** In milliseconds, how long a set stays that somebody has asked for. */
  rest: number;
  /** Whether sets stay that an undo needs. It would read them again, and not know what others have changed since. */
  history: boolean;
}

const USUAL: Limits = { texts: MOST_TEXTS, rest: 5 * 60_000, history: true };
/** A window can't answer while they go. */
const CARDS_AT_ONCE = 1000;

const lengthOf = (card: Card): number => textsOfCard(card).reduce((sum, text) => sum + text.length, 0);

/** The sets of what is still to be written, and of what can be undone. */
function setsInUse(vault: LibraryState, unwritten: readonly VaultPatch[], history: boolean): Set<string> {
  const patches = history ? [...allPatches(vault), ...unwritten] : unwritten;
  const sets = new Set(patches.flatMap((patch) => setsOf(vault, patch)));
  const steps = history ? [...vault.undoStack, ...vault.redoStack] : [];
  for (const { renamed } of steps) if (renamed) sets.add(setOf(renamed.file));
  // What is here of them may be in no file.
  for (const path of vault.missed) sets.add(setOf(path));
  for (const key of vault.beingWritten) for (const card of [key, vault.presentCard(key)]) sets.add(setOf(card));
  return sets;
}

/** Tells whether there is more to let go. */
export function letGo(
  vault: LibraryState,
  shown: ReadonlySet<string>,
  unwritten: readonly VaultPatch[],
  { texts, rest, history }: Limits = USUAL,
): boolean {
  if (!vault.isRead() || vault.parts.areGrowing) return false;
  for (const set of shown) vault.parts.noteUse(set);
  const staying = shown.union(setsInUse(vault, unwritten, history));
  const open = [...vault.sets.keys()].filter((set) => vault.isRead(set) && !staying.has(set));
  const closed = new Map(open.map((set) => [set, { cards: [] as string[], size: 0 }]));
  const lent = new Set<string>();
  for (const map of vault.maps.values())
    if (vault.isRead(map.set)) for (const key of cardsShown(map)) if (setOf(key) !== map.set) lent.add(key);

  let size = 0;
  for (const [key, card] of vault.cards) {
    if (staying.has(card.set) || lent.has(key) || !vault.sets.has(card.set)) continue;
    // Others have changed a card of a set that had gone, or no longer show one that it had lent.
    const set = closed.get(card.set) ?? { cards: [], size: 0 };
    closed.set(card.set, set);
    const length = lengthOf(card);
    set.cards.push(key);
    set.size += length;
    size += length;
  }
  const { parts } = vault;
  const opened = (set: string) => vault.sets.get(set)?.meta.opened ?? '';
  const oldestFirst = [...closed].sort(
    ([a], [b]) => parts.usedAt(a) - parts.usedAt(b) || (opened(a) < opened(b) ? -1 : 1),
  );
  const latest = Date.now() - rest;
  let count = 0;
  for (const [set, { cards, size: own }] of oldestFirst) {
    if (size <= texts || parts.usedAt(set) > latest) return false;
    if (count > CARDS_AT_ONCE) return true;
    parts.noteAway(set);
    for (const key of cards) letTextGo(vault, key);
    count += cards.length;
    size -= own;
  }
  return false;
}

/** Whether others have taken up the room of a card that is new here, and nobody has asked for its set. */
const hasNoRoom = ({ parts, missed }: LibraryState, { set, path }: ItemRef): boolean =>
  parts.room <= 0 && parts.usedAt(set) === 0 && !parts.hasSet(set) && !missed.has(path);

/** Reads a card for the first time. Where there is no room for its text, it is only known. */
export async function readNew(vault: LibraryState, ref: ItemRef): Promise<void> {
  if (!hasNoRoom(vault, ref) || !(await readHead(vault, ref))) await reloadItem(vault, ref);
  const card = vault.cards.get(ref.key);
  if (hasNoRoom(vault, ref)) {
    vault.parts.noteAway(ref.set);
    letTextGo(vault, ref.key);
  } else if (card) vault.parts.room -= lengthOf(card);
}

/** Of the cards whose texts were let go, those that are `wanted` and can be read. */
export function cardsToRead(vault: LibraryState, wanted: (card: CardHead, key: string) => boolean): string[] {
  const { heads, sets, missed, unreadable } = vault;
  const keys: string[] = [];
  for (const [key, card] of heads) {
    if (!wanted(card, key) || !sets.has(card.set)) continue;
    const path = cardPath(card);
    if (!missed.has(path) && !unreadable.has(path)) keys.push(key);
  }
  return keys;
}

/** The cards that say something of what these sets hold. */
export const cardsAbout = (vault: LibraryState, sets: ReadonlySet<string>): string[] =>
  cardsToRead(
    vault,
    ({ origin, links }) =>
      (origin !== undefined && sets.has(origin.set)) ||
      (links?.some(({ to, v }) => sets.has(setOf(to)) || sets.has(setOf(v))) ?? false),
  );

/** What the next undo (or redo) needs: the sets of a source that moves with all that names it, or else the cards alone. */
export function neededByNextStep(vault: LibraryState, redo: boolean): { sets: Set<string>; cards: string[] } {
  const step = (redo ? vault.redoStack : vault.undoStack).at(-1);
  const patches = step?.patches ?? [];
  const changed = new Set(patches.flatMap(({ kind, key }) => (kind === 'card' ? [key, vault.presentCard(key)] : [])));
  const sets = new Set(patches.flatMap((patch) => (patch.kind === 'card' ? [] : setsOf(vault, patch))));
  if (step?.renamed) sets.add(setOf(step.renamed.file));
  const cards = cardsToRead(vault, (_, key) => changed.has(key));
  const isAboutSource = step?.renamed || patches.some(({ kind }) => kind === 'move');
  return { sets, cards: isAboutSource ? [...cards, ...cardsAbout(vault, sets)] : cards };
}
