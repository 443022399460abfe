import { cardKey, mapKey, newId, parseMapJson } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import {
  addChildNode,
  baseName,
  cardIn,
  type FileCopy,
  parentOf,
  type Vault,
  VaultError,
  walkMapNodes,
} from '@lumivane/core/library';
import { syncTrashPath } from '@lumivane/core/sync';

const isItem = (path: string): boolean => /\/(?:cards|maps)\//.test(path);
const partsOf = (path: string): [set: string, inner: string] => {
  const at = path.indexOf('/');
  return [path.slice(0, at), path.slice(at + 1)];
};

let lastPlace = 0;

/** Where a version of a file is kept among those that the sync has replaced: never the place of another one. */
function placeToKeep(path: string): string {
  lastPlace = Math.max(Date.now(), lastPlace + 1);
  return syncTrashPath(path, lastPlace);
}

/** Each gives the paths that have changed and are still to be read. */
type Settle = (vault: Vault, copy: FileCopy) => Promise<string[]>;

const putBy: Settle = async (vault, { path, of }) => {
  await vault.fs.rename(path, placeToKeep(of));
  return [path];
};

/** Gives up the other version, which stays to be found for some weeks. */
export const keepPresent = async (vault: Vault, copy: FileCopy): Promise<void> =>
  vault.reloadPaths(await putBy(vault, copy));

/** In the folder of a collection that is gone, nobody would find a version again. */
function requireSet(vault: Vault, { of }: FileCopy): void {
  const [set] = partsOf(of);
  if (!vault.sets.has(set)) throw new VaultError(tx('集合不存在：{set}', { set }));
}

const exchange: Settle = async (vault, copy) => {
  requireSet(vault, copy);
  const { path, of } = copy;
  const present = isItem(of) ? await vault.fs.readText(of) : null;
  if (present === null && !(await vault.fs.list(parentOf(of))).some(({ name }) => name === baseName(of))) {
    // A card that was deleted since has no place in a map any more.
    if (isItem(of)) {
      await keepBoth(vault, copy);
      return [];
    }
    await vault.fs.rename(path, of);
    return [path, of];
  }
  const kept = placeToKeep(of);
  // A card or map that were gone for a moment would be brought back by windows that show it.
  if (present !== null) await vault.fs.writeText(kept, present);
  else await vault.fs.rename(of, kept);
  try {
    await vault.fs.rename(path, of);
  } catch (error) {
    if (present === null) await vault.fs.rename(kept, of);
    throw error;
  }
  return [path, of];
};

/** Puts the other version in the place of the present one, which stays to be found for some weeks. */
export const keepOther = async (vault: Vault, copy: FileCopy): Promise<void> =>
  vault.reloadPaths(await exchange(vault, copy));

const AT_ONCE = 50;

/**
 * Keeps the present or the other version of many files. Of several others the first one takes the file's place. One that
 * fails keeps no other waiting; the first error comes at the end. `onDone` hears how many are settled, and ends it with
 * false.
 */
export async function keepAll(
  which: 'present' | 'other',
  vault: Vault,
  copies: readonly FileCopy[],
  onDone: (settled: number) => boolean,
): Promise<void> {
  const settle = which === 'present' ? putBy : exchange;
  const errors: unknown[] = [];
  const due = copies.toReversed();
  for (let first = 0; first < due.length && onDone(first); first += AT_ONCE) {
    const changed: string[] = [];
    for (const copy of due.slice(first, first + AT_ONCE))
      await settle(vault, copy).then(
        (paths) => changed.push(...paths),
        (error) => errors.push(error),
      );
    await vault.reloadPaths(changed);
  }
  if (errors.length > 0) throw errors[0];
}

/** Whether both versions can stand side by side as what they are. */
export const canKeepBoth = ({ of }: FileCopy): boolean => isItem(of);

/** Makes the other version a card or map of its own; a card hangs beside the present one. */
export async function keepBoth(vault: Vault, copy: FileCopy): Promise<void> {
  requireSet(vault, copy);
  const [set] = partsOf(copy.of);
  const text = (await vault.fs.readText(copy.path)) ?? '';
  const card = cardIn(copy.of, text);
  const map = card ? null : parseMapJson(text, set);
  if (!card && !map) throw new VaultError(tx('读不到文件：{name}', { name: copy.path }));
  await vault.edit(tx('两个版本都留着'), (overlay) => {
    if (map) overlay.putMap({ ...map, id: newId(), title: tx('{title}（另一个版本）', { title: map.title }) });
    if (!card) return;
    const own = { ...card, id: newId() };
    overlay.putCard(own);
    hangUp(vault, cardKey(card), (key, parent) => addChildNode(overlay, key, parent, cardKey(own)));
  });
  await keepPresent(vault, copy);
}

/** Calls back with a map and the node there to which something belongs that is to stand beside the card. */
export function hangUp(vault: Vault, card: string, hang: (map: string, parent: string) => void): void {
  const [set] = partsOf(card);
  const maps = [...vault.mapsOf(set), ...vault.allMaps().filter((map) => map.set !== set)];
  for (const map of maps) {
    let parent: string | undefined;
    walkMapNodes(map, ({ card: shown }, place) => {
      if (shown === card) parent ??= place.parent?.node ?? map.root.node;
    });
    if (parent === undefined) continue;
    hang(mapKey(map), parent);
    return;
  }
  const [first] = maps;
  if (first) hang(mapKey(first), first.root.node);
}
