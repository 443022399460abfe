import type { OtherVersions, SyncGuard } from '../channels/index.ts';
import { LIB_FILE } from '../formats/index.ts';
import { tx } from '../i18n/index.ts';
import { annotationPath, baseName, joinPath, parentOf, setOf } from '../library/index.ts';
import { type LocalStat, UNREACHABLE } from './local.ts';
import { isCard, isSetFile } from './merge.ts';
import { isSource, within } from './namesakes.ts';
import { hasOneWriter, ignored, isConfined, isConflictCopy, isNeverEmpty, isShard, keyOf } from './paths.ts';
import type { RemoteStat } from './remote.ts';
import type { FileRecord, SyncState } from './state.ts';
import { TIME_GRAIN } from './versions.ts';

export const unusableName = (path: string): string => `${path} — ${tx('这个名字用不了，没有同步')}`;

/** So few may go without asking, unless they are all there is. */
const FEW = 4;

export type Side = 'local' | 'remote';
export const SIDES: Side[] = ['local', 'remote'];

/** A file on one side, under the name that it has there. */
export interface Listed<Stat> {
  path: string;
  stat: Stat;
  /** It is not known to be the agreed version. */
  changed: boolean;
}

/** One path in the three trees: local, remote and last agreed. */
export interface Entry {
  key: string;
  local?: Listed<LocalStat>;
  remote?: Listed<RemoteStat>;
  /** The path that it gets on the side that lacks it. */
  place?: string;
  record?: FileRecord;
  /** Of a source without a record: the other side's is none that it took in by itself. */
  isVersion?: true;
  /** Of a source: each side's file of the set tells that it is another one. */
  areTwo?: true;
}

export type Copy = 'upload' | 'download' | 'reconcile';

export interface Plan {
  copies: { entry: Entry; action: Copy }[];
  /** By the side on which they are deleted. */
  deletions: Record<Side, Entry[]>;
}

export const sameVersion = (one: RemoteStat, other: RemoteStat): boolean =>
  one.size === other.size && (one.etag || other.etag ? one.etag === other.etag : one.mtime === other.mtime);

/** The folders of one side, also by their names in Unicode's composed form. */
function foldersOf(paths: Iterable<string>): Map<string, string> {
  const folders = new Map<string, string>();
  for (const path of paths)
    for (let folder = parentOf(path); folder && folders.get(folder) !== folder; folder = parentOf(folder)) {
      folders.set(folder, folder);
      const key = folder.normalize('NFC');
      if (!folders.has(key)) folders.set(key, folder);
    }
  return folders;
}

/** The path among these folders. Spelled otherwise, a set's folder would be a second one on many disks and servers. */
function placeIn(folders: ReadonlyMap<string, string>, path: string): string {
  const folder = parentOf(path);
  if (!folder) return path;
  const there = folders.get(folder) ?? folders.get(folder.normalize('NFC')) ?? placeIn(folders, folder);
  return joinPath(there, baseName(path));
}

/** Lays the trees over each other. `unusable` are names that lead elsewhere, or spell another file's name anew. */
export function joinTrees(
  local: ReadonlyMap<string, LocalStat>,
  remote: ReadonlyMap<string, RemoteStat>,
  records: ReadonlyMap<string, FileRecord>,
): { entries: Entry[]; unusable: string[] } {
  const entries = new Map<string, Entry>();
  for (const [key, record] of records) entries.set(key, { key, record });
  const unusable: string[] = [];

  function entryOf(path: string, side: Side, all: ReadonlyMap<string, unknown>): Entry | null {
    if (ignored(path)) return null;
    const key = keyOf(path);
    const entry = entries.get(key) ?? { key };
    if (!isConfined(path) || entry[side] || (key !== path && all.has(key))) {
      if (!isConflictCopy(path)) unusable.push(path);
      return null;
    }
    entries.set(key, entry);
    return entry;
  }

  for (const [path, stat] of local) {
    if (stat === UNREACHABLE) {
      unusable.push(path);
      continue;
    }
    const entry = entryOf(path, 'local', local);
    if (!entry) continue;
    entry.local = { path, stat, changed: entry.record?.size !== stat.size || entry.record.mtime !== stat.mtime };
  }
  for (const [path, stat] of remote) {
    const entry = entryOf(path, 'remote', remote);
    if (entry) entry.remote = { path, stat, changed: !entry.record?.remote || !sameVersion(entry.record.remote, stat) };
  }
  const folders = { local: foldersOf(local.keys()), remote: foldersOf(remote.keys()) };
  for (const entry of entries.values()) {
    if (entry.local && !entry.remote) entry.place = placeIn(folders.remote, entry.local.path);
    if (entry.remote && !entry.local) entry.place = placeIn(folders.local, entry.remote.path);
  }
  return { entries: [...entries.values()], unusable };
}

