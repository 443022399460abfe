import type { CardPart } from '@lumivane/core/formats';
import { isSamePart } from '@lumivane/core/library';

const placeOf = ({ excerpt: _, ...place }: CardPart): string => JSON.stringify(place);

/** Where the part `seen[at]` of a card stands now, also when it was changed meanwhile; null when it is gone. */
export function followPart(seen: readonly CardPart[], at: number, now: readonly CardPart[]): number | null {
  const part = seen[at];
  if (!part) return null;
  const here = now[at];
  if (here && isSamePart(here, part)) return at;
  const same = now.findIndex((one) => isSamePart(one, part));
  if (same >= 0) return same;
  const isNew = (one: CardPart) => !seen.some((other) => isSamePart(one, other));
  if (here && now.length === seen.length && isNew(here)) return at;
  const isLike = (one: CardPart) =>
    placeOf(one) === placeOf(part) || (Boolean(part.excerpt) && one.excerpt === part.excerpt);
  const [found, ...more] = now.filter((one) => isNew(one) && isLike(one));
  return found && more.length === 0 ? now.indexOf(found) : null;
}
