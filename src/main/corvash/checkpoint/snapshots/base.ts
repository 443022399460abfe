// After a few changes a capture only reads the chat's index. What that index then lacks is kept here, and written into it
// only when another capture needs it whole.
import { existsSync } from 'node:fs';
import { copyFile, readFile, rename, rm, stat, utimes } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { type GitCtx, gitOk, joinZ } from '../../../git/index.ts';
import { versionAt } from '../../../regular-files/index.ts';
import { saveFile } from '../../../save/index.ts';
import type { Repo } from './repo.ts';

export interface Entry {
  mode: string;
  /** Of the content. Missing when the last capture found the file gone. */
  id?: string;
  /** Whether the index has the file too, in whatever state. */
  isTracked: boolean;
}

export interface Base {
  /** The project's real path. */
  real: string;
  /** Of the index file: a base serves only for that very one. */
  version: string;
  /** The chat's last capture. While its ref is there, git keeps all that the tree names. */
  ref: string;
  commit: string;
  tree: string;
  submodules: string[];
  /** What the index did not have at the last capture. */
  untracked: string[];
  /** How long git took to look through the files. */
  scanMs: number;
  /** It took much longer the last time. */
  isSlow?: boolean;
  /** How that tree differs from the index. */
  changes: ReadonlyMap<string, Entry>;
}

/** By the path of the index. */
const bases = new Map<string, Base>();

const fileOf = (index: string) => join(dirname(index), basename(index).replace('idx', 'base'));

/** Null when nothing is known of this index, or something else has written it. */
export async function baseOf(index: string): Promise<Base | null> {
  try {
    const read = async (): Promise<Base> => {
      const saved = JSON.parse(await readFile(fileOf(index), 'utf8'));
      return { ...saved, changes: new Map(saved.changes) };
    };
    const base = bases.get(index) ?? (await read());
    return base.version === versionAt(index) ? base : null;
  } catch {
    return null;
  }
}

/** Nobody waits for the file. It serves after a restart, and without it the next capture takes the long way. */
export function keepBase(index: string, base: Base): void {
  bases.set(index, base);
  saveFile(fileOf(index), JSON.stringify({ ...base, changes: [...base.changes] })).catch(() => {});
}

/** For an index that holds all that the chat's last capture has found. */
export function keepWhole(index: string, known: Omit<Base, 'version' | 'untracked' | 'changes'>): void {
  keepBase(index, { ...known, version: versionAt(index), untracked: [], changes: new Map() });
}

export function forgetBase(index: string): void {
  bases.delete(index);
  rm(fileOf(index), { force: true }).catch(() => {});
}

/** Makes the chat's index hold all that its last capture has found. */
export async function completeIndex(ctx: GitCtx & { index: string }, { prefix }: Repo): Promise<void> {
  const base = await baseOf(ctx.index);
  if (!base || base.changes.size === 0) return;
  const { gone = [], taken = [] } = Object.groupBy(base.changes, ([, { id }]) => (id ? 'taken' : 'gone'));
  // A file can take the place of a folder only when that is gone.
  const lines = [
    ...gone.map(([path]) => `0 ${'0'.repeat(base.tree.length)}\t${prefix}${path}`),
    ...taken.map(([path, { mode, id }]) => `${mode} ${id}\t${prefix}${path}`),
  ];
  await gitOk(ctx, ['update-index', '-z', '--index-info'], { input: joinZ(lines) });
}

/** Whether both indexes hold the same of the ignored files, which no look at the disk would tell. */
export async function tracksAsTheUser({ ctx: own, shadow }: Repo, ctx: GitCtx): Promise<boolean> {
  const list = (of: GitCtx) => gitOk(of, ['ls-files', '-c', '-i', '--exclude-standard', '-z']);
  const [here, there] = await Promise.all([list(ctx), shadow ? '' : list({ ...own, filters: ctx.filters })]);
  return here === there;
}

/** Gives a new chat the index of another in the same folder, which spares it a look at every file. */
export async function copyBase({ stateDir, real }: Repo, index: string): Promise<Base | null> {
  const isNear = ([file, base]: [string, Base]) => dirname(file) === stateDir && base.real === real && existsSync(file);
  const [source, base] = [...bases].findLast(isNear) ?? [];
  if (!source || !base) return null;
  const draft = `${index}.copy`;
  try {
    await copyFile(source, draft);
    const { mtimeMs } = await stat(source);
    if (versionAt(source) !== base.version) return null;
    // Git distrusts entries as young as their index. With a new time it would trust them, and miss an edit.
    const seconds = Math.floor(mtimeMs / 1000);
    await utimes(draft, seconds, seconds);
    await rename(draft, index);
    const copy = { ...base, version: versionAt(index) };
    bases.set(index, copy);
    return copy;
  } catch {
    return null;
  } finally {
    await rm(draft, { force: true });
  }
}
