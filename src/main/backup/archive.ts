import {
  closeSync,
  fsyncSync,
  lstatSync,
  openSync,
  readdirSync,
  readlinkSync,
  readSync,
  type Stats,
  statSync,
} from 'node:fs';
import { sep } from 'node:path';
import { decodeText } from '@lumivane/core/text';
import { openRegularNow } from '../regular-files/index.ts';
import { ZipFile } from './zip-file.ts';

interface Entry {
  /** From the library's root, with `/` between the names. */
  path: string;
  /** The same as the disk spells it, which for names from old systems no text does. */
  place: Buffer;
  info: Stats;
}

const LEFT_OUT = /^(?:\.trash|Thumbs\.db)$|\.DS_Store$|(?:^|\/)\.[^/]+\.partial$/;
const PACKED_ALREADY = /\.(?:pdf|png|jpe?g|webp|gif|avif|mp[34]|m4[av]|mov|webm|mkv|ogg|zip|epub|docx|pptx|xlsx)$/i;
const PIECE = 1024 * 1024;
/** A small file takes as long as so many bytes of a large one. */
const COST_OF_FILE = 16 * 1024;

/** A file may be deleted while the backup runs. */
function unlessGone<Result>(look: () => Result): Result | null {
  try {
    return look();
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
    return null;
  }
}

/** What stands for a file that this user may not read, that another program holds, or that the disk has lost. */
const UNREADABLE = new Set(['EACCES', 'EPERM', 'EBUSY', 'EIO']);
const isUnreadable = (error: unknown) => UNREADABLE.has((error as NodeJS.ErrnoException).code ?? '');

/** `lacking` takes the folders that can't be read. */
function entriesIn(place: Buffer, lacking: Set<string>, folder = '', entries: Entry[] = []): Entry[] {
  let names: Buffer[];
  try {
    names = unlessGone(() => readdirSync(place, 'buffer')) ?? [];
  } catch (error) {
    if (folder === '' || !isUnreadable(error)) throw error;
    lacking.add(folder);
    return entries;
  }
  const taken = new Set(names.map(String));
  for (const name of names) {
    let text = String(name);
    if (text.includes('\ufffd')) for (text = decodeText(name); taken.has(text); ) text = `_${text}`;
    const own = { path: folder + text, place: Buffer.concat([place, Buffer.from(sep), name]) };
    const info = LEFT_OUT.test(own.path) ? null : unlessGone(() => lstatSync(own.place));
    if (!info) continue;
    entries.push({ ...own, info });
    if (info.isDirectory()) entriesIn(own.place, lacking, `${own.path}/`, entries);
  }
  return entries;
}

/** Each piece lies in `room`, in the place of the one before. */
function* piecesOf(file: number, size: number, room: Buffer): Generator<Buffer> {
  for (let done = 0; done < size; ) {
    const length = readSync(file, room, 0, Math.min(room.length, size - done), done);
    if (length === 0) return;
    done += length;
    yield room.subarray(0, length);
  }
}

export interface ArchiveJob {
  root: string;
  target: string;
  /** Why there can be no backup, in the user's language. */
  reasons: { isEmpty: string; isGone: string };
}

/** Gives the paths of the files that it had to leave out. */
function addLibrary(zip: ZipFile, { root, reasons }: ArchiveJob, report: (share: number) => void): Set<string> {
  const identity = () => {
    const info = statSync(root, { bigint: true, throwIfNoEntry: false });
    return info && `${info.dev} ${info.ino}`;
  };
  const library = identity();
  const lacking = new Set<string>();
  const entries = entriesIn(Buffer.from(root), lacking);
  if (!entries.some(({ info }) => info.isFile())) throw new Error(reasons.isEmpty);
  const costOf = ({ info }: Entry) => (info.isFile() ? info.size + COST_OF_FILE : 0);
  const total = entries.reduce((sum, entry) => sum + costOf(entry), 0);
  let done = 0;
  function advance(cost: number): void {
    done += cost;
    report(Math.min(1, done / total));
  }

  const room = Buffer.allocUnsafe(PIECE);
  const added = new Set<string>();
  let refused: unknown;
  let stored = 0;

  function* counted(pieces: Iterable<Buffer>): Generator<Buffer> {
    for (const piece of pieces) {
      yield piece;
      advance(piece.length);
    }
  }

  function addFile({ path, place, info }: Entry, name: string): void {
    let file: number | undefined;
    try {
      const opened = unlessGone(() => openRegularNow(place));
      if (!opened) return void added.delete(path);
      ({ file } = opened);
      const { size } = opened;
      const pieces = counted(piecesOf(file, size, room));
      zip.add(name, info, { pieces, size, isPacked: size > 0 && !PACKED_ALREADY.test(path) });
      stored++;
    } catch (error) {
      if (!isUnreadable(error)) throw error;
      lacking.add(path);
      refused = error;
    } finally {
      if (file !== undefined) closeSync(file);
    }
    advance(COST_OF_FILE);
  }

  function add(entry: Entry): void {
    const { path, place, info } = entry;
    // Some programs take "C: notes" for a path on a drive.
    const name = /^[a-z]:/i.test(path) ? `./${path}` : path;
    added.add(path);
    if (info.isDirectory()) zip.add(`${name}/`, info);
    else if (info.isFile()) addFile(entry, name);
    else if (info.isSymbolicLink()) {
      const link = readlinkSync(place, 'buffer');
      zip.add(name, info, { pieces: [link], size: link.length, isPacked: false });
    }
  }

  /** A file that is gone when its turn comes may have been moved, or its disk unplugged. */
  for (
    let pending = entries;
    ;
    pending = entriesIn(Buffer.from(root), lacking).filter(({ path }) => !added.has(path))
  ) {
    for (const entry of pending) add(entry);
    if (identity() !== library) throw new Error(reasons.isGone);
    if (pending !== entries && pending.every(({ path }) => added.has(path))) break;
  }
  // An archive without any file is no backup.
  if (refused && stored === 0) throw refused;
  return lacking;
}

/**
 * Writes the library as a zip archive, flushed to the disk. Links are stored as links. One file is open at a time, so
 * each is stored as it was at one moment, and memory stays flat. Gives the paths of the
 * files that it had to leave out, as they can't be read.
 */
export function writeArchive(job: ArchiveJob, report: (share: number) => void): string[] {
  const file = openSync(job.target, 'wx', 0o600);
  try {
    const zip = new ZipFile(file);
    const lacking = addLibrary(zip, job, report);
    zip.end();
    fsyncSync(file);
    return [...lacking].sort();
  } finally {
    closeSync(file);
  }
}
