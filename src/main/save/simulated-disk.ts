/*
 * Keeps files in memory twice over: as running programs see them, and as a power cut would leave
 * them. Writing, renaming and removing change the first state only; flushing a file carries over
 * its bytes, and flushing a folder its names, independently of each other. Flushes are counted,
 * and from the chosen one on, operations that ask for power throw `PowerCut`. `after` then reads
 * the disk back under a given fate, without needing power.
 */
import { posix, sep } from 'node:path';
import type { Disk } from './disk.ts';

interface SimulatedFile {
  /**
   * Replaced by a new array at each change, not edited in place. So `flushed` can share it after a
   * flush, and the two being the same object means that nothing has changed since.
   */
  content: Uint8Array;
  /** What a power cut leaves for sure. */
  flushed: Uint8Array;
  mode: number;
}

/**
 * The current and the flushed folders point to the same file objects; only the names are kept
 * apart.
 */
type Folder = Map<string, SimulatedFile | 'folder'>;

/** What becomes of everything that was not flushed when the power goes. */
export type Fate = 'drops' | 'keeps' | 'tears';

export class PowerCut extends Error {}

/** Windows' own code asks with its own strokes. */
const plain = (path: string) => path.replaceAll(sep, '/');
const dirname = (path: string) => posix.dirname(plain(path));
const basename = (path: string) => posix.basename(plain(path));

const fail = (code: string) => {
  throw Object.assign(new Error(code), { code });
};

