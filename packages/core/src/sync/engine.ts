/*
 * Carries out one sync run between the local library and the remote side, from reading the kept
 * state to handing back what was reached. A run limited to some folders is tried first, and a
 * whole run takes over with its result so far when that can't settle them. Either kind builds one
 * `Run` whose records, result and known facts are shared by its helpers, then repeats rounds of
 * survey, comparison, plan and work. Steps change the records as they go, so a snapshot taken at
 * any moment, even after a failure, tells the next run where to begin.
 */
import { tx } from '../i18n/index.ts';
import { parentOf } from '../library/index.ts';
import { startingState } from './adopt.ts';
import { carryOut } from './carry-out.ts';
import { createCheckpoints } from './checkpoints.ts';
import { setDeletions } from './deleted-sets.ts';
import { guardedPlan } from './deletions.ts';
import { createFailures } from './failures.ts';
import { fileSteps } from './files.ts';
import { cardHomes } from './homes.ts';
import type { Reached } from './kept-state.ts';
import { isSetFile } from './merge.ts';
import { movedNames } from './moved-names.ts';
import { sourceOrigins } from './namesakes.ts';
import { lacksCards, mayBeNew, NeedsWholeRun, withConflicts } from './part.ts';
import { inText, isConflictCopy, keyOf, topOf } from './paths.ts';
import { type Entry, SIDES, unusableName, writtenUnderFormerCase } from './plan.ts';
import { statusOf } from './remote.ts';
import { sourceRenames } from './renames.ts';
import { nameOfSet, startRound } from './round.ts';
import { followedRules } from './rules.ts';
import type { Run, RunOptions, SyncOptions } from './run.ts';
import { sourceDates } from './source-dates.ts';
import { MassDeleteError, SyncAbort, type SyncResult, type SyncState } from './state.ts';
import { survey } from './survey.ts';

/** How often a run lists both sides while files keep changing under its hands, before it goes on without them. */
const ROUNDS = 3;
/**
 * In milliseconds, as the clock is `Date.now` unless the options bring another.
 */
const TELL_EVERY = 1000;

/**
 * A function and not a shared constant, since a run adds to the counts and lists of its result in
 * place.
 */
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

interface Outcome {
  result: SyncResult;
  /** What the next run must know. */
  reached: Reached;
}

/** One run. Fails with `MassDeleteError` before it has changed anything, and in any other case with `SyncAbort`. */
export async function syncOnce({ only, ...options }: SyncOptions): Promise<Outcome> {
  const { states } = options;
  const part = only && (await syncPart(options, only));
  // Unsettled, its result is passed on below, so the whole run goes on counting from there and its
  // `hasWorked` includes what the part did.
  if (part?.isSettled) return part;
  const result = part?.result ?? noResult();
  let state: SyncState;
  let isAdopted: boolean;
  try {
    // Must come before the read: the whole run has to start from what the part already did, or it
    // would compare against records that are out of date.
    if (part) await states.save(part.reached);
    const kept = await states.read();
    state = await startingState({ ...options, state: kept });
    // Told by identity: `startingState` hands back the very object it was given when there was
    // nothing to adopt.
    isAdopted = state !== kept;
  } catch (error) {
    throw new SyncAbort(error, result, part?.reached);
  }
  return syncFrom({ ...options, state, isAdopted }, result);
}

