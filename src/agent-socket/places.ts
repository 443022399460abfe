import { createHash } from 'node:crypto';
import { lstatSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { basename, dirname, join, resolve } from 'node:path';

/** In the environment, makes a packaged application's executable run a script instead of the application. */
export const SCRIPT_RUNNER = 'KQ_RUN_SCRIPT';

const MAX_SOCKET_PATH_BYTES = 100;
const windows = process.platform === 'win32';

export const sha = (text: string): string => createHash('sha256').update(text).digest('hex');

function appData(): string {
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support');
  if (windows) return process.env.APPDATA ?? join(homedir(), 'AppData', 'Roaming');
  return process.env.XDG_CONFIG_HOME || join(homedir(), '.config');
}

/** The application's data folder, found without asking the application. */
export const extDataDir = (): string => resolve(process.env.KQ_USER_DATA || join(appData(), 'lumivane'));

export function extSocketPath(dataDir = extDataDir()): string {
  if (process.env.LUMIVANE_SOCKET) return process.env.LUMIVANE_SOCKET;
  const digits = () => sha(dataDir).slice(0, 12);
  if (windows) return `\\\\.\\pipe\\lumivane-agent-${digits()}`;
  const inData = join(dataDir, 'agent.sock');
  if (Buffer.byteLength(inData) <= MAX_SOCKET_PATH_BYTES) return inData;
  return join(tmpdir(), `lumivane-${digits()}`, 'agent.sock');
}

/** The folder that holds a socket which lies in the shared temporary folder. */
export function extPrivateSocketDir(socketPath: string): string | null {
  if (windows || process.env.LUMIVANE_SOCKET) return null;
  const folder = dirname(socketPath);
  return dirname(folder) === resolve(tmpdir()) && basename(folder).startsWith('lumivane-') ? folder : null;
}

/** Whether nobody but this user can have placed a socket in the folder. */
export function privateDirTrusted(folder: string): boolean {
  try {
    const info = lstatSync(folder);
    return info.isDirectory() && info.uid === (process.getuid?.() ?? info.uid) && (info.mode & 0o077) === 0;
  } catch {
    return false;
  }
}

/** Listens so that the socket file is never, not for a moment, open to others. */
export function listenPrivate(
  server: { listen(path: string, listening: () => void): unknown },
  path: string,
  listening: () => void,
): void {
  const mask = windows ? undefined : process.umask(0o077);
  try {
    server.listen(path, listening);
  } finally {
    if (mask !== undefined) process.umask(mask);
  }
}

export const extToolsCache = (dataDir = extDataDir()): string => join(dataDir, 'agent-tools.json');

export const extTokenFile = (clientName: string, dataDir = extDataDir()): string =>
  join(dataDir, 'agent-clients', `${sha(clientName).slice(0, 16)}.token`);
