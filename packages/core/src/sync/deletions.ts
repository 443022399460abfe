import type { SyncGuard } from '../channels/index.ts';
import { tx } from '../i18n/index.ts';
import { baseName, parentOf, setOf } from '../library/index.ts';
import { sizeOf } from './failures.ts';
import { isCard, isSetFile } from './merge.ts';
import { within } from './namesakes.ts';
import { isShard } from './paths.ts';
import {
  annotatedMeanwhile,
  deletedCrosswise,
  type Entry,
  guardFor,
  outdated,
  type Plan,
  planFor,
  SIDES,
} from './plan.ts';
import { nameOfSet, type Round } from './round.ts';
import type { Run } from './run.ts';
import { MassDeleteError } from './state.ts';
import { LARGE, UNWANTED } from './versions.ts';

export const keptInPlace = () => tx('一边删掉或挪走了它，另一边却改过它：改过的留在原来的位置');
export const keptWhole = (set: string) =>
  `${set} — ${tx('一边删掉了这个集合，另一边却改过里面的内容：整个集合都留下了')}`;
const halfDeleted = (set: string) => `${set} — ${tx('另一边只删掉了这个集合的一部分：整个集合都留下了')}`;
/** A set stays or goes whole, and so does a source with what is written over it. */
async function settleDeletions(run: Run, entries: Entry[]): Promise<void> {
  const { sets, report, forget } = run;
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
  if (sources.length > 0 || hasKept) await run.checkpoints.save();
}

/** This device's version is to replace the later one of the server, also if the run is cut off before. */
function keepOwn({ records }: Run, entry: Entry): void {
  const { stat } = entry.remote!;
  entry.record = { hash: UNWANTED, size: -1, mtime: null, remote: stat.fresh ? null : stat };
  records.set(entry.key, entry.record);
  entry.local!.changed = true;
  entry.remote!.changed = false;
}

/** What has gone with sets that the user has just deleted here, and was asked about. It lies in the library's trash. */
async function deletedWithSets({ options: { local } }: Run, deletions: readonly Entry[]): Promise<Set<Entry>> {
  const found = new Set<Entry>();
  const inSets = deletions.filter(({ key, record }) => record && key.includes('/'));
  for (const [set, entries] of Map.groupBy(inSets, ({ key }) => setOf(key)))
    for (const files of await local.trashed(set)) {
      const there = entries.filter(({ key }) => files.has(within(key)));
      // Else it was another set of that name, or long ago.
      const isAsKnown = ({ key, record }: Entry) =>
        files.get(within(key))!.size === record!.size && files.get(within(key))!.mtime === record!.mtime;
      if (there.filter(isAsKnown).length * 2 > there.length) for (const entry of there) found.add(entry);
    }
  return found;
}

async function guardsFor(run: Run, entries: readonly Entry[], plan: Plan): Promise<SyncGuard[]> {
  const here = guardFor(entries, plan, 'local', run.known);
  let there = guardFor(entries, plan, 'remote', run.known);
  if (there && !run.known.isCopy) {
    const own = await deletedWithSets(run, plan.deletions.remote);
    const others = entries.filter((entry) => !own.has(entry));
    there = guardFor(others, planFor(others), 'remote');
  }
  return [here, there].filter((guard) => guard !== null);
}

