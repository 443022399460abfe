import { tx } from '../i18n/index.ts';
import { baseName } from '../library/index.ts';
import type { Local, LocalStat } from './local.ts';
import { areTwoSongs, citesAnew, isCard, type Merged, withSourcesOf } from './merge.ts';
import { isNewOnBoth, whyUnread } from './namesakes.ts';
import {
  conflictPath,
  hasOneWriter,
  isConflictCopy,
  isNeverEmpty,
  isShard,
  isSong,
  isSongHistory,
  keyOf,
} from './paths.ts';
import type { Entry, Listed, Side } from './plan.ts';
import { type Remote, type RemoteStat, type StagedFile, StatusError, statusOf } from './remote.ts';
import type { FileRecord, SyncResult, SyncState } from './state.ts';

export interface FilePorts {
  /** The records with which the run began. */
  known(): Promise<SyncState['files']>;
  local: Local;
  dav: Remote;
  merge(path: string, mine: Uint8Array, theirs: Uint8Array, preferTheirs: boolean, base: Uint8Array | null): Merged;
  /** The paths whose last agreed version is kept for a later merge. */
  keepBase(path: string, agreed?: Uint8Array): boolean;
  /** Moves aside what is another source than the remote's, and fails as overtaken once it has. */
  makeRoom(entry: Entry): Promise<void>;
  /** Whether what it cites is this device's source. */
  isOwnCard(entry: Entry): boolean;
  /** A card of the other side with the names that its sources have here; null when they are the same. */
  withOwnNames(path: string, card: Uint8Array): Uint8Array | null;
  /** Has whoever holds a song save and close it, before its file is taken away. */
  releaseSong?(path: string): Promise<void>;
  now(): number;
}

/** Larger files are streamed. */
export const LARGE = 4 * 2 ** 20;
const LARGEST_MERGE = 64 * 2 ** 20;
/** Some disks keep times no finer, so that a newer file can change again and look the same. */
export const TIME_GRAIN = 2000;

/** Stands for the hash of a server's version that the user has given up for this device's. */
export const UNWANTED = 'unwanted';

/** `bytes` and `staged` are missing for a large file that stays where it is. */
interface Version {
  hash: string;
  size: number;
  bytes?: Uint8Array;
  staged?: StagedFile;
}

const changedMeanwhile = (path: string) => new StatusError(path, 412);

/** The file is no longer as it was listed: the run must look again, never force its way. */
export const isOvertaken = (error: unknown): boolean => statusOf(error) === 412;

function conflictText(path: string, merged: Exclude<Merged, Uint8Array>): string {
  if (isSong(path)) return tx('两台设备同时改了这首歌的同一处：这里留的是这台设备的，那边的版本放在它旁边');
  if (!merged) return tx('两边的内容不一样：这里留的是这台设备的，那边的版本存进了冲突文件夹');
  if (merged.dropped) return tx('两台设备改了同一段文字：没留下的那个版本存进了冲突文件夹');
  return tx('另一台设备同时改了同一处：这里留的是你正在写的，那边的版本存进了冲突文件夹');
}

