import { isRecord, type JsonRecord, parseJson, textOf, toJsonFile, unknownKeys } from './json.ts';

/** A set id, or `g:` and the id of a group. */
export type SetKey = string;

/** The older form of grouping; version 2 keeps none. */
export interface LibGroup {
  id: string;
  name: string;
  items: SetKey[];
  created: string;
}

/** The order and nesting of the sets. */
export interface LibDoc {
  v?: number;
  order: SetKey[];
  /** Child sets by parent set id; made without a prototype, so every id is an ordinary key. */
  kids: Record<string, SetKey[]>;
  groups: LibGroup[];
  /** Top-level keys that this version does not know. */
  extra?: Record<string, unknown>;
}

/** Lies at the library root. */
export const LIB_FILE = '.library.json';

const LIB_KEYS = new Set(['v', 'order', 'kids', 'groups']);

export const groupKey = (group: { id: string }): SetKey => `g:${group.id}`;

const keys = (value: unknown): SetKey[] =>
  Array.isArray(value) ? value.filter((key): key is SetKey => typeof key === 'string') : [];

function newKids(entries: Iterable<[string, SetKey[]]> = []): Record<string, SetKey[]> {
  const kids: Record<string, SetKey[]> = Object.create(null);
  for (const [set, list] of entries) kids[set] = list;
  return kids;
}

const readGroup = (group: JsonRecord): LibGroup => ({
  id: textOf(group.id),
  name: textOf(group.name),
  items: keys(group.items),
  created: textOf(group.created),
});

/** The lib file as read; a text that can't be read gives an empty lib (see `isUnreadableLib`). */
export function parseLib(file: string | null | undefined): LibDoc {
  const parsed = parseJson(file || '{}');
  const record = isRecord(parsed) ? parsed : {};
  const lib: LibDoc = {
    order: keys(record.order),
    kids: newKids(isRecord(record.kids) ? Object.entries(record.kids).map(([set, list]) => [set, keys(list)]) : []),
    groups: Array.isArray(record.groups)
      ? record.groups.filter((group) => isRecord(group) && typeof group.id === 'string').map(readGroup)
      : [],
  };
  if (typeof record.v === 'number') lib.v = record.v;
  const extra = unknownKeys(record, LIB_KEYS);
  if (extra) lib.extra = extra;
  return lib;
}

/** True for a lib file that holds something but can't be read: copy it aside before you replace it. */
export const isUnreadableLib = (file: string | null | undefined): boolean =>
  Boolean(file?.trim()) && !isRecord(parseJson(file as string));

/** The text of the lib file. */
export const libToJson = (lib: LibDoc): string =>
  toJsonFile({ ...lib.extra, v: lib.v, order: lib.order, kids: lib.kids, groups: lib.groups });

/** The lib in the form without groups; `setOfGroup` names the set that replaces each group. */
export function libToV2(lib: LibDoc, setOfGroup: Record<string, string>): LibDoc {
  const replacement = new Map(Object.entries(setOfGroup).map(([id, set]) => [groupKey({ id }), set]));
  const replace = (list: SetKey[]) =>
    list.flatMap((key) => (key.startsWith('g:') ? (replacement.get(key) ?? []) : [key]));
  const kids = newKids(Object.entries(lib.kids).map(([set, list]) => [set, [...list]]));
  for (const group of lib.groups) {
    const set = replacement.get(groupKey(group));
    if (set !== undefined) kids[set] = [...new Set([...(kids[set] ?? []), ...replace(group.items)])];
  }
  return { ...(lib.extra && { extra: lib.extra }), v: 2, order: replace(lib.order), kids, groups: [] };
}