/** A run over some folders, of which alone the state is read. Where it can't settle them, it leaves them to a whole one. */
async function syncPart(
  options: SyncOptions,
  only: readonly string[],
): Promise<(Outcome & { isSettled: boolean }) | undefined> {
  const { local, dav, states, resolve } = options;
  const folders = withConflicts(only);
  const state = await states.read(folders).catch((error) => {
    throw new SyncAbort(error, noResult());
  });
  const isPlain = state.memory && !state.isCopy && !state.halves && !resolve && !mayBeNew(state, only);
  // Any answer from the library's memory calls for a whole run, while a read that fails counts as
  // no answer and lets the part go on.
  if (!dav.walkIn || !isPlain || (await local.memory.read(state.memory).catch(() => null))) return undefined;
  async function readKnown(): Promise<SyncState['files']> {
    const { files } = await states.read();
    const looked = new Set(folders.map(keyOf));
    // The looked-at folders are left out here, as `state.files` has their records already.
    const others = Object.entries(files).filter(([path]) => !looked.has(topOf(path)));
    return { ...Object.fromEntries(others), ...state.files };
  }
  /** Hardly a run needs it, and one that does may ask for each of its files. */
  let all: ReturnType<typeof readKnown> | undefined;
  // Keeps the promise and not its value, so callers that ask at the same time share one read.
  const known = () => (all ??= readKnown());
  try {
    const outcome = await syncFrom({ ...options, state, known, only: folders });
    const { result } = outcome;
    return { ...outcome, isSettled: result.limited || !(await lacksCards(local, result.changed)) };
  } catch (error) {
    // Nothing is lost by dropping the outcome: `syncFrom` lets this error through bare only while
    // no work was done. The whole run then judges the deletions over all folders.
    if (error instanceof MassDeleteError) return undefined;
    if (!(error instanceof SyncAbort && error.cause instanceof NeedsWholeRun)) throw error;
    return { result: error.result, reached: error.reached!, isSettled: false };
  }
}

/**
 * Wires the helpers of a run around the same `records`, `result` and `known`. All three are
 * changed in place, so a helper must not be given a copy.
 */
function startRun(
  options: RunOptions,
  now: () => number,
  start: number,
  result: SyncResult,
): Run & { state(): SyncState; noteReached(reached: SyncState, isWhole?: boolean): Promise<boolean> } {
  const { local, states, state: before, only: folders } = options;
  let { isAdopted } = options;
  const records = new Map(Object.entries(before.files).map(([path, record]) => [keyOf(path), record]));
  const { server, isCopy, copied, hasDiverged, isAhead, memory } = before;
  const known: Run['known'] = { server, isCopy, copied, hasDiverged, isAhead, memory };
  const failures = createFailures(before.refused);
  const names = movedNames(before.renamed);
  // `keep` and `state` can be named before they are written because function declarations are
  // hoisted, but they use constants set further down. No checkpoint may therefore be taken until
  // this function has returned.
  const checkpoints = createCheckpoints({ local, keep, reached: state, now }, start);
  const origins = sourceOrigins(before.origins, { ...options, records, result, checkpoint: checkpoints.save });
  const sets = setDeletions(before.halves, now);
  const homes = cardHomes(before.homeless, { local, result, now, wasDeleted: sets.isKept });
  const { withOwnNames } = names;
  const dates = sourceDates(records);
  const steps = fileSteps(
    { ...options, ...origins, known: options.known ?? (async () => before.files), withOwnNames, dates, now },
    records,
    result,
  );
  const rules = followedRules(options.dav);
  const renames = sourceRenames(names, { ...origins, ...steps, local, records });

  // Builds the state from the live records at the moment of the call. Later changes to the map
  // don't reach a snapshot already taken, so call it again after more work.
  function state(): SyncState {
    const refused = [...failures.refused];
    return {
      files: Object.fromEntries(records),
      time: now(),
      memory: known.memory,
      ...(known.isCopy && { isCopy, copied, hasDiverged }),
      ...(known.isAhead && { isAhead: known.isAhead }),
      ...(known.server && { server: known.server }),
      ...(refused.length > 0 && { refused }),
      origins: origins.state(),
      homeless: homes.state(),
      halves: sets.state(),
      renamed: names.state(),
    };
  }

  // Memory and `isAhead` come from `known` at the time of saving, not from the snapshot: `keep`
  // may save the same snapshot twice with a different memory in between.
  const save = (reached: SyncState): Promise<void> =>
    states.save({ state: { ...reached, memory: known.memory, isAhead: known.isAhead }, folders });

  /**
   * Leaves the time in the library folder, and the whole state at the end of a run: a backup with an older one must not
   * pass for this folder, or what it lacks would pass for deleted. False when it could not.
   */
  async function noteReached({ isAhead: _, ...reached }: SyncState, isWhole = false): Promise<boolean> {
    // Set before anything is written, so that a run cut off in between leaves the state marked.
    // Only a whole write that succeeds clears it; writing the date alone doesn't.
    known.isAhead = true;
    // What was kept before would take a backup that has a later time for this folder.
    if (isAdopted) await save(reached);
    isAdopted = false;
    const isWritten = await (isWhole ? local.memory.write(reached) : local.memory.date(reached.time!, known.memory));
    if (isWritten) known.memory = reached.time;
    if (isWritten && isWhole) known.isAhead = undefined;
    return isWritten;
  }

  async function keep(reached: SyncState): Promise<void> {
    if (await noteReached(reached)) return save(reached);
    // A full disk has room for that. What lies there goes last: it may be all that tells of a restored backup.
    const former = known.memory;
    known.memory = undefined;
    await save(reached);
    if (await local.memory.forget()) return;
    known.memory = former;
    await save(reached);
  }

  let told = result.changed.length;
  let nextTelling = start + TELL_EVERY;
  return {
    ...{
      options,
      now,
      records,
      result,
      known,
      failures,
      checkpoints,
      origins,
      sets,
      homes,
      steps,
      rules,
      renames,
      dates,
      state,
      noteReached,
    },
    // With `isDue` it stays silent until a second has passed since the last telling: told at 6200,
    // it speaks again from 7200 on. Without it, what is left is told at once. `told` marks how far
    // the list was passed on, so no stretch of it is told twice, and a set file brings its folder
    // along.
    tellWritten(isDue = false) {
      if (isDue && now() < nextTelling) return;
      const paths = result.changed.slice(told);
      told = result.changed.length;
      nextTelling = now() + TELL_EVERY;
      if (paths.length > 0) options.onWritten?.([...new Set([...paths, ...paths.filter(isSetFile).map(parentOf)])]);
    },
    report(line) {
      if (!result.conflicts.includes(line)) result.conflicts.push(line);
    },
    forget(entry) {
      // Comes first, while the entry still has its record. Only an entry missing on at least one
      // side is handed to `homes`.
      if (entry.record && !(entry.local && entry.remote)) homes.keep(entry);
      records.delete(entry.key);
      origins.forget(entry);
      delete entry.record;
      // With the record gone there is nothing to compare with, so each side still there counts as
      // changed.
      for (const side of SIDES) if (entry[side]) entry[side].changed = true;
    },
  };
}

