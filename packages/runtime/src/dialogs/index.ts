import type { AppWindow, MessageDialog, OpenDialog, SaveDialog } from '../types.ts';
import { showOpenPage, showSavePage } from './files.ts';
import { showMessagePage } from './message.ts';
import { scriptedAnswer } from './scripted.ts';
import { systemDialogs } from './system.ts';

export { type DialogTexts, setDialogTexts } from './texts.ts';

/** The chosen files or folders; none when the user cancels. */
export async function showOpenDialog(window: AppWindow | null, options: OpenDialog): Promise<string[]> {
  const scripted = scriptedAnswer<string[]>();
  if (scripted) return scripted.answer;
  return systemDialogs()?.open(options) ?? showOpenPage(window, options);
}

export async function showSaveDialog(window: AppWindow | null, options: SaveDialog): Promise<string | null> {
  const scripted = scriptedAnswer<string | null>();
  if (scripted) return scripted.answer;
  const system = systemDialogs();
  return system ? system.save(options) : showSavePage(window, options);
}

/** The number of the button that the user presses. */
export async function showMessage(window: AppWindow | null, options: MessageDialog): Promise<number> {
  return scriptedAnswer<number>()?.answer ?? showMessagePage(window, options);
}