/**
 * Whether this device's file has been emptied by a crash, or by a program that is about to write it anew. Without a
 * record an empty file says nothing against what the other side has.
 */
export const isEmptied = ({ key, record, local, remote }: Entry): boolean =>
  local?.stat.size === 0 && Boolean(record ? record.size && isNeverEmpty(key) : remote);

/** A change beats a deletion. A file without a record counts as changed, and so is never deleted. */
export function planFor(entries: readonly Entry[]): Plan {
  const plan: Plan = { copies: [], deletions: { local: [], remote: [] } };
  for (const entry of entries) {
    const { local, remote } = entry;
    if (local?.changed) plan.copies.push({ entry, action: remote?.changed ? 'reconcile' : 'upload' });
    else if (remote?.changed) plan.copies.push({ entry, action: 'download' });
    else if (local && !remote) plan.deletions.local.push(entry);
    else if (remote && !local) plan.deletions.remote.push(entry);
  }
  return plan;
}

const QUARTER = 900_000;
/** Between the farthest time zones, in quarters of an hour. */
const MOST_QUARTERS = 26 * 4;

/**
 * USB sticks mostly keep local time. With summer time, or on a journey, all their files then seem to be written anew, each
 * by the same quarters of an hour. Only their content tells then.
 */
export function followClock(entries: readonly Entry[], records: Map<string, FileRecord>): void {
  const alike = entries.filter(
    ({ record, local }) => local && record && record.mtime !== null && local.stat.size === record.size,
  );
  function shiftOf({ record, local }: Entry): number {
    const passed = local!.stat.mtime - record!.mtime!;
    const shift = Math.round(passed / QUARTER);
    return Math.abs(passed - shift * QUARTER) <= TIME_GRAIN ? shift : Number.NaN;
  }
  const groups = [...Map.groupBy(alike, shiftOf)];
  const [shift, shifted] = groups.find(([, { length }]) => length * 2 > alike.length) ?? [0, []];
  if (!shift || Math.abs(shift) > MOST_QUARTERS || shifted.length <= FEW) return;
  for (const entry of shifted) {
    entry.record = { ...entry.record!, mtime: null };
    records.set(entry.key, entry.record);
  }
}

/** On many disks a folder that is renamed in case only takes all that it holds along. Then their records follow. */
export function followCase(entries: readonly Entry[], records: Map<string, FileRecord>): void {
  // Two devices that each go back to their own letters would delete the file under both names.
  const alone = entries.filter(({ record, local, remote }) => record && !local !== !remote);
  const there = new Set(alone.flatMap(({ key, remote }) => (remote ? [key.toLowerCase()] : [])));
  for (const entry of alone) {
    if (!entry.local || !there.has(entry.key.toLowerCase())) continue;
    entry.local.changed = true;
    delete entry.record;
    records.delete(entry.key);
  }
  const gone = entries.filter(({ record, local, remote }) => record && !local && !remote);
  if (gone.length === 0) return;
  const former = new Map(gone.map(({ key, record }) => [key.toLowerCase(), record!]));
  for (const entry of entries) {
    const record = !entry.record && entry.local && entry.remote && former.get(entry.key.toLowerCase());
    if (!record) continue;
    entry.record = { ...record, mtime: null, remote: null };
    records.set(entry.key, entry.record);
  }
}

