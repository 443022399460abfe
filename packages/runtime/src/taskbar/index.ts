import { fileURLToPath } from 'node:url';
import { startCommand, windowsLine } from '../application/index.ts';
import { browserProcesses } from '../browser/index.ts';
import { powershell, quoted } from '../shell/index.ts';
import { LINKS_CS } from './shell-links.ts';

/** Milliseconds, in which PowerShell also compiles the class. */
const PATIENCE = 30_000;

/** A file of which Windows shows the icon as the application's. */
export function windowsIcon(): string {
  const [program = ''] = startCommand();
  return program.endsWith('Lumivane.exe') ? program : fileURLToPath(new URL('./icon.ico', import.meta.url));
}

export const script = (calls: string[]): string =>
  [`Add-Type -TypeDefinition @'\n${LINKS_CS}\n'@`, ...calls.map((call) => `[LumivaneLinks]::${call}`)].join('\n');

/** Writes shortcuts that start Lumivane, over others too. */
export async function saveShortcuts(files: string[]): Promise<void> {
  const [program = '', ...args] = startCommand();
  const rest = [program, windowsLine(args), windowsIcon()].map(quoted).join(', ');
  await powershell(script(files.map((file) => `Save(${quoted(file)}, ${rest})`)), PATIENCE);
}

/** Has the taskbar show all windows as the application's own, and start it by an icon that is pinned there. */
export async function nameWindows(): Promise<void> {
  const texts = [windowsLine(startCommand()), `${windowsIcon()},0`].map(quoted).join(', ');
  await powershell(script([`NameWindows(@(${await browserProcesses()}), ${texts})`]), PATIENCE);
}
