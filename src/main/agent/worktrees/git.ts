import { execFile } from 'node:child_process';
import { devNull } from 'node:os';
import { promisify } from 'node:util';
import { tx } from '@lumivane/core/i18n';
import { findProgram } from '../../commands/index.ts';

const QUERY_TIMEOUT_MS = 30_000;
const CHANGE_TIMEOUT_MS = 60_000;
const MAX_OUTPUT = 32 * 1024 * 1024;

/** A repository can name programs for git to run. Nobody approved these calls, so none of those may start. */
const NO_PROGRAMS = [`core.hooksPath=${devNull}`, 'core.fsmonitor=', 'submodule.recurse=false'];
/** These have names of the repository's choosing. */
const NAMED_PROGRAM = /^(filter\..*\.(clean|smudge|process|required)|hook\..*\.event)$/s;
/** Would point git at another repository than the one asked for. */
const LOCATION_VARIABLE = /^GIT_(DIR|WORK_TREE|INDEX_FILE|COMMON_DIR|OBJECT_DIRECTORY|CONFIG)$/;

function environment(): NodeJS.ProcessEnv {
  const inherited = Object.entries(process.env).filter(([name]) => !LOCATION_VARIABLE.test(name));
  // A partial clone fetches what it lacks, through a program that its settings name.
  return { ...Object.fromEntries(inherited), GIT_ALLOW_PROTOCOL: 'none', GIT_OPTIONAL_LOCKS: '0' };
}

async function run(folder: string, settings: string[], args: string[], timeout: number): Promise<string> {
  const program = findProgram('git');
  if (!program) throw new Error('git is not installed');
  const all = ['-C', folder, ...settings.flatMap((setting) => ['-c', setting]), ...args];
  try {
    const options = { env: environment(), timeout, maxBuffer: MAX_OUTPUT, windowsHide: true };
    return (await promisify(execFile)(program, all, options)).stdout;
  } catch (error) {
    const { stderr, message } = error as Error & { stderr?: string };
    throw new Error(stderr?.trim() || message);
  }
}

/** Read anew for every command: settings can depend on the folder and the branch, and agents can change them. */
async function withoutPrograms(folder: string): Promise<string[]> {
  const keys = await run(folder, [], ['config', '--list', '--name-only', '-z'], QUERY_TIMEOUT_MS);
  const named = keys.split('\0').filter((key) => NAMED_PROGRAM.test(key));
  const unsafe = named.find((key) => /[=\uFFFD]/.test(key));
  if (unsafe) throw new Error(tx('这个仓库的 git 设置没法安全地使用：{key}', { key: unsafe }));
  return [...NO_PROGRAMS, ...named.map((key) => `${key}=`)];
}

/** Gives the trimmed output, and fails with git's own words. */
export const git = async (folder: string, ...args: string[]): Promise<string> =>
  (await run(folder, await withoutPrograms(folder), args, CHANGE_TIMEOUT_MS)).trim();

/** The output as it is, or null when git fails for any reason. */
export const gitOut = (folder: string, ...args: string[]): Promise<string | null> =>
  withoutPrograms(folder)
    .then((settings) => run(folder, settings, args, QUERY_TIMEOUT_MS))
    .catch(() => null);
