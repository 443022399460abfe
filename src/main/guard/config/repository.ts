import { spawnSync } from 'node:child_process';
import { existsSync, lstatSync, readdirSync, readFileSync, realpathSync } from 'node:fs';
import { dirname, join, resolve, sep } from 'node:path';
import { findProgram } from '../../commands/index.ts';

/** Each is tried on a setting as its key, a line break and its value. */
const STARTS_PROGRAM =
  /^(core\.fsmonitor|diff\.external|diff\..*\.(command|textconv)|(filter|hook)\..*|gpg\.(.*\.)?program)\n/;
const HARMLESS = /^\n(true|false|git-lfs (clean -- %f|smudge -- %f|filter-process))$/;
/** A partial clone fetches what it lacks, in the middle of any command. */
const FETCHES = /^(remote\..*\.promisor|extensions\.partialclone)(\n|$)/;
const STARTS_TRANSPORT = /^(core\.(sshcommand|askpass|gitproxy)|remote\..*\.uploadpack|(credential|protocol)\..*)\n/;

/** Of such a file git prints lines. */
const NAMES_FILE = /^(blame\.ignorerevsfile|mailmap\.file)\n/;

const MAX_REPOSITORIES = 20;

/** Null when git refuses, as it does outside a repository. */
function ask(git: string, folder: string, ...args: string[]): string | null {
  const options = { encoding: 'utf8', timeout: 3000, maxBuffer: 64_000_000, windowsHide: true } as const;
  const { error, status, stdout } = spawnSync(git, ['-C', folder, ...args], options);
  if (error) throw error;
  return status === 0 ? stdout : null;
}

const realOrNull = (path: string) => (existsSync(path) ? realpathSync(path) : null);
/** Many people keep their hooks elsewhere. */
const hasLinks = (folder: string, recursive = false) =>
  readdirSync(folder, { recursive, withFileTypes: true }).some((one) => one.isSymbolicLink() && one.name !== 'hooks');

/** The folder whose `.git` git finds from here. */
function topAbove(folder: string): string | null {
  const above = dirname(folder);
  if (lstatSync(join(folder, '.git'), { throwIfNoEntry: false })) return folder;
  return above === folder ? null : topAbove(above);
}

/**
 * Whether the `.git` of a folder leads to a repository that does not know of that folder. A linked working copy is named
 * by its repository, and a submodule in its own settings.
 */
function isBorrowed(top: string, gitDir: string, own: string[]): boolean {
  const entry = join(top, '.git');
  if (lstatSync(entry).isDirectory()) return false;
  const link = join(gitDir, 'gitdir');
  if (existsSync(link)) return realOrNull(resolve(gitDir, readFileSync(link, 'utf8').trim())) !== realOrNull(entry);
  return !own.some((setting) => setting.startsWith('core.worktree\n'));
}

/** Whether git would show files there that lie neither in the working tree nor in its own repository. */
function showsOthers(git: string, folder: string, own: string[]): boolean {
  const found = ask(git, folder, 'rev-parse', '--absolute-git-dir');
  if (found === null) return false;
  const places = ask(git, folder, 'rev-parse', '--show-toplevel', '--git-common-dir')?.split('\n');
  const top = topAbove(realpathSync(folder));
  const gitDir = realpathSync(found.replace(/\r?\n$/, ''));
  if (places?.length !== 3 || top === null || realOrNull(places[0]!) !== top) return true;

  const common = realpathSync(resolve(folder, places[1]!));
  const isLinked = common !== gitDir && dirname(dirname(gitDir)) !== common;
  const objects = join(common, 'objects');
  const leavesTop = (setting: string) => {
    const path = resolve(top, setting.slice(setting.indexOf('\n') + 1));
    return NAMES_FILE.test(setting) && !(realOrNull(path) ?? path).startsWith(top + sep);
  };
  return (
    isLinked ||
    isBorrowed(top, gitDir, own) ||
    [gitDir, common].some((each) => hasLinks(each)) ||
    hasLinks(objects, true) ||
    existsSync(join(objects, 'info', 'alternates')) ||
    own.some(leavesTop)
  );
}

function isMisled(git: string, folder: string): boolean {
  const listed = ask(git, folder, 'config', '--list', '--show-scope', '-z')?.split('\0');
  if (!listed) return existsSync(folder);
  const own = listed.filter((_, at) => at % 2 === 1 && /^(local|worktree)$/.test(listed[at - 1]!));
  const has = (kind: RegExp) => own.some((setting) => kind.test(setting));
  const hook = ask(git, folder, 'rev-parse', '--git-path', 'hooks/post-index-change');
  return (
    own.some((setting) => STARTS_PROGRAM.test(setting) && !HARMLESS.test(setting.slice(setting.indexOf('\n')))) ||
    (has(FETCHES) && has(STARTS_TRANSPORT)) ||
    (hook !== null && existsSync(resolve(folder, hook.trimEnd()))) ||
    showsOthers(git, folder, own)
  );
}

/**
 * Whether git, only asked to look, would start a program that the folder's repository or one of its submodules names, or
 * show files from elsewhere. A folder that came as an archive brings its author's repository along.
 */
export function gitIsMisled(folder: string): boolean {
  const git = findProgram('git');
  if (!git) return false;
  try {
    const folders = [folder];
    for (const one of folders) {
      if (isMisled(git, one)) return true;
      const entries = ask(git, one, 'ls-files', '--stage', '-z', ':/') ?? '';
      const submodules = Array.from(entries.matchAll(/(?:^|\0)160000 [^\t]*\t([^\0]+)/g), ([, path]) =>
        join(one, path),
      );
      folders.push(...submodules.filter((path) => existsSync(join(path, '.git'))));
      if (folders.length > MAX_REPOSITORIES) return true;
    }
    return false;
  } catch {
    return true;
  }
}

/** Without what only earlier commits hold. Null when git cannot tell. */
export function trackedFiles(folder: string): string[] | null {
  const git = findProgram('git');
  if (!git) return [];
  try {
    const top = ask(git, folder, 'rev-parse', '--show-toplevel')?.replace(/\r?\n$/, '');
    if (!top) return [];
    const names = ask(git, top, 'ls-files', '-z')?.split('\0').filter(Boolean);
    return names?.map((name) => `${top}/${name}`) ?? null;
  } catch {
    return null;
  }
}
