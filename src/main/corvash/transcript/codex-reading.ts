// Reads a thread of Codex. The file of a fork, or the one after a rollback, holds only what is new and names its base.
import { stat } from 'node:fs/promises';
import { tx } from '@lumivane/core/i18n';
import { openRegular } from '../../regular-files/index.ts';
import { type HistoryRead, str } from '../history/index.ts';
import { recordOf, unpackZstd } from '../streams/index.ts';
import { createCodexHistory } from './codex-history.ts';
import { findBaseRollout, findRolloutAny, type Rollout } from './codex-rollouts.ts';
import { codexHome } from './paths.ts';
import { MAX_BYTES, PIECE_BYTES, rowsOf } from './rows.ts';

const tooLarge = () => new Error(tx('会话文件太大，读不了'));

async function* bytesOf({ file, zst }: Rollout): AsyncGenerator<Buffer> {
  const opened = await openRegular(file);
  await using handle = opened.file;
  // The stored size is checked before reading, and the running count below checks again, since a
  // compressed file can grow far beyond its size on disk.
  if (opened.size > MAX_BYTES) throw tooLarge();
  // The handle is closed by `await using` when the generator ends, so the stream must not close it
  // too.
  const stored = handle.createReadStream({ autoClose: false, highWaterMark: PIECE_BYTES });
  const bytes = zst ? unpackZstd(stored, { chunkSize: PIECE_BYTES }) : stored;
  let size = 0;
  for await (const piece of bytes as AsyncIterable<Buffer>) {
    size += piece.length;
    if (size > MAX_BYTES) throw tooLarge();
    yield piece;
  }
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
    // Naming a file twice would make the reading go in circles. A missing base is an error as
    // well, so a history with a hole is not returned as if it were whole.
    if (!rollout || visited.has(rollout.file)) throw new Error(tx('这段会话早先的记录不见了，读不出完整的历史'));
    visited.add(rollout.file);
    let isFirst = true;
    for await (const rows of rowsOf(bytesOf(rollout))) {
      for (const row of rows) {
        const base = recordOf(isFirst && recordOf(row.j?.payload).history_base);
        // The first row is taken whatever its ordinal. A row without one compares as `NaN`, which
        // does not stop the reading.
        if (!isFirst && Number(row.j?.ordinal) >= end) return;
        isFirst = false;
        history.add(row);
        // The base is read before the next row, which puts older turns first. The limit can only
        // shrink: a file read up to 4 whose base ends at 2 has that base read up to 2.
        if (base.thread_id)
          await read(findBaseRollout(home, str(base.thread_id)), Math.min(end, Number(base.end_ordinal_exclusive)));
      }
    }
  }

  await read(latest, Infinity);
  const { items, dropped, meta } = history.finish();
  // File, size and time are those of the latest file, even when items came from its bases too.
  return { items, dropped, meta: { ...meta, modifiedAt, file: latest.file, size } };
}
