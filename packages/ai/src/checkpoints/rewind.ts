import type { ChangedFile } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { changedFiles, type FileState, hashOf, type Journal, type Records, type TurnRecord } from './records.ts';

/** By path, what the file held before the first of the turns, and the place of that turn among all. */
type Origins = Map<string, { state: FileState; at: number }>;

const MISSING = hashOf({ content: null });

const pick = <T>(all: Record<string, T>, keeps: (name: string) => boolean): Record<string, T> =>
  Object.fromEntries(Object.entries(all).filter(([name]) => keeps(name)));

async function originsOf({ recordOf }: Records, sid: string, turns: string[], all: string[]): Promise<Origins> {
  const origins: Origins = new Map();
  for (const turn of turns.toSorted((a, b) => all.indexOf(a) - all.indexOf(b))) {
    for (const [path, state] of Object.entries(await recordOf(sid, turn)))
      if (!origins.has(path)) origins.set(path, { state, at: all.indexOf(turn) });
  }
  return origins;
}

/** The files that would lose somebody else's changes too, were these turns undone. */
export async function editedByOthers(records: Records, sid: string, turns: string[]): Promise<string[]> {
  const { turns: all, files } = await records.journalOf(sid);
  const paths: string[] = [];
  for (const [path, { state, at }] of await originsOf(records, sid, turns, all)) {
    const { left, found = [], foundAgain = [] } = files[path] ?? {};
    const isFound = found.some((turn) => all.indexOf(turn) > at) || foundAgain.some((turn) => all.indexOf(turn) >= at);
    const present = await records.ports.readFile(path).then(hashOf, () => '');
    // Who brings a missing file back takes nothing away.
    if (present !== MISSING && present !== hashOf(state) && (isFound || present !== left)) paths.push(path);
  }
  return paths;
}

const notRestored = (failures: string[]) => new Error(tx('这些文件没能恢复：{files}', { files: failures.join(', ') }));

async function writeAll(
  { ports }: Records,
  files: Iterable<[string, FileState]>,
  failures: string[] = [],
): Promise<void> {
  for (const [path, state] of files)
    await ports.writeFile(path, state).catch((error: Error) => failures.push(`${path} (${error.message})`));
  if (failures.length > 0) throw notRestored(failures);
}

/** What files hold now; for those that a rewind which broke off has restored already, what they held before it. */
async function presentStates(records: Records, sid: string, paths: Iterable<string>, failures: string[]) {
  const former = await records.undoOf(sid);
  const taken = await Promise.all(
    Object.entries(former?.records ?? {}).map(async ([turn, record]) => {
      const remaining = await records.recordOf(sid, turn);
      return Object.keys(record).some((path) => Object.hasOwn(remaining, path));
    }),
  );
  const states: TurnRecord = {};
  for (const path of paths) {
    try {
      const state = await records.ports.readFile(path);
      const isRestored = taken.includes(true) && former?.left[path] === hashOf(state);
      states[path] = isRestored ? former.files[path]! : state;
    } catch (error) {
      failures.push(`${path} (${(error as Error).message})`);
    }
  }
  return states;
}

/** By turn, what is past once these turns are undone. */
async function pastRecords(records: Records, sid: string, turns: string[], all: string[], origins: Origins) {
  const past: Record<string, TurnRecord> = {};
  for (const turn of new Set([...turns, ...all])) {
    // What a later turn found in such a file is gone with the change that had made it.
    const isPast = (path: string) =>
      origins.has(path) && (turns.includes(turn) || origins.get(path)!.at < all.indexOf(turn));
    const taken = pick(await records.recordOf(sid, turn), isPast);
    if (Object.keys(taken).length > 0) past[turn] = taken;
  }
  return past;
}

/** The journal as if the turns from these origins on had never touched their files. */
function journalWithout({ turns: all, files }: Journal, origins: Origins): Journal {
  const traces = [...origins].map(([path, { state, at }]) => {
    const { found = [], foundAgain = [], leftBy } = files[path] ?? {};
    const isEarlier = (turn: string) => all.indexOf(turn) < at;
    return [
      path,
      {
        left: hashOf(state),
        found: found.filter((turn) => turn === all[at] || isEarlier(turn)),
        foundAgain: foundAgain.filter(isEarlier),
        leftBy,
      },
    ] as const;
  });
  return { turns: all, files: { ...files, ...Object.fromEntries(traces) } };
}

