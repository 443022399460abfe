/*
 * Shows the application's own page for opening and saving files. Both exported functions settle
 * the button and the kind of choice, then `choose` adds the starting place, texts and filters and
 * opens the page. While it is shown, the page calls back to list folders, create one or check a
 * name. The result is a list of paths, empty on cancelling, of which saving takes the first.
 */
import { basename, join } from 'node:path';
import { getFolder } from '../application/index.ts';
import type { AppWindow, OpenDialog, SaveDialog } from '../types.ts';
import { type ChooserOptions, chooseFiles } from './chooser.ts';
import { createFolder, exists, listFolder, possibleName, startingPlace } from './folders.ts';
import { dialogTexts } from './texts.ts';
import { showDialogPage } from './window.ts';

type Choice = Pick<ChooserOptions, 'kind' | 'button' | 'multiple' | 'create'>;

async function choose(window: AppWindow | null, options: OpenDialog | SaveDialog, choice: Choice): Promise<string[]> {
  const places = [getFolder('home'), getFolder('downloads')].map((path) => ({ name: basename(path), path }));
  const given: ChooserOptions = {
    ...choice,
    texts: dialogTexts(),
    start: await startingPlace(options.defaultPath),
    places,
    filters: options.filters ?? [],
    typesPath: process.platform === 'win32',
  };
  return showDialogPage<string[]>(window, {
    title: options.title ?? choice.button,
    width: 780,
    height: 540,
    script: chooseFiles,
    given,
    answers: {
      list: listFolder,
      create: createFolder,
      async place(folder: string, name: string, extension?: string) {
        // A name with any dot keeps its ending: with `pdf`, `Map` becomes `Map.pdf`, but `Map.v2`
        // stays.
        const whole = extension && !name.includes('.') ? `${name}.${extension}` : name;
        // Cleaned after the extension is added, so that the check covers the whole name.
        const path = join(folder, possibleName(whole));
        return { path, exists: await exists(path) };
      },
    },
    cancelled: [],
  });
}

export function showOpenPage(window: AppWindow | null, options: OpenDialog): Promise<string[]> {
  const { folders = false, create = false, multiple = false } = options;
  const button = options.button ?? dialogTexts().open;
  // A new folder can be offered only where folders are chosen.
  return choose(window, options, { kind: folders ? 'folders' : 'files', button, multiple, create: folders && create });
}

export async function showSavePage(window: AppWindow | null, options: SaveDialog): Promise<string | null> {
  const button = options.button ?? dialogTexts().save;
  const [path] = await choose(window, options, { kind: 'save', button, multiple: false, create: true });
  return path ?? null;
}
