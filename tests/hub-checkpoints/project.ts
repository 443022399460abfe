import { execFile, execFileSync } from 'node:child_process';
import { lstatSync, readdirSync, readFileSync, readlinkSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { folderWith } from '../harness/folder.ts';

/**
 * `commit` dates the files back first: git would otherwise read them again, and hide what it has merely noted. Each
 * commit takes another time, or git would miss a change of the same size.
 */
const PRELUDE = `set -e
export GIT_AUTHOR_NAME=T GIT_AUTHOR_EMAIL=t@example.com GIT_COMMITTER_NAME=T GIT_COMMITTER_EMAIL=t@example.com
age=3600
commit() { age=$((age - 60)); find . -name .git -prune -o -exec touch -h -d "$age seconds ago" {} +; git add -A; git commit -qm commit; }
put() { mkdir -p -- "$(dirname -- "$1")"; printf "\${2:-$1}\\n" > "$1"; }
init() { git init -q -b main "$@"; }
`;

export const sh = (cwd: string, script: string): string =>
  execFileSync('bash', ['-c', PRELUDE + script], { cwd, encoding: 'utf8', stdio: 'pipe', timeout: 300_000 }).trim();

/** The same for tests that run side by side. */
export async function shBeside(cwd: string, script: string): Promise<string> {
  const run = promisify(execFile)('bash', ['-c', PRELUDE + script], { cwd, timeout: 300_000 });
  run.child.stdin?.end();
  return (await run).stdout.trim();
}

/** A new folder, filled by a few shell lines. */
export function projectWith(script: string): string {
  const folder = folderWith();
  sh(folder, script);
  return folder;
}

export async function projectBeside(script: string): Promise<string> {
  const folder = folderWith();
  await shBeside(folder, script);
  return folder;
}

/** Every file's exact bytes and execute bit, and every link's target, outside git's own folders. */
export function filesOf(root: string, below = ''): Record<string, string> {
  const files: Record<string, string> = {};
  for (const name of readdirSync(join(root, below)).filter((name) => name !== '.git')) {
    const path = join(below, name);
    const file = join(root, path);
    const info = lstatSync(file);
    if (info.isDirectory()) Object.assign(files, filesOf(root, path));
    else if (info.isSymbolicLink()) files[path] = `-> ${readlinkSync(file)}`;
    else if (info.isFile()) files[path] = readFileSync(file, 'latin1') + (info.mode & 0o100 ? '(executable)' : '');
  }
  return files;
}

/** The same value, with the type of a success; anything else fails the test. */
export function succeeded<T extends { ok: boolean }>(result: T | null): T & { ok: true } {
  if (!result?.ok) throw new Error(`Expected a success: ${JSON.stringify(result)}`);
  return result as T & { ok: true };
}
