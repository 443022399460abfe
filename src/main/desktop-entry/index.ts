import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import { sourceExtensions } from '@lumivane/core/library';
import { getFolder, macToolsReady, startCommand, windowsIcon, windowsProgram } from '@lumivane/runtime';
import { isQuickPath } from '../quick-open/index.ts';
import { desktopEntry, types } from './linux.ts';
import { openerSteps, removeOldOpener } from './mac.ts';
import { knowWindows } from './plasma.ts';
import { keepIcons } from './shortcuts.ts';
import { registryFile } from './windows.ts';

const run = promisify(execFile);
const entryName = 'lumivane.desktop';
const inProject = (path: string) => fileURLToPath(new URL(`../../../${path}`, import.meta.url));

const endings = () => sourceExtensions.filter((ending) => isQuickPath(`x.${ending}`));

/** Notes show far better here than in an editor for any text, which opens them when nothing else knows them. */
const notes = 'text/markdown';

/** A new entry of the user's comes before all others: whatever opens these files now goes on doing so. */
async function keepDefaults(): Promise<void> {
  const env = { ...process.env, LC_ALL: 'C.UTF-8' };
  for (const type of types) {
    const { stdout } = await run('gio', ['mime', type], { env });
    if (type === notes && stdout.includes('No recommended applications')) continue;
    const [, program] = /^Default application .*: (\S+\.desktop)$/m.exec(stdout) ?? [];
    if (program && program !== entryName) await run('gio', ['mime', type, program]);
  }
}

/** Puts the application among those of the user's desktop, which then offers it for the files that it can open. */
export async function installDesktopEntry(data = process.env.XDG_DATA_HOME || join(homedir(), '.local/share')) {
  const applications = join(data, 'applications');
  const file = join(applications, entryName);
  // A Debian package brings one for everybody, which an older one of the user's would hide.
  if (existsSync(inProject(`../../share/applications/${entryName}`))) return rm(file, { force: true });
  const entry = desktopEntry(startCommand(), inProject('src/renderer/icon.svg'));
  if ((await readFile(file, 'utf8').catch(() => null)) === entry) return;
  await keepDefaults().catch(() => {});
  await mkdir(applications, { recursive: true });
  await writeFile(file, entry);
  await run('update-desktop-database', [applications]).catch(() => {});
}

/** Does the work when it is not what was done last, as the file tells. */
async function whenNew(file: string, text: string, encoding: BufferEncoding, work: () => Promise<unknown>) {
  if ((await readFile(file, encoding).catch(() => null)) === text) return;
  await writeFile(file, text, encoding);
  try {
    await work();
  } catch (error) {
    await rm(file, { force: true });
    throw error;
  }
}

async function installOnWindows(): Promise<void> {
  keepIcons();
  const file = join(getFolder('userData'), 'open-with.reg');
  await whenNew(file, registryFile(startCommand(), endings(), windowsIcon()), 'utf16le', () =>
    run(windowsProgram('reg.exe'), ['import', file], { windowsHide: true }),
  );
}

async function installOnMac(): Promise<void> {
  await removeOldOpener(join(homedir(), 'Applications', 'Lumivane.app'), run);
  // One that isn't signed can't be opened, and signing takes these tools.
  if (!macToolsReady()) return;
  const data = getFolder('userData');
  const app = join(data, 'Lumivane Opener.app');
  const steps = openerSteps(app, startCommand(), endings(), inProject('packages/runtime/src/bundle/icon.icns'));
  await whenNew(join(data, 'opener.json'), JSON.stringify(steps), 'utf8', async () => {
    await rm(app, { recursive: true, force: true });
    for (const [program, args] of steps) await run(program, args);
  });
}

const installers: Partial<Record<NodeJS.Platform, () => Promise<void>>> = {
  async linux() {
    await installDesktopEntry();
    await knowWindows();
  },
  win32: installOnWindows,
  darwin: installOnMac,
};

/** An isolated instance leaves the desktop alone, and so does one that nobody sees. */
export function registerDesktopEntry(): void {
  const { KQ_USER_DATA, DISPLAY, WAYLAND_DISPLAY } = process.env;
  const isSeen = process.platform !== 'linux' || DISPLAY || WAYLAND_DISPLAY;
  const installer = installers[process.platform];
  if (!installer || KQ_USER_DATA || !isSeen) return;
  const install = () => installer().catch((error) => console.error('No desktop entry:', error.message));
  // The first windows come first.
  setTimeout(install, 3000).unref();
}
