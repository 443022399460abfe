import { isRecord, type JsonRecord } from '../formats/index.ts';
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

/** Every element of a document by id, also those on pages and bands. */
function index(holder: JsonRecord, all = new Map<string, JsonRecord>()): Map<string, JsonRecord> {
  for (const element of elementsOf(holder)) {
    if (typeof element.id === 'string') all.set(element.id, element);
    index(element, all);
  }
  return all;
}

/** The ids that are gone; what lay on a page that is gone itself needs no mention. */
function missing(holder: JsonRecord, present: ReadonlyMap<string, unknown>, ids: string[] = []): string[] {
  for (const element of elementsOf(holder)) {
    if (typeof element.id === 'string' && !present.has(element.id)) ids.push(element.id);
    else missing(element, present, ids);
  }
  return ids;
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
  const before = index(mine);
  const after = index(theirs);
  const known = uniteDeleted(mine, theirs) ?? {};
  const later = (id: string) => Math.max(now, Math.abs(known[id] ?? 0) + 1);
  const gone = missing(mine, after).map((id): [string, number] => [id, later(id)]);
  const back = [...deletedSet(known)].flatMap((id): [string, number][] => (after.has(id) ? [[id, -later(id)]] : []));
  const deleted = Object.fromEntries([...Object.entries(known), ...gone, ...back]);
  const result = stampChanges(theirs, before, now);
  const same = sameValue(deleted, theirs.deleted ?? {});
  return (same ? result : { ...result, deleted }) as unknown as T;
}
