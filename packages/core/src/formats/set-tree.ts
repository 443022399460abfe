import { groupKey, type LibDoc, type LibGroup, parseLib, type SetKey } from './lib-file.ts';

export interface SetTree {
  groups: Map<string, LibGroup>;
  /** Children in order; those of null are the top level. */
  children: Map<SetKey | null, SetKey[]>;
  parent: Map<SetKey, SetKey | null>;
}

/** One line of the set list. */
export interface SetTreeRow {
  key: SetKey;
  /** 0 for the top level. */
  depth: number;
  /** True for a set without child sets. */
  pick: boolean;
}

const MAX_DEPTH = 64;

export const kidsIn = (lib: LibDoc, set: string): SetKey[] | undefined =>
  Object.hasOwn(lib.kids, set) ? lib.kids[set] : undefined;

/** The keys with each missing set replaced, in place, by the sets it held. */
function expandMissing(lib: LibDoc, list: SetKey[], exists: (key: SetKey) => boolean): SetKey[] {
  const found = new Set<SetKey>();
  const opened = new Set<SetKey>();
  const walk = (keys: SetKey[], depth: number) => {
    if (depth >= MAX_DEPTH) return;
    for (const key of keys) {
      if (exists(key) || key.startsWith('g:')) found.add(key);
      else if (!opened.has(key)) {
        opened.add(key);
        walk(kidsIn(lib, key) ?? [], depth + 1);
      }
    }
  };
  walk(list, 0);
  return [...found];
}

/** Frees every key whose way up runs in a circle. */
function breakCycles(parent: Map<SetKey, SetKey | null>): void {
  for (const child of [...parent.keys()]) {
    const seen = new Set<SetKey>([child]);
    let up = parent.get(child);
    while (up != null && !seen.has(up)) {
      seen.add(up);
      up = parent.get(up);
    }
    if (up != null) parent.delete(child);
  }
}

/** How the existing sets nest; `sets` in the order for those that the lib does not name. */
export function buildSetTree(lib: LibDoc, sets: string[]): SetTree {
  const groups = new Map<string, LibGroup>();
  for (const group of lib.groups) if (!groups.has(group.id)) groups.set(group.id, group);
  const all = new Set<SetKey>([...[...groups.values()].map(groupKey), ...sets]);
  const expand = (list: SetKey[]) => expandMissing(lib, list, (key) => all.has(key));

  const claims = new Map<SetKey, SetKey[]>();
  for (const group of groups.values()) claims.set(groupKey(group), expand(group.items));
  const present = new Set(sets);
  for (const set of Object.keys(lib.kids)) if (present.has(set)) claims.set(set, expand(kidsIn(lib, set) ?? []));

  const parent = new Map<SetKey, SetKey | null>();
  for (const [key, list] of claims) {
    for (const child of list) if (child !== key && all.has(child) && !parent.has(child)) parent.set(child, key);
  }
  breakCycles(parent);

  const children = new Map<SetKey | null, SetKey[]>();
  for (const [key, list] of claims) {
    children.set(
      key,
      list.filter((child) => parent.get(child) === key),
    );
  }
  const top = [...new Set([...expand(lib.order), ...all])].filter((key) => all.has(key) && !parent.has(key));
  for (const key of top) parent.set(key, null);
  children.set(null, top);
  return { groups, children, parent };
}

/** The ids of a set's child sets, from the lib file's text. */
export const kidsOf = (libText: string | null | undefined, set: string, sets: string[]): string[] =>
  buildSetTree(parseLib(libText), sets).children.get(set) ?? [];

/** The lines of the set list, those with the latest activity first; `activity` gives a set's own as text. */
export function setTreeRows(
  tree: SetTree,
  activity: (set: string) => string,
  start: SetKey | null = null,
): SetTreeRow[] {
  const childrenOf = (key: SetKey | null) => tree.children.get(key) ?? [];
  const isGroup = (key: SetKey) => key.startsWith('g:') && tree.groups.has(key.slice(2));

  const latest = new Map<SetKey, string>();
  const latestOf = (key: SetKey, depth: number): string => {
    const known = latest.get(key);
    if (known !== undefined) return known;
    let newest = isGroup(key) ? '' : activity(key);
    if (depth < MAX_DEPTH) {
      for (const child of childrenOf(key)) {
        const time = latestOf(child, depth + 1);
        if (time > newest) newest = time;
      }
    }
    latest.set(key, newest);
    return newest;
  };

  const rows: SetTreeRow[] = [];
  const list = (key: SetKey | null, depth: number) => {
    if (depth >= MAX_DEPTH) return;
    const sorted = childrenOf(key)
      .map((child) => ({ child, time: latestOf(child, depth) }))
      .sort((a, b) => (a.time < b.time ? 1 : a.time > b.time ? -1 : 0));
    for (const { child } of sorted) {
      const leaf = childrenOf(child).length === 0;
      if (leaf && isGroup(child)) continue;
      rows.push({ key: child, depth, pick: leaf });
      if (!leaf) list(child, depth + 1);
    }
  };
  list(start, 0);
  return rows;
}
