import { lstat, readFile, realpath } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { git, patchText } from '../../git/index.ts';
import { isInside } from '../../workspace/index.ts';

const TIMEOUT_MS = 15_000;
const MAX_OUTPUT_BYTES = 16 * 1024 * 1024;

const textAt = (file: string) =>
  readFile(file, 'utf8').then(
    (text) => text.trim(),
    () => null,
  );
const realAt = (path: string) => realpath(path).catch(() => null);

interface Repository {
  top: string;
  gitDir: string;
}

const foreign = () => new Error("This project's Git data lies outside it");

/** Links could show the history of any other repository on this computer. */
async function checkOwnData(gitDir: string): Promise<void> {
  const [head, ref] = /^ref: (.+)$/.exec((await textAt(join(gitDir, 'HEAD'))) ?? '') ?? [];
  const names = [
    'HEAD',
    'index',
    'config',
    'objects',
    'refs',
    'packed-refs',
    'reftable',
    ...(head && ref ? [ref] : []),
  ];
  for (const name of names) {
    const place = join(gitDir, name);
    const real = await realAt(place);
    if (real !== null && real !== place) throw foreign();
  }
  if ((await textAt(join(gitDir, 'commondir'))) !== null) throw foreign();
}

/** What a `.git` file names counts only when that place knows of the project too. */
async function linkedData(top: string, link: string): Promise<string> {
  const named = /^gitdir: (.+)$/.exec((await textAt(link)) ?? '')?.[1];
  const gitDir = named && (await realAt(resolve(top, named)));
  if (!gitDir) throw foreign();
  const back = await textAt(join(gitDir, 'gitdir'));
  if (back && (await realAt(resolve(gitDir, back))) === link) return gitDir;
  for (let above = dirname(top); above !== dirname(above); above = dirname(above)) {
    if (!isInside(gitDir, join(above, '.git', 'modules'))) continue;
    await checkOwnData(gitDir);
    return gitDir;
  }
  throw foreign();
}

/** The repository that a folder lies in, whatever the repository's own settings say of that. `root` is a real path. */
export async function repositoryOf(root: string): Promise<Repository | null> {
  for (let top = root; ; top = dirname(top)) {
    const place = join(top, '.git');
    const info = await lstat(place).catch(() => null);
    if (info?.isSymbolicLink()) throw foreign();
    if (info?.isFile()) return { top, gitDir: await linkedData(top, place) };
    // Git too takes a folder without a head for no repository.
    if (info && (await realAt(join(place, 'HEAD')))) {
      await checkOwnData(place);
      return { top, gitDir: place };
    }
    if (dirname(top) === top) return null;
  }
}

/** Runs git with fixed arguments, and nothing that the repository names. */
export async function gitText(root: string, args: string[], signal?: AbortSignal): Promise<string> {
  const cwd = await realpath(root);
  const repository = await repositoryOf(cwd);
  if (!repository) throw new Error('Not a Git repository');
  const context = { cwd, gitDir: repository.gitDir, workTree: repository.top, onlyReads: true };
  const result = await git(context, args, { timeout: TIMEOUT_MS, maxBytes: MAX_OUTPUT_BYTES, signal });
  signal?.throwIfAborted();
  if (result.truncated || result.killed) throw new Error('Git took too long or printed too much');
  if (result.code !== 0) throw new Error(result.err.trim().slice(0, 300) || `git: ${result.code}`);
  return patchText(result);
}
