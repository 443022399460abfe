/*
 * Finds the Python 3 that runs the notebooks, or gives undefined. On Windows the candidates are
 * started one after another until one reports a fitting version. Elsewhere the answer of the login
 * shell comes before the usual folders, and the first path that `onlyOffersPython` does not rule
 * out is taken without being started.
 */
import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { isAbsolute, join } from 'node:path';
import { promisify } from 'node:util';
import { onlyOffersPython } from '@lumivane/runtime';
import { installed } from '../commands/index.ts';

/**
 * In milliseconds, for the login shell and for each program that is asked for its version.
 */
const SHELL_PATIENCE = 5000;

/** The Python of the user's own terminal, which has the packages that they installed. */
function askLoginShell(): Promise<string | undefined> {
  return new Promise((resolve) => {
    // A shell can ignore SIGTERM, the default signal of a timeout, but not SIGKILL.
    const options = { timeout: SHELL_PATIENCE, killSignal: 'SIGKILL' } as const;
    // `-l` makes the shell read the user's profile, where the PATH is often extended. The error is
    // passed over, since a failed call leaves no usable path and so resolves to undefined.
    execFile(process.env.SHELL || '/bin/zsh', ['-lc', 'command -v python3'], options, (_, output) => {
      // A profile may print something first: of "Welcome" and then "/usr/bin/python3" only the
      // last line counts.
      const path = output.trim().split('\n').at(-1) ?? '';
      // For an alias `command -v` prints its definition instead of a path, which `isAbsolute`
      // turns away, as it does empty output.
      resolve(isAbsolute(path) && existsSync(path) ? path : undefined);
    }).stdin?.end();
  });
}

async function windowsFolders(): Promise<string[]> {
  const programs = join(process.env.LOCALAPPDATA ?? join(homedir(), 'AppData', 'Local'), 'Programs', 'Python');
  // A folder that is missing or cannot be read counts as empty, so the fixed places below are
  // still tried.
  const installed = await readdir(programs).catch(() => []);
  return [
    ...installed.filter((name) => /^python3/i.test(name)).map((name) => join(programs, name)),
    ...['miniconda3', 'anaconda3'].map((name) => join(homedir(), name)),
    ...['Python313', 'Python312', 'Python311'].map((name) => `C:\\${name}`),
  ];
}

const unixFolders = (): string[] => [
  '/opt/homebrew/bin',
  '/usr/local/bin',
  '/Library/Frameworks/Python.framework/Versions/Current/bin',
  ...['.pyenv/shims', 'miniconda3/bin', 'anaconda3/bin'].map((folder) => join(homedir(), folder)),
];

/** A new Windows has one that only opens the store, and says so in place of its version. */
async function isPython(program: string): Promise<boolean> {
  const options = { timeout: SHELL_PATIENCE, windowsHide: true };
  // Null when the program is missing, takes too long or exits with an error code, so one bad
  // candidate does not stop the search.
  const said = await promisify(execFile)(program, ['--version'], options).catch(() => null);
  return said?.stdout.startsWith('Python 3') ?? false;
}

/**
 * Asks them in turn rather than at once: the order is the preference, and nothing after the first
 * match is started.
 */
export async function firstPython(programs: string[]): Promise<string | undefined> {
  for (const program of programs) if (await isPython(program)) return program;
  return undefined;
}

export async function findPython(): Promise<string | undefined> {
  if (process.platform === 'win32') return firstPython(installed('python', await windowsFolders()));
  // No answer from the shell becomes an empty string, which the check of `file` below skips.
  const found = [(await askLoginShell()) ?? '', ...installed('python3', unixFolders())];
  return found.find((file) => file && !onlyOffersPython(file));
}