/** Looks and works until nothing changes under its hands any more. */
async function runRounds(run: Run): Promise<void> {
  const { options, records, known, failures, sets, homes, steps, rules } = run;
  let times = new Map<string, number | undefined>();
  let stuck: Entry[] = [];
  // Rounds 1 to 3 look again at what was overtaken. Round 4 comes only if something was still
  // stuck after the third: it holds those sets back, does the rest of the work, and ends in the
  // error below.
  for (let number = 1; ; number++) {
    const round = startRound(run);
    const { overtaken, held } = round;
    const entries = await survey(run, round);
    const written = writtenUnderFormerCase(entries);
    await round.phase('compare', written.length)(written, steps.takeOver);
    if (!round.hasLost(written)) {
      const unsettled = number > ROUNDS ? [...written, ...stuck] : written;
      const halves = sets.waiting(entries).map(({ file }) => file);
      const doubtful = sets.doubtful(entries);
      await round.phase('compare', doubtful.length)(doubtful, steps.requireThere);
      const unclear = doubtful.filter((file) => overtaken.has(file) || failures.has(file));
      // Held by the name of its set, so one unsettled file keeps back what belongs with it.
      for (const entry of [...unsettled, ...halves, ...unclear]) held.add(nameOfSet(entry));
      // Has to be done before the plan, whose filter leaves out overtaken entries. One found on
      // the server after all thus waits for another round.
      for (const file of halves) if (await options.dav.has?.(file.place!)) overtaken.add(file);
      const plan = await guardedPlan(
        run,
        round,
        entries.filter((entry) => !overtaken.has(entry)),
      );
      for (const { key, local, remote } of entries) if (!local && !remote) records.delete(key);
      await rules.tell();
      await carryOut(run, round, plan, entries);
    }
    for (const path of failures.unusable()) if (!isConflictCopy(path)) run.report(unusableName(path));
    failures.throwFirst();
    if (number <= ROUNDS) {
      // Stuck is what has no local file, or kept its local time since the round before. A file
      // with time 100 in round 2 and 200 in round 3 is still being written, so it isn't stuck and
      // doesn't make the run fail.
      if (overtaken.size === 0 && !homes.isUnsettled()) return;
      // What is still being written here, such as a recording, comes with a later run.
      stuck = [...overtaken].filter(({ key, local }) => !local || times.get(key) === local.stat.mtime);
      times = new Map([...overtaken].map(({ key, local }) => [key, local?.stat.mtime]));
      if (number === ROUNDS && stuck.length === 0) return;
      continue;
    }
    // It may have come to refuse what it accepted when it was tried out.
    known.server = undefined;
    // There is a first one: round 3 returns when nothing is stuck, and `stuck` isn't set again
    // after it.
    const values = { n: stuck.length, path: inText(stuck[0]!.key), remoteName: options.remoteName };
    throw new Error(tx('有 {n} 个文件还在变，或者和{remoteName}列出的对不上，下次再同步：{path}', values));
  }
}

