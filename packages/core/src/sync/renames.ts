import { parseSetMeta, sourceIdAt } from '../formats/index.ts';
import { annotationPath, baseName, setOf } from '../library/index.ts';
import type { Local } from './local.ts';
import type { MovedNames } from './moved-names.ts';
import { type Follows, isSource } from './namesakes.ts';
import type { Entry, Listed, Side } from './plan.ts';
import { type RemoteStat, StatusError } from './remote.ts';
import type { FileRecord } from './state.ts';
import { UNWANTED } from './versions.ts';

interface Ports {
  local: Local;
  records: Map<string, FileRecord>;
  /** Fetches a file of the other side; only a small one comes with its bytes. */
  readThere(file: Listed<RemoteStat>): Promise<{ hash: string; bytes?: Uint8Array }>;
  move(source: Entry, follows: Follows, wanted?: string): Promise<unknown>;
  recite(source: Entry, former: readonly string[], to: string, follows: Follows): Promise<boolean>;
  /** What both sides have under this name is one source, also where it has no record. */
  noteVersion(path: string): void;
  /** They are two. */
  noteNamesakes(entry: Entry): void;
}

const decode = (bytes: Uint8Array) => new TextDecoder().decode(bytes);
/** Of which both sides have a version, and none that they agree on. */
const isUnagreed = ({ record, local, remote }: Entry) =>
  local && remote && (!record || record.isOnlyHere || record.hash === UNWANTED);

/** Those of which the set's file on each side means another source by this name. */
function findTwo(sources: readonly Entry[], setFiles: (Uint8Array | null | undefined)[]): Entry[] {
  const metas = setFiles.map((bytes) => (sources.length > 0 && bytes ? parseSetMeta(decode(bytes), '') : null));
  return sources.filter(({ key }) => {
    const [own, other] = metas.map((meta) => {
      const time = meta?.sourceAdded?.[baseName(key)];
      return { time, id: meta && time && sourceIdAt(meta, time) };
    });
    return Boolean(own!.id && other!.id) && own!.id !== other!.id && own!.time !== other!.time;
  });
}

/** Sources of a set by what stays with them when they are renamed. */
type Identities = Map<string, Entry>;

/**
 * Cards cite a source by its name. Whoever renames one changes the cards on that device; those that were made meanwhile
 * on another would open nothing, or whatever gets the name next. The set's file tells which source is which: each has
 * the time at which it was added. Those that were put into the folder by hand have none, and are known by their content.
 */
