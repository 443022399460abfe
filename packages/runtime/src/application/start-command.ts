import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { windowsProgram } from '../system-programs/index.ts';

/** The project's folder; in an installed application the one that has its shape. */
const root = fileURLToPath(new URL('../../../..', import.meta.url));

/** What installed applications have above that folder to be opened by. */
const openers: Partial<Record<NodeJS.Platform, string[]>> = {
  win32: ['..', 'Lumivane.exe'],
  darwin: ['..', 'MacOS', 'Lumivane'],
};

/**
 * How Lumivane is started on this computer from an icon, at login or with files: its program and arguments, which others may
 * follow. It opens no console window.
 */
export function startCommand(folder = root, platform = process.platform, node = process.execPath): string[] {
  const inFolder = (...path: string[]) => [join(folder, ...path)].find((file) => existsSync(file));
  const sources = inFolder('scripts', 'start.mjs');
  const opener = !sources && openers[platform] && inFolder(...openers[platform]);
  if (opener) return [opener];
  const command = [node, sources ?? inFolder('start.mjs') ?? process.argv[1] ?? ''];
  return platform === 'win32' ? [windowsProgram('conhost.exe'), '--headless', ...command] : command;
}

/** A command as Windows reads it from a shortcut or its registry. */
export const windowsLine = (command: string[]): string =>
  command.map((part) => (/^[\w:\\.-]+$/.test(part) ? part : `"${part}"`)).join(' ');
