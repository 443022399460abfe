// A snapshot's message names what was on disk but is not in the snapshot. A restore leaves all that alone.
import { type GitCtx, gitOk } from '../../../git/index.ts';

export interface Exclusion {
  has(path: string): boolean;
}

/** `skipped` were too large. `unseen` were ignored, unreadable or nested repositories; a folder ends with a slash. */
export const messageOf = (skipped: string[], unseen: string[]): string =>
  `lumivane checkpoint\n\n${JSON.stringify({ skipped, ...(unseen.length > 0 && { unseen }) })}\n`;

/** Throws when the commit cannot be read: with an empty answer a restore would delete these files. */
export async function skippedOf(ctx: GitCtx, commit: string): Promise<string[]> {
  const content = (await gitOk(ctx, ['cat-file', 'commit', commit])).trim();
  try {
    const { skipped, unseen } = JSON.parse(content.slice(content.lastIndexOf('\n\n')));
    return [skipped, unseen].flat().filter((path) => typeof path === 'string');
  } catch {
    return [];
  }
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
