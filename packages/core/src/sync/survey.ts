import { SET_FILE, setMetaToJson } from '../formats/index.ts';
import { joinPath, setOf } from '../library/index.ts';
import { keptWhole } from './deletions.ts';
import { isSetFile } from './merge.ts';
import { within } from './namesakes.ts';
import { NeedsWholeRun } from './part.ts';
import { keyOf } from './paths.ts';
import {
  diverged,
  type Entry,
  followCase,
  followClock,
  isEmptied,
  joinTrees,
  replacedSides,
  unusableName,
} from './plan.ts';
import type { Round } from './round.ts';
import { RULES_FOLDER } from './rules.ts';
import { type Run, requireWanted } from './run.ts';
import { UNWANTED } from './versions.ts';

/** Where this disk takes both for one, a set gets the letters under which another device has begun or renamed it. */
async function respellSets(run: Run, entries: readonly Entry[]): Promise<boolean> {
  const { records, result } = run;
  const { local } = run.options;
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
  if (isRespelled) await run.checkpoints.save();
  return isRespelled;
}

/** All files of both sides, and what is known of how they came to differ. */
export async function survey(run: Run, round: Round): Promise<Entry[]> {
  const { records, result, known, sets, homes, origins, steps, rules, report, forget } = run;
  const { local, dav, onProgress, only } = run.options;
  function listing(done: number): void {
    requireWanted(run);
    onProgress?.({ phase: 'scan', done, total: 0 });
  }
  const walkHere = () => local.walk(only);
  const here = await walkHere();
  await dav.probe?.(known.server);
  const keepTraits = (traits: typeof known.server) => {
    known.server = traits;
  };
  // The run fails with it at its end, if no write has done so before.
  dav.traits?.().then(keepTraits, () => {});
  const there = await (only ? dav.walkIn!([...only, RULES_FOLDER], listing) : dav.walk(listing));
  rules.requireKnown(there);
  const found = joinTrees(here, there, records);
  run.checkpoints.begin();
  if (only && found.entries.some(({ record, local, remote }) => record && !(local && remote)))
    throw new NeedsWholeRun();
  const isRespelled = await respellSets(run, found.entries);
  const { entries, unusable } = isRespelled ? joinTrees(await walkHere(), there, records) : found;
  followCase(entries, records);
  followClock(entries, records);
  const own = known.isCopy && known.hasDiverged ? diverged(entries) : [];
  await round.phase('compare', own.length)(own, steps.takeForAgreed);
  // Who deletes a version that was to replace the server's has not seen that one.
  for (const entry of entries) if (entry.record?.hash === UNWANTED && !entry.local) forget(entry);
  // Nor has who deletes the other side's version seen the one that is only here.
  for (const entry of entries) if (entry.record?.isOnlyHere && !entry.remote) forget(entry);
  await origins.survey(entries);
  for (const path of unusable) report(unusableName(path));
  // Before the comparison, whose checkpoints remove the signs of it.
  const replaced = replacedSides(entries, only ? 0 : undefined);
  if (only && replaced.length > 0) throw new NeedsWholeRun();
  for (const entry of entries)
    if (replaced.some((side) => entry[side]?.stat.size !== entry.record?.size)) forget(entry);
  const doubtful = entries.filter(({ record, local, remote }) => record && (local?.changed || remote?.changed));
  await round.phase('compare', doubtful.length)(doubtful, async (entry) => {
    if (!entry.remote?.changed || !run.failures.refused.has(entry.key)) await steps.compare(entry);
    if (replaced.some((side) => entry[side]?.changed)) forget(entry);
  });
  for (const entry of entries.filter(isEmptied)) {
    entry.local!.changed = false;
    if (entry.remote) entry.remote.changed = true;
    if (!entry.record) entry.isVersion = true;
  }
  // Whether a card has a place only all maps can tell.
  if (only) return entries;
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