/**
 * What one side has written in sets that the other has renamed in case only, each joined with what that has of the file.
 * Left to the plan, both names would stay, which is one on many disks.
 */
export function writtenUnderFormerCase(entries: readonly Entry[]): Entry[] {
  const isWritten = ({ local, remote }: Entry) => !local !== !remote && (local ?? remote)!.changed;
  if (!entries.some(isWritten)) return [];
  return SIDES.flatMap((side) => {
    const present = new Set(entries.flatMap((entry) => (entry[side] ? setOf(entry.key) : [])));
    const former = entries.filter(({ key }) => key.includes('/') && !present.has(setOf(key)));
    if (!former.some(isWritten)) return [];
    const there = new Map(entries.flatMap((entry) => (entry[side] ? [[entry.key.toLowerCase(), entry[side]]] : [])));
    return Map.groupBy(former, ({ key }) => setOf(key))
      .values()
      .toArray()
      .flatMap((files) => {
        const known = files.filter(({ record }) => record);
        const found = known.flatMap(({ key }) => there.get(key.toLowerCase()) ?? []);
        // Else it is another set.
        if (found.length * 2 <= known.length) return [];
        return files.filter(isWritten).map((entry) => ({
          ...entry,
          [side]: there.get(entry.key.toLowerCase()),
          place: joinPath(setOf(found[0]!.path), within(entry.key)),
        }));
      });
  });
}

/** Sources that one side has deleted or moved while the other wrote over them. Alone, that writing is shown nowhere. */
export function annotatedMeanwhile(entries: readonly Entry[]): Entry[] {
  const byKey = new Map(entries.map((entry) => [entry.key, entry]));
  return entries.filter(({ key, record, local, remote }) => {
    if (!record || !local === !remote) return false;
    const writing = byKey.get(annotationPath(key));
    return writing && !(writing.local && writing.remote) && writing[local ? 'local' : 'remote']?.changed;
  });
}

/**
 * Sources and cards of which each side has deleted another copy, or that two devices have renamed to each other's names, or
 * moved to another set and back: both would go, and nothing of them be left.
 */
export function deletedCrosswise(entries: readonly Entry[]): Entry[] {
  const items = entries.filter(
    (entry) => entry.record && (entry.local || entry.remote) && (isSource(entry) || isCard(entry.key)),
  );
  const going = new Set(items.filter(({ local, remote }) => !local !== !remote && !(local ?? remote)!.changed));
  if (!going.values().some(({ local }) => local) || !going.values().some(({ remote }) => remote)) return [];
  const sets = new Set(
    entries.flatMap(({ key, local, remote }) => (isSetFile(key) && local && remote ? setOf(key) : [])),
  );
  return Map.groupBy(
    items.filter(({ key }) => sets.has(setOf(key))),
    ({ key, record }) => (isCard(key) ? baseName(key) : record!.hash),
  )
    .values()
    .toArray()
    .flatMap((copies) => {
      const isLost = copies.every((entry) => going.has(entry)) && copies.some(({ remote }) => remote);
      const kept = isLost && copies.find(({ local }) => local);
      return kept ? entries.filter(({ key }) => key === kept.key || key === annotationPath(kept.key)) : [];
    });
}

/**
 * The sides on which most files were written anew at their old size, as when a backup is put back, or an emptied
 * server is refilled by another device. What such a side lacks was not deleted, and what differs there may be older.
 */
export function replacedSides(entries: readonly Entry[], few = FEW): Side[] {
  const isRewritten = {
    local: ({ local, record }: Entry) => record!.mtime !== null && local!.changed,
    // A tag alone may change while the file stays.
    remote: ({ remote, record }: Entry) =>
      record!.remote !== null && remote!.changed && remote!.stat.mtime !== record!.remote.mtime,
  };
  return SIDES.filter((side) => {
    const alike = entries.filter((entry) => entry.record && entry[side]?.stat.size === entry.record.size);
    const { length } = alike.filter(isRewritten[side]);
    return length > few && length * 2 > alike.length;
  });
}

/** Whether people would look for a version of it. What collections are called and how they lie is joined instead. */
const isTheirWork = (key: string): boolean =>
  !isSetFile(key) && key !== LIB_FILE && !hasOneWriter(key) && !isConflictCopy(key);