/** What a run does to single files. Each step records what it has achieved, and only that. */
export function fileSteps(ports: FilePorts, records: Map<string, FileRecord>, result: SyncResult) {
  const { local, dav, now } = ports;
  const inMemory = (bytes: Uint8Array): Version => ({ hash: local.digest(bytes), size: bytes.length, bytes });
  const trustedTime = ({ mtime }: LocalStat) => (Math.abs(now() - mtime) < TIME_GRAIN ? null : mtime);

  function agree(
    entry: Entry,
    { hash, size, bytes }: Version,
    mtime: number | null,
    remote?: RemoteStat,
    isOwn = ports.isOwnCard(entry),
  ): void {
    const { key } = entry;
    if (bytes && ports.keepBase(key, bytes)) local.bases.add(hash, bytes);
    const isForeign = isCard(key) && entry.remote && !isOwn;
    const shown = remote && !remote.fresh ? remote : null;
    records.set(key, { hash, size, mtime, remote: shown, ...(isForeign && { foreign: true }) });
  }

  async function readLocal({ path, stat }: Listed<LocalStat>, most = LARGE): Promise<Version> {
    if (stat.size <= most) {
      const bytes = await local.read(path);
      if (bytes) return inMemory(bytes);
    } else {
      const hash = await local.hash(path);
      if (hash) return { hash, size: stat.size };
    }
    throw await whyUnread(local, path);
  }

  async function withRemote(
    { path, stat }: Listed<RemoteStat>,
    use: (theirs: Version) => Promise<void> | void,
    most = LARGE,
  ): Promise<void> {
    let theirs: Version;
    try {
      if (stat.size <= most) theirs = inMemory(await dav.get(path));
      else {
        const staged = await dav.getWith(path, local.download);
        theirs = { ...staged, staged };
      }
    } catch (error) {
      throw statusOf(error) === 404 ? changedMeanwhile(path) : error;
    }
    try {
      // Another size is a newer version, or a sign-in page. Some servers list no sizes at all.
      if (stat.size > 0 && theirs.size !== stat.size) throw changedMeanwhile(path);
      await use(theirs);
    } finally {
      if (theirs.staged) await local.discard(theirs.staged);
    }
  }

  /** The versions that this device had to give up, with their files. */
  const givenUp = new Map<string, string>();

  /** What is replaced is kept too: the server may have gone back to a backup, or let two uploads cross. */
  async function store(path: string, version: Version, expected: LocalStat | null): Promise<Listed<LocalStat>> {
    const stat = await local.write(path, version.bytes ?? version.staged!, expected, !hasOneWriter(path));
    if (!stat) throw changedMeanwhile(path);
    result.changed.push(path);
    return { path, stat, changed: false };
  }

  async function send(entry: Entry, own: Listed<LocalStat>, mine: Version, mtime: number | null) {
    const { remote, place = own.path } = entry;
    const [path, expected] = [remote?.path ?? place, remote?.stat ?? null];
    const written = mine.bytes
      ? await dav.put(path, mine.bytes, expected)
      : await dav.putWith(path, local.uploader(own.path, own.stat), expected, mine.size);
    agree(entry, mine, mtime, written);
    result.uploaded++;
  }

  /** The version is safe on both sides before anything replaces it. `what` tells the user, unless they have chosen it. */
  async function keepCopy(entry: Entry, side: Side, version: Version, what?: string): Promise<void> {
    const { path, stat } = entry[side]!;
    // Each side may spell the set's folder otherwise. A source that was renamed on one has another path there.
    const isOnePath = entry.local!.path.normalize('NFC') === entry.remote!.path.normalize('NFC');
    let count = 1;
    const pathOn = (at: Side) => conflictPath(isOnePath ? entry[at]!.path : path, stat.mtime, version.hash, count);
    // What has its name and another content is the copy of an earlier run, in which somebody has written since.
    for (; !(await local.isGone(pathOn('local'))); count++)
      if ((await local.hash(pathOn('local'))) === version.hash) return;
    const copy = pathOn('local');
    const own = await store(copy, version, null);
    await local.flush();
    if (what) result.conflicts.push(`${path} — ${what}`);
    await send({ key: keyOf(copy), place: pathOn('remote') }, own, version, trustedTime(own.stat)).catch((error) => {
      if (!isOvertaken(error)) throw error;
    });
  }

  function mergeBytes(entry: Entry, mine: Uint8Array, others: Uint8Array, base: Uint8Array | null): Merged {
    const theirs = ports.withOwnNames(entry.key, others) ?? others;
    // Where a source has gone, the device knows that the card was made on.
    const isOwn = ports.isOwnCard(entry);
    const first = isCard(entry.key) && !isOwn ? withSourcesOf(theirs, mine, base) : mine;
    const second = isOwn && !base ? withSourcesOf(mine, theirs, null) : theirs;
    const merged = ports.merge(entry.key, first, second, false, base);
    return merged ?? (first === mine ? null : { data: first, partial: true });
  }

  /** Whether the device has it under another name, from which it was moved or copied: that says nothing of its age. */
  const isFromElsewhere = async (path: string, { hash }: Version): Promise<boolean> =>
    Object.entries(await ports.known()).some(
      ([key, record]) => record.hash === hash && key !== path && !isConflictCopy(key),
    );

  /**
   * Without a record, as under another server. A version that this device once agreed on is taken for the older one. It
   * is kept all the same: it may come from a device that has long been away, or from a name that is gone.
   */
  async function mergeByAge(path: string, mine: Version, theirs: Version): Promise<Merged> {
    const isOld = async (version: Version) =>
      (await local.bases.get(version.hash)) !== null && !(await isFromElsewhere(path, version));
    const dropped = { mine: await isOld(mine), theirs: await isOld(theirs) };
    if (dropped.mine === dropped.theirs) return null;
    const { bytes } = dropped.mine ? theirs : mine;
    // One that is too large to be read here can't take the other's place.
    return bytes ? { data: bytes, partial: true, dropped } : null;
  }

  async function releaseSong(path: string): Promise<void> {
    if (!isSong(path)) return;
    await ports.releaseSong?.(path).catch(() => {
      throw changedMeanwhile(path);
    });
  }

  /** Of two new songs with one name this device's gets another, in the same folder, where its sounds are. */
  async function moveSongAside({ path, stat }: Listed<LocalStat>, { hash }: Version): Promise<void> {
    await releaseSong(path);
    const to = conflictPath(path, stat.mtime, hash);
    if (await local.move(path, to, stat)) {
      result.changed.push(path, to);
      result.conflicts.push(
        `${path} — ${tx('另一台设备有一首同名的歌：这台设备的现在叫「{name}」', { name: baseName(to) })}`,
      );
    }
    throw changedMeanwhile(path);
  }

  async function mergeBoth(entry: Entry, mine: Version, theirs: Version, mtime: number | null): Promise<void> {
    const { key, record } = entry;
    const remote = entry.remote!;
    let own = entry.local!;
    const base = record && !record.isOnlyHere && ports.keepBase(key) ? await local.bases.get(record.hash) : null;
    const joined = mine.bytes && theirs.bytes ? mergeBytes(entry, mine.bytes, theirs.bytes, base) : null;
    const isOpen = !record && ports.keepBase(key) && !(joined instanceof Uint8Array);
    const merged = (isOpen && (await mergeByAge(key, mine, theirs))) || joined;
    if (!merged && isNewOnBoth(entry)) await ports.makeRoom(entry);
    if (!merged && !record && mine.bytes && theirs.bytes && areTwoSongs(key, mine.bytes, theirs.bytes))
      await moveSongAside(own, mine);
    const isWhole = merged instanceof Uint8Array;
    if (!isWhole && !isShard(key) && !isSongHistory(key)) {
      const { dropped = { mine: false, theirs: true } } = merged ?? {};
      const what = conflictText(key, merged);
      if (dropped.theirs) await keepCopy(entry, 'remote', theirs, what);
      if (dropped.mine) await keepCopy(entry, 'local', mine, what);
    }

    const data = merged && (isWhole ? merged : merged.data);
    const both = data ? inMemory(data) : mine;
    if (both.hash !== mine.hash) {
      own = await store(own.path, both, own.stat);
      mtime = trustedTime(own.stat);
      result.downloaded++;
    }
    if (both.hash === theirs.hash) return agree(entry, theirs, mtime, remote.stat);
    // From here on the local file is a change of theirs, also if the upload fails.
    agree(entry, theirs, null, remote.stat);
    await send(entry, own, both, mtime);
  }

  async function upload(entry: Entry): Promise<void> {
    const { record, local: own, remote } = entry;
    if (record?.hash === UNWANTED && remote) await withRemote(remote, (theirs) => keepCopy(entry, 'remote', theirs));
    await send(entry, own!, await readLocal(own!), trustedTime(own!.stat));
  }

  async function keepOwnCopy(entry: Entry): Promise<void> {
    const { path, stat } = entry.local!;
    const mine = await readLocal(entry.local!);
    if (mine.bytes) return keepCopy(entry, 'local', mine);
    // A large file is sent from where it lies. Its copy comes back like any other new file.
    const copy = conflictPath(entry.remote!.path, stat.mtime, mine.hash);
    await dav.putWith(copy, local.uploader(path, stat), null, mine.size).catch((error) => {
      if (!isOvertaken(error)) throw error;
    });
  }

  const download = (entry: Entry): Promise<void> =>
    withRemote(entry.remote!, async (theirs) => {
      const { local: own, remote, place } = entry;
      if (own && theirs.size === 0 && isNeverEmpty(entry.key)) return upload(entry);
      const mine = own && ports.isOwnCard(entry) ? await local.read(own.path) : null;
      if (own && entry.record?.isOnlyHere) await keepOwnCopy(entry);
      else if (own && entry.record) givenUp.set(entry.record.hash, own.path);
      const renamed = theirs.bytes && ports.withOwnNames(entry.key, theirs.bytes);
      const version = renamed ? inMemory(renamed) : theirs;
      const { path, stat } = await store(own?.path ?? place!, version, own?.stat ?? null);
      const time = renamed ? null : trustedTime(stat);
      agree(entry, theirs, time, remote!.stat, mine !== null && !citesAnew(version.bytes!, mine));
      result.downloaded++;
      if (renamed) throw changedMeanwhile(path);
    });

  async function reconcile(entry: Entry): Promise<void> {
    const most = ports.keepBase(entry.key) ? LARGEST_MERGE : LARGE;
    const mtime = trustedTime(entry.local!.stat);
    const mine = await readLocal(entry.local!, most);
    const settle = async (theirs: Version) => {
      if (theirs.hash === mine.hash) agree(entry, theirs, mtime, entry.remote!.stat);
      else if (theirs.hash === entry.record?.hash || (theirs.size === 0 && isNeverEmpty(entry.key)))
        await send(entry, entry.local!, mine, mtime);
      else await mergeBoth(entry, mine, theirs, mtime);
    };
    await withRemote(entry.remote!, settle, most);
  }

  return {
    /** What this device loses to a conflict that another one has settled: it must not go without a word. */
    noteLosses(): void {
      const copies = givenUp.size > 0 ? [...records].filter(([key]) => isConflictCopy(key)) : [];
      for (const [, { hash }] of copies) {
        const path = givenUp.get(hash);
        if (path && givenUp.delete(hash))
          result.conflicts.push(
            `${path} — ${tx('另一台设备同时改了同一处：现在是那边的版本，这台设备的存进了冲突文件夹')}`,
          );
      }
    },

    /** Only a small file comes with its bytes. */
    async readThere(file: Listed<RemoteStat>): Promise<Pick<Version, 'hash' | 'bytes'>> {
      let found: Version | undefined;
      await withRemote(file, (theirs) => {
        found = theirs;
      });
      return found!;
    },

    /** Takes this device's version for the agreed one: it is compared with the other side's, and never merged with it. */
    async takeForAgreed(entry: Entry): Promise<void> {
      const { path, stat } = entry.local!;
      const hash = await local.hash(path);
      if (!hash) throw await whyUnread(local, path);
      entry.record = { hash, size: stat.size, mtime: trustedTime(stat), remote: null, isOnlyHere: true };
      records.set(entry.key, entry.record);
      entry.local!.changed = false;
      entry.remote!.changed = true;
    },

    /** Finds out by content whether a file of the agreed size has really changed. */
    async compare(entry: Entry): Promise<void> {
      const { key, local: own, remote } = entry;
      const record = entry.record!;
      const renew = (fields: Partial<FileRecord>) => records.set(key, { ...records.get(key)!, ...fields });
      if (own?.changed && own.stat.size === record.size) {
        const mtime = trustedTime(own.stat);
        own.changed = (await local.hash(own.path)) !== record.hash;
        if (!own.changed) renew({ mtime });
      }
      if (remote?.changed && record.remote && (await dav.hasSameContent?.(record.remote, remote.stat))) {
        remote.changed = false;
        renew({ remote: remote.stat });
      }
      if (remote?.changed && remote.stat.size === record.size)
        await withRemote(remote, ({ hash }) => {
          remote.changed = hash !== record.hash;
          if (!remote.changed) renew({ remote: remote.stat.fresh ? null : remote.stat, isOnlyHere: undefined });
        });
    },

    async requireThere({ remote }: Entry): Promise<void> {
      const { path } = remote!;
      if ((await dav.has?.(path)) === false) throw changedMeanwhile(path);
    },

    upload,
    download,
    reconcile,

    /** Takes what one side has written under a former name into the file that the other has for it. */
    async takeOver(entry: Entry): Promise<void> {
      const { key, local: own, remote, record } = entry;
      if (!remote) await upload(entry);
      else if (!own || (await local.hash(own.path)) === record?.hash) await download(entry);
      else await reconcile(entry);
      throw changedMeanwhile(key);
    },

    /** `isSuperseded`: its name is in use again, so that looking for it would find something else. */
    async deleteLocal({ key, local: own, place }: Entry, isSuperseded: boolean): Promise<void> {
      const { path, stat } = own!;
      if (!isSuperseded && (await dav.has?.(place!))) throw changedMeanwhile(path);
      await releaseSong(path);
      if (!(await (isShard(path) ? local.remove(path, stat) : local.trash(path, stat)))) throw changedMeanwhile(path);
      records.delete(key);
      result.changed.push(path);
      result.deletedLocal++;
    },

    async deleteRemote({ key, remote, place }: Entry, isSuperseded: boolean): Promise<void> {
      const { path, stat } = remote!;
      if (!isSuperseded && !(await local.isGone(place!))) throw changedMeanwhile(path);
      await dav.remove(path, stat);
      records.delete(key);
      result.deletedRemote++;
    },
  };
}
