/*
 * Reads the contents of many git objects with a single `cat-file --batch`, whose answers follow
 * each other in one buffer.
 */
import { tx } from '@lumivane/core/i18n';
import { type GitCtx, git } from '../../../git/index.ts';

const MAX_BYTES = 2 ** 30;

/** The content of each object, by its id. */
export async function readBlobs(ctx: GitCtx, ids: string[]): Promise<Map<string, Buffer>> {
  const blobs = new Map<string, Buffer>();
  if (ids.length === 0) return blobs;
  // Files with the same content share an id, so each object is asked for once.
  const input = [...new Set(ids)].map((id) => `${id}\n`).join('');
  const { code, out, err, truncated } = await git(ctx, ['cat-file', '--batch'], { input, maxBytes: MAX_BYTES });
  if (code !== 0 || truncated) {
    throw new Error(tx('读取快照内容失败：{why}', { why: err.trim().slice(0, 200) || tx('内容太大') }));
  }
  // For `ab12 blob 5\nhello\n`, `start` is 12, the content is bytes 12 to 17, and one more for the
  // closing newline makes `at` 18.
  for (let at = 0; at < out.length; ) {
    const start = out.indexOf('\n', at) + 1;
    const [id = '', type, size] = out.toString('latin1', at, start - 1).split(' ');
    if (type !== 'blob') throw new Error(tx('快照里找不到对象 {id}', { id: id.slice(0, 12) }));
    blobs.set(id, out.subarray(start, start + Number(size)));
    at = start + Number(size) + 1;
  }
  return blobs;
}
