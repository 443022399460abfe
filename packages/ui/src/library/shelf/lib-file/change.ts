import {
  buildSetTree,
  isUnreadableLib,
  LIB_FILE,
  type LibDoc,
  libToJson,
  parseLib,
  type SetTree,
  unreadableCopy,
} from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { type SetEntry, type Vault, VaultError } from '@lumivane/core/library';
import { holdWritten } from './held.ts';

/** The ids of all sets, the oldest first, and in the same order at every start. */
export function setsByAge(vault: Vault): string[] {
  const age = ({ id, meta }: SetEntry) => `${meta.created} ${id}`;
  return [...vault.sets.values()].sort((a, b) => (age(a) < age(b) ? -1 : 1)).map(({ id }) => id);
}

/** Fails when the file is there but can't be read: then nothing may be written over it. */
async function readForChange(vault: Vault): Promise<string | null> {
  const text = await vault.fs.readText(LIB_FILE);
  if (text === null && (await vault.fs.list('')).some(({ name }) => name === LIB_FILE))
    throw new VaultError(tx('没能保存：现在读不到 {path}，请稍后再试', { path: LIB_FILE }));
  return text;
}

/**
 * Changes the lib file as it is on disk now. `change` works on the given record and says whether it changed anything;
 * it may be asked again when another window wrote in between. Gives its last answer.
 */
export const changeLib = (vault: Vault, change: (lib: LibDoc, tree: SetTree) => boolean): Promise<boolean> =>
  vault.turns.take(LIB_FILE, async () => {
    for (;;) {
      const before = await readForChange(vault);
      const lib = parseLib(before);
      if (!change(lib, buildSetTree(lib, setsByAge(vault)))) return false;
      if (before !== null && isUnreadableLib(before)) await vault.fs.writeText(unreadableCopy(LIB_FILE), before);
      const after = libToJson(lib);
      if ((await vault.fs.writeText(LIB_FILE, after, before ?? undefined)) === false) continue;
      holdWritten(vault, after, lib);
      return true;
    }
  });
