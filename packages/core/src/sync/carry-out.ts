import { tx } from '../i18n/index.ts';
import { annotationPath, parentOf } from '../library/index.ts';
import { crossedCards } from './crossed-cards.ts';
import { followCrossedSources } from './crossed-sources.ts';
import { eraseSets, keptInPlace, withoutHalfMoves } from './deletions.ts';
import { isNoRoom, sizeOf } from './failures.ts';
import { isMap, isSetFile } from './merge.ts';
import { isSource } from './namesakes.ts';
import { isShard, isSong } from './paths.ts';
import { type Entry, inTheWay, type Plan, planFor, SIDES } from './plan.ts';
import { nameOfSet, type Round } from './round.ts';
import type { Run } from './run.ts';
import { LARGE } from './versions.ts';

/** Few at a time, so that a run that is cut has finished some of them. */
const LARGE_AT_ONCE = 3;
const FOLDERS_AT_ONCE = 8;

/** A new file that is refused as existing, beside one whose name differs only in case. */
function dropCaseClashes({ report }: Run, round: Round, entries: readonly Entry[]): void {
  if (round.overtaken.size === 0) return;
  const namesakes = Map.groupBy(entries, ({ key }) => key.toLowerCase());
  for (const entry of round.overtaken) {
    const twins = namesakes.get(entry.key.toLowerCase())!.filter((twin) => twin.local || twin.remote);
    if (twins.length < 2 || (entry.local && entry.remote)) continue;
    round.overtaken.delete(entry);
    report(`${entry.key} — ${tx('有个文件的名字和它只差大小写，没法都放下，它没有同步：给其中一个改名，就会同步')}`);
  }
}

/** A disk makes one file after another in a folder, but does so in several folders at once. */
function acrossFolders(entries: readonly Entry[]): Entry[] {
  const folders = [...Map.groupBy(entries, ({ key }) => parentOf(key)).values()];
  const mixed: Entry[] = [];
  for (let first = 0; first < folders.length; first += FOLDERS_AT_ONCE) {
    const together = folders.slice(first, first + FOLDERS_AT_ONCE);
    const longest = Math.max(...together.map(({ length }) => length));
    for (let at = 0; at < longest; at++) mixed.push(...together.flatMap((folder) => folder[at] ?? []));
  }
  return mixed;
}

/** Does what was planned, in an order in which a cut at any moment leaves something whole. */
export async function carryOut(run: Run, round: Round, plan: Plan, surveyed: Entry[]): Promise<void> {
  const { failures, origins, homes, steps, renames, dates, report, forget } = run;
  const { refused } = failures;
  // Cards must neither be sent nor fetched while the two sides mean different sources by one name.
  renames.survey(surveyed);
  dates.survey(surveyed);
  const setFiles = surveyed.filter((entry) => isSetFile(entry.key) && !round.held.has(nameOfSet(entry)));
  await round.phase('compare', setFiles.length)(setFiles, renames.compareNames);
  if (round.hasLost(setFiles)) return;
  const edited = renames.editedThere();
  await round.phase('compare', edited.length)(edited, steps.takeOver);
  if (round.hasLost(edited)) return;
  const renamed = renames.theirs();
  await round.phase('compare', renamed.length)(renamed, renames.follow, 1);
  if (round.hasLost(renamed)) return;
  const namesakes = plan.copies.map(({ entry }) => entry).filter(origins.isInTheWay);
  await round.phase('compare', namesakes.length)(namesakes, origins.makeRoom, 1);
  if (round.hasLost(namesakes)) return;
  const crossed = crossedCards(run, round, plan, surveyed);
  await round.phase('compare', crossed.written.length)(crossed.written, crossed.follow);
  if (round.hasLost(crossed.written)) return;
  const copies = plan.copies.filter(({ entry }) => !failures.has(entry));
  await origins.noteOwn(copies.map(({ entry }) => entry));
  await homes.lookBefore(plan);

  const first = new Set(SIDES.flatMap((side) => [...inTheWay(plan, side)]));
  const last = [...plan.deletions.local, ...plan.deletions.remote].filter((entry) => !first.has(entry));
  const erase = (entry: Entry) =>
    entry.local ? steps.deleteLocal(entry, first.has(entry)) : steps.deleteRemote(entry, first.has(entry));
  await round.phase('delete', first.size)([...first], erase);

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
  refused.clear();
  for (const { key } of doubtful) refused.add(key);
  const transfer = round.phase('transfer', actions.size);
  const withWriting = (entry: Entry) => [entry, writings.get(entry)].filter((one) => one !== undefined);
  async function copy(entry: Entry): Promise<void> {
    const { key, record, local, remote } = entry;
    const action = actions.get(entry)!;
    if (action === 'upload' && failures.isTooLargeNow(entry)) return failures.noteFull(withWriting(entry));
    const isKept = record && !(local && remote) && !isShard(key);
    if (isKept) homes.keep(entry);
    try {
      await steps[action](entry);
    } catch (error) {
      if (!isNoRoom(error)) throw error;
      if (sizeOf(entry) > LARGE) refused.add(key);
      return failures.noteFull(withWriting(entry), error);
    }
    refused.delete(key);
    const writing = writings.get(entry);
    if (writing) await transfer([writing], copy);
    if (isKept) report(`${key} — ${keptInPlace()}`);
  }
  await transfer(sources, copy);
  dropCaseClashes(run, round, surveyed);
  if (round.hasLost(sources)) return;
  await transfer(sets, copy);
  await transfer(acrossFolders(rest), copy);
  await transfer(maps, copy);
  if (sounds.length + large.length > 0) run.tellWritten();
  // A song that is open somewhere follows its file at once, and must find its recordings.
  await transfer(sounds, copy, LARGE_AT_ONCE);
  await transfer(songs, copy);
  await transfer(large, copy, LARGE_AT_ONCE);

  const waiting = planFor(surveyed.filter(round.mustWait)).copies.map(({ entry }) => entry);
  const due = new Set(await withoutHalfMoves(run, last, [...failures.entries(), ...doubtful, ...waiting]));
  for (const card of await homes.takenUp([...due], maps)) {
    due.delete(card);
    forget(card);
    round.overtaken.add(card);
  }
  await followCrossedSources(run, round, due, surveyed);
  await eraseSets(run, round, [...due], erase);
  await homes.lookAfter(surveyed);

  // They may end the run, which must keep nothing else from being synced.
  await transfer(doubtful, copy, LARGE_AT_ONCE);
  dropCaseClashes(run, round, surveyed);
}
