/*
 * Finds and takes over updates by running Git in the application's own folder. A check fetches the
 * followed remote branch, counts the commits that HEAD lacks and describes them together with the
 * hash of the newest. An install takes such a hash and moves the clone forward to just that
 * commit. No state is kept between the two, so the caller has to carry the hash from one to the
 * other.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { isDeepStrictEqual } from 'node:util';
import type { UpdateInfo } from '@lumivane/core/channels';
import { parseJson } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { findGit, gitEnv } from '../git/index.ts';
import { run } from '../launcher/index.ts';

/**
 * Applies to each Git command by itself, so a whole check may take longer.
 */
const PATIENCE = 60_000;
/**
 * The most commit subjects that the notes list; where there are more, an ellipsis follows.
 */
const NOTES = 30;

/** The folder of the sources that the application runs from. An isolated instance has only the one that it is given. */
export const cloneFolder = (): string | undefined =>
  process.env.KQ_UPDATE_CLONE ||
  (process.env.KQ_USER_DATA ? undefined : fileURLToPath(new URL('../../../', import.meta.url)));

/** Updates of an application that runs from a Git clone: what its remote branch has beyond it. */
export function createCloneUpdates(folder: string, running: string) {
  // Hands back the exit code and leaves its meaning to the caller, since for some commands a code
  // other than 0 is an answer and not a breakdown.
  async function attempt(...args: string[]) {
    const program = findGit();
    if (!program) throw new Error(tx('电脑上没有 Git，没法检查更新'));
    const result = await run(program, args, { cwd: folder, env: gitEnv(), timeout: PATIENCE });
    return { ...result, text: result.out.toString().trim() };
  }
  async function git(...args: string[]): Promise<string> {
    const { code, text, err } = await attempt(...args);
    if (code === 0) return text;
    // Git's last line of error output is the one shown. If it wrote none, the command and its code
    // stand in, such as `git fetch: 128`.
    const status = err.trim().split('\n').at(-1) || `git ${args[0]}: ${code}`;
    throw new Error(tx('检查更新失败（{status}）', { status }));
  }

  /** The branch that this one follows, such as `origin/main`, and its remote's name. */
  async function followed(): Promise<{ branch: string; remote: string }> {
    // Without this, Git would search the parent folders and might answer for a repository that
    // merely contains this one. A worktree passes as well, though its `.git` is a file.
    if (!existsSync(join(folder, '.git')))
      throw new Error(tx('这个文件夹不是用 Git 克隆的，没法检查更新：要新版本，请重新下载'));
    const { code, text: branch } = await attempt('rev-parse', '--abbrev-ref', '@{upstream}');
    // Only the part before the first slash is the remote: `origin/feature/x` gives `origin`.
    const remote = branch.split('/')[0];
    if (code !== 0 || !remote) throw new Error(tx('这个克隆没有跟着哪个远程分支，没法检查更新'));
    return { branch, remote };
  }

  /** The remote's page, where it has one. */
  async function pageOf(remote: string): Promise<{ address: string; page?: string }> {
    const address = (await git('remote', 'get-url', remote))
      .replace(/^ssh:\/\/(?:[^@/]+@)?([^:/]+)(?::\d+)?\//, 'https://$1/')
      .replace(/^git@([^:/]+):/, 'https://$1/');
    if (!/^https?:\/\//.test(address)) return { address };
    // Takes off the `.git` ending and any user name or password before the host, so that they
    // don't show up in the page's address.
    return { address, page: address.replace(/\.git$/, '').replace(/\/\/[^/@]+@/, '//') };
  }

  async function packagesAt(commit: string): Promise<Record<string, { hasInstallScript?: boolean }>> {
    const lock = await git('show', `${commit}:package-lock.json`).catch(() => '');
    // Object() turns a missing value into an empty object, so a commit without a lock file counts
    // as one without packages.
    return Object(Object(parseJson(lock)).packages);
  }

  /** Which packages the next start would install. */
  async function packageNotes(commit: string): Promise<string[]> {
    const [before, after] = await Promise.all([packagesAt('HEAD'), packagesAt(commit)]);
    // Goes through the newer commit's packages, so one that is only removed isn't counted. The
    // root entry has an empty path and is left out.
    const changed = Object.entries(after).filter(
      ([path, one]) => path.includes('node_modules/') && !isDeepStrictEqual(one, before[path]),
    );
    if (changed.length === 0) return [];
    // Takes the name after the last `node_modules/`, so `node_modules/a/node_modules/b` gives `b`.
    const names = changed.flatMap(([path, one]) => (one.hasInstallScript ? [path.split('node_modules/').at(-1)] : []));
    return [
      tx('会安装或更换 {n} 个软件包', { n: changed.length }),
      ...(names.length > 0 ? [tx('其中带安装脚本的：{names}', { names: names.join(', ') })] : []),
    ];
  }

  return {
    async check(): Promise<UpdateInfo> {
      const { branch, remote } = await followed();
      await git('fetch', '--quiet', remote);
      // The branch is resolved once, after the fetch. Everything below uses the hash, so all the
      // details describe the same commit even if the branch moves meanwhile.
      const commit = await git('rev-parse', branch);
      const count = Number(await git('rev-list', '--count', `HEAD..${commit}`));
      if (count === 0) return { current: running, latest: running, newer: false, canInstall: false };
      const [base, head, changes, subjects, manifest, packages, { page }] = await Promise.all([
        attempt('merge-base', 'HEAD', commit).then(({ text }) => text),
        git('rev-parse', 'HEAD'),
        git('status', '--porcelain', '--untracked-files=no'),
        git('log', '--format=%s', `--max-count=${NOTES}`, `HEAD..${commit}`),
        git('show', `${commit}:package.json`).catch(() => ''),
        packageNotes(commit),
        pageOf(remote),
      ]);
      // HEAD is the merge base only when the clone has no commits that the remote branch lacks.
      // Untracked files don't count as changes here.
      const canInstall = base === head && changes === '';
      const about = [tx('{branch} 上有 {n} 处新改动', { branch, n: count }), ...packages];
      if (!canInstall) about.unshift(tx('这个文件夹里有你自己的改动，所以没法自动更新：请用 Git 把新版本合并进来'));
      const { version = running } = Object(parseJson(manifest)) as { version?: string };
      return {
        current: running,
        latest: `${version} (${commit.slice(0, 8)})`,
        newer: true,
        notes: `${about.join('\n')}\n\n${subjects}${count > NOTES ? '\n…' : ''}`,
        commit,
        ...(page && base && { comparison: `${page}${/gitlab/.test(page) ? '/-' : ''}/compare/${base}...${commit}` }),
        canInstall,
      };
    },

    /** Takes over what the user was shown, whatever has come since. The next start then builds what has changed. */
    async install(commit = ''): Promise<void> {
      const { branch } = await followed();
      // Only a full hash of 40 to 64 digits gets as far as Git, so the empty default is refused at
      // once. The commit must also lie on the remote branch as last fetched; the branch's newest
      // commit passes, since Git counts a commit as its own ancestor.
      const isKnown =
        /^[\da-f]{40,64}$/.test(commit) && (await attempt('merge-base', '--is-ancestor', commit, branch)).code === 0;
      if (!isKnown) throw new Error(tx('远程分支上已经没有这个版本了：请再检查一次更新'));
      // Moves the branch forward or fails; it never creates a merge commit.
      await git('merge', '--ff-only', '--quiet', commit);
    },

    /** Where the remote can be looked at. */
    async page(): Promise<string> {
      const { address, page } = await pageOf((await followed()).remote);
      if (!page) throw new Error(tx('远程仓库没有网页：{address}', { address }));
      return page;
    },
  };
}
