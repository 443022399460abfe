import type { Card } from '../formats/index.ts';
import { cardsThere, companionsOf, lookAtCards, renameCards, withLinksTo } from './card-moves.ts';
import type { CardMove } from './crossing.ts';
import { itemOf } from './items.ts';
import type { LibraryState } from './library-state.ts';
import { joinFields } from './merge-fields.ts';
import { EditOverlay } from './overlay.ts';
import { setOf } from './paths.ts';
import { isUnreadSet } from './set-meta.ts';
import { writePatches } from './writing.ts';

/** Whether these are one card, whatever was written in either since it was copied. */
const areCopies = (one: Card, other: Card): boolean =>
  one.created === other.created &&
  one.kind === other.kind &&
  (one.id === other.id || (one.title === other.title && one.excerpt === other.excerpt));

/** The moves that have to wait: nobody can tell now what these cards say, or if they are there. */
async function findUnread(vault: LibraryState, set: string, moves: readonly CardMove[]): Promise<CardMove[]> {
  const away = new Set<string>();
  for (const target of new Set(moves.map(({ now }) => setOf(now))))
    if (await isUnreadSet(vault, target)) away.add(target);
  const isUnread = (key: string) => {
    const { path } = itemOf('card', key);
    return vault.missed.has(path) || vault.unreadable.has(path);
  };
  return moves.filter(({ card, now }) => away.has(setOf(now)) || isUnread(`${set}/${card}`) || isUnread(now));
}

/** For cards that were on their way from the set: by the key that each gives up, or never got, the one that it has. */
function presentKeys(vault: LibraryState, moves: readonly CardMove[], set: string): Map<string, string> {
  const present = new Map<string, string>();
  for (const { card, now } of moves) {
    const former = `${set}/${card}`;
    const [left, there] = [vault.cards.get(former), vault.cards.get(now)];
    if (left && there && !areCopies(left, there)) continue;
    if (there) present.set(former, now);
    else if (left) present.set(now, former);
  }
  return present;
}

/**
 * For cards whose way from the set to another one was cut off: one that lies in both becomes one again, there, with all
 * that either copy says. Maps, links and what else belongs to cards follow each to where it is. `sources` have moved
 * along with them. Gives the moves that have to wait.
 */
export async function joinCutOffCards(
  vault: LibraryState,
  set: string,
  listed: readonly CardMove[],
  sources: ReadonlyMap<string, string>,
): Promise<CardMove[]> {
  const keys = listed.flatMap(({ card, now }) => [`${set}/${card}`, now]);
  await lookAtCards(
    vault,
    keys.flatMap((key) => vault.known.card(key) ?? []),
  );
  const waiting = await findUnread(vault, set, listed);
  const moves = listed.filter((move) => !waiting.includes(move));
  const present = presentKeys(vault, moves, set);
  const arrived = [...present].filter(([former]) => former.startsWith(`${set}/`));
  const overlay = new EditOverlay(vault);
  for (const [former, now] of arrived) {
    const left = vault.cards.get(former);
    if (!left) continue;
    const there = withLinksTo(vault.cards.get(now)!, present);
    const brought = (await cardsThere(vault, [left], there.set, sources, there)).get(former)!;
    const copy = withLinksTo({ ...brought, id: there.id }, present);
    const isNewer = (copy.updated ?? '') > (there.updated ?? '');
    const [older, newer] = isNewer ? [there, copy] : [copy, there];
    overlay.putCard(joinFields(older, newer));
    overlay.deleteCard(former);
    vault.whereabouts.noteCard(former, now);
  }
  renameCards(overlay, present);
  const patches = overlay.toPatches();
  for (const [target, cards] of Map.groupBy(arrived, ([, now]) => setOf(now)))
    patches.push(...(await companionsOf(vault, set, target, new Map(cards), sources)));
  await writePatches(vault, patches);
  return waiting;
}
