import { statSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { tx } from '@lumivane/core/i18n';
import { statOf, versionOf } from '../regular-files/index.ts';
import { failure, type GitCtx, type GitOptions, type GitRes, start, text } from './start.ts';

export interface GitSettings {
  /** What `GitCtx.filters` wants. */
  filters: string[];
  /** By their names in lower case; the last value where there are several. */
  values: ReadonlyMap<string, string>;
}

interface Known extends GitSettings {
  /** The state of each settings file, also of those that are still missing. */
  versions: Map<string, string>;
}

const NAMED_PROGRAM = /^filter\.(.*)\.(?:clean|smudge|process|required)$|^hook\.(.*)\.event$/s;

const known = new Map<string, Known>();

/** Also another one when somebody has set the file's old date again. */
function versionAt(file: string): string {
  const info = statSync(file, { bigint: true, throwIfNoEntry: false });
  return info ? `${versionOf(info)}-${info.ctimeNs}` : '';
}

/** Where git looks too, once there is a file. */
const placesToWatch = (gitDir: string): string[] => [
  '/etc/gitconfig',
  join(homedir(), '.gitconfig'),
  join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'git/config'),
  join(gitDir, 'config'),
  join(gitDir, 'config.worktree'),
];

/** The names under which these settings define filters, or hooks. */
function programNames(keys: string[]): string[] | GitRes {
  const named = keys.flatMap((key) => {
    const match = NAMED_PROGRAM.exec(key);
    return match ? [{ key, name: match[1] ?? match[2]! }] : [];
  });
  // A name that is no UTF-8 cannot be handed back to git.
  const unsafe = named.find(({ name }) => name.includes('\uFFFD'));
  if (unsafe) return failure(1, tx('这个仓库的 git 设置没法安全地使用：{key}', { key: unsafe.key }));
  return [...new Set(named.map(({ name }) => name))];
}

/**
 * The settings that hold in a folder, or what git said when it failed. They are read again only when one of their files
 * has changed, and always when one includes others, or when the repository's own folder lies elsewhere, as for a linked
 * work tree.
 */
export async function findSettings(ctx: GitCtx, options: GitOptions = {}): Promise<GitSettings | GitRes> {
  const gitDir = ctx.gitDir ?? join(ctx.cwd, '.git');
  const before = known.get(gitDir);
  const files = before?.versions.keys() ?? placesToWatch(gitDir);
  const versions = new Map(Array.from(files, (file) => [file, versionAt(file)]));
  if (before && versions.entries().every(([file, version]) => before.versions.get(file) === version)) return before;

  const listing = await start(ctx, [], ['config', '--list', '--show-origin', '-z'], options);
  if (listing.code !== 0) return listing;
  const parts = text(listing).split('\0');
  const values = new Map<string, string>();
  for (let at = 0; at + 1 < parts.length; at += 2) {
    const [origin, setting] = [parts[at]!, parts[at + 1]!];
    const file = origin.startsWith('file:') && resolve(ctx.cwd, origin.slice('file:'.length));
    // How it was before the reading is not known, so the next time reads once more.
    if (file && !versions.has(file)) versions.set(file, 'unknown');
    const end = setting.indexOf('\n');
    values.set(end < 0 ? setting : setting.slice(0, end), end < 0 ? 'true' : setting.slice(end + 1));
  }
  const filters = programNames([...values.keys()]);
  if (!Array.isArray(filters)) return filters;
  const settings = { filters, values, versions };
  if (values.keys().some((name) => /^include(?:if)?\./.test(name))) known.delete(gitDir);
  else if (statOf(gitDir)?.isDirectory()) known.set(gitDir, settings);
  return settings;
}
