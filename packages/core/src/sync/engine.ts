import type { SyncGuard, SyncProgress, SyncResolve } from '../channels/index.ts';
import { SET_FILE, setMetaToJson } from '../formats/index.ts';
import { tx } from '../i18n/index.ts';
import { annotationPath, baseName, inParallel, joinPath, parentOf } from '../library/index.ts';
import { startingState } from './adopt.ts';
import { setDeletions } from './deleted-sets.ts';
import { type FilePorts, fileSteps, isOvertaken, LARGE, UNWANTED } from './files.ts';
import { cardHomes } from './homes.ts';
import { isCard, isMap, isSetFile } from './merge.ts';
import { isSource, setOf, sourceOrigins, within } from './namesakes.ts';
import { isShard, isSong, keyOf } from './paths.ts';
import {
  annotatedMeanwhile,
  deletedCrosswise,
  type Entry,
  followCase,
  followClock,
  guardFor,
  inTheWay,
  isEmptied,
  joinTrees,
  outdated,
  type Plan,
  planFor,
  replacedSides,
  SIDES,
  writtenUnderFormerCase,
} from './plan.ts';
import { statusOf } from './remote.ts';
import { sourceRenames } from './renames.ts';
import { MassDeleteError, SyncAbort, type SyncResult, type SyncState } from './state.ts';

export interface SyncOptions extends Omit<FilePorts, 'known' | 'now' | 'makeRoom' | 'isOwnCard' | 'withOwnNames'> {
  state: SyncState;
  remoteName: string;
  /** The user's answer to the guard. */
  resolve?: SyncResolve;
  /** What the user was asked. Consent to these deletions is none to more, or to those of the other side. */
  asked?: Pick<SyncGuard, 'where' | 'n' | 'replaced'>;
  onProgress?(progress: SyncProgress): void;
  onCheckpoint?(state: SyncState): Promise<void>;
  /**
   * What the run has written or removed since the last call, with the folders of sets that came or went. Comes every
   * second and when the run ends, however it does: what a window shows must not grow old.
   */
  onWritten?(paths: string[]): void;
  /** At once, before the other source comes. */
  onSourceMoved?(set: string, from: string, to: string): void;
  /** Asked between files; a reason ends the run. */
  stopReason?(): string | undefined;
  now?(): number;
}

/** How often a run lists both sides while files keep changing under its hands, before it goes on without them. */
const ROUNDS = 3;
const CHECKPOINT_EVERY = 3000;
const TELL_EVERY = 1000;
/** So many refusals in a row may be the server's doing, not that of single files. */
const MOST_REFUSALS = 20;
/** Few at a time, so that a run that is cut has finished some of them. */
const LARGE_AT_ONCE = 3;
const TOO_LARGE = 413;
/** Milliseconds for which another program may have a file open that it has emptied. */
const LONGEST_SAVING = 600_000;
const FULL = 507;

const keptInPlace = () => tx('一边删掉或挪走了它，另一边却改过它：改过的留在原来的位置');
const keptWhole = (set: string) => `${set} — ${tx('一边删掉了这个集合，另一边却改过里面的内容：整个集合都留下了')}`;
const halfDeleted = (set: string) => `${set} — ${tx('另一边只删掉了这个集合的一部分：整个集合都留下了')}`;
const sizeOf = ({ local, remote }: Entry) => Math.max(local?.stat.size ?? 0, remote?.stat.size ?? 0);

/** A name that is refused or a file that is too large keeps no other file from being synced. */
function concernsOneFile(error: unknown): boolean {
  const status = statusOf(error);
  if (status !== undefined) return status <= 500 && status !== 401 && status !== 429;
  return /^E(?:ACCES|PERM|BUSY|NAMETOOLONG|NOTDIR|ISDIR|EXIST|INVAL|ILSEQ|LOOP)$/.test(
    (error as { code?: string }).code ?? '',
  );
}

const noResult = (): SyncResult => ({
  uploaded: 0,
  downloaded: 0,
  deletedLocal: 0,
  deletedRemote: 0,
  conflicts: [],
  ms: 0,
  limited: false,
  changed: [],
});

