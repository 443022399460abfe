import { once } from 'node:events';
import { createWriteStream, type Stats } from 'node:fs';
import { lstat, readdir, readlink, rm, stat } from 'node:fs/promises';
import { sep } from 'node:path';
import { PassThrough, type Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { tx } from '@lumivane/core/i18n';
import { inParallel } from '@lumivane/core/library';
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

/** What stands for a file that this user may not read, that another program holds, or that the disk has lost. */
const UNREADABLE = new Set(['EACCES', 'EPERM', 'EBUSY', 'EIO']);
const isUnreadable = ({ code = '' }: NodeJS.ErrnoException) => UNREADABLE.has(code);

/** Part of a file was in the archive when the disk failed: it must be begun anew, without that file. */
class DamagedFile extends Error {
  readonly path: string;

  constructor(path: string, cause: Error) {
    super(`${path}: ${cause.message}`, { cause });
    this.path = path;
  }
}
const MOST_DAMAGED = 10;

/** So few at a time that the windows' own reading goes on between them. */
const LOOKS_AT_ONCE = 16;

/** `lacking` takes the folders that can't be read. */
async function entriesIn(place: Buffer, lacking: Set<string>, signal: AbortSignal, folder = ''): Promise<Entry[]> {
  const skip = (error: NodeJS.ErrnoException) => {
    if (folder === '' || !isUnreadable(error)) return unlessGone(error);
    lacking.add(folder);
    return null;
  };
  const names = (await readdir(place, 'buffer').catch(skip)) ?? [];
  const taken = new Set(names.map(String));
  const found: (Entry | null)[] = names.map(() => null);
  await inParallel([...names.entries()], LOOKS_AT_ONCE, async ([at, name]) => {
    signal.throwIfAborted();
    let text = String(name);
    if (text.includes('\ufffd')) for (text = decodeText(name); taken.has(text); ) text = `_${text}`;
    const own = { path: folder + text, place: Buffer.concat([place, Buffer.from(sep), name]) };
    const info = LEFT_OUT.test(own.path) ? null : await lstat(own.place).catch(unlessGone);
    if (info) found[at] = { ...own, info };
  });
  const entries: Entry[] = [];
  for (const entry of found) {
    if (!entry) continue;
    entries.push(entry);
    if (!entry.info.isDirectory()) continue;
    for (const inner of await entriesIn(entry.place, lacking, signal, `${entry.path}/`)) entries.push(inner);
  }
  return entries;
}

/** No time before 1970 fits into an archive. Files whose date was lost may have one. */
const attributesOf = ({ mtime, mode }: Stats) => ({ mtime: new Date(Math.max(0, mtime.getTime())), mode });

async function writeOnce(
  root: string,
  target: string,
  signal: AbortSignal,
  report: (share: number) => void,
  lacking: Set<string>,
): Promise<void> {
  const identity = () =>
    stat(root, { bigint: true }).then(
      ({ dev, ino }) => `${dev} ${ino}`,
      () => null,
    );
  const library = await identity();
  const entries = await entriesIn(Buffer.from(root), lacking, signal);
  if (!entries.some(({ info }) => info.isFile())) throw new Error(tx('书库是空的'));
  const total = entries.reduce((sum, { info }) => sum + (info.isFile() ? info.size : 0), 1);
  let done = 0;

  const zip = new ZipFile();
  const output = zip.outputStream as Readable;
  zip.on('error', (error) => output.destroy(error));
  const broken = new AbortController();

  const added = new Set<string>();
  let refused: unknown;
  let stored = 0;

  async function addFile({ path, place }: Entry, name: string, attributes: object): Promise<void> {
    if (lacking.has(path)) return;
    const opened = await openRegular(place).catch((error) => {
      if (!isUnreadable(error)) return unlessGone(error);
      lacking.add(path);
      refused = error;
      return undefined;
    });
    if (opened === null) added.delete(path);
    if (!opened) return;
    stored++;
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
    await pipeline(file.createReadStream({ end: size - 1 }), count, counted, { signal: broken.signal }).catch(
      (error) => {
        throw isUnreadable(error) ? new DamagedFile(path, error) : error;
      },
    );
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
      pending = (await entriesIn(Buffer.from(root), lacking, signal)).filter(({ path }) => !added.has(path))
    ) {
      for (const entry of pending) await add(entry);
      if ((await identity()) !== library) throw new Error(tx('找不到书库'));
      if (pending === entries || !pending.every(({ path }) => added.has(path))) continue;
      // An archive without any file is no backup.
      if (refused && stored === 0) throw refused;
      return zip.end();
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

/**
 * Writes the library as a zip archive, flushed to the disk. Links are stored as links. One file is open at a time, so
 * each is stored as it was at one moment, and memory stays flat. Gives the paths of the
 * files that it had to leave out, as they can't be read.
 */
export async function writeArchive(
  root: string,
  target: string,
  signal: AbortSignal,
  report: (share: number) => void,
): Promise<string[]> {
  const damaged = new Set<string>();
  for (;;) {
    const lacking = new Set(damaged);
    try {
      await writeOnce(root, target, signal, report, lacking);
      return [...lacking].sort();
    } catch (error) {
      if (!(error instanceof DamagedFile) || damaged.size === MOST_DAMAGED) throw error;
      damaged.add(error.path);
      await rm(target, { force: true });
    }
  }
}
