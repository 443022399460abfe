import { isRecord, type JsonRecord } from '../formats/index.ts';
import { sharedEnds } from '../text/index.ts';
import { deletedSet, uniteDeleted } from './deleted.ts';
import type { InkDoc } from './documents.ts';
import { sameValue } from './same.ts';

export const LISTS = ['ink', 'texts', 'items', 'folds', 'bands', 'pages'];

const NONE: unknown[] = [];

const listIn = (holder: JsonRecord | undefined, key: string): unknown[] => {
  const list = holder?.[key];
  return Array.isArray(list) ? list : NONE;
};

/** By id, the elements that two versions don't hold at the same place, counted from the start or the end of a list. */
interface Unshared {
  before: Map<string, JsonRecord>;
  after: Map<string, JsonRecord>;
  /** The page or band on which an element lay before. */
  holders: Map<string, unknown>;
}

function findUnshared(found: Unshared, mine: JsonRecord | undefined, theirs: JsonRecord | undefined): Unshared {
  for (const key of LISTS) {
    let before = listIn(mine, key);
    let after = listIn(theirs, key);
    const [start, end] = sharedEnds(before, after);
    before = before.slice(start, before.length - end);
    after = after.slice(start, after.length - end);
    for (let at = 0; at < Math.max(before.length, after.length); at++) {
      const [former, element] = [before[at], after[at]].map((one) => (isRecord(one) ? one : undefined));
      if (typeof former?.id === 'string') {
        found.before.set(former.id, former);
        found.holders.set(former.id, mine?.id);
      }
      if (typeof element?.id === 'string') found.after.set(element.id, element);
      findUnshared(found, former, element);
    }
  }
  return found;
}

/** What lay on a page that is gone itself needs no mention. */
function goneIds({ before, after, holders }: Unshared): string[] {
  const isGone = (id: unknown) => before.has(id as string) && !after.has(id as string);
  return [...before.keys()].filter((id) => isGone(id) && !isGone(holders.get(id)));
}

/** Those of the ids that a version holds, also on pages and bands. */
function heldIds(holder: JsonRecord, ids: ReadonlySet<unknown>, found: string[] = []): string[] {
  if (ids.size === 0 || holder.pts) return found;
  for (const key of LISTS)
    for (const element of listIn(holder, key)) {
      if (!isRecord(element)) continue;
      if (ids.has(element.id)) found.push(element.id as string);
      heldIds(element, ids, found);
    }
  return found;
}

/** What an element says itself, without its time and the elements that it holds. */
const ownFields = (element: JsonRecord): JsonRecord =>
  Object.fromEntries(Object.entries(element).filter(([key]) => key !== 'updatedAt' && !LISTS.includes(key)));

/** The holder with a new time on each element that differs from its former version. */
function stampChanges(
  holder: JsonRecord,
  formerHolder: JsonRecord | undefined,
  before: ReadonlyMap<string, JsonRecord>,
  now: number,
): JsonRecord {
  const stamp = (element: unknown): unknown => {
    const former = isRecord(element) ? before.get(String(element.id)) : undefined;
    if (!isRecord(element) || !former || former === element) return element;
    const inner = stampChanges(element, former, before, now);
    const since = Number(former.updatedAt) || 0;
    if (Number(inner.updatedAt) > since || sameValue(ownFields(element), ownFields(former))) return inner;
    return { ...inner, updatedAt: Math.max(now, since + 1) };
  };
  const changes = LISTS.flatMap((key): [string, unknown[]][] => {
    const list = listIn(holder, key);
    const [start, end] = sharedEnds(listIn(formerHolder, key), list);
    const rest = list.slice(start, list.length - end);
    const stamped = rest.map(stamp);
    if (stamped.every((element, at) => element === rest[at])) return [];
    return [[key, list.slice(0, start).concat(stamped, list.slice(list.length - end))]];
  });
  return changes.length ? { ...holder, ...Object.fromEntries(changes) } : holder;
}

/**
 * The version to keep when an open document becomes another, by an edit or by undoing one.
 * It remembers what was deleted, what came back and what changed, so that the older copies
 * of other devices can't undo it when they are merged.
 */
export function reconcileInk<T extends InkDoc>(previous: T, next: T, now: number = Date.now()): T {
  if (previous === next) return next;
  const [mine, theirs] = [previous, next] as unknown as [JsonRecord, JsonRecord];
  const known = uniteDeleted(mine, theirs) ?? {};
  const unshared = findUnshared({ before: new Map(), after: new Map(), holders: new Map() }, mine, theirs);
  const later = (id: string) => Math.max(now, Math.abs(known[id] ?? 0) + 1);
  const gone = goneIds(unshared).map((id): [string, number] => [id, later(id)]);
  const back = heldIds(theirs, deletedSet(known)).map((id): [string, number] => [id, -later(id)]);
  const deleted = Object.fromEntries([...Object.entries(known), ...gone, ...back]);
  const result = stampChanges(theirs, mine, unshared.before, now);
  const same = sameValue(deleted, theirs.deleted ?? {});
  return (same ? result : { ...result, deleted }) as unknown as T;
}
