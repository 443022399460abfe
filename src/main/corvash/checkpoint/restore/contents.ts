import { join } from 'node:path';
import { tx } from '@lumivane/core/i18n';
import { type GitCtx, git } from '../../../git/index.ts';
import type { Repo } from '../snapshots/repo.ts';
import { inBatches } from '../snapshots/serial.ts';
import { withAttributes } from '../snapshots/temp-index.ts';
import type { DiffEntry } from './diff.ts';

const MAX_BYTES = 2 ** 30;
const CONVERTING = ['text', 'eol', 'ident', 'working-tree-encoding'];
const CONVERSION_BATCH = 8;

/** The content of each object, by its id. */
export async function readBlobs(ctx: GitCtx, ids: string[]): Promise<Map<string, Buffer>> {
  const blobs = new Map<string, Buffer>();
  if (ids.length === 0) return blobs;
  const input = [...new Set(ids)].map((id) => `${id}\n`).join('');
  const { code, out, err, truncated } = await git(ctx, ['cat-file', '--batch'], { input, maxBytes: MAX_BYTES });
  if (code !== 0 || truncated) {
    throw new Error(tx('读取快照内容失败：{why}', { why: err.trim().slice(0, 200) || tx('内容太大') }));
  }
  for (let at = 0; at < out.length; ) {
    const start = out.indexOf('\n', at) + 1;
    const [id = '', type, size] = out.toString('latin1', at, start - 1).split(' ');
    if (type !== 'blob') throw new Error(tx('快照里找不到对象 {id}', { id: id.slice(0, 12) }));
    blobs.set(id, out.subarray(start, start + Number(size)));
    at = start + Number(size) + 1;
  }
  return blobs;
}

/** By path: the files that the attribute files on disk give another form than they are stored in. */
export async function checkoutForms(repo: Repo, files: DiffEntry[]): Promise<Map<string, Buffer>> {
  // With the user's index, git would still obey an attribute file that the restore has just removed.
  const ctx = { ...repo.ctx, index: join(repo.stateDir, 'no-index') };
  const paths = files.map(({ path }) => path);
  const converted = await withAttributes(ctx, CONVERTING, paths);
  const forms = new Map<string, Buffer>();
  const toConvert = files.filter(({ path }) => converted.has(path));
  await inBatches(toConvert, CONVERSION_BATCH, async ({ path, newSha }) => {
    const args = ['cat-file', '--filters', `--path=${repo.prefix}${path}`, newSha];
    const { code, out, truncated } = await git(ctx, args, { maxBytes: MAX_BYTES });
    if (code === 0 && !truncated) forms.set(path, out);
  });
  return forms;
}
