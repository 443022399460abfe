// Compares two snapshots. `diff-tree`, unlike `diff`, takes nothing from the user's settings.
import type { DiffStat } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { type GitCtx, git, splitZ, text } from '../../../git/index.ts';
import { skipPath } from '../../protected/index.ts';
import { covering, type Exclusion } from '../snapshots/unknown.ts';

export interface DiffEntry extends Pick<DiffStat, 'path' | 'status'> {
  oldMode: string;
  newMode: string;
  oldSha: string;
  newSha: string;
}

const DIFF = ['diff-tree', '-r', '--no-renames', '--no-ext-diff', '--no-textconv', '--relative'];
const RAW_RECORD = /^:(\d+) (\d+) ([0-9a-f]+) ([0-9a-f]+) ([A-Z])/;
const PATCH_BYTES = 400_000;
/** Each path stands twice on the command line, which on Windows ends at 32,767 characters. */
const PORTION_LENGTH = 12_000;
const PATHSPEC_OVERHEAD = 20;

/** What changes from `a` to `b`, without protected paths. */
export async function diffRaw(ctx: GitCtx, a: string, b: string, exclude?: Exclusion): Promise<DiffEntry[]> {
  const result = await git(ctx, [...DIFF, '--raw', '-z', '--no-abbrev', a, b]);
  if (result.code !== 0) throw new Error(tx('git diff 失败：{err}', { err: result.err.trim().slice(0, 200) }));
  const fields = text(result).split('\0');
  const entries: DiffEntry[] = [];
  for (let at = 0; at < fields.length; at++) {
    const record = RAW_RECORD.exec(fields[at]!);
    const path = record && fields[++at];
    // A name that is no UTF-8 would be written under another one.
    if (!path || path.includes('\uFFFD') || skipPath(path) || exclude?.has(path)) continue;
    const [, oldMode = '', newMode = '', oldSha = '', newSha = '', letter] = record;
    const status = letter === 'A' || letter === 'D' || letter === 'T' ? letter : 'M';
    entries.push({ status, path, oldMode, newMode, oldSha, newSha });
  }
  return entries;
}

export async function diffStat(ctx: GitCtx, a: string, b: string, entries: DiffEntry[]): Promise<DiffStat[]> {
  const counts = new Map<string, Pick<DiffStat, 'add' | 'del' | 'binary'>>();
  for (const record of splitZ(text(await git(ctx, [...DIFF, '--numstat', '-z', a, b])))) {
    const [, add, del, path = ''] = /^(\S+)\t(\S+)\t(.*)$/s.exec(record) ?? [];
    counts.set(path, add === '-' ? { add: 0, del: 0, binary: true } : { add: Number(add), del: Number(del) });
  }
  return entries.map(({ path, status }) => ({ path, status, add: 0, del: 0, ...counts.get(path) }));
}

/** A file and the folder that took its name never share a portion. */
function* portionsOf(paths: string[]): Generator<string[]> {
  let portion: string[] = [];
  let length = 0;
  for (const path of paths) {
    if (length > PORTION_LENGTH || covering(portion).has(path)) {
      yield portion;
      [portion, length] = [[], 0];
    }
    portion.push(path);
    length += path.length + PATHSPEC_OVERHEAD;
  }
  if (portion.length > 0) yield portion;
}

/** The unified diff of exactly these paths, cut at `cap` bytes. */
export async function diffPatch(ctx: GitCtx, a: string, b: string, paths: string[], cap = PATCH_BYTES) {
  let [patch, maxBytes] = ['', cap];
  for (const portion of portionsOf(paths)) {
    // A path also matches all below it, and that may be a protected file.
    const pathspecs = portion.flatMap((path) => [`:(literal)${path}`, `:(literal,exclude)${path}/`]);
    const result = await git(ctx, [...DIFF, '-p', '--no-color', a, b, '--', ...pathspecs], { maxBytes });
    patch += text(result);
    maxBytes -= result.out.length;
    if (result.truncated || result.code !== 0) return { patch, truncated: true };
  }
  return { patch, truncated: false };
}
