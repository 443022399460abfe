import type { CardPart } from '../formats/index.ts';
import { mergeTexts } from '../text/index.ts';

/** What people write at length: here both sides' words count, not only the later ones. */
const written = new Set(['title', 'excerpt', 'note']);

const isSame = (a: unknown, b: unknown): boolean => a === b || JSON.stringify(a) === JSON.stringify(b);

/** Their record with the fields that I changed since `base`. */
export function mergeFields<Fields extends object>(base: Fields, theirs: Fields, mine: Fields): Fields {
  const merged = { ...theirs } as Record<string, unknown>;
  const [before, after] = [base as Record<string, unknown>, mine as Record<string, unknown>];
  for (const key of new Set([...Object.keys(before), ...Object.keys(after)])) {
    if (isSame(before[key], after[key])) continue;
    const [was, other] = [before[key], merged[key]];
    const own = key === 'parts' ? mergeParts(was as Parts, other as Parts, after[key] as Parts) : after[key];
    if (own === undefined) delete merged[key];
    else if (written.has(key) && typeof own === 'string' && typeof other === 'string')
      merged[key] = mergeTexts(typeof was === 'string' ? was : '', own, other);
    else merged[key] = own;
  }
  return merged as Fields;
}

type Parts = readonly CardPart[] | undefined;

/** A file gives a part's text after its other fields. */
export const isSamePart = ({ excerpt: a, ...one }: CardPart, { excerpt: b, ...other }: CardPart): boolean =>
  (a ?? '') === (b ?? '') && isSame(one, other);

const unlessEmpty = (parts: readonly CardPart[]): Parts => (parts.length > 0 ? parts : undefined);

/** A card's merged parts, each of which may have been written, added or split off on either side. */
function mergeParts(base: Parts = [], theirs: Parts = [], mine: Parts = []): Parts {
  const placeIn = (parts: readonly CardPart[], part: CardPart) => parts.findIndex((one) => isSamePart(one, part));
  const isNew = (part: CardPart) => placeIn(base, part) < 0;
  const inPlace = theirs.length === base.length;
  if (inPlace && theirs.every((part, index) => isSamePart(part, base[index]!))) return unlessEmpty(mine);
  if (mine.length !== base.length) {
    const kept = theirs.filter((part) => isNew(part) || placeIn(mine, part) >= 0);
    return unlessEmpty([...kept, ...mine.filter((part) => isNew(part) && placeIn(kept, part) < 0)]);
  }
  const merged = [...theirs];
  for (const [index, part] of mine.entries()) {
    const was = base[index]!;
    if (isSamePart(was, part)) continue;
    const same = placeIn(theirs, was);
    const at = same < 0 && inPlace && isNew(theirs[index]!) ? index : same;
    if (at < 0) merged.push(part);
    else merged[at] = mergeFields(was, merged[at]!, part);
  }
  return merged;
}
