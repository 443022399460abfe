// A chat's snapshots are found through their refs, below `refs/lumivane/`.
import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import type { CheckpointRow } from '@lumivane/core/channels';
import { splitMark } from '@lumivane/core/chat-memory';
import { type GitCtx, gitLine, gitOk, gitOut } from '../../../git/index.ts';
import type { Repo } from './repo.ts';

const NAMESPACES = ['cp', 'undo', 'tmp'] as const;
type Namespace = (typeof NAMESPACES)[number];

export interface CpInfo extends CheckpointRow {
  /** The turn as a number; 0 when its name is none. */
  n: number;
  ref: string;
  commit: string;
  tree: string;
}

export const sha1 = (value: string): string => createHash('sha1').update(value).digest('hex');

/** The hash keeps ids apart that the cleaning makes equal. */
export function safeSid(sid: string): string {
  const cleaned = sid.replace(/[^\w-]/g, '_').replace(/^[_.-]+/, '');
  return `${cleaned.slice(0, 40) || 'c'}-${sha1(sid).slice(0, 8)}`;
}

export const safeTurn = (name: string): string =>
  name
    .replace(/[^\w.-]/g, '_')
    .replace(/^\.+/, '_')
    .replace(/\.lock$/i, '_lock')
    .slice(0, 64) || '_';

const CHECKPOINTS = 'refs/lumivane/cp/';

const folderOf = (namespace: Namespace, sid: string) => `refs/lumivane/${namespace}/${safeSid(sid)}/`;

export const refOf = (namespace: Namespace, sid: string, name: string): string =>
  folderOf(namespace, sid) + safeTurn(name);

/** What follows the chat's folder in each of its refs. */
export async function refNames(ctx: GitCtx, namespace: Namespace, sid: string): Promise<string[]> {
  const folder = folderOf(namespace, sid);
  const listing = (await gitOut(ctx, ['for-each-ref', '--format=%(refname)', folder])) ?? '';
  return listing.split('\n').flatMap((ref) => (ref ? ref.slice(folder.length) : []));
}

async function readCps(ctx: GitCtx, folder: string): Promise<CpInfo[]> {
  const format = '--format=%(refname)%09%(objectname)%09%(committerdate:unix)%09%(tree)';
  const checkpoints = (await gitOk(ctx, ['for-each-ref', format, folder])).split('\n').flatMap((line): CpInfo[] => {
    const [ref, commit, time, tree = ''] = line.split('\t');
    if (!ref || !commit) return [];
    const turn = ref.slice(ref.lastIndexOf('/') + 1).replace(/-post$/, '');
    const phase = ref.endsWith('-post') ? 'post' : 'pre';
    return [{ turn, phase, n: /^\d+$/.test(turn) ? Number(turn) : 0, ref, commit, tree, at: Number(time) || 0 }];
  });
  const rank = ({ phase }: CpInfo) => Number(phase === 'post');
  return checkpoints.sort((a, b) => a.at - b.at || a.n - b.n || rank(a) - rank(b));
}

/** Oldest first; none when git fails. */
export const listCps = (ctx: GitCtx, sid: string): Promise<CpInfo[]> =>
  readCps(ctx, folderOf('cp', sid)).catch(() => []);

/** The `safeSid` of the chat that a checkpoint belongs to. */
export const chatOf = (ref: string): string => ref.slice(CHECKPOINTS.length).split('/')[0]!;

/** The chat's own checkpoints, and those of each other chat that has worked in this very folder or around it. */
export async function listAll({ ctx, stateDir }: Repo, sid: string): Promise<{ own: CpInfo[]; others: CpInfo[][] }> {
  const all = await readCps(ctx, CHECKPOINTS).catch(() => []);
  const { [safeSid(sid)]: own = [], ...others } = Object.groupBy(all, ({ ref }) => chatOf(ref));
  // Linked working trees share their refs, but not the indexes.
  const isHere = (chat: string) => existsSync(join(stateDir, `idx-${chat}`));
  return { own, others: Object.entries(others).flatMap(([chat, their]) => (their && isHere(chat) ? [their] : [])) };
}

export const resolveRef = async (ctx: GitCtx, ref: string): Promise<string | null> =>
  (await gitOut(ctx, ['rev-parse', '-q', '--verify', `${ref}^{commit}`]))?.trim() ?? null;

/** Each copied library has its own, so that no turn is taken for another when its chats come to another library. */
const firstNumber = (sid: string): number => 1_000_000 * Number(splitMark(sid)[1].slice(1));

/** The highest number in use. Throws when git fails: starting again at 1 would overwrite the first checkpoint. */
export const lastTurn = async (ctx: GitCtx, sid: string): Promise<number> =>
  Math.max(firstNumber(sid), ...(await readCps(ctx, folderOf('cp', sid))).map(({ n }) => n));

/** Removes the lock that a killed git left at a ref. Nothing else may be at work on that ref. */
export async function unlockRef(ctx: GitCtx, ref: string): Promise<void> {
  await rm(resolve(ctx.cwd, await gitLine(ctx, ['rev-parse', '--git-path', `${ref}.lock`])), { force: true });
}

/** All or none of them. */
export async function deleteRefs(ctx: GitCtx, refs: string[]): Promise<number> {
  const input = refs.map((ref) => `delete ${ref}\n`).join('');
  if (input) await gitOk(ctx, ['update-ref', '--stdin'], { input });
  return refs.length;
}

export async function pruneSid(ctx: GitCtx, sid: string): Promise<number> {
  const refsIn = async (namespace: Namespace) =>
    (await refNames(ctx, namespace, sid)).map((name) => folderOf(namespace, sid) + name);
  return deleteRefs(ctx, (await Promise.all(NAMESPACES.map(refsIn))).flat());
}

/** For a copy of the chat `from`, which has none yet, those of all turns or only of these. Their numbers stay. */
export async function copyCps(ctx: GitCtx, from: string, to: string, turns?: ReadonlySet<string>): Promise<number> {
  const refs = (await readCps(ctx, folderOf('cp', from))).flatMap(({ turn, ref, commit }) =>
    !turns || turns.has(turn) ? [[ref.slice(folderOf('cp', from).length), commit]] : [],
  );
  const input = refs.map(([name, commit]) => `create ${folderOf('cp', to)}${name} ${commit}\n`).join('');
  if (input) await gitOk(ctx, ['update-ref', '--stdin'], { input });
  return refs.length;
}

const allBut = <T>(items: T[], keep: number) => items.slice(0, Math.max(0, items.length - keep));

export async function trim(ctx: GitCtx, sid: string, keep: number): Promise<number> {
  const refs = (await listCps(ctx, sid)).map(({ ref }) => ref);
  return deleteRefs(ctx, allBut(refs, keep));
}

/** The refs of one undo point begin with its id, and go together. */
export async function trimUndo(ctx: GitCtx, sid: string, keep: number): Promise<number> {
  const names = (await refNames(ctx, 'undo', sid)).filter((name) => /^\d/.test(name));
  const points = [...Map.groupBy(names, (name) => Number.parseInt(name, 10))].sort(([a], [b]) => a - b);
  const refs = allBut(points, keep).flatMap(([, own]) => own.map((name) => folderOf('undo', sid) + name));
  return deleteRefs(ctx, refs);
}