/** A small disk in memory that loses its power at a chosen flush. */
export function simulatedDisk({ space = 1e6, held = [] as string[] } = {}) {
  const folders = new Map<string, Folder>([['/', new Map()]]);
  const flushedFolders = new Map<string, Folder>([['/', new Map()]]);
  const open = new Map<number, SimulatedFile>();
  let flushes = 0;
  let cutAt = Number.POSITIVE_INFINITY;
  let off = false;
  let next = 3;

  const power = () => {
    if (off) throw new PowerCut();
  };
  // The chosen flush itself fails: `off` is set before power is asked for again, so the caller
  // throws before it carries anything over.
  const flushing = () => {
    power();
    flushes += 1;
    if (flushes >= cutAt) off = true;
    power();
  };
  const folderOf = (path: string) => folders.get(dirname(path)) ?? (fail('ENOENT') as never);
  // Gives undefined for a missing name, but throws ENOENT when the folder is missing.
  const find = (path: string) => folderOf(path).get(basename(path));
  const fileAt = (path: string) => {
    const found = find(path);
    return typeof found === 'object' ? found : (fail('ENOENT') as never);
  };
  const used = () =>
    [...folders.values()]
      .flatMap((folder) => [...folder.values()])
      .reduce((sum, file) => sum + (file === 'folder' ? 0 : file.content.length), 0);
  // Takes at most 7 bytes a call, so callers have to go on from the returned count. With 20 bytes
  // free, 64 bytes get in as 7, 7 and 6, then comes ENOSPC. Adding nothing works even on a full
  // disk.
  const grow = (file: SimulatedFile, bytes: Uint8Array) => {
    const room = Math.min(bytes.length, 7, space - used());
    if (room <= 0 && bytes.length > 0) fail('ENOSPC');
    file.content = Buffer.concat([file.content, bytes.subarray(0, room)]);
    return room;
  };
  const create = (path: string): SimulatedFile => {
    const file = { content: new Uint8Array(), flushed: new Uint8Array(), mode: 0o644 };
    folderOf(path).set(basename(path), file);
    return file;
  };

  const disk: Disk = {
    open(path, how) {
      power();
      const found = find(path);
      if (how === 'new' && found) fail('EEXIST');
      const file = found && found !== 'folder' ? found : create(path);
      if (how === 'over') file.content = new Uint8Array();
      open.set(next, file);
      next += 1;
      return next - 1;
    },
    write(file, bytes, from) {
      power();
      return grow(open.get(file)!, bytes.subarray(from));
    },
    size: (file) => open.get(file)!.content.length,
    end: (file, from) => open.get(file)!.content.subarray(from),
    cut(path, size) {
      power();
      const file = fileAt(path);
      file.content = file.content.subarray(0, size);
    },
    flush(file) {
      flushing();
      open.get(file)!.flushed = open.get(file)!.content;
    },
    close(file) {
      open.delete(file);
    },
    copy(from, to) {
      power();
      if (find(to)) fail('EEXIST');
      const { content } = fileAt(from);
      const file = create(to);
      for (let done = 0; done < content.length; ) done += grow(file, content.subarray(done));
      return content.length;
    },
    // The file object moves with its flushed bytes. Until the folder is flushed, `drops` still
    // shows the old name.
    rename(from, to) {
      power();
      if (held.includes(to)) fail('EPERM');
      const file = fileAt(from);
      folderOf(to).set(basename(to), file);
      folderOf(from).delete(basename(from));
    },
    remove(path) {
      power();
      folderOf(path).delete(basename(path));
    },
    makeFolder(given) {
      power();
      const path = plain(given);
      if (folders.has(path)) return undefined;
      // Ends at `/`, which is there from the start. The result is the topmost new folder:
      // `/library` for `/library/new/cards` on an empty disk.
      const above = disk.makeFolder(dirname(path)) as string | undefined;
      folderOf(path).set(basename(path), 'folder');
      folders.set(path, new Map());
      flushedFolders.set(path, new Map());
      return above ?? path;
    },
    flushFolder(path) {
      flushing();
      // A copy, or names added later would count as flushed too. Folders inside need a flush of
      // their own.
      flushedFolders.set(plain(path), new Map(folders.get(plain(path))));
    },
    mode: (path) => {
      const found = folders.get(dirname(path))?.get(basename(path));
      return typeof found === 'object' ? found.mode : null;
    },
    setTime() {},
    setMode(file, mode) {
      open.get(file)!.mode = mode;
    },
    pause() {},
  };

  /** The files that are there when the power is back, by path. */
  function after(fate: Fate): Map<string, string> {
    // Torn files keep their current names, so a rename can last while the bytes behind it don't.
    const left = fate === 'drops' ? flushedFolders : folders;
    const files = new Map<string, string>();
    const visit = (path: string) => {
      for (const [name, entry] of left.get(path) ?? []) {
        const inside = path === '/' ? `/${name}` : `${path}/${name}`;
        if (entry === 'folder') visit(inside);
        else files.set(inside, Buffer.from(contentAfter(entry, fate)).toString());
      }
    };
    visit('/');
    return files;
  }

  return {
    disk,
    /** Puts a file there that has long been flushed. */
    put(path: string, text: string, mode = 0o644) {
      disk.makeFolder(dirname(path));
      const content = Buffer.from(text);
      folderOf(path).set(basename(path), { content, flushed: content, mode });
      // Marks the names in all folders as flushed, including those that other operations have
      // changed.
      for (const [name, folder] of folders) flushedFolders.set(name, new Map(folder));
    },
    cutPowerAtFlush(n: number) {
      flushes = 0;
      cutAt = n;
    },
    after,
    modeOf: disk.mode,
  };
}

function contentAfter({ content, flushed }: SimulatedFile, fate: Fate): Uint8Array {
  if (fate === 'drops') return flushed;
  if (fate === 'keeps' || content === flushed) return content;
  // What was only added to leaves the rest alone.
  const kept = flushed.every((byte, at) => byte === content[at]) ? flushed.length : 0;
  // Half of what is not flushed stays, rounded down: 12 flushed bytes with 7 added leave 12 + 3 =
  // 15. If the flushed bytes were rewritten, `kept` is 0 and half of the new content is left.
  return content.subarray(0, kept + ((content.length - kept) >> 1));
}
