import { type CardPart, hasWords } from '../formats/index.ts';
import { matchLines, mergeTexts } from '../text/index.ts';
import { alignParts, type PartVersions } from './card-parts.ts';

const isSame = (a: unknown, b: unknown): boolean => a === b || JSON.stringify(a) === JSON.stringify(b);

/** Their list with what I added to `was`, and without what I took out. */
function mergeLists(was: readonly unknown[] = [], theirs: readonly unknown[] = [], mine: readonly unknown[] = []) {
  const isIn = (list: readonly unknown[], item: unknown) => list.some((other) => isSame(other, item));
  const kept = theirs.filter((item) => isIn(mine, item) || !isIn(was, item));
  return [...kept, ...mine.filter((item) => !isIn(was, item) && !isIn(kept, item))];
}

/** Their record with the fields that I changed since `base`. */
export function mergeFields<Fields extends object>(base: Fields, theirs: Fields, mine: Fields): Fields {
  const merged = { ...theirs } as Record<string, unknown>;
  const [before, after] = [base as Record<string, unknown>, mine as Record<string, unknown>];
  for (const key of new Set([...Object.keys(before), ...Object.keys(after)])) {
    if (isSame(before[key], after[key])) continue;
    const [was, other] = [before[key], merged[key]];
    // A source that moves doesn't come back to a card from which its quote was taken.
    if (key === 'source' && was && !other && isSame(before.excerpt, after.excerpt)) continue;
    const merge = merging[key];
    const own = merge && !isSame(was, other) ? merge(was as [], other as [], after[key] as []) : after[key];
    if (own === undefined) delete merged[key];
    else if (hasWords(key) && typeof own === 'string' && typeof other === 'string')
      merged[key] = mergeTexts(typeof was === 'string' ? was : '', own, other);
    else merged[key] = own;
  }
  return merged as Fields;
}

const isText = (value: unknown): value is string => typeof value === 'string';
/** The lines that both texts have. */
function sharedLines(one: string, other: string): string {
  const lines = one.split('\n');
  return matchLines(lines, other.split('\n'))
    .map(([at]) => lines[at])
    .join('\n');
}

/** Two versions of which nobody knows the former one as one with all that either says; where they differ else, mine. */
export function joinFields<Fields extends object>(theirs: Fields, mine: Fields): Fields {
  const base: Record<string, string> = {};
  for (const [key, text] of Object.entries(mine)) {
    const other = (theirs as Record<string, unknown>)[key];
    if (hasWords(key) && isText(text) && isText(other)) base[key] = sharedLines(other, text);
  }
  return mergeFields(base as Fields, theirs, mine);
}

function mergeRecords(was: object = {}, theirs: object = {}, mine: object = {}): object | undefined {
  const merged = mergeFields(was, theirs, mine);
  return Object.keys(merged).length > 0 ? merged : undefined;
}

type Parts = readonly CardPart[] | undefined;

function mergeParts(base: Parts, theirs: Parts, mine: Parts): Parts {
  const parts = alignParts(base, theirs, mine).map(mergePart);
  return parts.length > 0 ? parts : undefined;
}

/** The fields to which both sides may have added something. */
const merging: Partial<Record<string, typeof mergeParts | typeof mergeLists | typeof mergeRecords>> = {
  parts: mergeParts,
  tags: mergeLists,
  links: mergeLists,
  extra: mergeRecords,
};

/** One that both sides have with the changes of both, else the one that there is. */
export const mergePart = ({ was, theirs, mine }: PartVersions): CardPart =>
  was && theirs && mine ? mergeFields(was, theirs, mine) : (mine ?? theirs ?? {});