async function syncFrom(options: RunOptions, result = noResult()): Promise<Outcome> {
  const { local, dav, only, now = Date.now } = options;
  const start = now();
  const run = startRun(options, now, start, result);
  const { records, known, checkpoints, sets, homes, steps, state, noteReached } = run;

  // Reads `known` when called, so it shows what `noteReached` did even after the snapshot was
  // taken.
  const reachedBy = (state: SyncState): Reached => ({
    state: { ...state, memory: known.memory, isAhead: known.isAhead },
    folders: only,
  });

  try {
    // `finally` passes no argument, so the last paths are told without waiting for the second to
    // pass, also when the rounds fail.
    await runRounds(run).finally(run.tellWritten);
    await dav.traits?.();
    steps.noteLosses();
  } catch (failure) {
    // Nothing of a run goes on after it.
    await dav.traits?.().catch(() => {});
    steps.noteLosses();
    // What was cut off by the stop has failures of its own.
    const reason = options.stopReason?.();
    // A reason to stop outranks the failure, and then also decides whether the run counts as
    // limited.
    const error = reason ? new Error(reason) : failure;
    const hasWorked = result.uploaded + result.changed.length + result.deletedRemote > 0;
    if (error instanceof MassDeleteError && !hasWorked) throw error;
    // A 429 after some work isn't thrown: the run ends below like a good one, with its state noted
    // and `limited` set. Without any work done, the same answer ends in `SyncAbort`.
    result.limited = hasWorked && statusOf(error) === 429;
    if (!result.limited) {
      await local.bases.flush();
      const left = state();
      if (hasWorked && !(await noteReached(left, !only).catch(() => false))) await checkpoints.save().catch(() => {});
      throw new SyncAbort(error, result, reachedBy(left));
    }
  }
  const hasWorked = result.uploaded + result.changed.length + result.deletedRemote > 0;
  const reached = state();
  // An idle run writes nothing, unless the library has no time noted yet or is still ahead. A run
  // over some folders leaves only the time, so `isAhead` stays set and the next whole run writes
  // the full state even if it finds nothing to do.
  if (hasWorked || !known.memory || known.isAhead) {
    if (!(await noteReached(reached, !only))) await checkpoints.save();
  }
  // A run over some folders has the records of those alone and can't list each version still in
  // use, so it passes no list.
  await local.bases.flush(
    only
      ? undefined
      : new Set([...Array.from(records.values(), ({ hash }) => hash), ...homes.versions(), ...sets.versions()]),
  );
  result.ms = now() - start;
  return { result, reached: reachedBy(reached) };
}
