import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import { desktopEntry, types } from './entry.ts';

const run = promisify(execFile);
const entryName = 'lumivane.desktop';
const inProject = (path: string) => fileURLToPath(new URL(`../../../${path}`, import.meta.url));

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
  // Started this way, the pages are built anew after an update of the sources.
  const script = inProject('scripts/start.mjs');
  const command = [process.execPath, existsSync(script) ? script : (process.argv[1] ?? '')];
  const entry = desktopEntry(command, inProject('src/renderer/icon.svg'));
  if ((await readFile(file, 'utf8').catch(() => null)) === entry) return;
  await keepDefaults().catch(() => {});
  await mkdir(applications, { recursive: true });
  await writeFile(file, entry);
  await run('update-desktop-database', [applications]).catch(() => {});
}

/** An isolated instance leaves the desktop alone, and so does one that nobody sees. */
export function registerDesktopEntry(): void {
  const { KQ_USER_DATA, DISPLAY, WAYLAND_DISPLAY } = process.env;
  if (process.platform !== 'linux' || KQ_USER_DATA || !(DISPLAY || WAYLAND_DISPLAY)) return;
  const install = () => installDesktopEntry().catch((error) => console.error('No desktop entry:', error.message));
  // The first windows come first.
  setTimeout(install, 3000).unref();
}
