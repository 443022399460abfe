// A snapshot's message names what was on disk but is not in the snapshot. A restore leaves all that alone. It also tells
// where the repository stood, and what nobody can lay to the turn's account.
import { type GitCtx, git, gitOk } from '../../../git/index.ts';

export interface Exclusion {
  has(path: string): boolean;
}

/** Where a repository stands. */
export interface Head {
  commit: string;
  /** Its short name; empty where no branch is checked out. */
  branch: string;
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
  /** Changed during the turn, but while none of its tools ran. */
  alone?: string[];
  head?: Head | null;
}

export const messageOf = ({ skipped, moves = new Map(), head, ...others }: Notes): string => {
  const lists = Object.entries({ ...others, moves: [...moves] }).filter(([, list]) => list.length > 0);
  const notes = { skipped, ...Object.fromEntries(lists), ...(head && { head }) };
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

const pathsIn = (...lists: unknown[]) => lists.flat().filter((path) => typeof path === 'string');

function skippedIn(commit: string): string[] {
  const { skipped, unseen } = notesIn(commit);
  return pathsIn(skipped, unseen);
}

async function listIn(ctx: GitCtx, commit: string, name: keyof Notes): Promise<unknown[]> {
  const list = notesIn(await gitOk(ctx, ['cat-file', 'commit', commit]))[name];
  return Array.isArray(list) ? list : [];
}

/** Where files had been moved from by then, by where to. */
export const movedIn = async (ctx: GitCtx, commit: string): Promise<Map<unknown, unknown>> =>
  new Map((await listIn(ctx, commit, 'moves')).filter((move) => Array.isArray(move)) as [unknown, unknown][]);

/** Null for a snapshot of a former version, and where there is no commit. */
export async function headIn(ctx: GitCtx, commit: string): Promise<Head | null> {
  const { head } = notesIn(await gitOk(ctx, ['cat-file', 'commit', commit]));
  const { commit: at, branch } = Object(head);
  return typeof at === 'string' && typeof branch === 'string' ? { commit: at, branch } : null;
}

export const rewrittenIn = async (ctx: GitCtx, commit: string): Promise<string[]> =>
  (await listIn(ctx, commit, 'rewritten')).filter((path) => typeof path === 'string');

/** Throws when the commit cannot be read: with an empty answer a restore would delete these files. */
export const skippedOf = async (ctx: GitCtx, commit: string): Promise<string[]> =>
  skippedIn(await gitOk(ctx, ['cat-file', 'commit', commit]));

/** The same for many commits at once, by commit, with what was changed while no tool ran. */
export async function notesOfEach(
  ctx: GitCtx,
  commits: string[],
): Promise<Map<string, { skipped: string[]; alone: string[] }>> {
  const { out, code, truncated } = await git(ctx, ['cat-file', '--batch'], { input: `${commits.join('\n')}\n` });
  const found = new Map<string, { skipped: string[]; alone: string[] }>();
  for (let at = 0; at < out.length; ) {
    const start = out.indexOf('\n', at) + 1;
    const [, id = '', size] = /^(\S+) commit (\d+)\n$/.exec(out.toString('latin1', at, start)) ?? [];
    if (!size) break;
    at = start + Number(size) + 1;
    const commit = out.toString('utf8', start, at);
    found.set(id, { skipped: skippedIn(commit), alone: pathsIn(notesIn(commit).alone) });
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
