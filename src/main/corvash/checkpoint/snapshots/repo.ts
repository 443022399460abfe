import { existsSync, lstatSync } from 'node:fs';
import { mkdir, realpath, rename, rm } from 'node:fs/promises';
import { basename, join, sep } from 'node:path';
import { type GitCtx, git, text } from '../../../git/index.ts';
import { versionAt } from '../../../regular-files/index.ts';
import { saveFile } from '../../../save/index.ts';
import { isInside, realOf, relativePath } from '../../../workspace/index.ts';
import { refNames, sha1 } from './refs.ts';
import { serial } from './serial.ts';

/** The repository that holds a project's snapshots. */
export interface Repo {
  ctx: GitCtx;
  /** Holds the chats' temporary indexes. */
  stateDir: string;
  /** It lies in our data folder, because the project has none of its own. */
  shadow: boolean;
  /** The project's path below the repository's top, with a final slash; empty for the top itself. */
  prefix: string;
  /** The project's real path. */
  real: string;
}

const SHADOW_EXCLUDE = [
  ...['.git', '.DS_Store', 'node_modules', '__pycache__', '.venv', 'venv', 'dist', 'build', 'out', '.next', '.nuxt'],
  ...['target', '.gradle', '.cache', '.parcel-cache', '.turbo', 'coverage', '.idea', '*.pyc', '.lumivane'],
];

/** A turn waits for this, and a settings file that never ends must not hold it for long. */
const LOOKUP_TIMEOUT_MS = 30_000;

/** The home folder and all above it: a scan takes minutes, and reaches folders that the system guards. */
export function tooBroad(real: string, home: string): boolean {
  const [path, homePath] = [real, home].map((each) => each.replace(/(?<=.)[\\/]+$/s, '')) as [string, string];
  return /^(?:\/?|[a-z]:\\?)$/i.test(path) || homePath === path || homePath.startsWith(path + sep);
}

/** Made beside its place and then moved there, so that it is whole or absent. */
async function createShadow(folder: string, real: string, shadowDir: string): Promise<void> {
  if (existsSync(join(folder, 'HEAD'))) return;
  const draft = `${folder}.new`;
  const own = realOf(shadowDir);
  const ownLine = isInside(own, real) ? [`/${relativePath(real, own).replace(/[\\*?[ ]/g, '\\$&')}/`] : [];
  try {
    await rm(draft, { recursive: true, force: true });
    await mkdir(join(draft, 'info'), { recursive: true, mode: 0o700 });
    if ((await git({ cwd: draft }, ['init', '--bare', '-q', '--template=', draft])).code !== 0) return;
    await saveFile(join(draft, 'info', 'exclude'), `${[...SHADOW_EXCLUDE, ...ownLine].join('\n')}\n`);
    await saveFile(join(draft, 'ROOT'), real);
    await rename(draft, folder);
  } finally {
    await rm(draft, { recursive: true, force: true });
  }
}

async function isIgnored({ ctx, prefix, real }: Repo): Promise<boolean> {
  if (!prefix) return false;
  return (await git(ctx, ['check-ignore', '-q', '--no-index', '--', `../${basename(real)}`])).code === 0;
}

/** Another one when a repository has come, gone or been made anew. Git writes into its folder all the time. */
function stateOf(real: string): string {
  const own = join(real, '.git');
  const info = lstatSync(own, { throwIfNoEntry: false });
  if (!info?.isDirectory()) return versionAt(own);
  return [info.ino, info.birthtimeMs, existsSync(join(own, 'HEAD')), versionAt(join(own, 'config'))].join(' ');
}

/** Repositories whose top is the project itself, by its path. */
const known = new Map<string, { state: string; repo: Repo }>();

/**
 * The project's own repository, or else a shadow repository; null when there is neither. The chat `sid` stays where it
 * has checkpoints, also after a `git init` in the project.
 */
export async function openRepo(root: string, shadowDir: string, create: boolean, sid: string): Promise<Repo | null> {
  const real = await realpath(root);
  const gitDir = join(shadowDir, sha1(real).slice(0, 16));
  const hasShadow = () => existsSync(join(gitDir, 'HEAD'));
  const holdsChat = async ({ ctx }: Repo) => (await refNames(ctx, 'cp', sid)).length > 0;
  const shadow: Repo = {
    ctx: { cwd: real, gitDir, workTree: real },
    stateDir: join(gitDir, 'lumivane'),
    shadow: true,
    prefix: '',
    real,
  };
  if (hasShadow() && (await holdsChat(shadow))) return shadow;

  const state = stateOf(real);
  if (known.get(real)?.state === state) return known.get(real)!.repo;
  known.delete(real);

  const ctx = { cwd: real };
  const questions = ['--is-inside-work-tree', '--absolute-git-dir', '--show-prefix'];
  const answer = await git(ctx, ['rev-parse', ...questions], { timeout: LOOKUP_TIMEOUT_MS });
  if (answer.killed || answer.code === 127) return null;
  const [, ownDir, prefix = ''] = /^true\n(.*)\n([\s\S]*)\n$/.exec(text(answer)) ?? [];
  // A line break in the path leaves no telling where one answer ends.
  if (answer.code === 0 && ownDir && !real.includes('\n')) {
    const own: Repo = { ctx, stateDir: join(ownDir, 'lumivane'), shadow: false, prefix, real };
    if (!prefix && state) known.set(real, { state, repo: own });
    // Snapshots of a folder that its repository ignores would all be empty.
    if (!(await isIgnored(own)) || (await holdsChat(own))) return own;
  }

  if (create) await serial(gitDir, () => createShadow(gitDir, real, shadowDir)).catch(() => {});
  return hasShadow() ? shadow : null;
}