/** One run. Fails with `MassDeleteError` before it has changed anything, and in any other case with `SyncAbort`. */
export async function syncOnce(options: SyncOptions): Promise<{ result: SyncResult; state: SyncState }> {
  const state = await startingState(options).catch((error) => {
    throw new SyncAbort(error, options.state, noResult());
  });
  return syncFrom({ ...options, state });
}

async function syncFrom(options: SyncOptions): Promise<{ result: SyncResult; state: SyncState }> {
  const { local, dav, resolve, asked, onProgress, now = Date.now } = options;
  const start = now();
  const records = new Map(Object.entries(options.state.files).map(([path, record]) => [keyOf(path), record]));
  let { server } = options.state;
  let refused = new Set(options.state.refused);
  let { isCopy, memory } = options.state;
  const result = noResult();
  const origins = sourceOrigins(options.state.origins, { ...options, records, result, checkpoint });
  const sets = setDeletions(options.state.halves, now);
  const homes = cardHomes(options.state.homeless, { local, result, now, wasDeleted: sets.isKept });
  const steps = fileSteps(
    {
      ...options,
      ...origins,
      known: options.state.files,
      withOwnNames: (...card) => renames.withOwnNames(...card),
      now,
    },
    records,
    result,
  );
  const renames = sourceRenames(options.state.renamed, { ...origins, ...steps, local, records });
  const state = (): SyncState => ({
    files: Object.fromEntries(records),
    time: now(),
    memory,
    ...(isCopy && { isCopy }),
    ...(server && { server }),
    ...(refused.size > 0 && { refused: [...refused] }),
    origins: origins.state(),
    homeless: homes.state(),
    halves: sets.state(),
    renamed: renames.state(),
  });
  const report = (line: string) => result.conflicts.includes(line) || result.conflicts.push(line);

  let nextCheckpoint = start + CHECKPOINT_EVERY;
  let saving: Promise<unknown> = Promise.resolve();
  function checkpoint(): Promise<void> {
    nextCheckpoint = Number.POSITIVE_INFINITY;
    const saved = saving.then(async () => {
      const reached = state();
      await Promise.all([local.flush(), local.bases.flush()]);
      await options.onCheckpoint?.(reached);
      nextCheckpoint = now() + CHECKPOINT_EVERY;
    });
    saving = saved.catch(() => {});
    return saved;
  }

  let told = 0;
  let nextTelling = start + TELL_EVERY;
  function tellWritten(): void {
    const paths = result.changed.slice(told);
    told = result.changed.length;
    nextTelling = now() + TELL_EVERY;
    if (paths.length > 0) options.onWritten?.([...new Set([...paths, ...paths.filter(isSetFile).map(parentOf)])]);
  }

  const failures = new Map<Entry, unknown>();
  let refusals = 0;
  /** The smallest upload for which the server had no room. */
  let full: { error: unknown; size: number } | undefined;
  let overtaken = new Set<Entry>();
  /** The sets whose files can't be settled now: no other waits for them. */
  let held = new Set<string>();
  const nameOfSet = ({ key }: Entry) => setOf(key).toLowerCase();
  const mustWait = (entry: Entry) =>
    (held.size > 0 && held.has(nameOfSet(entry))) ||
    (isEmptied(entry) && Math.abs(now() - entry.local!.stat.mtime) < LONGEST_SAVING);

  /** By its name, not by chance: the user is told of each new reason. */
  const failure = () =>
    full?.error ?? [...failures].reduce((one, other) => (other[0].key < one[0].key ? other : one))[1];

  function noteFailure(entry: Entry, error: unknown): void {
    // A proxy may give up on a large file each time, after minutes.
    if (sizeOf(entry) > LARGE) refused.add(entry.key);
    if (!concernsOneFile(error)) throw error;
    failures.set(entry, error);
    if ((statusOf(error) ?? TOO_LARGE) === TOO_LARGE) return;
    refused.add(entry.key);
    if (++refusals >= MOST_REFUSALS) throw failure();
  }

  function requireWanted(): void {
    const reason = options.stopReason?.();
    if (reason) throw new Error(reason);
  }

  /** Without its record a file is deleted on neither side, and replaced on neither without a conflict copy. */
  function forget(entry: Entry): void {
    if (entry.record && !(entry.local && entry.remote)) homes.keep(entry);
    records.delete(entry.key);
    origins.forget(entry);
    delete entry.record;
    for (const side of SIDES) if (entry[side]) entry[side].changed = true;
  }

  /** This device's version is to replace the later one of the server, also if the run is cut off before. */
  function keepOwn(entry: Entry): void {
    const { stat } = entry.remote!;
    entry.record = { hash: UNWANTED, size: -1, mtime: null, remote: stat.fresh ? null : stat };
    records.set(entry.key, entry.record);
    entry.local!.changed = true;
    entry.remote!.changed = false;
  }

  /** Gives a function that works through some of the phase's entries. What it has written by then is there for good. */
  function phase(name: SyncProgress['phase'], total: number) {
    let done = 0;
    return (entries: readonly Entry[], step: (entry: Entry) => Promise<void>, most = dav.concurrency ?? 4) =>
      inParallel(entries, most, async (entry) => {
        requireWanted();
        try {
          await step(entry);
          refusals = 0;
        } catch (error) {
          if (isOvertaken(error)) overtaken.add(entry);
          else noteFailure(entry, error);
        }
        onProgress?.({ phase: name, done: ++done, total });
        if (now() >= nextTelling) tellWritten();
        if (now() >= nextCheckpoint) await checkpoint();
      }).finally(local.flush);
  }

  /** Where this disk takes both for one, a set gets the letters under which another device has begun or renamed it. */
  async function respellSets(entries: readonly Entry[]): Promise<boolean> {
    const alone = entries.filter((entry) => isSetFile(entry.key) && !entry.local !== !entry.remote);
    const there = new Set(entries.flatMap((entry) => (entry.remote ? [entry.key.toLowerCase()] : [])));
    let isRespelled = false;
    for (const { key, record, remote } of alone) {
      if (!remote || record) continue;
      const twin = alone.find((other) => other.local && other.key.toLowerCase() === key.toLowerCase());
      if (!twin?.local || (await local.isGone(remote.path).catch(() => true))) continue;
      const own = twin.local;
      // Some systems refuse it while a file of the set is open.
      if (!(await local.move(own.path, remote.path, own.stat).catch(() => false))) continue;
      result.changed.push(own.path, remote.path);
      isRespelled = true;
      const known = entries.filter((entry) => entry.record && setOf(entry.key) === setOf(twin.key));
      // Else it is another set, or still on its way.
      if (known.filter((entry) => there.has(entry.key.toLowerCase())).length * 2 <= known.length) continue;
      // Without its record, what either device has deleted would pass for new.
      for (const { key: former, record } of known) {
        records.delete(former);
        records.set(joinPath(setOf(key), within(former)), { ...record!, remote: null });
      }
    }
    if (isRespelled) await checkpoint();
    return isRespelled;
  }

  async function survey(): Promise<Entry[]> {
    function listing(done: number): void {
      requireWanted();
      onProgress?.({ phase: 'scan', done, total: 0 });
    }
    const here = await local.walk();
    server = await dav.probe?.(server);
    const there = await dav.walk(listing);
    const found = joinTrees(here, there, records);
    const isRespelled = await respellSets(found.entries);
    const { entries, unusable } = isRespelled ? joinTrees(await local.walk(), there, records) : found;
    followCase(entries, records);
    followClock(entries, records);
    await origins.survey(entries);
    for (const path of unusable) report(`${path} — ${tx('这个名字用不了，没有同步')}`);
    // Before the comparison, whose checkpoints remove the signs of it.
    const replaced = replacedSides(entries);
    for (const entry of entries)
      if (replaced.some((side) => entry[side]?.stat.size !== entry.record?.size)) forget(entry);
    const doubtful = entries.filter(({ record, local, remote }) => record && (local?.changed || remote?.changed));
    await phase('compare', doubtful.length)(doubtful, async (entry) => {
      if (!entry.remote?.changed || !refused.has(entry.key)) await steps.compare(entry);
      if (replaced.some((side) => entry[side]?.changed)) forget(entry);
    });
    for (const entry of entries.filter(isEmptied)) {
      entry.local!.changed = false;
      if (entry.remote) entry.remote.changed = true;
      if (!entry.record) entry.isVersion = true;
    }
    await homes.settle(entries);
    for (const { name, file } of sets.bereft(entries)) {
      if (!file && !(await homes.isSet(entries, name))) continue;
      const bytes = file ? await local.bases.get(file) : null;
      const path = joinPath(name, SET_FILE);
      // Other devices that do the same write the same.
      const anew = new TextEncoder().encode(setMetaToJson({ name, created: '' }));
      const stat = await local.write(path, bytes ?? anew, null);
      if (!stat) continue;
      entries.push({ key: keyOf(path), local: { path, stat, changed: true } });
      result.changed.push(path);
      report(keptWhole(name));
      sets.keep(name);
      for (const entry of entries) if (entry.key.startsWith(`${name}/`)) homes.keep(entry);
    }
    return entries;
  }

  /** A set stays or goes whole, and so does a source with what is written over it. */
  async function settleDeletions(entries: Entry[]): Promise<void> {
    const undone = sets.undone(entries);
    undone.forEach(forget);
    let hasKept = undone.length > 0;
    for (const { name, side, remaining, state } of sets.find(entries)) {
      if (state === 'whole') {
        for (const entry of remaining) entry[side]!.changed = false;
        continue;
      }
      report(state === 'used' ? keptWhole(name) : halfDeleted(name));
      remaining.forEach(forget);
      sets.keep(name);
      hasKept = true;
    }
    deletedCrosswise(entries).forEach(forget);
    const sources = annotatedMeanwhile(entries);
    for (const source of sources) {
      report(`${source.key} — ${keptInPlace()}`);
      forget(source);
    }
    if (sources.length > 0 || hasKept) await checkpoint();
  }

  async function guardedPlan(entries: Entry[]): Promise<Plan> {
    const ready = entries.filter((entry) => !mustWait(entry));
    const plan = planFor(entries);
    const guards = SIDES.flatMap((side) => guardFor(entries, plan, side, isCopy) ?? []);
    const older = isCopy ? guards.find(({ replaced }) => replaced) : undefined;
    // Who wants deleted files back has not said that old versions are to replace newer ones.
    if (older && resolve === 'restore' && !asked?.replaced) throw new MassDeleteError(older, true);
    if (resolve === 'restore') {
      const sides = new Set(asked ? [asked, ...guards].map(({ where }) => where) : SIDES);
      for (const side of sides) plan.deletions[side].forEach(forget);
      if (older) outdated(ready).forEach(keepOwn);
      isCopy = undefined;
      await settleDeletions(ready);
      // Else a run that is cut after half of the files would leave the rest to be deleted without a question.
      await checkpoint();
      return planFor(ready);
    }
    const open = guards.filter(
      ({ where, n }) => resolve !== 'delete' || (asked && (asked.where !== where || asked.n < n)),
    );
    if (open.length > 0 && open.length === guards.length) throw new MassDeleteError(open[0]!, isCopy);
    if (open.length === 0) isCopy = undefined;
    await settleDeletions(ready);
    const settled = planFor(ready);
    for (const { where } of open) settled.deletions[where] = [];
    return settled;
  }

  /** A deletion may be the half of a move whose other half has failed. Then the content or the name is the same. */
  async function withoutHalfMoves(deletions: Entry[], unfinished: Entry[]): Promise<Entry[]> {
    const signs = new Set<unknown>();
    for (const one of deletions.length > 0 ? unfinished : []) {
      const size = sizeOf(one);
      if (!isSetFile(one.key)) signs.add(baseName(one.key));
      signs.add(one.local?.changed && size <= LARGE ? await local.hash(one.local.path) : size);
    }
    // There the text of a card that was merged into another is nowhere else yet.
    const unsent = new Set(full ? unfinished.map(({ key }) => setOf(key)) : []);
    const isHalf = (entry: Entry) =>
      [baseName(entry.key), sizeOf(entry), entry.record?.hash].some((sign) => signs.has(sign)) ||
      (isCard(entry.key) && unsent.has(setOf(entry.key)));
    const halves = deletions.filter(isHalf);
    // Every set has a file of that name, which goes with the others.
    const isOfHalf = ({ key }: Entry) =>
      isSetFile(key) && halves.some((half) => half.key.startsWith(`${parentOf(key)}/`));
    return deletions.filter((entry) => !halves.includes(entry) && !isOfHalf(entry));
  }

  /** A new file that is refused as existing, beside one whose name differs only in case. */
  function dropCaseClashes(entries: readonly Entry[]): void {
    if (overtaken.size === 0) return;
    const namesakes = Map.groupBy(entries, ({ key }) => key.toLowerCase());
    for (const entry of overtaken) {
      const twins = namesakes.get(entry.key.toLowerCase())!.filter((twin) => twin.local || twin.remote);
      if (twins.length < 2 || (entry.local && entry.remote)) continue;
      overtaken.delete(entry);
      report(`${entry.key} — ${tx('有个文件的名字和它只差大小写，没法都放下，它没有同步：给其中一个改名，就会同步')}`);
    }
  }

  /** Of sets that go whole, those that the user has written in since the run has looked at them stay for the next round. */
  async function writtenSince(deletions: readonly Entry[]): Promise<Set<string>> {
    const going = new Set(deletions.filter((entry) => entry.local && isSetFile(entry.key)).map(nameOfSet));
    if (going.size === 0) return going;
    const listed = new Map(deletions.flatMap(({ local }) => (local ? [[local.path, local.stat]] : [])));
    const found = new Set<string>();
    for (const [path, { size, mtime }] of await local.walk()) {
      const [set, known] = [setOf(path).toLowerCase(), listed.get(path)];
      const isAsListed = known?.size === size && known.mtime === mtime;
      if (going.has(set) && size >= 0 && !isAsListed && !isSetFile(path) && !isShard(path)) found.add(set);
    }
    return found;
  }

  /**
   * On the server a set's own file is the first to go, and here the last: whatever interrupts the deletion, the device that
   * still has the whole set sees that it is one.
   */
  async function eraseSets(deletions: Entry[], erase: (entry: Entry) => Promise<void>): Promise<void> {
    const deleting = phase('delete', deletions.length);
    const namesOf = (entries: readonly Entry[]) =>
      new Set(entries.filter((entry) => failures.has(entry) || overtaken.has(entry)).map(nameOfSet));
    async function eraseFiles(files: readonly Entry[]): Promise<void> {
      if (files.length === 0) return;
      files.forEach(sets.noteDeleted);
      // Without it a run that is cut off would leave the rest of the set to be taken for new.
      await checkpoint();
      await deleting(files, erase);
    }
    const written = await writtenSince(deletions);
    for (const entry of deletions) if (written.has(nameOfSet(entry))) overtaken.add(entry);
    const due = deletions.filter((entry) => !overtaken.has(entry));
    const files = due.filter(({ key }) => isSetFile(key));
    const there = files.filter(({ remote }) => remote);
    await eraseFiles(there);
    const stuck = namesOf(there);
    const contents = due.filter((entry) => !isSetFile(entry.key) && !stuck.has(nameOfSet(entry)));
    await deleting(contents, erase);
    const here = files.filter((entry) => entry.local);
    const left = namesOf(contents).union(await writtenSince(here));
    for (const file of here) if (left.has(nameOfSet(file))) overtaken.add(file);
    await eraseFiles(here.filter((file) => !overtaken.has(file)));
  }

  async function carryOut(plan: Plan, surveyed: Entry[]): Promise<void> {
    // Cards must neither be sent nor fetched while the two sides mean different sources by one name.
    renames.survey(surveyed);
    const setFiles = surveyed.filter((entry) => isSetFile(entry.key) && !held.has(nameOfSet(entry)));
    await phase('compare', setFiles.length)(setFiles, renames.compareNames);
    if (setFiles.some((entry) => overtaken.has(entry))) return;
    const edited = renames.editedThere();
    await phase('compare', edited.length)(edited, steps.takeOver);
    if (edited.some((entry) => overtaken.has(entry))) return;
    const renamed = renames.theirs();
    await phase('compare', renamed.length)(renamed, renames.follow, 1);
    if (renamed.some((entry) => overtaken.has(entry))) return;
    const namesakes = plan.copies.map(({ entry }) => entry).filter(origins.isInTheWay);
    await phase('compare', namesakes.length)(namesakes, origins.makeRoom, 1);
    if (namesakes.some((entry) => overtaken.has(entry))) return;
    const copies = plan.copies.filter(({ entry }) => !failures.has(entry));
    await origins.noteOwn(copies.map(({ entry }) => entry));
    await homes.lookBefore(plan);

    const first = new Set(SIDES.flatMap((side) => [...inTheWay(plan, side)]));
    const last = [...plan.deletions.local, ...plan.deletions.remote].filter((entry) => !first.has(entry));
    const erase = (entry: Entry) =>
      entry.local ? steps.deleteLocal(entry, first.has(entry)) : steps.deleteRemote(entry, first.has(entry));
    await phase('delete', first.size)([...first], erase);

    // A device that syncs meanwhile must not get a map before the cards that it shows, and no note waits for a film.
    const actions = new Map(copies.map(({ entry, action }) => [entry, action]));
    // What is written over a new source follows it, or it could end up over another device's source of that name.
    const byKey = new Map(actions.keys().map((entry) => [entry.key, entry]));
    const writings = new Map<Entry, Entry>();
    for (const source of actions.keys()) {
      const isNew = source.local && !source.record && !refused.has(source.key);
      const writing = isNew ? byKey.get(annotationPath(source.key)) : undefined;
      if (writing?.local) writings.set(source, writing);
    }
    const following = new Set(writings.values());
    function turnOf(entry: Entry) {
      if (following.has(entry)) return 'following';
      if (refused.has(entry.key)) return 'doubtful';
      if (isSong(entry.key)) return 'songs';
      if (sizeOf(entry) > LARGE) return entry.key.startsWith('.music/') ? 'sounds' : 'large';
      // Before a file that may have taken its former name, and before the set's file, which tells sources by name.
      if (entry.local && !entry.record && isSource(entry)) return 'sources';
      if (isSetFile(entry.key)) return 'sets';
      return isMap(entry.key) ? 'maps' : 'rest';
    }
    const {
      sources = [],
      sets = [],
      rest = [],
      maps = [],
      sounds = [],
      songs = [],
      large = [],
      doubtful = [],
    } = Object.groupBy(actions.keys(), turnOf);
    refused = new Set(doubtful.map(({ key }) => key));
    const transfer = phase('transfer', actions.size);
    /** The run goes on: what was deleted here makes room there. */
    function noteFull(entry: Entry, error: unknown): void {
      full = { error, size: Math.min(sizeOf(entry), full?.size ?? Number.POSITIVE_INFINITY) };
      for (const unsent of [entry, writings.get(entry)]) if (unsent) failures.set(unsent, error);
    }
    async function copy(entry: Entry): Promise<void> {
      const { key, record, local, remote } = entry;
      const action = actions.get(entry)!;
      if (full && action === 'upload' && sizeOf(entry) >= full.size) return noteFull(entry, full.error);
      const isKept = record && !(local && remote) && !isShard(key);
      if (isKept) homes.keep(entry);
      try {
        await steps[action](entry);
      } catch (error) {
        if (statusOf(error) !== FULL) throw error;
        if (sizeOf(entry) > LARGE) refused.add(key);
        return noteFull(entry, error);
      }
      refused.delete(key);
      const writing = writings.get(entry);
      if (writing) await transfer([writing], copy);
      if (isKept) report(`${key} — ${keptInPlace()}`);
    }
    await transfer(sources, copy);
    dropCaseClashes(surveyed);
    if (sources.some((entry) => overtaken.has(entry))) return;
    await transfer(sets, copy);
    await transfer(rest, copy);
    await transfer(maps, copy);
    if (sounds.length + large.length > 0) tellWritten();
    // A song that is open somewhere follows its file at once, and must find its recordings.
    await transfer(sounds, copy, LARGE_AT_ONCE);
    await transfer(songs, copy);
    await transfer(large, copy, LARGE_AT_ONCE);

    const waiting = planFor(surveyed.filter(mustWait)).copies.map(({ entry }) => entry);
    const due = new Set(await withoutHalfMoves(last, [...failures.keys(), ...doubtful, ...waiting]));
    for (const card of await homes.takenUp([...due], maps)) {
      due.delete(card);
      forget(card);
      overtaken.add(card);
    }
    await eraseSets([...due], erase);
    await homes.lookAfter(surveyed);

    // They may end the run, which must keep nothing else from being synced.
    await transfer(doubtful, copy, LARGE_AT_ONCE);
    dropCaseClashes(surveyed);
  }

  async function run(): Promise<void> {
    let times = new Map<string, number | undefined>();
    let stuck: Entry[] = [];
    for (let round = 1; ; round++) {
      overtaken = new Set();
      const entries = await survey();
      const written = writtenUnderFormerCase(entries);
      await phase('compare', written.length)(written, steps.takeOver);
      if (!written.some((entry) => overtaken.has(entry))) {
        const unsettled = round > ROUNDS ? [...written, ...stuck] : written;
        const halves = sets.waiting(entries).map(({ file }) => file);
        held = new Set([...unsettled, ...halves].map(nameOfSet));
        for (const file of halves) if (await dav.has?.(file.place!)) overtaken.add(file);
        const plan = await guardedPlan(entries.filter((entry) => !overtaken.has(entry)));
        for (const { key, local, remote } of entries) if (!local && !remote) records.delete(key);
        await carryOut(plan, entries);
      }
      if (failures.size > 0) throw failure();
      if (round <= ROUNDS) {
        if (overtaken.size === 0 && !homes.isUnsettled()) return;
        // What is still being written here, such as a recording, comes with a later run.
        stuck = [...overtaken].filter(({ key, local }) => !local || times.get(key) === local.stat.mtime);
        times = new Map([...overtaken].map(({ key, local }) => [key, local?.stat.mtime]));
        if (round === ROUNDS && stuck.length === 0) return;
        continue;
      }
      // It may have come to refuse what it accepted when it was tried out.
      server = undefined;
      const values = { n: stuck.length, path: stuck[0]!.key, remoteName: options.remoteName };
      throw new Error(tx('有 {n} 个文件还在变，或者和{remoteName}列出的对不上，下次再同步：{path}', values));
    }
  }

  try {
    await run().finally(tellWritten);
    steps.noteLosses();
  } catch (failure) {
    steps.noteLosses();
    // What was cut off by the stop has failures of its own.
    const reason = options.stopReason?.();
    const error = reason ? new Error(reason) : failure;
    const hasWorked = result.uploaded + result.changed.length + result.deletedRemote > 0;
    if (error instanceof MassDeleteError && !hasWorked) throw error;
    result.limited = hasWorked && statusOf(error) === 429;
    if (!result.limited) {
      await local.bases.flush();
      const left = state();
      // An older backup that is put back now has to be known as one.
      if (hasWorked && (await local.memory.write(left).catch(() => false))) memory = left.time;
      throw new SyncAbort(error, { ...left, memory }, result);
    }
  }
  const hasWorked = result.uploaded + result.changed.length + result.deletedRemote > 0;
  const reached = state();
  if ((hasWorked || !memory) && (await local.memory.write(reached))) memory = reached.time;
  await local.bases.flush(
    new Set([...Array.from(records.values(), ({ hash }) => hash), ...homes.versions(), ...sets.versions()]),
  );
  result.ms = now() - start;
  return { result, state: { ...reached, memory } };
}
