import { isRecord, type JsonRecord } from '../formats/index.ts';
import { sharedEnds } from '../text/index.ts';
import { deletedSet, uniteDeleted } from './deleted.ts';
import type { InkDoc } from './documents.ts';
import { sameValue } from './same.ts';

export const LISTS = ['ink', 'texts', 'items', 'folds', 'bands', 'pages'];

const NONE: JsonRecord[] = [];

/** Nearly all elements are strokes, which hold none. */
function elementsOf(holder: JsonRecord): JsonRecord[] {
  if (holder.pts) return NONE;
  return NONE.concat(...LISTS.map((key) => (Array.isArray(holder[key]) ? holder[key].filter(isRecord) : NONE)));
}

const listIn = (holder: JsonRecord | undefined, key: string): unknown[] => {
  const list = holder?.[key];
  return Array.isArray(list) ? list : NONE;
};

/** Adds the ids of all but what two versions hold at the same place, counted from the start or the end of a list. */
function addUnshared(ids: Set<string>, mine: JsonRecord | undefined, theirs: JsonRecord | undefined): void {
  for (const key of LISTS) {
    let before = listIn(mine, key);
    let after = listIn(theirs, key);
    const [start, end] = sharedEnds(before, after);
    before = before.slice(start, before.length - end);
    after = after.slice(start, after.length - end);
    for (let at = 0; at < Math.max(before.length, after.length); at++) {
      const pair = [before[at], after[at]].map((element) => (isRecord(element) ? element : undefined));
      for (const element of pair) if (typeof element?.id === 'string') ids.add(element.id);
      addUnshared(ids, pair[0], pair[1]);
    }
  }
}

/** The elements of these ids, also those on pages and bands. */
function index(holder: JsonRecord, ids: ReadonlySet<string>, found = new Map<string, JsonRecord>()) {
  for (const element of elementsOf(holder)) {
    if (typeof element.id === 'string' && ids.has(element.id)) found.set(element.id, element);
    index(element, ids, found);
  }
  return found;
}

/** Those of the ids that are gone; what lay on a page that is gone itself needs no mention. */
function missing(
  holder: JsonRecord,
  ids: ReadonlySet<string>,
  present: ReadonlyMap<string, unknown>,
  gone: string[] = [],
): string[] {
  for (const element of elementsOf(holder)) {
    const { id } = element;
    if (typeof id === 'string' && ids.has(id) && !present.has(id)) gone.push(id);
    else missing(element, ids, present, gone);
  }
  return gone;
}

/** What an element says itself, without its time and the elements that it holds. */
const ownFields = (element: JsonRecord): JsonRecord =>
  Object.fromEntries(Object.entries(element).filter(([key]) => key !== 'updatedAt' && !LISTS.includes(key)));

/** The holder with a new time on each element that differs from its former version. */
function stampChanges(holder: JsonRecord, before: ReadonlyMap<string, JsonRecord>, now: number): JsonRecord {
  const stamp = (element: unknown): unknown => {
    const former = isRecord(element) ? before.get(String(element.id)) : undefined;
    if (!isRecord(element) || !former || former === element) return element;
    const inner = stampChanges(element, before, now);
    const since = Number(former.updatedAt) || 0;
    if (Number(inner.updatedAt) > since || sameValue(ownFields(element), ownFields(former))) return inner;
    return { ...inner, updatedAt: Math.max(now, since + 1) };
  };
  const changes = LISTS.flatMap((key): [string, unknown[]][] => {
    const list = holder[key];
    if (!Array.isArray(list)) return [];
    const stamped = list.map(stamp);
    return stamped.some((element, at) => element !== list[at]) ? [[key, stamped]] : [];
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
  const ids = new Set(deletedSet(known));
  addUnshared(ids, mine, theirs);
  const before = index(mine, ids);
  const after = index(theirs, ids);
  const later = (id: string) => Math.max(now, Math.abs(known[id] ?? 0) + 1);
  const gone = missing(mine, ids, after).map((id): [string, number] => [id, later(id)]);
  const back = [...deletedSet(known)].flatMap((id): [string, number][] => (after.has(id) ? [[id, -later(id)]] : []));
  const deleted = Object.fromEntries([...Object.entries(known), ...gone, ...back]);
  const result = stampChanges(theirs, before, now);
  const same = sameValue(deleted, theirs.deleted ?? {});
  return (same ? result : { ...result, deleted }) as unknown as T;
}
