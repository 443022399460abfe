import { hash as digest } from 'node:crypto';
import { lstatSync, type Stats, statSync } from 'node:fs';
import { link, lstat, readdir, rename, rm, rmdir, utimes } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { tx } from '@lumivane/core/i18n';
import { baseName, foldName, isSameName, joinPath, parentOf } from '@lumivane/core/library';
import {
  ignored,
  inText,
  isConfined,
  type Local,
  type LocalStat,
  StatusError,
  syncTrashPath,
  UNREACHABLE,
} from '@lumivane/core/sync';
import { fromDiskName, toDiskPath } from '../disk-names/index.ts';
import { patiently, readMany, requireFolder, WrittenMeanwhile } from '../regular-files/index.ts';
import { flushFolder, inOrder, makeFolder, type Writing } from '../save/index.ts';
import { packedBases } from './bases.ts';
import { folderMemory, LAST_RUN } from './memory.ts';
import { newFiles, timeForNew } from './new-files.ts';
import { downloader, hashFile, isAsExpected, localStat, uploader } from './transfers.ts';

const BASES = '.sync/bases';
const INCOMING = '.sync/incoming';

/** Milliseconds for which each folder's files are looked at directly, which is several times faster on most disks. */
const SLICE = 10;

/** What older systems leave of a file that iCloud Drive has taken off the disk. It must not read as deleted. */
const ELSEWHERE = /^\.(.+)\.icloud$/;

/** As the library names what it puts into the trash. */
const DELETED_AT = /^\d{4}-\d\d-\d\dT[\d-]+Z$/;

const reasonOf = (error: unknown) => (error as NodeJS.ErrnoException).code ?? (error as Error).message;
const isMissing = (error: unknown) => reasonOf(error) === 'ENOENT' || reasonOf(error) === 'ENOTDIR';

function statAt(place: string): Stats | undefined {
  try {
    return lstatSync(place, { throwIfNoEntry: false });
  } catch (error) {
    if (!isMissing(error)) throw error;
  }
}

async function listFiles(root: string, files: Map<string, LocalStat>, folders: string[], folder = ''): Promise<void> {
  const place = join(root, toDiskPath(folder));
  const found = await readdir(place, { withFileTypes: true }).catch((error) => {
    if (folder.includes('\ufffd')) files.set(folder, UNREACHABLE);
    if (folder && isMissing(error)) return [];
    const values = { v0: folder ? inText(folder) : tx('书库'), v1: reasonOf(error) };
    throw new Error(tx('读不了本机的文件夹「{v0}」（{v1}），这次先不同步', values));
  });
  const [, missing] = found.map(({ name }) => ELSEWHERE.exec(name)).find(Boolean) ?? [];
  if (missing && process.platform === 'darwin')
    throw new Error(
      tx('「{rel}」现在只在 iCloud 云盘里，这次先不同步。在访达里右键点书库文件夹，选「立即下载」', {
        rel: inText(joinPath(folder, missing)),
      }),
    );
  const entries = found
    .map((entry) => ({ entry, rel: (folder && `${folder}/`) + fromDiskName(entry.name) }))
    .filter(({ rel }) => !ignored(rel));
  const until = performance.now() + SLICE;
  const record = async ({ entry, rel }: (typeof entries)[number]) => {
    try {
      const file = join(place, entry.name);
      files.set(rel, localStat(performance.now() < until ? lstatSync(file) : await lstat(file)));
    } catch (error) {
      // Node can't find a file by a name that is not in UTF-8.
      if (isMissing(error) && entry.name.includes('\ufffd')) files.set(rel, UNREACHABLE);
      else if (!isMissing(error))
        throw new Error(
          tx('读不了本机的文件「{rel}」（{v1}），这次先不同步', { rel: inText(rel), v1: reasonOf(error) }),
        );
    }
  };
  await Promise.all(entries.filter(({ entry }) => entry.isFile()).map(record));
  for (const { rel } of entries.filter(({ entry }) => entry.isDirectory())) {
    folders.push(rel);
    await listFiles(root, files, folders, rel);
  }
}

/** What two threads that share a run tell each other of the library folder. */
export interface SharedLook {
  /** Which folder it is; fails when it can't be found. */
  identity(): string;
  /** The folders that the last walk has met. */
  folders(): string[];
  noteFolders(found: readonly string[]): void;
}

/**
 * The library folder for one run, on the computer of this id. `identity` is that of the folder where another thread has
 * found it.
 */