export function sourceRenames(names: MovedNames, ports: Ports) {
  const { local, records, readThere, move, recite, noteVersion, noteNamesakes } = ports;
  /** Those that were renamed here, by the names that the other side has. */
  const own = new Map<string, string>();
  const theirs = new Map<Entry, Entry>();
  let sets = new Map<string, Entry[]>();

  /** Of several with one time none is known. */
  function identify(sources: readonly Entry[], bytes: Uint8Array | null | undefined, set: string): Identities {
    const { sourceAdded = {} } = (bytes && parseSetMeta(decode(bytes), set)) || {};
    const named = sources.flatMap((source) => {
      const time = sourceAdded[baseName(source.key)];
      return time ? [[time, source] as const] : [];
    });
    const times = Map.groupBy(named, ([time]) => time);
    return new Map(named.filter(([time]) => times.get(time)!.length === 1));
  }

  async function compareSet(file: Entry): Promise<void> {
    const set = setOf(file.key);
    const sources = (sets.get(set) ?? []).filter(isSource);
    const isMoved = ({ local, remote }: Entry) => !local !== !remote;
    const shared = sources.filter(isUnagreed);
    if (!file.local || !file.remote || !(shared.length > 0 || sources.some(isMoved))) return;
    const mine = await local.read(file.local.path);
    const agreed = file.record ? await local.bases.get(file.record.hash) : null;
    const others = file.remote.changed ? (await readThere(file.remote)).bytes : (agreed ?? mine);
    findTwo(shared, [mine, others]).forEach(noteNamesakes);
    const on = (side: Side | 'record') => sources.filter((source) => source[side]);
    const [here, there, before] = [
      identify(on('local'), mine, set),
      identify(on('remote'), others, set),
      identify(on('record'), agreed, set),
    ];
    const moves = new Map<string, string>();
    for (const [time, source] of here) {
      const other = there.get(time);
      if (!other || other === source) continue;
      if (before.get(time) === other) {
        own.set(other.key, source.key);
        moves.set(other.key, source.key);
      } else theirs.set(source, other);
    }
    const dated = { local: new Set(here.values()), remote: new Set(there.values()) };
    const known = new Set(before.values());
    for (const source of sources.filter((one) => one.record && one.record.size > 0 && !known.has(one))) {
      const remote =
        source.local && !dated.local.has(source) && (await sameContent(source, sources, 'remote', dated.remote));
      if (remote) theirs.set(source, remote);
      // Its date may have come after it was renamed here.
      const isSame = source.remote && !(source.remote.changed && dated.remote.has(source));
      const local = isSame && (await sameContent(source, sources, 'local', dated.local));
      if (!local) continue;
      own.set(source.key, local.key);
      moves.set(source.key, local.key);
    }
    names.note(moves);
  }

  /**
   * Where a side has a source that it had before without a date. One that has come in its place has a date, while a
   * mere edit gives it none.
   */
  async function sameContent({ key, record, ...source }: Entry, all: readonly Entry[], side: Side, dated: Set<Entry>) {
    const there = source[side];
    if (there && !(there.changed && [...dated].some((other) => other.key === key))) return undefined;
    for (const other of all) {
      const isNew = !other.record && !(other.local && other.remote) && other[side]?.stat.size === record!.size;
      if (!isNew) continue;
      const hash = side === 'local' ? await local.hash(other.local!.path) : (await readThere(other.remote!)).hash;
      if (hash === record!.hash) return other;
    }
    return undefined;
  }

  function moveRecord(from: string, to: string): void {
    const record = records.get(from);
    records.delete(from);
    if (record) records.set(to, { ...record, mtime: null, remote: null });
    else records.delete(to);
  }

  const isAgreed = ({ record, local, remote }: Entry) => record && local && remote && !local.changed && !remote.changed;

  async function rename(source: Entry, begun: Set<Entry>): Promise<void> {
    const other = theirs.get(source)!;
    begun.add(source);
    if (other.local) {
      const { path, stat, changed } = other.local;
      if (theirs.has(other) && !begun.has(other)) await rename(other, begun);
      // The other side has deleted it.
      else if (!theirs.has(other) && other.record && !other.record.isOnlyHere && !changed)
        await local.trash(path, stat);
      else {
        theirs.delete(other);
        await move(other, () => true);
      }
    }
    if (!theirs.delete(source)) return;
    // Only now: what had the name before has left it.
    names.note(new Map([[source.key, other.key]]));
    await move(source, () => true, other.key);
    noteVersion(other.key);
    moveRecord(source.key, other.key);
    moveRecord(annotationPath(source.key), annotationPath(other.key));
  }

  return {
    survey(entries: readonly Entry[]): void {
      // Another device may still be sending cards that it has made meanwhile.
      const isInUse = ({ record, local, remote }: Entry) => local || (remote && !record);
      const used = new Set(entries.filter(isInUse).map(({ key }) => key));
      names.tidy(used);
      own.clear();
      theirs.clear();
      sets = Map.groupBy(entries, ({ key }) => setOf(key));
    },

    /** Finds out which sources of a set have different names on the two sides. */
    compareNames: compareSet,

    /**
     * What the other side has changed in sources that were renamed here, or over them: each with the file that this
     * device has for it.
     */
    editedThere(): Entry[] {
      const pairs = [...own].flatMap(([from, to]) => [
        [from, to] as const,
        [annotationPath(from), annotationPath(to)] as const,
      ]);
      return pairs.flatMap(([from, to]) => {
        const inSet = sets.get(setOf(from)) ?? [];
        const [there, here] = [from, to].map((path) => inSet.find(({ key }) => key === path));
        if (!there?.record || !there.remote?.changed || !here?.local || here.record || here.remote) return [];
        return { ...there, local: here.local };
      });
    },

    /** Those that the other side has renamed. */
    theirs: (): Entry[] => [...theirs.keys()],

    /** Gives a source the name that it has on the other side. Then the run must look again. */
    async follow(source: Entry): Promise<void> {
      const other = theirs.get(source);
      if (!other) return;
      // It has come under its new name before: the old one goes with the other deletions.
      if (!isAgreed(other)) await rename(source, new Set());
      else if (!(await recite(source, [source.key], other.key, () => true))) return;
      throw new StatusError(source.key, 412);
    },
  };
}
