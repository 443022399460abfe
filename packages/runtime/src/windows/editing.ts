/*
 * Turns an edit command into a key press and release sent to the page over the browser's protocol.
 * A table built once for the platform holds each command's key, with Command as the main modifier
 * on macOS and Control elsewhere.
 */
import type { EditCommand } from '../types.ts';
import type { Page } from './page.ts';

const [CONTROL, COMMAND, SHIFT] = [2, 4, 8];
const isMac = process.platform === 'darwin';
const MAIN = isMac ? COMMAND : CONTROL;

/**
 * `z` becomes the code `KeyZ` and the key code 90, taken from the capital letter.
 */
const letter = (key: string, modifiers = MAIN) => ({
  key,
  code: `Key${key.toUpperCase()}`,
  windowsVirtualKeyCode: key.toUpperCase().charCodeAt(0),
  modifiers,
});

const KEYS: Record<EditCommand, object> = {
  undo: letter('z'),
  redo: isMac ? letter('z', MAIN | SHIFT) : letter('y'),
  cut: letter('x'),
  copy: letter('c'),
  paste: letter('v'),
  pasteAndMatchStyle: letter('v', MAIN | SHIFT),
  selectAll: letter('a'),
  delete: { key: 'Delete', code: 'Delete', windowsVirtualKeyCode: 46 },
};

/** Presses the command's key in the page, so that whatever has the focus there hears it as from the keyboard. */
export async function pressEditKey(page: Page, command: EditCommand): Promise<void> {
  const key = KEYS[command];
  // The command goes along by name, so the edit doesn't hang on the page knowing the shortcut.
  await page.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...key, commands: [command] });
  await page.send('Input.dispatchKeyEvent', { type: 'keyUp', ...key });
}
