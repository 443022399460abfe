// Compares two snapshots. `diff-tree`, unlike `diff`, takes nothing from the user's settings.
import type { DiffStat } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { type GitCtx, type GitRes, git, patchText, splitZ, text } from '../../../git/index.ts';
import { skipPath } from '../../protected/index.ts';
import { covering, type Exclusion } from '../snapshots/unknown.ts';

export interface DiffEntry extends Pick<DiffStat, 'path' | 'status'> {
  oldMode: string;
  newMode: string;
  oldSha: string;
  newSha: string;
}

const DIFF = ['diff-tree', '-r', '--no-renames', '--no-ext-diff', '--no-textconv', '--relative'];
const RAW_DIFF = [...DIFF, '--raw', '-z', '--no-abbrev'];
/** Above the changes of each pair that was given by standard input. */
const HEADINGS = /^(?:[0-9a-f]+ [0-9a-f]+\n)*/;
const RAW_RECORD = /^:(\d+) (\d+) ([0-9a-f]+) ([0-9a-f]+) ([A-Z])/;
const PATCH_BYTES = 400_000;
/** Each path stands twice on the command line, which on Windows ends at 32,767 characters. */
const PORTION_LENGTH = 12_000;
const PATHSPEC_OVERHEAD = 20;

/** One list for each heading, after one for what stands before the first. */
function entriesOf(raw: GitRes): DiffEntry[][] {
  if (raw.code !== 0) throw new Error(tx('git diff 失败：{err}', { err: raw.err.trim().slice(0, 200) }));
  const lists: DiffEntry[][] = [[]];
  const fields = text(raw).split('\0');
  for (let at = 0; at < fields.length; at++) {
    const headings = HEADINGS.exec(fields[at]!)![0];
    for (const _ of headings.matchAll(/\n/g)) lists.push([]);
    const record = RAW_RECORD.exec(fields[at]!.slice(headings.length));
    const path = record && fields[++at];
    // A name that is no UTF-8 would be written under another one.
    if (!path || path.includes('\uFFFD') || skipPath(path)) continue;
    const [, oldMode = '', newMode = '', oldSha = '', newSha = '', letter] = record;
    const status = letter === 'A' || letter === 'D' || letter === 'T' ? letter : 'M';
    lists.at(-1)!.push({ status, path, oldMode, newMode, oldSha, newSha });
  }
  return lists;
}

/** What changes from `a` to `b`, without protected paths. */
export async function diffRaw(ctx: GitCtx, a: string, b: string, exclude?: Exclusion): Promise<DiffEntry[]> {
  const [entries = []] = entriesOf(await git(ctx, [...RAW_DIFF, a, b]));
  return entries.filter(({ path }) => !exclude?.has(path));
}

/** The same for many pairs of trees at once. */
export async function diffTrees(ctx: GitCtx, pairs: [string, string][]): Promise<DiffEntry[][]> {
  const input = pairs.map((pair) => `${pair.join(' ')}\n`).join('');
  const raw = await git(ctx, [...RAW_DIFF, '--stdin'], { input });
  const lists = entriesOf(raw).slice(1);
  if (raw.truncated || lists.length !== pairs.length) throw new Error('git diff-tree has not answered for every pair');
  return lists;
}

function withCounts(entries: DiffEntry[], records: string[]): DiffStat[] {
  const counts = new Map<string, Pick<DiffStat, 'add' | 'del' | 'binary'>>();
  for (const record of records) {
    const [, add, del, path = ''] = /^(\S+)\t(\S+)\t(.*)$/s.exec(record) ?? [];
    counts.set(path, add === '-' ? { add: 0, del: 0, binary: true } : { add: Number(add), del: Number(del) });
  }
  return entries.map(({ path, status }) => ({ path, status, add: 0, del: 0, ...counts.get(path) }));
}

export const diffStat = async (ctx: GitCtx, a: string, b: string, entries: DiffEntry[]): Promise<DiffStat[]> =>
  withCounts(entries, splitZ(text(await git(ctx, [...DIFF, '--numstat', '-z', a, b]))));

/** What `diffRaw` and `diffStat` tell, by one git. */
export async function countedDiff(ctx: GitCtx, a: string, b: string, exclude: Exclusion): Promise<DiffStat[]> {
  const result = await git(ctx, [...RAW_DIFF, '--numstat', a, b]);
  const [entries = []] = entriesOf(result);
  const fields = splitZ(text(result));
  // The counts stand after all entries, each of which has a field for its path.
  let start = 0;
  while (RAW_RECORD.test(fields[start] ?? '')) start += 2;
  return withCounts(
    entries.filter(({ path }) => !exclude.has(path)),
    fields.slice(start),
  );
}

/** The files that got another name, with what was edited in them besides. */
export async function renamedFiles(ctx: GitCtx, a: string, b: string): Promise<DiffStat[]> {
  const fields = text(await git(ctx, [...DIFF, '-M', '--numstat', '-z', a, b])).split('\0');
  return fields.flatMap((field, at): DiffStat[] => {
    // Both names follow in fields of their own.
    const [, add, del] = /^(\S+)\t(\S+)\t$/.exec(field) ?? [];
    const [from, path] = [fields[at + 1], fields[at + 2]];
    return add && from && path ? [{ path, from, status: 'M', add: Number(add) || 0, del: Number(del) || 0 }] : [];
  });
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
    patch += patchText(result);
    maxBytes -= result.out.length;
    if (result.truncated || result.code !== 0) return { patch, truncated: true };
  }
  return { patch, truncated: false };
}
