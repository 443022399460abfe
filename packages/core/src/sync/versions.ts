import type { Local, LocalStat } from './local.ts';
import { isCard, type Merged } from './merge.ts';
import { isSource, whyUnread } from './namesakes.ts';
import { conflictPath, hasOneWriter, isSong, keyOf } from './paths.ts';
import type { Entry, Listed, Side } from './plan.ts';
import { type Remote, type RemoteStat, type StagedFile, StatusError, statusOf } from './remote.ts';
import type { SourceDates } from './source-dates.ts';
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
  dates: SourceDates;
  /** Has whoever holds a song save and close it, before its file is taken away. */
  releaseSong?(path: string): Promise<void>;
  now(): number;
}

/** Larger files are streamed. */
export const LARGE = 4 * 2 ** 20;
/** Some disks keep times no finer, so that a newer file can change again and look the same. */
export const TIME_GRAIN = 2000;

/** Stands for the hash of a server's version that the user has given up for this device's. */
export const UNWANTED = 'unwanted';

/** `bytes` and `staged` are missing for a large file that stays where it is. */
export interface Version {
  hash: string;
  size: number;
  bytes?: Uint8Array;
  staged?: StagedFile;
}

export const changedMeanwhile = (path: string) => new StatusError(path, 412);

/** The file is no longer as it was listed: the run must look again, never force its way. */
export const isOvertaken = (error: unknown): boolean => statusOf(error) === 412;

/** Carries versions of single files from one side to the other, and records what both have agreed on. */
export function fileVersions(ports: FilePorts, records: Map<string, FileRecord>, result: SyncResult) {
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
    const isOurs = isSource(entry) && (!remote || entry.record?.isOurs);
    agree(entry, mine, mtime, written);
    if (isOurs) records.get(entry.key)!.isOurs = true;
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

  async function releaseSong(path: string): Promise<void> {
    if (!isSong(path)) return;
    await ports.releaseSong?.(path).catch(() => {
      throw changedMeanwhile(path);
    });
  }

  return {
    ports,
    records,
    result,
    inMemory,
    trustedTime,
    agree,
    readLocal,
    withRemote,
    store,
    send,
    keepCopy,
    releaseSong,
  };
}

export type FileVersions = ReturnType<typeof fileVersions>;
