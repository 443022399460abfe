// A snapshot's message names what was on disk but is not in the snapshot. A restore leaves all that alone.
import { type GitCtx, git, gitOk } from '../../../git/index.ts';

export interface Exclusion {
  has(path: string): boolean;
}

/** `skipped` were too large. `unseen` were ignored, unreadable or nested repositories; a folder ends with a slash. */
export const messageOf = (skipped: string[], unseen: string[]): string =>
  `lumivane checkpoint\n\n${JSON.stringify({ skipped, ...(unseen.length > 0 && { unseen }) })}\n`;

function skippedIn(commit: string): string[] {
  const content = commit.trim();
  try {
    const { skipped, unseen } = JSON.parse(content.slice(content.lastIndexOf('\n\n')));
    return [skipped, unseen].flat().filter((path) => typeof path === 'string');
  } catch {
    return [];
  }
}

/** Throws when the commit cannot be read: with an empty answer a restore would delete these files. */
export const skippedOf = async (ctx: GitCtx, commit: string): Promise<string[]> =>
  skippedIn(await gitOk(ctx, ['cat-file', 'commit', commit]));

/** The same for many commits at once, by commit. */
export async function skippedOfEach(ctx: GitCtx, commits: string[]): Promise<Map<string, string[]>> {
  const { out, code, truncated } = await git(ctx, ['cat-file', '--batch'], { input: `${commits.join('\n')}\n` });
  const found = new Map<string, string[]>();
  for (let at = 0; at < out.length; ) {
    const start = out.indexOf('\n', at) + 1;
    const [, id = '', size] = /^(\S+) commit (\d+)\n$/.exec(out.toString('latin1', at, start)) ?? [];
    if (!size) break;
    at = start + Number(size) + 1;
    found.set(id, skippedIn(out.toString('utf8', start, at)));
  }
  if (code !== 0 || truncated || commits.some((commit) => !found.has(commit))) throw new Error('A snapshot is damaged');
  return found;
}

/** The paths themselves, and all that lies below them. */
export function covering(paths: string[]): Exclusion {
  const listed = new Set(paths);
  return {
    has(path) {
      for (let end = path.indexOf('/'); end > 0; end = path.indexOf('/', end + 1)) {
        if (listed.has(path.slice(0, end)) || listed.has(path.slice(0, end + 1))) return true;
      }
      return listed.has(path);
    },
  };
}

/** What any of these snapshots does not know. */
export const unknownOf = async (ctx: GitCtx, ...commits: string[]): Promise<Exclusion> =>
  covering((await Promise.all(commits.map((commit) => skippedOf(ctx, commit)))).flat());
