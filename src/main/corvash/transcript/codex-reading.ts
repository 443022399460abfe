// Reads a thread of Codex. The file of a fork, or the one after a rollback, holds only what is new and names its base.
import { stat } from 'node:fs/promises';
import { StringDecoder } from 'node:string_decoder';
import { setImmediate as nextTick } from 'node:timers/promises';
import { promisify } from 'node:util';
import { zstdDecompress } from 'node:zlib';
import { tx } from '@lumivane/core/i18n';
import { openRegular, readRegular } from '../../regular-files/index.ts';
import { type HistoryRead, str } from '../history/index.ts';
import { createCodexHistory } from './codex-history.ts';
import { recordOf } from './codex-items.ts';
import { findBaseRollout, findRolloutAny, type Rollout } from './codex-rollouts.ts';
import { codexHome } from './paths.ts';
import { MAX_BYTES, rowsOf } from './rows.ts';

const PIECE_BYTES = 256 * 1024;

const tooLarge = () => new Error(tx('会话文件太大，读不了'));

async function* textOf({ file, zst }: Rollout): AsyncGenerator<string> {
  if ((await stat(file)).size > MAX_BYTES) throw tooLarge();
  if (!zst) return yield* (await openRegular(file)).file.createReadStream({ encoding: 'utf8' });
  const bytes = await promisify(zstdDecompress)(await readRegular(file), { maxOutputLength: MAX_BYTES }).catch(
    (error) => Promise.reject(error.code === 'ERR_BUFFER_TOO_LARGE' ? tooLarge() : error),
  );
  const decoder = new StringDecoder();
  for (let at = 0; at < bytes.length; at += PIECE_BYTES)
    yield await nextTick(decoder.write(bytes.subarray(at, at + PIECE_BYTES)));
}

export async function readCodexHistoryFile(env: NodeJS.ProcessEnv, thread: string): Promise<HistoryRead> {
  if (!thread) throw new Error(tx('这段对话还没有外壳会话，没有可转接的历史'));
  const home = codexHome(env);
  const latest = findRolloutAny(home, thread);
  if (!latest) throw new Error(tx('找不到这段会话'));
  const { size, mtimeMs: modifiedAt } = await stat(latest.file);
  const history = createCodexHistory();
  const visited = new Set<string>();

  /** Up to the row with the ordinal `end`: behind it lie the turns that were dropped, or that another thread has. */
  async function read(rollout: Rollout | undefined, end: number): Promise<void> {
    if (!rollout || visited.has(rollout.file)) throw new Error(tx('这段会话早先的记录不见了，读不出完整的历史'));
    visited.add(rollout.file);
    let isFirst = true;
    for await (const rows of rowsOf(textOf(rollout))) {
      for (const row of rows) {
        const base = recordOf(isFirst && recordOf(row.j?.payload).history_base);
        if (!isFirst && Number(row.j?.ordinal) >= end) return;
        isFirst = false;
        history.add(row);
        if (base.thread_id)
          await read(findBaseRollout(home, str(base.thread_id)), Math.min(end, Number(base.end_ordinal_exclusive)));
      }
    }
  }

  await read(latest, Infinity);
  const { items, dropped, meta } = history.finish();
  return { items, dropped, meta: { ...meta, modifiedAt, file: latest.file, size } };
}
