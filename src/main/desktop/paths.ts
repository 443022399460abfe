import { chmodSync, existsSync, lstatSync, mkdirSync, mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { extname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { getFolder, isPackaged } from '@lumivane/runtime';
import type { DesktopPaths } from './ports.ts';

/** A little below what a socket's path may have on macOS. */
const LONGEST_SOCKET = 100;
const SOCKET = 'agent-desktop-host-/0123456789abcdef.sock'.length;

const ownUser = () => process.getuid?.();

/** The system for which other programs are operated. A development build may be told another one than it runs on. */
export const desktopPlatform = (): string =>
  (!isPackaged() && process.env.KQ_DESKTOP_PLATFORM?.trim()) || process.platform;

/** Makes sure that a folder is the user's own and closed to everybody else. */
export function privateDir(path: string): string {
  mkdirSync(path, { recursive: true, mode: 0o700 });
  if (process.platform === 'win32') return path;
  // With a slash at the end a link would be followed.
  const entry = lstatSync(path.replace(/(?<=.)\/+$/, ''));
  if (!entry.isDirectory() || entry.uid !== ownUser())
    throw new Error(`${path} is not a private directory of this user`);
  chmodSync(path, 0o700);
  return path;
}

/** Anybody may have made a name in the shared folder first, as a folder or as a link. */
export function tmpFallback(base: string, uid: string, owner = ownUser()): string {
  const folder = join(base, `jx-ad-${uid}`);
  try {
    mkdirSync(folder, { mode: 0o700 });
  } catch {}
  try {
    const entry = lstatSync(folder);
    if (entry.isDirectory() && (owner === undefined || entry.uid === owner)) {
      chmodSync(folder, 0o700);
      return `${folder}/`;
    }
  } catch {}
  return `${mkdtempSync(`${folder}-`)}/`;
}

/** Where the outside tool's background host may put its socket. */
export function hostTmpFor(
  temporary: string,
  uid: number,
  fallback = (user: string) => tmpFallback('/tmp', user),
): string {
  const folder = `${join(temporary, 'jx-ad')}/`;
  return folder.length + SOCKET + String(uid).length <= LONGEST_SOCKET ? folder : fallback(String(uid));
}

/** A development build may be given a script in place of a program. Our own runtime then runs it. */
export const programCommand = (path: string): string[] =>
  /^\.[cm]?[jt]s$/.test(extname(path)) ? [process.execPath, path] : [path];

const present = (path: string | undefined): string | null => (path && existsSync(path) ? path : null);

function programs(platform: string, resources: string) {
  const own = isPackaged() ? {} : process.env;
  const { KQ_AGENT_DESKTOP_BIN: bin, KQ_DESKTOP_HELPER_BIN: helper, KQ_SCREEN_STREAM_BIN: screen } = own;
  // With a tool of one's own nothing else may touch the real displays.
  if (bin) return { bin, helper, screen };
  if (platform === 'darwin' && process.arch === 'arm64')
    return {
      bin: join(resources, 'Lumivane Computer.app/Contents/MacOS/agent-desktop'),
      helper: helper || join(resources, 'lumivane-desktop'),
      screen: screen || join(resources, 'Lumivane Screen.app/Contents/MacOS/lumivane-screen'),
    };
  if (platform === 'win32' && process.arch === 'x64')
    return { bin: join(resources, ...(isPackaged() ? [] : ['win']), 'agent-desktop.exe') };
  return {};
}

function findPaths(): DesktopPaths {
  const platform = desktopPlatform();
  const resources = fileURLToPath(new URL('../../../native/desktop', import.meta.url));
  const { bin, helper, screen } = programs(platform, resources) as Record<string, string | undefined>;
  const isMac = platform === 'darwin';
  const dir = join(getFolder('userData'), 'desktop');
  return {
    bin: present(bin),
    helper: isMac ? present(helper) : null,
    screen: isMac ? present(screen) : null,
    pointer: present(join(resources, 'assets', 'pointer.png')),
    dir,
    home: join(dir, 'ad-home'),
    ...(isMac && { tmp: hostTmpFor(tmpdir(), ownUser() ?? 0) }),
  };
}

let found: DesktopPaths | undefined;

export const desktopPaths = (): DesktopPaths => (found ??= findPaths());

export function ensureDirs({ dir, home, tmp }: DesktopPaths): void {
  for (const folder of [dir, home, ...(tmp ? [tmp] : [])]) privateDir(folder);
}
