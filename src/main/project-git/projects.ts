/*
 * Creates a project folder as a git repository, and asks a remote address which branch its HEAD
 * names. Creation claims a folder, runs `git init` and writes the README; a failure in init or the
 * README removes the folder again. The first commit comes after that, and when it fails the
 * project stays and the error is returned beside its path. The lookup hands its refusals back as
 * values.
 */
import { rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join, parse } from 'node:path';
import type { GitInfo, GitLookup } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { cloneUrlAllowed, numberedFolder, projectFolderName, redactInText } from '@lumivane/core/projects';
import { saveFileNow } from '../save/index.ts';
import { claimFolder, ensureDir, writeErr } from './folders.ts';
import { badAddress, detectGit, lastLine, runGit, safeGitArgs } from './git.ts';

const TIMEOUT_MS = 20_000;
const MAX_NAMESAKES = 100;
const NO_ACCESS =
  /not found|\b40[134]\b|authentication|could not read|permission denied|access denied|terminal prompts disabled/i;

/**
 * A false from `claimFolder` leads to the next number, so a name gets at most 100 tries before
 * this throws.
 */
async function newFolder(root: string, name: string): Promise<string> {
  await ensureDir(root);
  for (let count = 1; count <= MAX_NAMESAKES; count++) {
    const path = join(root, numberedFolder(name, count));
    if (await claimFolder(path)) return path;
  }
  throw new Error(tx('重名太多'));
}

async function defaultBranch(bin: string, root: string): Promise<string> {
  const { out } = await runGit(bin, ['config', '--get', 'init.defaultBranch'], { cwd: root, timeout: 5000 });
  // An empty answer, one with a space inside and one with a leading hyphen all give `main`;
  // `trunk` and a newline give `trunk`.
  return /^(?!-)[\w./-]{1,100}$/.exec(out.trim())?.[0] ?? 'main';
}

/** A folder in `root` with a repository, a README and a first commit. */
export async function createProject(root: string, name: unknown, info?: GitInfo) {
  const title = typeof name === 'string' ? name.trim() : '';
  if (!title) throw new Error(tx('项目名称'));
  const { bin } = info ?? (await detectGit());
  if (!bin) throw new Error(tx('找不到 git'));
  const path = await newFolder(root, projectFolderName(title));
  const git = (...args: string[]) => runGit(bin, [...safeGitArgs(), ...args], { cwd: path, timeout: TIMEOUT_MS });
  try {
    const init = await git('init', `--initial-branch=${await defaultBranch(bin, root)}`);
    if (init.code !== 0) throw new Error(lastLine(init.err) || init.spawnError || tx('找不到 git'));
    saveFileNow(join(path, 'README.md'), `# ${title}\n`);
  } catch (error) {
    await rm(path, { recursive: true, force: true });
    writeErr(error);
  }
  // A user's ignore rule that matches README.md would make a plain `add` refuse it. When `add`
  // fails, its result takes the place of the commit's, so the return below reports either.
  const added = await git('add', '--force', 'README.md');
  const { code, out, err } = added.code === 0 ? await git('commit', '-m', 'Initial commit') : added;
  return code === 0 ? { path } : { path, commitError: lastLine(err) || lastLine(out) || 'commit failed' };
}

export async function gitLookup(
  url: unknown,
  options: { git?: GitInfo; allowFile?: boolean } = {},
): Promise<GitLookup> {
  if (!cloneUrlAllowed(url, options.allowFile)) return { ok: false, error: badAddress() };
  const { bin } = options.git ?? (await detectGit());
  if (!bin) return { ok: false, error: tx('找不到 git') };
  const args = [...safeGitArgs(options.allowFile), 'ls-remote', '--symref', '--', url, 'HEAD'];
  // Not where the application was started: a repository there would lend its settings.
  const { code, out, err, spawnError } = await runGit(bin, args, { cwd: parse(homedir()).root, timeout: TIMEOUT_MS });
  // An empty repository also ends with code 0 but prints no `ref:` line, so the branch is then
  // undefined.
  if (code === 0) return { ok: true, defaultBranch: /^ref:\s+refs\/heads\/(\S+)\s+HEAD/m.exec(out)?.[1] };
  if (NO_ACCESS.test(err)) return { ok: false, error: tx('找不到仓库或没有权限') };
  return { ok: false, error: lastLine(redactInText(err, url)) || spawnError || tx('长时间没有响应') };
}
