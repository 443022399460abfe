/*
 * Moves files between the disk and a server piece by piece, and hashes local ones. An upload gives
 * `exchange` a function that opens the file anew, so a repeated try starts from the first byte of
 * its range. A download is written, counted and hashed in one pass; the caller then owns the file,
 * while a failed one is deleted here.
 */
import { createHash, randomUUID } from 'node:crypto';
import type { Stats } from 'node:fs';
import { open, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { type Download, type LocalStat, StatusError, type Upload } from '@lumivane/core/sync';
import { openRegular } from '../regular-files/index.ts';
import { bodyOf, exchange, headOf, readReply } from './web-request.ts';

const CHUNK = 256 * 1024;

export const localStat = ({ size, mtimeMs }: Pick<Stats, 'size' | 'mtimeMs'>): LocalStat => ({
  size,
  mtime: Math.floor(mtimeMs),
});

/**
 * Both sides must be cut to whole milliseconds: `localStat` keeps 1500.75 as 1500, which would
 * never equal the raw time.
 */
export const isAsExpected = (stats: Stats, { size, mtime }: LocalStat): boolean =>
  stats.isFile() && stats.size === size && Math.floor(stats.mtimeMs) === mtime;

export async function hashFile(place: string): Promise<string> {
  const opened = await openRegular(place);
  await using file = opened.file;
  const hash = createHash('sha256');
  // The extra byte keeps the buffer from being empty for an empty file. A file of 10 bytes gets
  // 11, and large ones stop at 1 MiB.
  const chunk = Buffer.allocUnsafe(Math.min(opened.size + 1, 4 * CHUNK));
  for (;;) {
    const { bytesRead } = await file.read(chunk);
    if (bytesRead === 0) return hash.digest('hex');
    hash.update(chunk.subarray(0, bytesRead));
  }
}

/** Streams a file to a server. The last piece is held back if the file has changed, so that no mixture arrives. */
export function uploader(place: string, expected: LocalStat): Upload {
  const changed = () => new StatusError(place, 412);
  async function* pieces(start: number, end: number): AsyncIterable<Uint8Array> {
    const opened = await openRegular(place).catch(() => Promise.reject(changed()));
    await using file = opened.file;
    for (let at = start; at < end; ) {
      const { buffer, bytesRead } = await file.read(Buffer.allocUnsafe(Math.min(CHUNK, end - at)), { position: at });
      // The check comes after the read and before the yield, so a changed file leaves the body
      // short of its announced length. With 600 KiB the pieces start at 0, 256 and 512 KiB, and
      // only the first and last cost a `stat`.
      const isEdge = at === start || at + bytesRead === end;
      if (bytesRead === 0 || (isEdge && !isAsExpected(await file.stat(), expected))) throw changed();
      at += bytesRead;
      yield buffer.subarray(0, bytesRead);
    }
  }
  return async (call, { start, end } = { start: 0, end: expected.size }) =>
    readReply(
      await exchange(call, { size: end - start, open: () => Readable.from(pieces(start, end), { objectMode: false }) }),
    );
}

/** Streams replies into new files of a folder, each flushed before it is handed on. */
export function downloader(folder: () => Promise<string>): Download {
  return async (call) => {
    const place = join(await folder(), `${randomUUID()}.partial`);
    const reply = await exchange(call);
    if (reply.statusCode !== 200) return readReply(reply);
    try {
      await using file = await open(place, 'wx');
      const hash = createHash('sha256');
      let size = 0;
      for await (const chunk of bodyOf(reply)) {
        hash.update(chunk);
        // A write may take fewer bytes than it was given, so it goes on from where the last one
        // ended.
        for (let done = 0; done < chunk.length; ) done += (await file.write(chunk, done)).bytesWritten;
        size += chunk.length;
      }
      await file.sync();
      return { ...headOf(reply), body: new Uint8Array(), file: { place, size, hash: hash.digest('hex') } };
    } catch (error) {
      // By now `await using` has closed the file, so the removal below comes after the close.
      reply.destroy();
      await rm(place, { force: true });
      throw error;
    }
  };
}
