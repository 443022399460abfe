import { createHash, randomUUID } from 'node:crypto';
import { rmSync } from 'node:fs';
import { isAbsolute, join, relative } from 'node:path';
import { isRecord } from '@lumivane/core/formats';
import { getFolder } from '@lumivane/runtime';
import { handle } from '../channels/index.ts';
import { readForChange } from '../records/index.ts';
import { identityOfFolder } from '../regular-files/index.ts';
import { saveFile } from '../save/index.ts';
import { hardwareId } from './hardware.ts';

export { hardwareId } from './hardware.ts';

/** Where the data folder lies, by which a copy of it knows that it is one. */
interface Home {
  /** Another one for each copy. */
  id: string;
  path: string;
  folder: string;
  hardware: string;
  /** Nobody has said yet whether what runs by itself shall do so here too. */
  isNew?: boolean;
  /** Where it was copied from. */
  former?: string;
}

const homeFile = (folder: string) => join(folder, 'home.json');
const isHome = (value: unknown): value is Home => isRecord(value) && typeof value.id === 'string';

async function hardwareHash(): Promise<string> {
  const id = await hardwareId();
  return id ? createHash('sha256').update(id).digest('hex') : '';
}

/**
 * Finds out whether the folder is a copy: it is another one, and lies in another place or on another computer. One that
 * was put back from a backup is not, nor one that was only renamed.
 */
export async function findHome(path: string): Promise<Home> {
  const stored = readForChange(homeFile(path), (value) => (isHome(value) ? value : undefined));
  const folder = identityOfFolder(path);
  if (stored?.folder === folder && stored.path === path) return stored;
  const isSame = stored?.folder === folder;
  const hardware = isSame ? stored.hardware : await hardwareHash();
  const isCopy = stored && !isSame && (stored.path !== path || stored.hardware !== hardware);
  const home: Home = { ...(stored ?? { id: randomUUID() }), path, folder, hardware };
  if (isCopy) {
    Object.assign(home, { id: randomUUID(), isNew: true, former: stored.path });
    rmSync(join(path, 'device-id'), { force: true });
  }
  await saveFile(homeFile(path), JSON.stringify(home));
  return home;
}

let found: Promise<Home> | undefined;

/** The data folder's home. Where that can't be told just now, all goes on as before. */
export function dataHome(): Promise<Home> {
  const path = getFolder('userData');
  found ??= findHome(path).catch((error) => {
    console.warn(error);
    return { id: '', path, folder: '', hardware: '' };
  });
  return found;
}

/** Where something lies now that lay in the folder of which this one is a copy. */
export function pathNow({ path, former }: Pick<Home, 'path' | 'former'>, place: string): string {
  const inner = former === undefined ? '..' : relative(former, place);
  return inner.startsWith('..') || isAbsolute(inner) ? place : join(path, inner);
}

/** From now on the copy counts as any data folder. */
export async function settleIn(): Promise<void> {
  const home = await dataHome();
  delete home.isNew;
  await saveFile(homeFile(home.path), JSON.stringify(home));
}

export function registerDevice(): void {
  handle('device:home', async () => (await dataHome()).id);
}
