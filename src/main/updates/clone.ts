import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { UpdateInfo } from '@lumivane/core/channels';
import { parseJson } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { findGit, gitEnv } from '../git/index.ts';
import { run } from '../launcher/index.ts';

const PATIENCE = 60_000;
const NOTES = 30;

/** The folder of the sources that the application runs from. An isolated instance has only the one that it is given. */
export const cloneFolder = (): string | undefined =>
  process.env.KQ_UPDATE_CLONE ||
  (process.env.KQ_USER_DATA ? undefined : fileURLToPath(new URL('../../../', import.meta.url)));

/** Updates of an application that runs from a Git clone: what its remote branch has beyond it. */
export function createCloneUpdates(folder: string, running: string) {
  async function attempt(...args: string[]) {
    const program = findGit();
    if (!program) throw new Error(tx('电脑上没有 Git，没法检查更新'));
    const result = await run(program, args, { cwd: folder, env: gitEnv(), timeout: PATIENCE });
    return { ...result, text: result.out.toString().trim() };
  }
  async function git(...args: string[]): Promise<string> {
    const { code, text, err } = await attempt(...args);
    if (code === 0) return text;
    const status = err.trim().split('\n').at(-1) || `git ${args[0]}: ${code}`;
    throw new Error(tx('检查更新失败（{status}）', { status }));
  }

  /** The branch that this one follows, such as `origin/main`, and its remote's name. */
  async function followed(): Promise<{ branch: string; remote: string }> {
    if (!existsSync(join(folder, '.git')))
      throw new Error(tx('这个文件夹不是用 Git 克隆的，没法检查更新：要新版本，请重新下载'));
    const { code, text: branch } = await attempt('rev-parse', '--abbrev-ref', '@{upstream}');
    const remote = branch.split('/')[0];
    if (code !== 0 || !remote) throw new Error(tx('这个克隆没有跟着哪个远程分支，没法检查更新'));
    return { branch, remote };
  }

  return {
    async check(): Promise<UpdateInfo> {
      const { branch, remote } = await followed();
      await git('fetch', '--quiet', remote);
      const subjects = await git('log', '--format=%s', `--max-count=${NOTES}`, `HEAD..${branch}`);
      if (!subjects) return { current: running, latest: running, newer: false, canInstall: false };
      const [isAhead, changes, commit, manifest] = await Promise.all([
        attempt('merge-base', '--is-ancestor', 'HEAD', branch).then(({ code }) => code === 0),
        git('status', '--porcelain', '--untracked-files=no'),
        git('rev-parse', '--short', branch),
        git('show', `${branch}:package.json`).catch(() => ''),
      ]);
      const canInstall = isAhead && changes === '';
      const hindrance = tx('这个文件夹里有你自己的改动，所以没法自动更新：请用 Git 把新版本合并进来');
      const { version = running } = Object(parseJson(manifest)) as { version?: string };
      return {
        current: running,
        latest: `${version} (${commit})`,
        newer: true,
        notes: canInstall ? subjects : `${hindrance}\n\n${subjects}`,
        canInstall,
      };
    },

    /** The next start then builds what has changed. */
    async install(): Promise<void> {
      const { branch } = await followed();
      await git('merge', '--ff-only', '--quiet', branch);
    },

    /** Where the remote can be looked at. */
    async page(): Promise<string> {
      const { remote } = await followed();
      const address = (await git('remote', 'get-url', remote))
        .replace(/^ssh:\/\/(?:[^@/]+@)?([^:/]+)(?::\d+)?\//, 'https://$1/')
        .replace(/^git@([^:/]+):/, 'https://$1/');
      if (!/^https?:\/\//.test(address)) throw new Error(tx('远程仓库没有网页：{address}', { address }));
      return address.replace(/\.git$/, '').replace(/\/\/[^/@]+@/, '//');
    },
  };
}
