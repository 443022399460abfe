/*
 * Compares ink values by content, not by identity or key order. `sameInk` takes whole documents
 * and treats empty members as absent; below that level `sameValue` recurses through records and
 * lists, where an empty list and a missing one differ. Lists of records match by id in whatever
 * order, except `pages`, whose order counts.
 */
import { isRecord, type JsonRecord } from '../formats/index.ts';

const keysOf = (record: JsonRecord): string[] => Object.keys(record).filter((key) => record[key] !== undefined);

const byId = (list: unknown[]): Map<unknown, unknown> =>
  new Map(list.map((element) => [isRecord(element) ? element.id : undefined, element]));

function sameList(a: unknown[], b: unknown[], ordered: boolean): boolean {
  if (a.length !== b.length) return false;
  // Plain values such as the numbers in `pts` can only match here, place by place.
  if (a.every((element, at) => sameValue(element, b[at]))) return true;
  if (ordered) return false;
  const others = byId(b);
  // Without the size check, ids x, x could match x, y, since both would find the same partner.
  return (
    byId(a).size === a.length && a.every((element) => isRecord(element) && sameValue(element, others.get(element.id)))
  );
}

export function sameValue(a: unknown, b: unknown): boolean {
  if (a === b) return true;
  if (Array.isArray(a)) return Array.isArray(b) && sameList(a, b, false);
  if (!isRecord(a) || !isRecord(b)) return false;
  const keys = keysOf(a);
  return keys.length === keysOf(b).length && keys.every((key) => sameMember(a, b, key));
}

function sameMember(a: JsonRecord, b: JsonRecord, key: string): boolean {
  const [mine, theirs] = [a[key], b[key]];
  if (key === 'pages' && Array.isArray(mine) && Array.isArray(theirs)) return sameList(mine, theirs, true);
  return sameValue(mine, theirs);
}

const isEmpty = (value: unknown): boolean =>
  value === undefined || (typeof value === 'object' && value !== null && Object.keys(value).length === 0);

/**
 * Whether two ink documents hold the same, in whatever order it was written.
 * An empty list says as much as none.
 */
export function sameInk(a: object, b: object): boolean {
  if (a === b) return true;
  const [mine, theirs] = [a, b] as [JsonRecord, JsonRecord];
  const keys = new Set([...Object.keys(mine), ...Object.keys(theirs)]);
  return [...keys].every((key) => (isEmpty(mine[key]) && isEmpty(theirs[key])) || sameMember(mine, theirs, key));
}
