import { existsSync, mkdirSync, mkdtempSync, readdirSync, realpathSync, symlinkSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, delimiter, join } from 'node:path';
import { inProject } from './project.ts';

export type Environment = Record<string, string>;

const windows = process.platform === 'win32';

/** Where `npm run peers` puts the outside programs that tests may use. */
export const peersFolder = inProject('.peers', 'bin');

/** The application also looks for these beyond the path, unless it is told where they are. */
const agents = { CLAUDE: 'claude', CODEX: 'codex', AGY: 'agy', DSH: 'dsh', CURSOR: 'cursor-agent' };

/** Links to the programs of these places, but to none that `npm run peers` fetches. */
function othersIn(places: string[], folder: string): string {
  mkdirSync(folder, { recursive: true });
  const hidden = new Set(existsSync(peersFolder) ? readdirSync(peersFolder) : []);
  const names = new Map(places.toReversed().flatMap((place) => readdirSync(place).map((name) => [name, place])));
  for (const [name, place] of names)
    if (!hidden.has(name) && !existsSync(join(folder, name))) symlinkSync(join(place, name), join(folder, name));
  return folder;
}

/**
 * Makes `home`, `tmp` and `bin` in the folder and gives an environment that knows only them, the peers and the
 * system's own programs. Nothing of this process's environment is in it.
 */
export function createEnvironment(folder: string): Environment {
  const [home, temporary, bin] = [join(folder, 'home'), join(folder, 'tmp'), join(folder, 'bin')];
  for (const each of [home, temporary, bin]) mkdirSync(each, { recursive: true });
  const systemRoot = process.env.SystemRoot ?? 'C:\\Windows';
  if (!windows) symlinkSync(process.execPath, join(bin, basename(process.execPath)));
  const system = windows ? [join(systemRoot, 'System32'), join(process.execPath, '..')] : ['/usr/bin', '/bin'];
  const programs = process.env.KQ_WITHOUT_PEERS ? [othersIn(system, join(folder, 'others'))] : [peersFolder, ...system];
  return {
    HOME: home,
    TMPDIR: temporary,
    PATH: [bin, ...programs].join(delimiter),
    LANG: 'C.UTF-8',
    ...Object.fromEntries(Object.entries(agents).map(([key, name]) => [`KQ_CORVASH_${key}`, join(bin, name)])),
    ...(windows && {
      SystemRoot: systemRoot,
      USERPROFILE: home,
      APPDATA: join(home, 'AppData', 'Roaming'),
      LOCALAPPDATA: join(home, 'AppData', 'Local'),
      TEMP: temporary,
      TMP: temporary,
    }),
  };
}

/** What steers the test run itself, and says nothing of the machine's user. */
const runSettings =
  /^(?:VITEST.*|NODE_ENV|NODE_COMPILE_CACHE|NODE_V8_COVERAGE|TEST|CI|TERM|(?:NO|FORCE)_COLOR|FORCE_TTY|SEEDS|FROM|STEPS|KINDS|ALL|LOG|KQ_CHROMIUM|KQ_WITHOUT_PEERS)$/;

/**
 * Replaces this process's own environment by one from nothing, in a new folder; the result removes that. Windows keeps
 * a removed file until this process has closed it, for which the removal must leave it time.
 */
export function isolateProcess(): () => Promise<void> {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'kq-')));
  const environment = createEnvironment(folder);
  for (const name of Object.keys(process.env)) if (!runSettings.test(name)) delete process.env[name];
  Object.assign(process.env, environment);
  return () => rm(folder, { recursive: true, force: true, maxRetries: 10 });
}
