import { access } from 'node:fs/promises';
import { dirname } from 'node:path';
import { pathToFileURL } from 'node:url';
import { powershell, quoted, run, start } from './run.ts';

/** Addresses that may leave for another program; any other scheme could start one with text from a document. */
const mayOpenOutside = (address: string): boolean =>
  ['http:', 'https:', 'mailto:'].includes(URL.parse(address)?.protocol ?? '');

async function open(target: string): Promise<void> {
  if (process.platform === 'darwin') await run('open', [target]);
  else if (process.platform === 'win32') await powershell(`Start-Process -FilePath ${quoted(target)}`);
  // Without a desktop around it, this goes on for as long as the other program does.
  else await start('xdg-open', [target]);
}

/** Opens a web or mail address with the user's usual program. */
export async function openOutside(address: string): Promise<void> {
  if (!mayOpenOutside(address)) throw new Error(`Not a web address: ${address}`);
  await open(new URL(address).href);
}

/** Opens a file with its usual program; gives the error's text, or an empty text. */
export async function openPath(path: string): Promise<string> {
  try {
    await access(path);
    await open(path);
    return '';
  } catch (error) {
    return (error as Error).message;
  }
}

/** Shows a file in the system's file manager. */
export async function showInFolder(path: string): Promise<void> {
  if (process.platform === 'darwin') return void (await run('open', ['-R', path]));
  // Explorer ends with a code of its own even when all went well.
  if (process.platform === 'win32') return void (await run('explorer', [`/select,${path}`]).catch(() => {}));
  const manager = ['--dest', 'org.freedesktop.FileManager1', '--object-path', '/org/freedesktop/FileManager1'];
  const address = pathToFileURL(path).href.replaceAll("'", '%27');
  const call = ['--method', 'org.freedesktop.FileManager1.ShowItems', `['${address}']`, ''];
  await run('gdbus', ['call', '--session', ...manager, ...call]).catch(() => open(dirname(path)));
}
