import { dissolveSetNode, moveSetsTo, type SetKey } from '@lumivane/core/formats';
import type { SetEntry } from '@lumivane/core/library';
import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';
import { changeLib } from './lib-file/change.ts';
import { useShelfStore } from './shelf-store.ts';
import { isGroup } from './tree/questions.ts';
import { currentShelf, type Shelf } from './tree/use-shelf.ts';

/** Runs a change of the shelf; what goes wrong is said. */
async function orSay<Result>(work: (shelf: Shelf) => Promise<Result>): Promise<Result | undefined> {
  try {
    await useAppStore.getState().vault?.read();
    const shelf = currentShelf();
    return shelf ? await work(shelf) : undefined;
  } catch (error) {
    useAppStore.getState().showToast(cleanErrorText(error));
    return undefined;
  }
}

/** Makes a set, at the top level or as a child of a set or group. */
export const makeSet = (name: string, parent: SetKey | null): Promise<SetEntry | undefined> =>
  orSay(async ({ vault, canKids }) => {
    const set = await vault.createSet(name);
    if (parent !== null) await changeLib(vault, (lib, tree) => moveSetsTo(lib, tree, [set.id], parent, canKids));
    return set;
  });

export const renameKey = (key: SetKey, name: string): Promise<unknown> =>
  orSay(async ({ vault, tree }) => {
    const set = vault.sets.get(key);
    if (set) return vault.writeMeta(key, { ...set.meta, name });
    if (!isGroup(tree, key)) return;
    await changeLib(vault, (lib) => {
      const group = lib.groups.find(({ id }) => `g:${id}` === key);
      if (group) group.name = name;
      return group !== undefined;
    });
  });

/** Puts sets and groups under another parent; null is the top level. */
export const moveKeys = (keys: SetKey[], parent: SetKey | null): Promise<unknown> =>
  orSay(async ({ vault, canKids }) => {
    await changeLib(vault, (lib, tree) => moveSetsTo(lib, tree, keys, parent, canKids));
    useShelfStore.setState({ picked: [] });
  });

/** Removes a group of the older lib form; what it held takes its place. */
export const dissolveGroup = (key: SetKey): Promise<unknown> =>
  orSay(({ vault }) =>
    changeLib(vault, (lib, tree) => {
      if (dissolveSetNode(lib, tree, key)) return true;
      const empty = lib.groups.findIndex(({ id }) => `g:${id}` === key);
      if (empty >= 0) lib.groups.splice(empty, 1);
      lib.order = lib.order.filter((other) => other !== key);
      return empty >= 0;
    }),
  );
