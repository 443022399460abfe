import type { CardPart } from '../formats/index.ts';

const placeOf = ({ excerpt: _, sourceId: __, ...place }: CardPart): string => JSON.stringify(place);
const NOWHERE = placeOf({});

/** A file gives a part's text after its other fields. */
const isSame = (one: CardPart, other: CardPart): boolean =>
  (one.excerpt ?? '') === (other.excerpt ?? '') && placeOf(one) === placeOf(other);

/** Where the merged part `seen[at]` of a card stands now, also when it was changed meanwhile; null when it is gone. */
export function followPart(seen: readonly CardPart[], at: number, now: readonly CardPart[]): number | null {
  const part = seen[at];
  if (!part) return null;
  const here = now[at];
  if (here && isSame(here, part)) return at;
  // The only one that was changed may read like another now, or have done so before.
  const isAsBefore = (one: CardPart, index: number) => index === at || isSame(one, seen[index]!);
  if (here && now.length === seen.length && now.every(isAsBefore) && placeOf(here) === placeOf(part)) return at;
  const same = now.findIndex((one) => isSame(one, part));
  if (same >= 0) return same;
  const isNew = (one: CardPart) => !seen.some((other) => isSame(one, other));
  const isLike = (one: CardPart) =>
    placeOf(one) === placeOf(part) || (Boolean(part.excerpt) && one.excerpt === part.excerpt);
  const changed = now.filter((one) => isNew(one) && isLike(one));
  if (here && now.length === seen.length && changed.includes(here)) return at;
  // Those without a place all look alike.
  return changed.length === 1 && placeOf(part) !== NOWHERE ? now.indexOf(changed[0]!) : null;
}

/** A merged part as two sides have it, and as it was before. */
export interface PartVersions {
  was?: CardPart;
  theirs?: CardPart;
  mine?: CardPart;
}

type Parts = readonly CardPart[] | undefined;

/** The parts that are left of a card when both sides may have written, added or split off some. */
export function alignParts(base: Parts = [], theirs: Parts = [], mine: Parts = []): PartVersions[] {
  if (theirs.length === base.length && theirs.every((part, index) => isSame(part, base[index]!)))
    return mine.map((part) => ({ mine: part }));
  const aligned = theirs.map((part): PartVersions => ({ theirs: part }));
  const followed = new Set<number>();
  for (const [index, was] of base.entries()) {
    const other = aligned[followPart(base, index, theirs) ?? -1];
    const own = followPart(base, index, mine) ?? -1;
    const versions = { was, mine: followed.has(own) ? undefined : mine[own] };
    followed.add(own);
    if (other && !other.was) Object.assign(other, versions);
    else aligned.push(versions);
  }
  for (const [index, part] of mine.entries())
    if (!followed.has(index) && !theirs.some((other) => isSame(part, other))) aligned.push({ mine: part });
  return aligned.filter(({ was, theirs: other, mine: own }) => {
    if (other && own) return true;
    const left = other ?? own;
    return left !== undefined && !(was && isSame(was, left));
  });
}
