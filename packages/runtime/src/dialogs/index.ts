import { dirname } from 'node:path';
import { getFolder } from '../application/index.ts';
import type { AppWindow, MessageDialog, OpenDialog, SaveDialog } from '../types.ts';
import { showOpenPage, showSavePage } from './files.ts';
import { placeIn } from './folders.ts';
import { showMessagePage } from './message.ts';
import { scriptedAnswer } from './scripted.ts';
import { type SystemDialogs, systemDialogs } from './system.ts';

export { setDialogTexts } from './texts.ts';
export { showWithoutWindow } from './without-window.ts';

/** The system's dialog, or our own where there is none or it fails. */
async function ask<T>(system: (dialogs: SystemDialogs) => Promise<T>, own: () => Promise<T>): Promise<T> {
  const dialogs = systemDialogs();
  if (!dialogs) return own();
  return system(dialogs).catch((error) => {
    console.error('The system shows no file dialog:', error.message);
    return own();
  });
}

/** The chosen files or folders; none when the user cancels. */
export async function showOpenDialog(window: AppWindow | null, options: OpenDialog): Promise<string[]> {
  const scripted = scriptedAnswer<string[]>();
  if (scripted) return scripted.answer;
  return ask(
    (dialogs) => dialogs.open(options),
    () => showOpenPage(window, options),
  );
}

let lastFolder: string | undefined;

/** Begins where the last file was saved, or among the user's documents, unless the default path is a whole one. */
export async function showSaveDialog(window: AppWindow | null, options: SaveDialog): Promise<string | null> {
  const scripted = scriptedAnswer<string | null>();
  if (scripted) return scripted.answer;
  const folders = [...(lastFolder ? [lastFolder] : []), getFolder('documents')];
  const placed = { ...options, defaultPath: await placeIn(folders, options.defaultPath ?? '') };
  const path = await ask(
    (dialogs) => dialogs.save(placed),
    () => showSavePage(window, placed),
  );
  if (path) lastFolder = dirname(path);
  return path;
}

/** The number of the button that the user presses. */
export async function showMessage(window: AppWindow | null, options: MessageDialog): Promise<number> {
  return scriptedAnswer<number>()?.answer ?? showMessagePage(window, options);
}
