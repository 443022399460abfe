import type { LibDoc, SetKey, SetTree } from '@lumivane/core/formats';

/** Where a set stood in the lib file. */
export interface LibPlace {
  /** The key whose child it was; null for the top level. */
  parent: SetKey | null;
  /** What stood before it in the parent's list; null when the list didn't name it. */
  before: SetKey[] | null;
  /** Its child sets, which took its place. */
  kids: SetKey[];
}

function listOf(lib: LibDoc, parent: SetKey | null): SetKey[] | undefined {
  if (parent === null) return lib.order;
  if (Object.hasOwn(lib.kids, parent)) return lib.kids[parent];
  return lib.groups.find(({ id }) => `g:${id}` === parent)?.items;
}

/**
 * Takes a set out of the lib, its child sets stepping into its place. The tree is the one with the set. Null when the
 * lib said nothing of it.
 */
export function takeOutOfLib(lib: LibDoc, tree: SetTree, set: string): LibPlace | null {
  const lists = [lib.order, ...Object.values(lib.kids), ...lib.groups.map(({ items }) => items)];
  if (!Object.hasOwn(lib.kids, set) && !lists.some((list) => list.includes(set))) return null;
  const parent = tree.parent.get(set) ?? null;
  const kids = tree.children.get(set) ?? [];
  const own = listOf(lib, parent);
  const before = own?.includes(set) ? own.slice(0, own.indexOf(set)) : null;
  delete lib.kids[set];
  for (const list of lists) {
    const at = list.indexOf(set);
    if (at >= 0) list.splice(at, 1, ...(list === own ? kids : []));
  }
  return { parent, before, kids };
}

/** Puts a set back to where it was, together with those of its child sets that still stand in for it. */
export function putBackIntoLib(lib: LibDoc, tree: SetTree, set: string, { parent, before, kids }: LibPlace): void {
  const stayed = kids.filter((kid) => (tree.parent.get(kid) ?? null) === parent);
  if (before) {
    const list = listOf(lib, parent) ?? lib.order;
    const at = Math.max(...before.map((key) => list.indexOf(key)), -1) + 1;
    const others = (keys: SetKey[]) => keys.filter((key) => key !== set && !stayed.includes(key));
    list.splice(0, list.length, ...others(list.slice(0, at)), set, ...others(list.slice(at)));
  }
  if (stayed.length > 0) lib.kids[set] = stayed;
}
