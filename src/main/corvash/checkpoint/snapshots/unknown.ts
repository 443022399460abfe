// A snapshot's message names what was on disk but is not in the snapshot. A restore leaves all that alone. It also tells
// where the repository stood, and what nobody can lay to the turn's account.
import { tx } from '@lumivane/core/i18n';
import { type GitCtx, git } from '../../../git/index.ts';

export interface Exclusion {
  has(path: string): boolean;
}

/** Where a repository stands. */
export interface Head {
  commit: string;
  /** Its short name; empty where no branch is checked out. */
  branch: string;
}

/** On whose account the changes of a turn go. What is in none of the lists was named by a tool while that ran. */
export interface Accounts {
  /** As the turn's edit tools have left them, with nobody else's changes. */
  edited: string[];
  /** Changed while a tool ran that did not name them, by that tool or by somebody else. */
  meanwhile: string[];
  /** Changed while no tool ran. */
  alone: string[];
}

interface Notes extends Partial<Accounts> {
  /** Whose snapshot it is. Two chats that begin in the same second with the same files would else share one. */
  chat?: string;
  /** Too large. */
  skipped: string[];
  /** Ignored, unreadable or nested repositories; a folder ends with a slash. */
  unseen?: string[];
  /** Where files that no snapshot holds were moved from, by where to. */
  moves?: Map<string, string>;
  /** Those of the skipped that are new or changed since the chat's last snapshot. */
  rewritten?: string[];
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

/** By the snapshot, which never changes. */
const messages = new Map<string, string>();
const MAX_KEPT = 500;
const MAX_LENGTH = 20_000;

/** Spares asking git for what it was just given, or has told before. */
export function keepMessage(commit: string, message: string): void {
  if (message.length > MAX_LENGTH) return;
  messages.set(commit, message);
  if (messages.size > MAX_KEPT) messages.delete(messages.keys().next().value!);
}

/** By commit. Throws when one cannot be read: with an empty answer a restore would delete the files that it names. */
async function messagesOf(ctx: GitCtx, commits: string[]): Promise<Map<string, string>> {
  const found = new Map(commits.flatMap((id) => (messages.has(id) ? [[id, messages.get(id)!] as const] : [])));
  const wanted = [...new Set(commits)].filter((id) => !found.has(id));
  if (wanted.length === 0) return found;
  const { out, code, truncated } = await git(ctx, ['cat-file', '--batch'], { input: `${wanted.join('\n')}\n` });
  for (let at = 0; at < out.length; ) {
    const start = out.indexOf('\n', at) + 1;
    const [, id = '', size] = /^(\S+) commit (\d+)\n$/.exec(out.toString('latin1', at, start)) ?? [];
    if (!size) break;
    at = start + Number(size) + 1;
    const commit = out.toString('utf8', start, at);
    found.set(id, commit);
    keepMessage(id, commit);
  }
  const lost = code !== 0 || truncated ? wanted[0] : wanted.find((id) => !found.has(id));
  if (lost) throw new Error(tx('快照里找不到对象 {id}', { id: lost.slice(0, 12) }));
  return found;
}

const notesOf = async (ctx: GitCtx, commit: string) => notesIn((await messagesOf(ctx, [commit])).get(commit)!);

/** Where files had been moved from by then, by where to. */
export async function movedIn(ctx: GitCtx, commit: string): Promise<Map<unknown, unknown>> {
  const { moves } = await notesOf(ctx, commit);
  const all: unknown[] = Array.isArray(moves) ? moves : [];
  return new Map(all.filter((move) => Array.isArray(move)) as [unknown, unknown][]);
}

/** Null for a snapshot of a former version, and where there is no commit. */
export async function headIn(ctx: GitCtx, commit: string): Promise<Head | null> {
  const { commit: at, branch } = Object((await notesOf(ctx, commit)).head);
  return typeof at === 'string' && typeof branch === 'string' ? { commit: at, branch } : null;
}

export const rewrittenIn = async (ctx: GitCtx, commit: string): Promise<string[]> =>
  pathsIn((await notesOf(ctx, commit)).rewritten);

export const skippedOf = async (ctx: GitCtx, commit: string): Promise<string[]> =>
  skippedIn((await messagesOf(ctx, [commit])).get(commit)!);

/** The same for many commits at once, by commit, with the accounts of their turns. A former version kept only `alone`. */
export async function notesOfEach(
  ctx: GitCtx,
  commits: string[],
): Promise<Map<string, Accounts & { skipped: string[] }>> {
  const found = await messagesOf(ctx, commits);
  return new Map(
    Array.from(found, ([id, commit]) => {
      const { edited, meanwhile, alone } = notesIn(commit);
      const accounts = { edited: pathsIn(edited), meanwhile: pathsIn(meanwhile), alone: pathsIn(alone) };
      return [id, { skipped: skippedIn(commit), ...accounts }];
    }),
  );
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
  covering([...(await messagesOf(ctx, commits)).values()].flatMap(skippedIn));
