import { copyFile, mkdir, open, rename, rm } from 'node:fs/promises';
import { join, parse } from 'node:path';
import { type Instance, reachable } from '../browser/index.ts';

/** Most disks take names of so many bytes. */
const LONGEST = 255;
const LONGEST_EXTENSION = 20;

/** The name with a number, and with its ending also where its last letters have no room. */
function numbered(wanted: string, number?: number): string {
  const parsed = parse(wanted);
  const [name, ext] = parsed.ext.length > LONGEST_EXTENSION ? [wanted, ''] : [parsed.name, parsed.ext];
  const ending = number === undefined ? ext : ` (${number})${ext}`;
  const letters = [...name.slice(0, LONGEST)];
  while (Buffer.byteLength(letters.join('') + ending) > LONGEST) letters.pop();
  return letters.join('') + ending;
}

/** Takes the first free name like `notes.pdf`, `notes (1).pdf`, so that no file is ever replaced. */
export async function reserveName(folder: string, wanted: string, firstNumber = 1): Promise<string> {
  for (let count = 0; ; count++) {
    const path = join(folder, numbered(wanted, count === 0 ? undefined : count - 1 + firstNumber));
    try {
      await (await open(path, 'wx')).close();
      return path;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    }
  }
}

async function move(from: string, to: string): Promise<void> {
  try {
    await rename(from, to);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error;
    await copyFile(from, to);
    await rm(from);
  }
}

/** Stores what pages offer to save in the downloads folder. The browser itself would replace files of the same name. */
export async function keepDownloads(browser: Instance, folder: string): Promise<void> {
  const names = new Map<string, string>();
  const arriving = reachable(folder);
  browser.on(async ({ method, params: { guid, suggestedFilename, state } }) => {
    if (method === 'Browser.downloadWillBegin') names.set(guid, suggestedFilename);
    if (method !== 'Browser.downloadProgress' || state === 'inProgress') return;
    const name = names.get(guid);
    names.delete(guid);
    try {
      if (state === 'completed' && name) await move(join(arriving, guid), await reserveName(folder, name));
      else await rm(join(arriving, guid), { force: true });
    } catch (error) {
      console.error(`${name} could not be saved:`, (error as Error).message);
    }
  });
  await Promise.all([folder, arriving].map((path) => mkdir(path, { recursive: true })));
  const behavior = { behavior: 'allowAndName', downloadPath: arriving, eventsEnabled: true };
  await browser.send('Browser.setDownloadBehavior', behavior);
}