/** What is to be done, unless the user has to be asked first. */
export async function guardedPlan(run: Run, round: Round, entries: Entry[]): Promise<Plan> {
  const { known, forget } = run;
  const { resolve, asked } = run.options;
  const ready = entries.filter((entry) => !round.mustWait(entry));
  const plan = planFor(entries);
  const guards = await guardsFor(run, entries, plan);
  const older = known.isCopy ? guards.find(({ replaced }) => replaced) : undefined;
  // Who wants deleted files back has not said that old versions are to replace newer ones, nor so many.
  if (older && resolve === 'restore' && (asked?.replaced ?? 0) < older.replaced!)
    throw new MassDeleteError(older, true);
  if (resolve === 'restore') {
    const sides = new Set(asked ? [asked, ...guards].map(({ where }) => where) : SIDES);
    for (const side of sides) plan.deletions[side].forEach(forget);
    for (const entry of older ? outdated(entries) : []) keepOwn(run, entry);
    known.isCopy = undefined;
    await settleDeletions(run, ready);
    // Else a run that is cut after half of the files would leave the rest to be deleted without a question.
    await run.checkpoints.save();
    return planFor(ready);
  }
  const open = guards.filter(
    ({ where, n }) => resolve !== 'delete' || (asked && (asked.where !== where || asked.n < n)),
  );
  if (open.length > 0 && open.length === guards.length) throw new MassDeleteError(open[0]!, known.isCopy);
  if (open.length === 0) known.isCopy = undefined;
  await settleDeletions(run, ready);
  const settled = planFor(ready);
  for (const { where } of open) settled.deletions[where] = [];
  return settled;
}

/** A deletion may be the half of a move whose other half has failed. Then the content or the name is the same. */
export async function withoutHalfMoves(
  { options: { local }, failures }: Run,
  deletions: Entry[],
  unfinished: Entry[],
): Promise<Entry[]> {
  const signs = new Set<unknown>();
  for (const one of deletions.length > 0 ? unfinished : []) {
    const size = sizeOf(one);
    if (!isSetFile(one.key)) signs.add(baseName(one.key));
    signs.add(one.local?.changed && size <= LARGE ? await local.hash(one.local.path) : size);
  }
  // There the text of a card that was merged into another is nowhere else yet.
  const unsent = new Set(failures.isFull() ? unfinished.map(({ key }) => setOf(key)) : []);
  const isHalf = (entry: Entry) =>
    [baseName(entry.key), sizeOf(entry), entry.record?.hash].some((sign) => signs.has(sign)) ||
    (isCard(entry.key) && unsent.has(setOf(entry.key)));
  const halves = deletions.filter(isHalf);
  // Every set has a file of that name, which goes with the others.
  const isOfHalf = ({ key }: Entry) =>
    isSetFile(key) && halves.some((half) => half.key.startsWith(`${parentOf(key)}/`));
  return deletions.filter((entry) => !halves.includes(entry) && !isOfHalf(entry));
}

/** Of sets that go whole, those that the user has written in since the run has looked at them stay for the next round. */
async function writtenSince({ options: { local } }: Run, deletions: readonly Entry[]): Promise<Set<string>> {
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
export async function eraseSets(
  run: Run,
  round: Round,
  deletions: Entry[],
  erase: (entry: Entry) => Promise<void>,
): Promise<void> {
  const { failures, sets } = run;
  const deleting = round.phase('delete', deletions.length);
  const namesOf = (entries: readonly Entry[]) =>
    new Set(entries.filter((entry) => failures.has(entry) || round.overtaken.has(entry)).map(nameOfSet));
  async function eraseFiles(files: readonly Entry[]): Promise<void> {
    if (files.length === 0) return;
    files.forEach(sets.noteDeleted);
    // Without it a run that is cut off would leave the rest of the set to be taken for new.
    await run.checkpoints.save();
    await deleting(files, erase);
  }
  const written = await writtenSince(run, deletions);
  for (const entry of deletions) if (written.has(nameOfSet(entry))) round.overtaken.add(entry);
  const due = deletions.filter((entry) => !round.overtaken.has(entry));
  const files = due.filter(({ key }) => isSetFile(key));
  const there = files.filter(({ remote }) => remote);
  await eraseFiles(there);
  const stuck = namesOf(there);
  const contents = due.filter((entry) => !isSetFile(entry.key) && !stuck.has(nameOfSet(entry)));
  await deleting(contents, erase);
  const here = files.filter((entry) => entry.local);
  const left = namesOf(contents).union(await writtenSince(run, here));
  for (const file of here) if (left.has(nameOfSet(file))) round.overtaken.add(file);
  await eraseFiles(here.filter((file) => !round.overtaken.has(file)));
}
