import { chmodSync, existsSync, mkdirSync, renameSync, statSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { tx } from '@lumivane/core/i18n';

/** Names the data folder and the keychain entries, so it never changes. */
const internalName = 'lumivane';
const formerName = 'Orvindale';
/** It holds keys and conversations. */
const OWNER_ONLY = 0o700;

export interface DataPlace {
  folder: string;
  downloads: string | null;
  /** What the product left under its former name, to be moved once. */
  former: { from: string; to: string } | null;
}

/** Where everything that belongs to this instance lies, moved yet or not. */
export function findDataPlace(appData: string, isolated = process.env.KQ_USER_DATA): DataPlace {
  const [own, left] = [join(appData, internalName), join(appData, formerName)];
  const former = !existsSync(own) && existsSync(left) ? { from: left, to: own } : null;
  if (!isolated) return { folder: own, downloads: null, former };
  const folder = resolve(isolated);
  return { folder, downloads: join(folder, 'Downloads'), former };
}

const isFolder = (path: string) => statSync(path, { throwIfNoEntry: false })?.isDirectory();

/** Node's own way to make all folders of a path never ends below one that takes none, such as `/proc`. */
function makeFolder(path: string, mode?: number): void {
  if (isFolder(path)) return;
  if (dirname(path) !== path) makeFolder(dirname(path));
  try {
    mkdirSync(path, mode);
  } catch (error) {
    // Another start may have made it meanwhile.
    if (!isFolder(path)) throw error;
  }
}

/** Moves the former folder and makes the folders that must exist. */
export function prepare({ folder, downloads, former }: DataPlace): void {
  if (former) {
    try {
      renameSync(former.from, former.to);
    } catch (error) {
      console.error(tx('迁移旧数据目录失败：') + error);
    }
  }
  makeFolder(folder, OWNER_ONLY);
  // Former versions left it open. A folder that the user named keeps the rights it was given.
  if (basename(folder) === internalName) chmodSync(folder, OWNER_ONLY);
  if (downloads) makeFolder(downloads);
}
