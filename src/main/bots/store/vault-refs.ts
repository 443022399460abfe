import { createHash } from 'node:crypto';
import { join, resolve } from 'node:path';
import type { VaultRef } from '@lumivane/ai/bots/ports';
import { identityOfFolder } from '../../regular-files/index.ts';
import { isSafe, namesIn, readJson, writeJson } from './files.ts';

interface Known {
  key: string;
  path?: unknown;
  folder?: unknown;
}

/** By path, the keys of libraries that were first met under another one. */
const keys = new Map<string, string>();

const keyFor = (text: string) => createHash('sha256').update(text).digest('hex').slice(0, 12);

/** Reached by another path, a library is another one, unless its folder was moved there: see `meetLibrary`. */
export function vaultRef(root: string): VaultRef {
  const path = resolve(root);
  return { key: keys.get(path) ?? keyFor(path), root: path };
}

/** Nothing where the disk notes no time of birth: there, folders of different disks have the same number. */
function lastingIdentity(path: string): string {
  const identity = identityOfFolder(path);
  return identity.endsWith(' 0') ? '' : identity;
}

/**
 * To be asked before a library is opened: one whose folder was renamed or moved keeps its rules, routines and runs.
 * `vaults` holds a folder for each key.
 */
export async function meetLibrary(vaults: string, root: string): Promise<VaultRef> {
  const path = resolve(root);
  const folder = lastingIdentity(path);
  const known = await Promise.all(
    (await namesIn(vaults)).filter(isSafe).map(async (key): Promise<Known> => {
      const about = await readJson(join(vaults, key, 'vault.json')).catch(() => null);
      return { ...(about as object), key };
    }),
  );
  const hasLeft = (one: Known) => typeof one.path === 'string' && identityOfFolder(one.path) !== folder;
  const found =
    known.find((one) => folder && one.folder === folder && (one.path === path || hasLeft(one))) ??
    known.find((one) => one.path === path);
  const isTaken = known.some(({ key, path: place }) => key === keyFor(path) && place !== undefined);
  const key = found?.key ?? keyFor(isTaken ? `${path}\n${folder}` : path);
  keys.set(path, key);
  if (folder && (found?.path !== path || found.folder !== folder))
    await writeJson(join(vaults, key, 'vault.json'), { path, folder }).catch(() => {});
  return { key, root: path };
}
