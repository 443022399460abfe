// The editor that the user has installed.
import { existsSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, dirname, isAbsolute, join } from 'node:path';
import { userEnvironment } from '../commands/index.ts';

const isWindows = process.platform === 'win32';
/** The editor's desktop program runs as a plain script host when a variable of such a name is set. */
const SCRIPT_HOST_SWITCH = /\w+_RUN_AS_NODE/;

function usualPlaces(): string[] {
  const { LOCALAPPDATA = join(homedir(), 'AppData/Local'), ProgramFiles = 'C:/Program Files' } = process.env;
  if (isWindows) {
    return [join(LOCALAPPDATA, 'Programs'), ProgramFiles].map((at) => join(at, 'Microsoft VS Code/bin/code.cmd'));
  }
  if (process.platform !== 'darwin') return ['/usr/bin/code', '/usr/share/code/bin/code', '/snap/bin/code'];
  const inBundle = '/Applications/Visual Studio Code.app/Contents/Resources/app/bin/code';
  const insiders = '/Applications/Visual Studio Code - Insiders.app/Contents/Resources/app/bin/code-insiders';
  return [inBundle, join(homedir(), inBundle), insiders];
}

export function findCli(): string | null {
  const folders = (process.env.PATH ?? '').split(delimiter).filter(isAbsolute);
  const onPath = folders.map((folder) => join(folder, isWindows ? 'code.cmd' : 'code'));
  // An isolated instance goes by the search path that it was given.
  const candidates = process.env.KQ_USER_DATA ? onPath : [...usualPlaces(), ...onPath];
  return candidates.find(existsSync) ?? null;
}

function readJson(path: string): Record<string, unknown> | null {
  try {
    const text = readFileSync(path, 'utf8');
    return JSON.parse(text.replace(/^\s*\/\/.*$/gm, '').replace(/,(\s*[}\]])/g, '$1'));
  } catch {
    return null;
  }
}

/** The version to serve: the newest one's language packs often lag behind. */
export function desktopCommit(cli: string): string | undefined {
  const home = dirname(dirname(cli));
  return [home, join(home, 'resources/app'), dirname(home)]
    .map((folder) => String(readJson(join(folder, 'product.json'))?.commit))
    .find((commit) => /^[\da-f]{40}$/.test(commit));
}

export function desktopLocale(): string {
  const locale = readJson(join(homedir(), '.vscode/argv.json'))?.locale;
  return typeof locale === 'string' && /^[\w-]+$/.test(locale) ? locale.toLowerCase() : 'en';
}

export const editorEnvironment = (): NodeJS.ProcessEnv =>
  Object.fromEntries(Object.entries(userEnvironment()).filter(([name]) => !SCRIPT_HOST_SWITCH.test(name)));

/** Only Windows has one beside the command line. */
export function desktopProgram(cli: string): string | undefined {
  const program = join(dirname(dirname(cli)), 'Code.exe');
  return isWindows && existsSync(program) ? program : undefined;
}

/** On Windows this does what the command line's batch file does, without a shell. */
export function cliCommand(cli: string): { program: string; args: string[]; env: NodeJS.ProcessEnv } {
  const env = editorEnvironment();
  const program = desktopProgram(cli);
  const script = join(dirname(dirname(cli)), 'resources/app/out/cli.js');
  const variable = program && existsSync(script) && SCRIPT_HOST_SWITCH.exec(readFileSync(cli, 'utf8'))?.[0];
  return variable ? { program, args: [script], env: { ...env, [variable]: '1' } } : { program: cli, args: [], env };
}
