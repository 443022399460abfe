import { parseCard, rewriteCard } from '../formats/index.ts';
import { setOf, withMovedSources } from '../library/index.ts';
import { isCard, textOfCard } from './merge.ts';
import { within } from './namesakes.ts';

export type MovedNames = ReturnType<typeof movedNames>;

/** Where sources went, by a name that cards of the other side may still have for them. */
export function movedNames(known: Readonly<Record<string, string>> | undefined) {
  const moved = new Map(Object.entries(known ?? {}));
  return {
    /** All at once: one may have been given the name that another has lost. */
    note(moves: ReadonlyMap<string, string>): void {
      for (const to of moves.values()) moved.delete(to);
      for (const [before, at] of moved) moved.set(before, moves.get(at) ?? at);
      for (const [from, to] of moves) moved.set(from, to);
    },

    /** Forgets those whose former name is in use again, or whose new one is not. */
    tidy(used: ReadonlySet<string>): void {
      for (const [from, to] of moved) if (used.has(from) || !used.has(to)) moved.delete(from);
    },

    /** The card as it must be here, where its sources have other names; null when it can stay. */
    withOwnNames(path: string, card: Uint8Array): Uint8Array | null {
      if (moved.size === 0 || !isCard(path)) return null;
      const inSet = [...moved].filter(([from]) => setOf(from) === setOf(path));
      const text = textOfCard(card);
      const found = parseCard(text, setOf(path));
      const after = found && withMovedSources(found, new Map(inSet.map(([from, to]) => [within(from), within(to)])));
      return after ? new TextEncoder().encode(rewriteCard(text, after)) : null;
    },

    state: (): Record<string, string> | undefined => (moved.size > 0 ? Object.fromEntries(moved) : undefined),
  };
}
