// A snapshot's message names what was on disk but is not in the snapshot. A restore leaves all that alone.
import { type GitCtx, git, gitOk } from '../../../git/index.ts';

export interface Exclusion {
  has(path: string): boolean;
}

interface Notes {
  /** Too large. */
  skipped: string[];
  /** Ignored, unreadable or nested repositories; a folder ends with a slash. */
  unseen?: string[];
  /** Where files that no snapshot holds were moved from, by where to. */
  moves?: Map<string, string>;
  /** Those of the skipped that are new or changed since the chat's last snapshot. */
  rewritten?: string[];
}

export const messageOf = ({ skipped, moves = new Map(), ...others }: Notes): string => {
  const lists = Object.entries({ ...others, moves: [...moves] }).filter(([, list]) => list.length > 0);
  const notes = { skipped, ...Object.fromEntries(lists) };
  return `lumivane checkpoint\n\n${JSON.stringify(notes)}\n`;
};

function notesIn(commit: string): Record<string, unknown> {
  const content = commit.trim();
  try {
    return JSON.parse(content.slice(content.lastIndexOf('\n\n'))) ?? {};
  } catch {
    return {};
  }
}

function skippedIn(commit: string): string[] {
  const { skipped, unseen } = notesIn(commit);
  return [skipped, unseen].flat().filter((path) => typeof path === 'string');
}

async function listIn(ctx: GitCtx, commit: string, name: keyof Notes): Promise<unknown[]> {
  const list = notesIn(await gitOk(ctx, ['cat-file', 'commit', commit]))[name];
  return Array.isArray(list) ? list : [];
}

/** Where files had been moved from by then, by where to. */
export const movedIn = async (ctx: GitCtx, commit: string): Promise<Map<unknown, unknown>> =>
  new Map((await listIn(ctx, commit, 'moves')).filter((move) => Array.isArray(move)) as [unknown, unknown][]);

export const rewrittenIn = async (ctx: GitCtx, commit: string): Promise<string[]> =>
  (await listIn(ctx, commit, 'rewritten')).filter((path) => typeof path === 'string');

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
