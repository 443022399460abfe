import { existsSync, statSync } from 'node:fs';
import { delimiter, join, posix } from 'node:path';

type Environment = Record<string, string | undefined>;

const names = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'microsoft-edge'];

/** Chromium first: the others may be what the user's links open in. */
const macNames = ['Chromium', 'Google Chrome', 'Microsoft Edge'];

const windowsPrograms = ['Chromium\\Application\\chrome.exe', 'Google\\Chrome\\Application\\chrome.exe'].concat(
  'Microsoft\\Edge\\Application\\msedge.exe',
);

const isFile = (path: string) => existsSync(path) && statSync(path).isFile();

function candidates(platform: NodeJS.Platform, env: Environment): string[] {
  const folders = (env.PATH ?? '').split(delimiter).filter(Boolean);
  const onPath = names.flatMap((name) => folders.map((folder) => join(folder, name)));
  if (platform === 'darwin') {
    // Who may not change the first folder has programs in the second.
    const roots = ['/Applications', ...(env.HOME ? [posix.join(env.HOME, 'Applications')] : [])];
    const programs = macNames.flatMap((name) => roots.map((root) => `${root}/${name}.app/Contents/MacOS/${name}`));
    return [...programs, ...onPath];
  }
  if (platform !== 'win32') return onPath;
  const roots = [env.LOCALAPPDATA, env.PROGRAMFILES, env['PROGRAMFILES(X86)']].filter((root) => root !== undefined);
  return windowsPrograms.flatMap((program) => roots.map((root) => `${root}\\${program}`));
}

/** The browser's program file: `KQ_CHROMIUM`, or the first that the system has. */
export function findBrowser(platform = process.platform, env: Environment = process.env): string {
  const chosen = env.KQ_CHROMIUM;
  if (chosen) {
    if (isFile(chosen)) return chosen;
    throw new Error(`KQ_CHROMIUM names ${chosen}, but there is no such program.`);
  }
  const found = candidates(platform, env).find(isFile);
  if (found) return found;
  const advice =
    platform === 'linux' ? ' from your system’s packages (Debian, Ubuntu: "sudo apt install chromium")' : '';
  throw new Error(`Lumivane needs Chromium. Install it${advice}, or set KQ_CHROMIUM to its program file.`);
}