/** What a copy that has gone its own way has beside the remote, and is not known to be as it is there. */
export const diverged = (entries: readonly Entry[]): Entry[] =>
  entries.filter(({ key, local, remote }) => local?.changed && remote && local.stat.size > 0 && isTheirWork(key));

/** Files that the remote has in a later version. In a restored backup it may be the earlier one that is wanted. */
export const outdated = (entries: readonly Entry[]): Entry[] =>
  entries.filter((entry) => {
    const { key, record, local, remote } = entry;
    return record && local && remote && !local.changed && remote.changed && isTheirWork(key) && !isEmptied(entry);
  });

const MOST_NAMED = 5;

function versionsOf(replaced: readonly Entry[], copied?: number): OtherVersions {
  const files = replaced.map(({ key, local, remote }) => ({
    path: key,
    // Who puts a backup back may give all its files a new time.
    here: Math.min(local!.stat.mtime, copied ?? Number.POSITIVE_INFINITY),
    there: remote!.stat.mtime || 0,
  }));
  const cards = replaced.filter(({ key }) => isCard(key)).length;
  return { since: copied, cards, files: files.sort((a, b) => b.there - a.there).slice(0, MOST_NAMED) };
}

/**
 * What to ask the user when a side would lose over half of its files, or of a copied library any at all, be it to a later
 * version. Files that only move are not lost.
 */
export function guardFor(
  entries: readonly Entry[],
  plan: Plan,
  where: Side,
  { isCopy, copied }: Pick<SyncState, 'isCopy' | 'copied'> = {},
): SyncGuard | null {
  const replaced = isCopy && where === 'local' ? outdated(entries) : [];
  if (plan.deletions[where].length + replaced.length === 0) return null;
  const other: Side = where === 'local' ? 'remote' : 'local';
  const counts = ({ key }: Entry) => !isConflictCopy(key) && !isShard(key);
  const likeness = (entry: Entry, side: Side) => `${entry[side]?.stat.size} ${baseName(entry.key)}`;
  const arriving = new Set(
    plan.copies.filter(({ entry }) => !entry.record && !entry[where]).map(({ entry }) => likeness(entry, other)),
  );
  const deleted = plan.deletions[where].filter((entry) => counts(entry) && !arriving.has(likeness(entry, where)));
  const lost = [...deleted, ...replaced];
  const agreed = entries.filter((entry) => entry[where] && entry.record && counts(entry));
  const isAll = !agreed.some((entry) => entry[other]);
  const isMost = lost.length * 2 > agreed.length || !entries.some((entry) => entry[other]);
  if (lost.length === 0 || !(isCopy || (isMost && (lost.length > FEW || isAll)))) return null;

  const sets = Map.groupBy(lost, ({ key }) => (key.includes('/') ? setOf(key) : tx('书库')));
  const groups = Array.from(sets, ([name, { length }]) => ({ name, n: length })).sort((a, b) => b.n - a.n);
  const total = entries.filter((entry) => entry[where]).length;
  const guard = { where, n: lost.length, total, groups };
  if (replaced.length === 0) return guard;
  return { ...guard, replaced: replaced.length, versions: versionsOf(replaced, copied) };
}

/**
 * The deletions that must come before the copies: of a file whose name is wanted for a folder, of files in a folder
 * whose name is wanted for a file, and of a name that returns in another case, which is the same file on some disks.
 */
export function inTheWay({ copies, deletions }: Plan, side: Side): Set<Entry> {
  if (deletions[side].length === 0) return new Set();
  const withFolders = (path: string): string[] => (path ? [path, ...withFolders(parentOf(path))] : []);
  const files = new Set(copies.filter(({ entry }) => !entry[side]).map(({ entry }) => entry.key.toLowerCase()));
  const names = new Set([...files].flatMap(withFolders));
  const blocks = (path: string) => names.has(path) || withFolders(path).some((name) => files.has(name));
  return new Set(deletions[side].filter(({ key }) => blocks(key.toLowerCase())));
}
