import type { LibDoc, SetKey } from './lib-file.ts';
import { kidsIn, type SetTree } from './set-tree.ts';

/** The list of the lib in which the children of a key stand, made for a set that has none yet. */
function listOf(lib: LibDoc, tree: SetTree, key: SetKey | null): SetKey[] {
  if (key === null) return lib.order;
  const group = key.startsWith('g:') ? tree.groups.get(key.slice(2)) : undefined;
  if (group) return (lib.groups.find((other) => other.id === group.id) ?? group).items;
  const kids = kidsIn(lib, key) ?? [];
  lib.kids[key] = kids;
  return kids;
}

function takeOut(lib: LibDoc, keys: ReadonlySet<SetKey>): void {
  const lists = [lib.order, ...Object.values(lib.kids), ...lib.groups.map((group) => group.items)];
  for (const list of lists) {
    const kept = list.filter((key) => !keys.has(key));
    if (kept.length < list.length) list.splice(0, list.length, ...kept);
  }
}

/** An empty order stands for the tree's own, which the first change has to write down. */
function settleOrder(lib: LibDoc, tree: SetTree): void {
  if (!lib.order.length) lib.order.push(...(tree.children.get(null) ?? []));
}

/** Puts sets or groups at the end of a set, a group or (null) the top level; says whether the lib changed. */
export function moveSetsTo(
  lib: LibDoc,
  tree: SetTree,
  keys: SetKey[],
  target: SetKey | null,
  mayHold?: (target: SetKey) => boolean,
): boolean {
  if (target !== null && (!tree.parent.has(target) || (mayHold && !mayHold(target)))) return false;
  const above = new Set<SetKey>();
  for (let up = target; up != null; up = tree.parent.get(up) ?? null) above.add(up);
  const moving = new Set(
    keys.filter((key) => tree.parent.has(key) && !above.has(key) && tree.parent.get(key) !== target),
  );
  if (!moving.size) return false;
  if (target === null) settleOrder(lib, tree);
  takeOut(lib, moving);
  listOf(lib, tree, target).push(...moving);
  return true;
}

/** Lifts the children of a set or group into its place; says whether the lib changed. */
export function dissolveSetNode(lib: LibDoc, tree: SetTree, key: SetKey): boolean {
  const own = key.startsWith('g:') && tree.groups.has(key.slice(2)) ? listOf(lib, tree, key) : (kidsIn(lib, key) ?? []);
  const lifted = new Set(
    own.filter((child) => child !== key && (tree.parent.get(child) === key || !tree.parent.has(child))),
  );
  if (!lifted.size) return false;
  const parent = tree.parent.get(key) ?? null;
  if (parent === null) settleOrder(lib, tree);
  const target = listOf(lib, tree, parent);
  const index = target.indexOf(key);
  takeOut(lib, new Set([...lifted, key]));
  lib.groups = lib.groups.filter((group) => `g:${group.id}` !== key);
  delete lib.kids[key];
  target.splice(index < 0 ? target.length : index, 0, ...lifted);
  return true;
}
