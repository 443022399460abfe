import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { findProgram } from '../../commands/index.ts';

/** Each is tried on a setting as its key, a line break and its value. */
const STARTS_PROGRAM =
  /^(core\.fsmonitor|diff\.external|diff\..*\.(command|textconv)|(filter|hook)\..*|gpg\.(.*\.)?program)\n/;
const HARMLESS = /^\n(true|false|git-lfs (clean -- %f|smudge -- %f|filter-process))$/;
/** A partial clone fetches what it lacks, in the middle of any command. */
const FETCHES = /^(remote\..*\.promisor|extensions\.partialclone)(\n|$)/;
const STARTS_TRANSPORT = /^(core\.(sshcommand|askpass|gitproxy)|remote\..*\.uploadpack|(credential|protocol)\..*)\n/;

const MAX_REPOSITORIES = 20;

/** Null when git refuses, as it does outside a repository. */
function ask(git: string, folder: string, ...args: string[]): string | null {
  const options = { encoding: 'utf8', timeout: 3000, maxBuffer: 64_000_000, windowsHide: true } as const;
  const { error, status, stdout } = spawnSync(git, ['-C', folder, ...args], options);
  if (error) throw error;
  return status === 0 ? stdout : null;
}

function hasPrograms(git: string, folder: string): boolean {
  const listed = ask(git, folder, 'config', '--list', '--show-scope', '-z')?.split('\0');
  if (!listed) return existsSync(folder);
  const own = listed.filter((_, at) => at % 2 === 1 && /^(local|worktree)$/.test(listed[at - 1]));
  const has = (kind: RegExp) => own.some((setting) => kind.test(setting));
  const hook = ask(git, folder, 'rev-parse', '--git-path', 'hooks/post-index-change');
  return (
    own.some((setting) => STARTS_PROGRAM.test(setting) && !HARMLESS.test(setting.slice(setting.indexOf('\n')))) ||
    (has(FETCHES) && has(STARTS_TRANSPORT)) ||
    (hook !== null && existsSync(resolve(folder, hook.trimEnd())))
  );
}

/**
 * Whether git, only asked to look, would start a program that the folder's repository or one of its submodules names.
 * A folder that came as an archive brings its author's settings along.
 */
export function gitStartsPrograms(folder: string): boolean {
  const git = findProgram('git');
  if (!git) return false;
  try {
    const folders = [folder];
    for (const one of folders) {
      if (hasPrograms(git, one)) return true;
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