export async function rewind(records: Records, sid: string, turns: string[], also: string[]): Promise<ChangedFile[]> {
  const { ports, recordOf, replace } = records;
  const journal = await records.journalOf(sid);
  const { turns: all } = journal;
  const spared = new Set(await editedByOthers(records, sid, turns)).difference(new Set(also));
  const found = [...(await originsOf(records, sid, turns, all))].filter(([path]) => !spared.has(path));
  const failures: string[] = [];
  const present = await presentStates(records, sid, new Map(found).keys(), failures);
  const origins: Origins = new Map(found.filter(([path]) => Object.hasOwn(present, path)));
  const before = Array.from(origins, ([path, { state }]): [string, FileState] => [path, state]);

  const past = await pastRecords(records, sid, turns, all, origins);
  const left = Object.fromEntries(before.map(([path, state]) => [path, hashOf(state)]));
  // On a full disk this fails before anything has changed.
  if (origins.size > 0) await ports.saveUndo(sid, { files: present, left, records: past, journal });

  // The records stay when one fails, so that the user can remove the obstacle and rewind again.
  await writeAll(records, before, failures);
  // The latest first: after a crash, the same rewind must still find the oldest state.
  for (const turn of [...turns.filter((turn) => !all.includes(turn)), ...all].reverse()) {
    const taken = past[turn];
    if (!taken) continue;
    const kept = pick(await recordOf(sid, turn), (path) => !Object.hasOwn(taken, path));
    await replace(sid, turn, kept).catch(() => {});
  }
  await ports.saveJournal(sid, journalWithout(journal, origins)).catch(() => {});
  return changedFiles(before);
}

/** When it breaks off, it can be done again. */
export async function undoRewind(records: Records, sid: string): Promise<ChangedFile[]> {
  const { ports, recordOf, replace } = records;
  const undo = await records.undoOf(sid);
  if (!undo) throw new Error(tx('撤销点已经不存在了'));
  const files = Object.entries(undo.files);
  const changed: string[] = [];
  for (const [path, state] of files) {
    const present = await ports.readFile(path).then(hashOf, () => '');
    if (present !== undo.left[path] && present !== hashOf(state)) changed.push(path);
  }
  if (changed.length > 0)
    throw new Error(tx('这些文件在还原之后又变了，所以没有撤销：{files}', { files: changed.join(', ') }));
  await writeAll(records, files);
  for (const [turn, taken] of Object.entries(undo.records))
    await replace(sid, turn, { ...taken, ...(await recordOf(sid, turn)) });
  const now = await records.journalOf(sid);
  const { turns, files: traces } = undo.journal;
  await ports.saveJournal(sid, {
    turns: [...new Set([...turns, ...now.turns])],
    files: { ...now.files, ...pick(traces, (path) => Object.hasOwn(undo.files, path)) },
  });
  await ports.saveUndo(sid, null);
  return changedFiles(files);
}

/** Those that the latest rewind has restored, while the conversation has hardly gone on since. */
export async function undoable(records: Records, sid: string): Promise<ChangedFile[]> {
  const undo = await records.undoOf(sid);
  const since = undo ? (await records.journalOf(sid)).turns.filter((turn) => !undo.journal.turns.includes(turn)) : [];
  return undo && since.length < 2 ? changedFiles(Object.entries(undo.files)) : [];
}

/** The files that are not as these turns, oldest first, have left them. */
export async function differing({ ports, journalOf }: Records, sid: string, turns: string[]): Promise<string[]> {
  const { files } = await journalOf(sid);
  const paths: string[] = [];
  for (const [path, { leftBy = {} }] of Object.entries(files)) {
    const last = turns.findLast((turn) => Object.hasOwn(leftBy, turn));
    if (last !== undefined && (await ports.readFile(path).then(hashOf, () => '')) !== leftBy[last]) paths.push(path);
  }
  return paths;
}
