import type { SetKey, SetTree } from '@lumivane/core/formats';

/** Whether a key stands for a group of the older lib form. */
export const isGroup = (tree: SetTree, key: SetKey): boolean => key.startsWith('g:') && tree.groups.has(key.slice(2));

export const hasKids = (tree: SetTree, key: SetKey): boolean => (tree.children.get(key)?.length ?? 0) > 0;

/** The sets below a key, in the tree's order. */
export function setsUnder(tree: SetTree, key: SetKey): string[] {
  const kids = tree.children.get(key) ?? [];
  return kids.flatMap((kid) => (kid.startsWith('g:') ? setsUnder(tree, kid) : [kid, ...setsUnder(tree, kid)]));
}

/** Whether a key lies below another one, or is it. */
export function isWithin(tree: SetTree, key: SetKey | null, top: SetKey): boolean {
  for (let at = key; at !== null; at = tree.parent.get(at) ?? null) if (at === top) return true;
  return false;
}

/** The keys above a key, the topmost first. */
export function keysAbove(tree: SetTree, key: SetKey): SetKey[] {
  const above: SetKey[] = [];
  for (let at = tree.parent.get(key) ?? null; at !== null; at = tree.parent.get(at) ?? null) above.unshift(at);
  return above;
}
