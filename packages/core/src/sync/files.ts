import { tx } from '../i18n/index.ts';
import { mergeBoth } from './both-sides.ts';
import { citesAnew } from './merge.ts';
import { whyUnread } from './namesakes.ts';
import { conflictPath, isConflictCopy, isNeverEmpty, isShard } from './paths.ts';
import type { Entry, Listed } from './plan.ts';
import type { RemoteStat } from './remote.ts';
import type { FileRecord, SyncResult } from './state.ts';
import {
  changedMeanwhile,
  type FilePorts,
  fileVersions,
  isOvertaken,
  LARGE,
  UNWANTED,
  type Version,
} from './versions.ts';

const LARGEST_MERGE = 64 * 2 ** 20;

/** What a run does to single files. Each step records what it has achieved, and only that. */
export function fileSteps(ports: FilePorts, records: Map<string, FileRecord>, result: SyncResult) {
  const versions = fileVersions(ports, records, result);
  const { inMemory, trustedTime, agree, readLocal, withRemote, store, send, keepCopy } = versions;
  const { local, dav } = ports;

  /** The versions that this device had to give up, with their files. */
  const givenUp = new Map<string, string>();

  async function upload(entry: Entry): Promise<void> {
    const { key, record, local: own, remote } = entry;
    if (remote && ports.dates.hasOthers(key)) return reconcile(entry);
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

  /** What a file of the other side must say here of this device's sources; null when it does. */
  async function withOwnSources({ key, local: own }: Entry, theirs: Uint8Array): Promise<Uint8Array | null> {
    if (!own || !ports.dates.hasOwn(key)) return ports.withOwnNames(key, theirs);
    const mine = await local.read(own.path);
    return mine && ports.dates.withOwn(key, mine, theirs);
  }

  const download = (entry: Entry): Promise<void> =>
    withRemote(entry.remote!, async (theirs) => {
      const { local: own, remote, place } = entry;
      if (own && theirs.size === 0 && isNeverEmpty(entry.key)) return upload(entry);
      const mine = own && ports.isOwnCard(entry) ? await local.read(own.path) : null;
      if (own && entry.record?.isOnlyHere) await keepOwnCopy(entry);
      else if (own && entry.record) givenUp.set(entry.record.hash, own.path);
      const renamed = theirs.bytes && (await withOwnSources(entry, theirs.bytes));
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
    const isKnownThere = ports.dates.hasOthers(entry.key);
    const settle = async (theirs: Version) => {
      if (theirs.hash === mine.hash) agree(entry, theirs, mtime, entry.remote!.stat);
      else if ((theirs.hash === entry.record?.hash && !isKnownThere) || (theirs.size === 0 && isNeverEmpty(entry.key)))
        await send(entry, entry.local!, mine, mtime);
      else await mergeBoth(versions, entry, mine, theirs, mtime);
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
      await versions.releaseSong(path);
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
