import { existsSync, realpathSync, statSync } from 'node:fs';
import { delimiter, join, posix } from 'node:path';
import { boxOf } from './boxed.ts';
import { namedOtherwise } from './other-names.ts';
import { StartFault } from './start-fault.ts';

type Environment = Record<string, string | undefined>;

const names = [
  ...['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'microsoft-edge'],
  ...['brave-browser', 'brave', 'vivaldi'],
];

/** Chromium first: the others may be what the user's links open in. */
const macNames = ['Chromium', 'Google Chrome', 'Microsoft Edge', 'Brave Browser', 'Vivaldi'];

const windowsPrograms = [
  ...['Chromium\\Application\\chrome.exe', 'Google\\Chrome\\Application\\chrome.exe'],
  ...['Microsoft\\Edge\\Application\\msedge.exe', 'BraveSoftware\\Brave-Browser\\Application\\brave.exe'],
  'Vivaldi\\Application\\vivaldi.exe',
];

const isFile = (path: string) => existsSync(path) && statSync(path).isFile();

type Find = (name: string) => string | undefined;

function* onLinux(env: Environment, onPath: Find): Generator<string> {
  const found = names.map(onPath).filter((program) => program !== undefined);
  // A boxed one reaches fewer of the user's files, and a script may stand for one that is not installed.
  const boxed = found.flatMap((program) => boxOf(program)?.program ?? []).filter(isFile);
  yield* found.filter((program) => !boxOf(program));
  yield* namedOtherwise(env, onPath);
  yield* boxed;
}

function places(platform: NodeJS.Platform, env: Environment): Iterable<string> {
  // Whatever starts the application may have left out the last one.
  const folders = [...(env.PATH ?? '').split(delimiter).filter(Boolean), '/snap/bin'];
  const onPath: Find = (name) => folders.map((folder) => join(folder, name)).find(isFile);
  if (platform === 'darwin') {
    // Who may not change the first folder has programs in the second.
    const roots = ['/Applications', ...(env.HOME ? [posix.join(env.HOME, 'Applications')] : [])];
    const programs = macNames.flatMap((name) => roots.map((root) => `${root}/${name}.app/Contents/MacOS/${name}`));
    return [...programs, ...names.flatMap((name) => onPath(name) ?? [])];
  }
  if (platform !== 'win32') return onLinux(env, onPath);
  const roots = [env.LOCALAPPDATA, env.PROGRAMFILES, env['PROGRAMFILES(X86)']].filter((root) => root !== undefined);
  return windowsPrograms.flatMap((program) => roots.map((root) => `${root}\\${program}`));
}

const passedOver = new Set<string>();
/** One program may have several names; but all boxed ones are links to the same. */
const identity = (program: string) => boxOf(program)?.program ?? realpathSync(program);

/** The browser's program file: `KQ_CHROMIUM`, or the first that the system has. */
export function findBrowser(platform = process.platform, env: Environment = process.env): string {
  const chosen = env.KQ_CHROMIUM;
  if (chosen) {
    if (isFile(chosen)) return chosen;
    throw new StartFault('no browser', `KQ_CHROMIUM names ${chosen}, but there is no such program.`, chosen);
  }
  for (const program of places(platform, env))
    if (isFile(program) && !passedOver.has(identity(program))) return program;
  throw new StartFault(
    'no browser',
    'Lumivane shows its windows with Google Chrome, Chromium or Microsoft Edge, and found none of them. Install one, or set KQ_CHROMIUM to its program file.',
  );
}

/** Has the next browser found from now on; false when there is no other. */
export function passOver(program: string): boolean {
  if (process.env.KQ_CHROMIUM) return false;
  passedOver.add(identity(program));
  try {
    findBrowser();
    return true;
  } catch {
    return false;
  }
}