export function nodeLocal(root: string, computer?: string, identity?: string): Local & { shared: SharedLook } {
  let trashTime = Date.now();
  /** Known to be real ones, but for this moment only: another program may put a link in a folder's place. */
  const realFolders = new Set<string>();
  const made = new Map<string, Promise<string>>();
  /** Those that the walk has met, by their names as most disks compare them. */
  let folders = new Map<string, string[]>();
  /** Folders with new files since they were last flushed. */
  const unflushed = new Set<string>();
  let flushed: Promise<unknown> = Promise.resolve();

  /** A drive that is unplugged in mid-run must not read as deleted files, nor be made anew. */
  function requireSameRoot(): void {
    if (identity === undefined) requireFolder(root);
    const found = statSync(root, { throwIfNoEntry: false, bigint: true });
    const now = `${found?.dev} ${found?.ino}`;
    identity ??= now;
    if (now !== identity) throw new Error(tx('书库位置已改变，请重新同步'));
  }

  /** Nothing may be changed there before `placeOf` has looked at the folders. */
  function uncheckedPlaceOf(path: string): string {
    if (!isConfined(path)) throw new StatusError(tx('路径越界：{rel}', { rel: inText(path) }), 400);
    return join(root, toDiskPath(path));
  }

  function placeOf(path: string): string {
    const folder = parentOf(path);
    if (folder && !realFolders.has(folder)) {
      if (statAt(placeOf(folder))?.isSymbolicLink()) throw throughLink(folder);
      if (realFolders.size === 0) setImmediate(() => realFolders.clear());
      realFolders.add(folder);
    }
    return uncheckedPlaceOf(path);
  }
  const throughLink = (path: string) =>
    new StatusError(tx('「{path}」是一个链接，同步不会经过它读写文件', { path: inText(path) }), 403);

  /**
   * A folder that another device has renamed in case only stays behind with what is not synced, such as the system's own
   * files. Most disks would put the new files there, and the next run would send the old letters back.
   */
  async function respellRemains(folder: string): Promise<void> {
    if (!folder) return;
    await respellRemains(parentOf(folder));
    const [former, ...others] = folders.get(foldName(folder)) ?? [];
    if (!former || others.length > 0 || baseName(former) === baseName(folder)) return;
    const remains = joinPath(parentOf(folder), baseName(former));
    const files = new Map<string, LocalStat>();
    await listFiles(root, files, [], remains);
    if (files.size === 0) await patiently(() => rename(placeOf(remains), placeOf(folder)));
  }

  /** Makes the folder that is to hold the path, and gives its place. */
  function folderFor(path: string): Promise<string> {
    const folder = parentOf(path);
    if (!made.has(folder)) {
      requireSameRoot();
      const place = dirname(placeOf(path));
      made.set(
        folder,
        // One that is open in another program keeps its letters for now.
        respellRemains(folder)
          .catch(() => {})
          .then(() => makeFolder(place))
          .then(() => place),
      );
    }
    return made.get(folder)!;
  }

  async function placeInTrash(path: string): Promise<string> {
    while (statAt(placeOf(syncTrashPath(path, trashTime)))) trashTime++;
    const kept = syncTrashPath(path, trashTime);
    await folderFor(kept);
    return placeOf(kept);
  }

  /** A set that is gone must not stay on as an empty one. */
  async function removeEmptyFolders(path: string): Promise<void> {
    for (let folder = parentOf(path); folder; folder = parentOf(folder)) {
      try {
        await inOrder([uncheckedPlaceOf(folder)], async () => rmdir(placeOf(folder)));
        made.delete(folder);
      } catch {
        return;
      }
    }
  }

  async function takeAway(path: string, expected: LocalStat, take: (place: string, writing: Writing) => Promise<void>) {
    const place = uncheckedPlaceOf(path);
    const isTaken = await inOrder([place], async (writing) => {
      requireSameRoot();
      const found = statAt(placeOf(path));
      if (found && !isAsExpected(found, expected)) return false;
      if (found) await take(place, writing);
      return true;
    });
    if (isTaken) await removeEmptyFolders(path);
    return isTaken;
  }

  /** On a disk that takes both paths for one. Each folder keeps its letters until it is renamed itself. */
  async function respell(from: string, to: string, { move }: Writing): Promise<void> {
    const former = from.split('/');
    for (const [n, name] of to.split('/').entries()) {
      const folder = to.split('/').slice(0, n).join('/');
      if (name !== former[n]) await move(placeOf(joinPath(folder, former[n]!)), placeOf(joinPath(folder, name)));
    }
  }

  const writeNew = newFiles(root, requireSameRoot);

  function noteFolders(found: readonly string[]): void {
    folders = Map.groupBy(found, foldName);
    made.clear();
  }

  return {
    async walk(only) {
      requireSameRoot();
      const files = new Map<string, LocalStat>();
      const found: string[] = [];
      const isFolder = (path: string) => !ignored(path) && statAt(uncheckedPlaceOf(path))?.isDirectory();
      for (const folder of only ?? ['']) {
        if (folder && !isFolder(folder)) continue;
        if (folder) found.push(folder);
        await listFiles(root, files, found, folder);
      }
      requireSameRoot();
      noteFolders(found);
      await rm(join(root, INCOMING), { recursive: true, force: true });
      return files;
    },

    read: (path) => Promise.try(async () => (await readMany([placeOf(path)]))[0]!).catch(() => null),
    hash: (path) => Promise.try(() => hashFile(placeOf(path))).catch(() => null),
    digest: (bytes) => digest('sha256', bytes),

    async trashed(set) {
      const found = await readdir(placeOf('.trash')).catch(() => []);
      const composed = (name: string) => fromDiskName(name).normalize('NFC');
      const isOfSet = (name: string) =>
        composed(name).startsWith(`${set} `) && DELETED_AT.test(composed(name).slice(set.length + 1));
      const listed = found.filter(isOfSet).map(async (name) => {
        const files = new Map<string, LocalStat>();
        await listFiles(placeOf(joinPath('.trash', fromDiskName(name))), files, []).catch(() => files.clear());
        return new Map(Array.from(files, ([path, stat]) => [path.normalize('NFC'), stat]));
      });
      return Promise.all(listed);
    },

    async isGone(path) {
      const found = await inOrder([uncheckedPlaceOf(path)], async () => statAt(placeOf(path)));
      requireSameRoot();
      if (found?.isSymbolicLink()) throw throughLink(path);
      return !found?.isFile();
    },

    async write(path, content, expected, keepFormer) {
      const place = uncheckedPlaceOf(path);
      return inOrder([place], async (writing) => {
        await folderFor(path);
        const written = !expected && content instanceof Uint8Array && (await writeNew(place, content));
        if (written) {
          unflushed.add(dirname(place));
          return written;
        }
        requireSameRoot();
        const found = statAt(placeOf(path));
        if (found?.isSymbolicLink()) throw throughLink(path);
        const isTouched = (now?: Stats) => (expected ? !now || !isAsExpected(now, expected) : Boolean(now));
        if (isTouched(found)) return null;
        const beforeReplacing = async () => {
          if (isTouched(statAt(placeOf(path)))) throw new WrittenMeanwhile();
        };
        // The link that is made first would then hold the new content.
        const beforeWritingInto = async () => {
          if (keepFormer) await writing.copy(place, await placeInTrash(path));
        };
        if (found && keepFormer) {
          const kept = await placeInTrash(path);
          await link(place, kept).catch(() => writing.copy(place, kept));
        }
        const time = timeForNew();
        if (!(content instanceof Uint8Array)) {
          await utimes(content.place, time, time).catch(() => {});
          await writing.move(content.place, placeOf(path));
        } else {
          const options = found ? { beforeWritingInto } : { mode: null, flushesFolder: false };
          try {
            await writing.save(place, content, { time, beforeReplacing, ...options });
          } catch (error) {
            if (error instanceof WrittenMeanwhile) return null;
            throw error;
          }
          if (!found) unflushed.add(dirname(place));
        }
        return localStat(lstatSync(place));
      });
    },

    async flush() {
      flushed = Promise.all([flushed, ...Array.from(unflushed, flushFolder)]);
      unflushed.clear();
      await flushed;
    },

    trash: (path, expected) =>
      takeAway(path, expected, async (_, { move }) => {
        const kept = await placeInTrash(path);
        await move(placeOf(path), kept);
      }),
    remove: (path, expected) => takeAway(path, expected, (place) => patiently(() => rm(place))),

    async move(from, to, expected) {
      return inOrder([uncheckedPlaceOf(from), uncheckedPlaceOf(to)], async (writing) => {
        const [found, there] = [statAt(placeOf(from)), statAt(placeOf(to))];
        // Some disks give many files one number.
        const isSame = there && there.ino === found?.ino && isAsExpected(there, expected) && isSameName(from, to);
        if (!found || !isAsExpected(found, expected) || (there && !isSame)) return false;
        await folderFor(to);
        requireSameRoot();
        if (there) await respell(from, to, writing);
        else await writing.move(placeOf(from), placeOf(to));
        return true;
      });
    },

    download: downloader(() => folderFor(`${INCOMING}/file`)),
    discard: ({ place }) => rm(place, { force: true }),
    uploader: (path, expected) => uploader(placeOf(path), expected),
    memory: folderMemory(root, placeOf, () => folderFor(LAST_RUN), computer),
    bases: packedBases(join(root, BASES), () => folderFor(`${BASES}/pack`)),
    shared: {
      identity() {
        requireSameRoot();
        return identity!;
      },
      folders: () => [...folders.values()].flat(),
      noteFolders,
    },
  };
}
