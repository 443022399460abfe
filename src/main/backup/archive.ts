import { once } from 'node:events';
import { createWriteStream, type Stats } from 'node:fs';
import { lstat, readdir, readlink, stat } from 'node:fs/promises';
import { sep } from 'node:path';
import { PassThrough, type Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { tx } from '@lumivane/core/i18n';
import { decodeText } from '@lumivane/core/text';
import { ZipFile } from 'yazl';
import { openRegular } from '../regular-files/index.ts';

interface Entry {
  /** From the library's root, with `/` between the names. */
  path: string;
  /** The same as the disk spells it, which for names from old systems no text does. */
  place: Buffer;
  info: Stats;
}

const LEFT_OUT = /^(?:\.trash|Thumbs\.db)$|\.DS_Store$|(?:^|\/)\.[^/]+\.partial$/;
const PACKED_ALREADY = /\.(?:pdf|png|jpe?g|webp|gif|avif|mp[34]|m4[av]|mov|webm|mkv|ogg|zip|epub|docx|pptx|xlsx)$/i;

/** A file may be deleted while the backup runs. */
const unlessGone = (error: NodeJS.ErrnoException) => {
  if (error.code !== 'ENOENT') throw error;
  return null;
};

async function entriesIn(place: Buffer, folder = ''): Promise<Entry[]> {
  const names = (await readdir(place, 'buffer').catch(unlessGone)) ?? [];
  const taken = new Set(names.map(String));
  const found = await Promise.all(
    names.map(async (name) => {
      let text = String(name);
      if (text.includes('\ufffd')) for (text = decodeText(name); taken.has(text); ) text = `_${text}`;
      const own = { path: folder + text, place: Buffer.concat([place, Buffer.from(sep), name]) };
      const info = LEFT_OUT.test(own.path) ? null : await lstat(own.place).catch(unlessGone);
      if (!info) return [];
      return [{ ...own, info }, ...(info.isDirectory() ? await entriesIn(own.place, `${own.path}/`) : [])];
    }),
  );
  return found.flat();
}

/** No time before 1970 fits into an archive. Files whose date was lost may have one. */
const attributesOf = ({ mtime, mode }: Stats) => ({ mtime: new Date(Math.max(0, mtime.getTime())), mode });

/**
 * Writes the library as a zip archive, flushed to the disk. Links are stored as links. One file is open at a time, so
 * each is stored as it was at one moment, and memory stays flat.
 */
export async function writeArchive(
  root: string,
  target: string,
  signal: AbortSignal,
  report: (share: number) => void,
): Promise<void> {
  const identity = () =>
    stat(root, { bigint: true }).then(
      ({ dev, ino }) => `${dev} ${ino}`,
      () => null,
    );
  const library = await identity();
  const entries = await entriesIn(Buffer.from(root));
  if (!entries.some(({ info }) => info.isFile())) throw new Error(tx('书库是空的'));
  const total = entries.reduce((sum, { info }) => sum + (info.isFile() ? info.size : 0), 1);
  let done = 0;

  const zip = new ZipFile();
  const output = zip.outputStream as Readable;
  zip.on('error', (error) => output.destroy(error));
  const broken = new AbortController();

  const added = new Set<string>();

  async function addFile({ path, place }: Entry, name: string, attributes: object): Promise<void> {
    const opened = await openRegular(place).catch(unlessGone);
    if (!opened) return void added.delete(path);
    await using file = opened.file;
    const { size } = opened;
    if (size === 0) return zip.addBuffer(Buffer.alloc(0), name, attributes);
    const counted = new PassThrough();
    zip.addReadStream(counted, name, { ...attributes, size, compress: !PACKED_ALREADY.test(path) });
    const count = async function* (pieces: AsyncIterable<Buffer>) {
      for await (const piece of pieces) {
        done += piece.length;
        report(Math.min(1, done / total));
        yield piece;
      }
    };
    await pipeline(file.createReadStream({ end: size - 1 }), count, counted, { signal: broken.signal });
    if (!counted.readableEnded) await once(counted, 'end', { signal: broken.signal });
  }

  async function add(entry: Entry): Promise<void> {
    const { path, place, info } = entry;
    broken.signal.throwIfAborted();
    const attributes = attributesOf(info);
    // As it stands, "C: notes" would be refused as a path on a drive.
    const name = /^[a-z]:/i.test(path) ? `./${path}` : path;
    added.add(path);
    if (info.isDirectory()) zip.addEmptyDirectory(name, attributes);
    else if (info.isSymbolicLink()) zip.addBuffer(await readlink(place, 'buffer'), name, attributes);
    else if (info.isFile()) await addFile(entry, name, attributes);
  }

  /** A file that is gone when its turn comes may have been moved, or its disk unplugged. */
  async function addAll(): Promise<void> {
    for (
      let pending = entries;
      ;
      pending = (await entriesIn(Buffer.from(root))).filter(({ path }) => !added.has(path))
    ) {
      for (const entry of pending) await add(entry);
      if ((await identity()) !== library) throw new Error(tx('找不到书库'));
      if (pending !== entries && pending.every(({ path }) => added.has(path))) return zip.end();
    }
  }

  const adding = addAll().catch((error) => void output.destroy(error));
  try {
    await pipeline(output, createWriteStream(target, { flags: 'wx', mode: 0o600, flush: true }), { signal });
  } finally {
    broken.abort();
    await adding;
  }
}
