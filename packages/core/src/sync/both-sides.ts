import { tx } from '../i18n/index.ts';
import { baseName } from '../library/index.ts';
import type { LocalStat } from './local.ts';
import { areTwoSongs, isCard, isMap, isSetFile, type Merged, withSourcesOf } from './merge.ts';
import { isNewOnBoth } from './namesakes.ts';
import { conflictPath, isConflictCopy, isShard, isSong, isSongHistory, keyOf } from './paths.ts';
import type { Entry, Listed } from './plan.ts';
import { changedMeanwhile, type FilePorts, type FileVersions, type Version } from './versions.ts';

function conflictText(path: string, merged: Exclude<Merged, Uint8Array>): string {
  if (isSong(path)) return tx('两台设备同时改了这首歌的同一处：这里留的是这台设备的，那边的版本放在它旁边');
  if (!merged) return tx('两边的内容不一样：这里留的是这台设备的，那边的版本存进了冲突文件夹');
  if (merged.dropped) return tx('两台设备改了同一段文字：没留下的那个版本存进了冲突文件夹');
  return tx('另一台设备同时改了同一处：这里留的是你正在写的，那边的版本存进了冲突文件夹');
}

function mergeBytes(
  ports: FilePorts,
  entry: Entry,
  mine: Uint8Array,
  others: Uint8Array,
  base: Uint8Array | null,
): Merged {
  if (isSetFile(entry.key)) {
    const [own, other, agreed] = ports.dates.joinable(entry.key, [mine, others, base]);
    return ports.merge(entry.key, own, other, false, agreed);
  }
  const theirs = ports.withOwnNames(keyOf(entry.remote!.path), others) ?? others;
  // Where a source has gone, the device knows that the card was made on.
  const isOwn = ports.isOwnCard(entry);
  const first = isCard(entry.key) && !isOwn ? withSourcesOf(theirs, mine, base) : mine;
  const second = isOwn && !base ? withSourcesOf(mine, theirs, null) : theirs;
  const merged = ports.merge(entry.key, first, second, false, base);
  return merged ?? (first === mine ? null : { data: first, partial: true });
}

/** Whether the device has it under another name, from which it was moved or copied: that says nothing of its age. */
const isFromElsewhere = async (ports: FilePorts, path: string, { hash }: Version): Promise<boolean> =>
  Object.entries(await ports.known()).some(
    ([key, record]) => record.hash === hash && key !== path && !isConflictCopy(key),
  );

/**
 * Without a record, as under another server. A version that this device once agreed on is taken for the older one. It
 * is kept all the same: it may come from a device that has long been away, or from a name that is gone.
 */
async function mergeByAge(ports: FilePorts, path: string, mine: Version, theirs: Version): Promise<Merged> {
  const isOld = async (version: Version) =>
    (await ports.local.bases.get(version.hash)) !== null && !(await isFromElsewhere(ports, path, version));
  const dropped = { mine: await isOld(mine), theirs: await isOld(theirs) };
  if (dropped.mine === dropped.theirs) return null;
  const { bytes } = dropped.mine ? theirs : mine;
  // One that is too large to be read here can't take the other's place.
  return bytes ? { data: bytes, partial: true, dropped } : null;
}

/** Of two new songs with one name this device's gets another, in the same folder, where its sounds are. */
async function moveSongAside(
  { ports, result, releaseSong }: FileVersions,
  { path, stat }: Listed<LocalStat>,
  { hash }: Version,
): Promise<void> {
  await releaseSong(path);
  const to = conflictPath(path, stat.mtime, hash);
  if (await ports.local.move(path, to, stat)) {
    result.changed.push(path, to);
    result.conflicts.push(
      `${path} — ${tx('另一台设备有一首同名的歌：这台设备的现在叫「{name}」', { name: baseName(to) })}`,
    );
  }
  throw changedMeanwhile(path);
}

/** Joins what both sides have changed, or keeps both. */
export async function mergeBoth(
  versions: FileVersions,
  entry: Entry,
  mine: Version,
  theirs: Version,
  mtime: number | null,
): Promise<void> {
  const { ports, result, inMemory, trustedTime, agree, store, send, keepCopy } = versions;
  const { key, record } = entry;
  const remote = entry.remote!;
  let own = entry.local!;
  const base = record && !record.isOnlyHere && ports.keepBase(key) ? await ports.local.bases.get(record.hash) : null;
  const joined = mine.bytes && theirs.bytes ? mergeBytes(ports, entry, mine.bytes, theirs.bytes, base) : null;
  // A set or a map has been joined field by field, and neither version alone has all of its sources or cards.
  const isJoined = joined instanceof Uint8Array || (joined && (isSetFile(key) || isMap(key)));
  const isOpen = !record && !entry.areTwo && ports.keepBase(key) && !isJoined;
  const merged = (isOpen && (await mergeByAge(ports, key, mine, theirs))) || joined;
  if (!merged && isNewOnBoth(entry)) await ports.makeRoom(entry);
  if (!merged && !record && mine.bytes && theirs.bytes && areTwoSongs(key, mine.bytes, theirs.bytes))
    await moveSongAside(versions, own, mine);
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
