import { parseSetMeta, type SetMeta, setMetaToJson, sourceIdAt } from '../formats/index.ts';
import { baseName, setOf } from '../library/index.ts';
import { isSetFile } from './merge.ts';
import { isSource } from './namesakes.ts';
import type { Entry, Side } from './plan.ts';
import type { FileRecord } from './state.ts';

/** Versions of a set's file: this device's, the other side's, and the last on which both agreed. */
export type SetVersions = [mine: Uint8Array, theirs: Uint8Array, agreed: Uint8Array | null];

/** The side that has a source which the other has yet to get, or that has added it. */
function ownerOf({ record, local, remote }: Entry): Side | undefined {
  if (local && remote) return record?.isOurs && !remote.changed ? 'local' : undefined;
  if (local) return !record || local.changed ? 'local' : undefined;
  return remote && (!record || remote.changed) ? 'remote' : undefined;
}

const withDates = (meta: SetMeta, sourceAdded: Record<string, string>): SetMeta => ({ ...meta, sourceAdded });

/** The set's record with what `owner` says of when the source of that name was added, and by what cards know it. */
function withDateOf(meta: SetMeta, owner: SetMeta, name: string): SetMeta {
  const time = owner.sourceAdded?.[name];
  const { [name]: former, ...others } = meta.sourceAdded ?? {};
  if (time === undefined) return former === undefined ? meta : withDates(meta, others);
  const id = sourceIdAt(owner, time);
  // Under another name it is the same one, which has been renamed on one side.
  const dates = Object.entries(others).filter(([other, at]) => at !== time || owner.sourceAdded![other] === time);
  const isAlone = dates.length === Object.keys(others).length;
  if (former === time && isAlone && sourceIdAt(meta, time) === id) return meta;
  const now = withDates(meta, { ...(isAlone ? meta.sourceAdded : Object.fromEntries(dates)), [name]: time });
  return sourceIdAt(now, time) === id ? now : { ...now, sourceIds: { ...meta.sourceIds, [time]: id } };
}

/**
 * The set's record with what `other` alone says of sources that stay. One that has a new name gets that once its file has
 * come under it.
 */
function withMissingDates(
  meta: SetMeta,
  other: SetMeta,
  staying: ReadonlySet<string>,
  present: ReadonlySet<string>,
): SetMeta {
  const names = new Map(Object.entries(meta.sourceAdded ?? {}).map(([name, time]) => [time, name]));
  let now = meta;
  for (const name of staying) {
    const time = other.sourceAdded?.[name];
    if (!time || now.sourceAdded?.[name] !== undefined || present.has(names.get(time) ?? '')) continue;
    now = withDateOf(now, other, name);
  }
  return now;
}

/**
 * The last agreed record with the names that sources have lost on one side and not on the other, which has given them new
 * ones: joined, the sets would know one source by two names, and so by none.
 */
function withFormerNames(agreed: SetMeta, sides: [SetMeta, SetMeta], present: ReadonlySet<string>): SetMeta {
  const dates: Record<string, string> = {};
  for (const [one, other] of [sides, sides.toReversed()]) {
    const now = new Map(Object.entries(other!.sourceAdded ?? {}).map(([name, time]) => [time, name]));
    for (const [name, time] of Object.entries(one!.sourceAdded ?? {})) {
      const to = now.get(time);
      const isLeft = !present.has(name) && other!.sourceAdded?.[name] === undefined;
      if (isLeft && to !== undefined && present.has(to) && agreed.sourceAdded?.[to] !== time) dates[name] = time;
    }
  }
  return Object.keys(dates).length > 0 ? withDates(agreed, { ...agreed.sourceAdded, ...dates }) : agreed;
}

/**
 * The set's file tells by a source's name when that was added, by which cards know it again. Two devices may mean
 * different sources by one name before either has the other's: of one that lies on one side alone, only that side knows.
 */
export function sourceDates(records: ReadonlyMap<string, FileRecord>) {
  /** By set, the names of sources with the side that knows them. */
  let owners = new Map<string, Map<string, { side: Side; key: string }>>();
  let present = new Map<string, Set<string>>();
  /** Those that this device has and keeps. */
  let staying = new Map<string, Set<string>>();

  const read = (path: string, bytes: Uint8Array | null) =>
    bytes && parseSetMeta(new TextDecoder().decode(bytes), setOf(path));
  const write = (meta: SetMeta) => new TextEncoder().encode(setMetaToJson(meta));

  /** The other side's record with what this device knows better. */
  function corrected(set: string, theirs: SetMeta, mine: SetMeta): SetMeta {
    let now = theirs;
    for (const [name, { side, key }] of owners.get(set) ?? []) {
      const after = side === 'local' ? withDateOf(now, mine, name) : now;
      // Another device may have added the same one, and insist as well.
      if (after !== now) delete records.get(key)?.isOurs;
      now = after;
    }
    return withMissingDates(now, mine, staying.get(set) ?? new Set(), present.get(set) ?? new Set());
  }

  return {
    survey(entries: readonly Entry[]): void {
      owners = new Map();
      present = new Map();
      staying = new Map();
      for (const entry of entries) {
        if (!(entry.local || entry.remote) || !isSource(entry)) continue;
        const [set, name] = [setOf(entry.key), baseName(entry.key)];
        present.set(set, (present.get(set) ?? new Set()).add(name));
        const side = ownerOf(entry);
        if (entry.local && (entry.remote || side)) staying.set(set, (staying.get(set) ?? new Set()).add(name));
        if (side) owners.set(set, (owners.get(set) ?? new Map()).set(name, { side, key: entry.key }));
      }
    },

    /** Whether it is the file of a set with sources of which this device has something to say. */
    hasOwn: (path: string): boolean => isSetFile(path) && staying.has(setOf(path)),

    /** Whether the other side knows more of some than this one. */
    hasOthers: (path: string): boolean =>
      isSetFile(path) &&
      Boolean(
        owners
          .get(setOf(path))
          ?.values()
          .some(({ side }) => side === 'remote'),
      ),

    /** The other side's version of a set's file with what this device alone knows; null where that changes nothing. */
    withOwn(path: string, mine: Uint8Array, theirs: Uint8Array): Uint8Array | null {
      const [own, other] = [read(path, mine), read(path, theirs)];
      if (!own || !other) return null;
      const now = corrected(setOf(path), other, own);
      return now === other ? null : write(now);
    },

    /** The versions as they can be joined. */
    joinable(path: string, [mine, theirs, agreed]: SetVersions): SetVersions {
      const set = setOf(path);
      let [own, other, base] = [read(path, mine), read(path, theirs), read(path, agreed) ?? parseSetMeta('{}', set)!];
      if (!own || !other) return [mine, theirs, agreed];
      other = corrected(set, other, own);
      own = withMissingDates(own, other, staying.get(set) ?? new Set(), present.get(set) ?? new Set());
      for (const [name, { side }] of owners.get(set) ?? []) {
        if (side === 'remote') own = withDateOf(own, other, name);
        base = withDateOf(base, other, name);
      }
      base = withFormerNames(base, [own, other], present.get(set) ?? new Set());
      return [write(own), write(other), write(base)];
    },
  };
}

export type SourceDates = ReturnType<typeof sourceDates>;
