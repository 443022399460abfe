import { mkdir, open, rename, rm } from 'node:fs/promises';
import { join, parse } from 'node:path';
import type { Instance } from '../browser/index.ts';

/** Takes the first free name like `notes.pdf`, `notes (1).pdf`, so that no file is ever replaced. */
export async function reserveName(folder: string, wanted: string, firstNumber = 1): Promise<string> {
  const { name, ext } = parse(wanted);
  for (let count = 0; ; count++) {
    const path = join(folder, count === 0 ? wanted : `${name} (${count - 1 + firstNumber})${ext}`);
    try {
      await (await open(path, 'wx')).close();
      return path;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    }
  }
}

/** Stores what pages offer to save in the downloads folder. The browser itself would replace files of the same name. */
export async function keepDownloads(browser: Instance, folder: string): Promise<void> {
  const names = new Map<string, string>();
  browser.on(async ({ method, params: { guid, suggestedFilename, state } }) => {
    if (method === 'Browser.downloadWillBegin') names.set(guid, suggestedFilename);
    if (method !== 'Browser.downloadProgress' || state === 'inProgress') return;
    const name = names.get(guid);
    names.delete(guid);
    try {
      if (state === 'completed' && name) await rename(join(folder, guid), await reserveName(folder, name));
      else await rm(join(folder, guid), { force: true });
    } catch (error) {
      console.error(`${name} could not be saved:`, (error as Error).message);
    }
  });
  await mkdir(folder, { recursive: true });
  const behavior = { behavior: 'allowAndName', downloadPath: folder, eventsEnabled: true };
  await browser.send('Browser.setDownloadBehavior', behavior);
}
