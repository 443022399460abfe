import { spawn } from 'node:child_process';
import { access } from 'node:fs/promises';
import { dirname, win32 } from 'node:path';
import { pathToFileURL } from 'node:url';
import { windowsFolder } from '../system-programs/index.ts';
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

/** Explorer reads its line itself, and wants quotes around the path alone. Its code tells nothing. */
function selectInExplorer(path: string): Promise<void> {
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  const line = [`/select,"${win32.normalize(path)}"`];
  const options = { stdio: 'ignore', windowsVerbatimArguments: true } as const;
  spawn(win32.join(windowsFolder(), 'explorer.exe'), line, options)
    .on('error', reject)
    .on('exit', () => resolve());
  return promise;
}

/** Shows a file in the system's file manager. */
export async function showInFolder(path: string): Promise<void> {
  if (process.platform === 'darwin') return void (await run('open', ['-R', path]));
  if (process.platform === 'win32') return selectInExplorer(path);
  const manager = ['--dest', 'org.freedesktop.FileManager1', '--object-path', '/org/freedesktop/FileManager1'];
  const address = pathToFileURL(path).href.replaceAll("'", '%27');
  const call = ['--method', 'org.freedesktop.FileManager1.ShowItems', `['${address}']`, ''];
  await run('gdbus', ['call', '--session', ...manager, ...call]).catch(() => open(dirname(path)));
}
