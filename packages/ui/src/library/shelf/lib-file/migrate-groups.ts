import { isRecord, libToV2, parseJson, parseLib, SET_FILE } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { joinPath, type Vault } from '@lumivane/core/library';
import { dropSetDeletions } from '../set-deletions.ts';
import { changeLib } from './change.ts';

/** The lib file as it was before its groups became sets. */
export const GROUPS_BACKUP = '.library.before-sets.json';
/** Which set was made for which group, by their ids. */
export const GROUP_SETS = '.library.group-sets.json';

async function takeMapping(vault: Vault, sets: Map<string, string>): Promise<void> {
  const record = parseJson((await vault.fs.readText(GROUP_SETS)) ?? '');
  for (const [group, set] of Object.entries(isRecord(record) ? record : {}))
    if (typeof set === 'string') sets.set(group, set);
}

/** Also true for a set that another window has just made. */
const exists = async (vault: Vault, set: string | undefined): Promise<boolean> =>
  set !== undefined && (vault.sets.has(set) || (await vault.fs.readText(joinPath(set, SET_FILE))) !== null);

/**
 * Turns the groups of an older lib file into parent sets; true when it rewrote the file. Each set is recorded as soon
 * as it is made, so that an interrupted run, or one in another window, never makes a second one for the same group.
 */
export async function migrateGroupsToSets(vault: Vault, text: string): Promise<boolean> {
  let { groups } = parseLib(text);
  if (groups.length === 0) return false;
  if ((await vault.fs.readText(GROUPS_BACKUP)) === null) await vault.fs.writeText(GROUPS_BACKUP, text);

  const sets = new Map<string, string>();
  while (groups.length > 0) {
    for (const { id, name } of groups) {
      await takeMapping(vault, sets);
      if (await exists(vault, sets.get(id))) continue;
      sets.set(id, (await vault.createSet(name.trim() || tx('未命名集合'))).id);
      await vault.fs.writeText(GROUP_SETS, `${JSON.stringify(Object.fromEntries(sets), null, 2)}\n`);
    }
    const rewritten = await changeLib(vault, (lib) => {
      // Groups that were added meanwhile need their sets first.
      groups = lib.groups.filter(({ id }) => !sets.has(id));
      if (lib.groups.length === 0 || groups.length > 0) return false;
      Object.assign(lib, libToV2(lib, Object.fromEntries(sets)));
      return true;
    });
    if (!rewritten) continue;
    dropSetDeletions();
    vault.announce();
    return true;
  }
  return false;
}
