import { parentOf, setOf } from '../library/index.ts';
import { isCard, isMap, isSetFile } from './merge.ts';
import { isConflictCopy, isShard } from './paths.ts';
import type { Entry, Side } from './plan.ts';

/** A set of which one side has deleted at least the set's own file. */
export interface DeletedSet {
  name: string;
  /** The set's own file. */
  file: Entry;
  /** The side that still has it. */
  side: Side;
  /** The files that the other side lacks. */
  remaining: Entry[];
  /**
   * `whole`: nothing else is left there, and nothing was written in it. `used`: the other side has written in it. `half`:
   * other files of it are still there, since another device is at it, was cut off, or has met what somebody wrote.
   */
  state: 'whole' | 'used' | 'half';
}

/** A set whose deletion may not have come to its end. */
export interface HalfSet {
  since: number;
  /** How many files the other side still had. */
  left: number;
  /** It was sent again: what the other device still deletes of it doesn't count. */
  isKept?: true;
  /** The set's own file is gone, and had this hash. Empty when that is not known. */
  file?: string;
}

/** A deletion that goes on, or is taken up again, comes to its end within this time of its last file. */
const PATIENCE = 600_000;

/** Opening a set changes its own file and its index, which counts for nothing. */
const isContent = ({ key }: Entry) => !isSetFile(key) && !isShard(key);

/** A set goes whole or stays whole. Its own file is the first to go from the server, so that others see what is meant. */
export function setDeletions(known: Readonly<Record<string, HalfSet>> | undefined, now: () => number) {
  const halves = new Map(Object.entries(known ?? {}));
  /** A device that still has the whole set comes before the one that has deleted it. */
  const isRecent = ({ since, file }: HalfSet) =>
    Math.abs(now() - since) < (file === undefined ? PATIENCE : 2 * PATIENCE);

  function find(entries: readonly Entry[]): DeletedSet[] {
    const alone = entries.filter(
      ({ key, local, remote }) => !local !== !remote && isSetFile(key) && !isConflictCopy(key),
    );
    if (alone.length === 0) return [];
    const inFolders = Map.groupBy(entries, ({ key }) => setOf(key));
    return alone.flatMap((file) => {
      const { key, record, local } = file;
      const [name, side] = [parentOf(key), local ? 'local' : 'remote'] as const;
      const files = inFolders.get(setOf(key))!.filter((entry) => entry.key.startsWith(`${name}/`) && entry[side]);
      const remaining = files.filter((entry) => !(entry.local && entry.remote));
      const contents = files.filter(isContent);
      const set = { name, file, side, remaining };
      if (!record) {
        // Sent again by a device that uses it, while this one had yet to delete the rest.
        const due = remaining.filter((entry) => entry.record);
        return local || due.length === 0 ? [] : { ...set, remaining: due, state: 'used' };
      }
      if (contents.some((entry) => entry[side]!.changed)) return { ...set, state: 'used' };
      const isHalf = contents.some((entry) => entry.local && entry.remote);
      // Here a set is deleted at once: what there is of it has come since.
      if (isHalf) return { ...set, state: local ? 'half' : 'used' };
      return { ...set, state: 'whole' };
    });
  }

  return {
    find,

    /**
     * The own files of sets that have lost others on the remote. If they are gone by now, the whole set was being deleted
     * while it was listed.
     */
    doubtful(entries: readonly Entry[]): Entry[] {
      const isGone = ({ record, local, remote }: Entry) => record && local && !remote;
      const names = new Set(entries.flatMap((entry) => (isGone(entry) ? [setOf(entry.key)] : [])));
      const isFile = ({ key, local, remote }: Entry) => local && remote && isSetFile(key) && names.has(setOf(key));
      return names.size > 0 ? entries.filter(isFile) : [];
    },

    /** The sets that another device may be about to delete: nothing of them is deleted or sent until that is clear. */
    waiting(entries: readonly Entry[]): DeletedSet[] {
      const found = find(entries).filter(({ state }) => state === 'half');
      const names = new Set(found.map(({ name }) => name));
      for (const [name, half] of halves)
        if (!(half.isKept || half.file !== undefined ? isRecent(half) : names.has(name))) halves.delete(name);
      return found.filter(({ name }) => {
        const left = entries.filter(({ key, remote }) => remote && key.startsWith(`${name}/`)).length;
        const half = halves.get(name);
        // More files are no deletion that goes on: who has deleted the set gives a card that came back a map.
        const isWaitedFor = half && !half.isKept && half.file === undefined && half.left <= left;
        halves.set(name, { since: isWaitedFor ? half.since : now(), left });
        return isRecent(halves.get(name)!);
      });
    },

    noteDeleted: ({ key, record }: Entry): unknown =>
      record && halves.set(parentOf(key), { since: now(), left: 0, file: record.hash }),

    /**
     * Sets that have lost their own file, as when somebody wrote in one that was being deleted: what they hold is in the
     * library and nowhere to be seen. Whoever is still deleting or sending them comes first.
     */
    bereft(entries: readonly Entry[]): { name: string; file?: string }[] {
      const present = entries.filter(({ key, local, remote }) => (local || remote) && /^[^./][^/]*\//.test(key));
      const named = new Set(present.flatMap(({ key }) => (isSetFile(key) ? parentOf(key) : [])));
      const bereft = Map.groupBy(
        present.filter(({ key }) => !named.has(setOf(key))),
        ({ key }) => setOf(key),
      );
      return [...bereft].flatMap(([name, files]) => {
        const half = halves.get(name);
        // Else it may be any folder.
        if (!files.some(half?.file ? isContent : ({ key }) => isCard(key) || isMap(key))) return [];
        const left = files.length;
        if (half?.file === undefined || (half.file === '' && half.left !== left))
          halves.set(name, { ...half, since: now(), left, file: '' });
        return isRecent(halves.get(name)!) ? [] : { name, file: half?.file };
      });
    },
    versions: (): string[] =>
      halves
        .values()
        .flatMap(({ file }) => (file ? [file] : []))
        .toArray(),

    keep: (name: string): unknown => halves.set(name, { since: now(), left: 0, isKept: true }),

    isKept: (name: string): boolean => halves.get(name)?.isKept === true,

    /** What another device has gone on to delete in sets that were sent again. */
    undone(entries: readonly Entry[]): Entry[] {
      const kept = [...halves].flatMap(([name, { isKept }]) => (isKept ? `${name}/` : []));
      const isUndone = ({ key, record, local, remote }: Entry) =>
        record && local && !remote && kept.some((folder) => key.startsWith(folder));
      return kept.length > 0 ? entries.filter(isUndone) : [];
    },

    state: () => (halves.size > 0 ? Object.fromEntries(halves) : undefined),
  };
}
