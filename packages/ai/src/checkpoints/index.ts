import type { ChangedFile } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { hashText } from '../messages/index.ts';

export interface FileState {
  /** The bytes as base64, or null for a file that does not exist. */
  content: string | null;
  /** Its permissions. Records of former versions have none. */
  mode?: number;
}
/** Absolute path to what the file held before the turn first changed it. */
export type TurnRecord = Record<string, FileState>;

/** A larger file is changed without a way back. */
export const MAX_CHECKPOINT_BYTES = 20_000_000;
/** Records hold whole files, so only the latest stay in memory. */
const CACHED_RECORDS = 16;

/** What became of a conversation's files over time, whichever branch it was on. */
export interface Journal {
  /** Those that changed files, oldest first. */
  turns: string[];
  /** By path. */
  files: Record<string, Trace>;
}

interface Trace {
  /** Hash of what the conversation left in the file. */
  left: string;
  /** The turns that found it changed by somebody else. */
  found: string[];
  /** Those that found it so after a change of their own. Former versions noted none. */
  foundAgain?: string[];
  /** Hash of what each turn left in it. Former versions noted none. */
  leftBy?: Record<string, string>;
}

/** What takes back a conversation's latest rewind. */
export interface RewindUndo {
  /** The files as they were before it. */
  files: TurnRecord;
  /** By path, the hash of what it has brought back. */
  left: Record<string, string>;
  /** By turn, what it has taken out of the records. */
  records: Record<string, TurnRecord>;
  journal: Journal;
}

export interface CheckpointPorts {
  /** A failure counts as an empty record. */
  load(sid: string, turn: string): Promise<TurnRecord>;
  save(sid: string, turn: string, record: TurnRecord): Promise<void>;
  /** A failure counts as an empty journal. */
  loadJournal(sid: string): Promise<Journal>;
  saveJournal(sid: string, journal: Journal): Promise<void>;
  /** Null when there is none. */
  loadUndo(sid: string): Promise<RewindUndo | null>;
  /** Null removes it. */
  saveUndo(sid: string, undo: RewindUndo | null): Promise<void>;
  readFile(path: string): Promise<FileState>;
  /** A file that is there keeps its own permissions. */
  writeFile(path: string, state: FileState): Promise<void>;
}

/** Ids come from pages and become names on the disk. */
export function checkIds(...ids: string[]): void {
  for (const id of ids) {
    if (typeof id !== 'string' || /^\.*$/.test(id)) throw new Error(tx('不是有效的对话或消息编号：{id}', { id }));
  }
}

const hashOf = ({ content }: FileState): string => hashText(content ?? '\0');

const MISSING = hashOf({ content: null });

const changedFiles = (files: Iterable<[string, FileState]>): ChangedFile[] =>
  Array.from(files, ([path, { content }]) => ({ path, existed: content !== null }));

const pick = <T>(all: Record<string, T>, keeps: (name: string) => boolean): Record<string, T> =>
  Object.fromEntries(Object.entries(all).filter(([name]) => keeps(name)));

/**
 * Keeps what files held before each turn of a conversation changed them, so that turns can be compared and undone.
 * Branches of a conversation share the files on the disk, so what one of them restores concerns the others too.
 */
export function createCheckpoints(ports: CheckpointPorts) {
  const { load, save, readFile, writeFile } = ports;
  const currentTurns = new Map<string, string>();
  const cache = new Map<string, TurnRecord>();
  /** By conversation, the files that are being changed, once for each change. */
  const changing = new Map<string, string[]>();
  const queues = new Map<string, Promise<unknown>>();
  const keyOf = (sid: string, turn: string) => JSON.stringify([sid, turn]);

  async function inOrder<T>(sid: string, turns: string[], job: () => Promise<T>): Promise<T> {
    checkIds(sid, ...turns);
    const result = (queues.get(sid) ?? Promise.resolve()).then(job);
    queues.set(
      sid,
      result.then(
        () => {},
        () => {},
      ),
    );
    return result;
  }

  function remember(sid: string, turn: string, record: TurnRecord): TurnRecord {
    const key = keyOf(sid, turn);
    cache.delete(key);
    cache.set(key, record);
    if (cache.size > CACHED_RECORDS) cache.delete(cache.keys().next().value as string);
    return record;
  }

  const recordOf = async (sid: string, turn: string): Promise<TurnRecord> =>
    remember(sid, turn, cache.get(keyOf(sid, turn)) ?? (await load(sid, turn).catch(() => ({}))));

  const journalOf = (sid: string): Promise<Journal> => ports.loadJournal(sid).catch(() => ({ turns: [], files: {} }));

  async function capture(sid: string, turn: string, path: string): Promise<void> {
    const record = await recordOf(sid, turn);
    const isKept = Object.hasOwn(record, path);
    // What a change beside this one has written is not somebody else's.
    if (isKept && changing.get(sid)?.includes(path)) return;
    const state = await readFile(path).catch(() => undefined);
    if (!state || (state.content?.length ?? 0) * 0.75 > MAX_CHECKPOINT_BYTES) return;
    const { turns, files } = await journalOf(sid);
    const trace = files[path];
    const isFound = trace !== undefined && trace.left !== hashOf(state);
    if (isKept) {
      const foundAgain = [...new Set([...(trace?.foundAgain ?? []), turn])];
      if (isFound) await ports.saveJournal(sid, { turns, files: { ...files, [path]: { ...trace, foundAgain } } });
      return;
    }
    if (isFound) files[path] = { ...trace, found: [...trace.found, turn] };
    const isNew = !turns.includes(turn);
    if (isNew || isFound) await ports.saveJournal(sid, { turns: isNew ? [...turns, turn] : turns, files });
    const extended = { ...record, [path]: state };
    await save(sid, turn, extended);
    remember(sid, turn, extended);
  }

  async function settle(sid: string, turn: string, path: string): Promise<void> {
    const open = changing.get(sid) ?? [];
    const at = open.indexOf(path);
    if (at >= 0) changing.set(sid, open.toSpliced(at, 1));
    const { [path]: before, ...others } = await recordOf(sid, turn);
    if (before === undefined) return;
    const state = await readFile(path);
    const { turns, files } = await journalOf(sid);
    const trace = files[path];
    const isAsBefore = state.content === before.content;
    if (isAsBefore) await save(sid, turn, remember(sid, turn, others));
    if (isAsBefore && !trace) return;
    const left = hashOf(state);
    const { found = [], foundAgain, leftBy } = trace ?? {};
    await ports.saveJournal(sid, {
      turns,
      files: { ...files, [path]: { found, foundAgain, left, leftBy: { ...leftBy, [turn]: left } } },
    });
  }

  /** By path, what the file held before the first of these turns, and the place of that turn among all. */
  async function originsOf(sid: string, turns: string[], all: string[]) {
    const origins = new Map<string, { state: FileState; at: number }>();
    for (const turn of turns.toSorted((a, b) => all.indexOf(a) - all.indexOf(b))) {
      for (const [path, state] of Object.entries(await recordOf(sid, turn)))
        if (!origins.has(path)) origins.set(path, { state, at: all.indexOf(turn) });
    }
    return origins;
  }

  async function edited(sid: string, turns: string[]): Promise<string[]> {
    const { turns: all, files } = await journalOf(sid);
    const paths: string[] = [];
    for (const [path, { state, at }] of await originsOf(sid, turns, all)) {
      const { left, found = [], foundAgain = [] } = files[path] ?? {};
      const isFound =
        found.some((turn) => all.indexOf(turn) > at) || foundAgain.some((turn) => all.indexOf(turn) >= at);
      const present = await readFile(path).then(hashOf, () => '');
      // Who brings a missing file back takes nothing away.
      if (present !== MISSING && present !== hashOf(state) && (isFound || present !== left)) paths.push(path);
    }
    return paths;
  }

  const notRestored = (failures: string[]) =>
    new Error(tx('这些文件没能恢复：{files}', { files: failures.join(', ') }));

  async function writeAll(files: Iterable<[string, FileState]>, failures: string[]): Promise<void> {
    for (const [path, state] of files)
      await writeFile(path, state).catch((error: Error) => failures.push(`${path} (${error.message})`));
    if (failures.length > 0) throw notRestored(failures);
  }

  /** What files hold now; for those that a rewind which broke off has restored already, what they held before it. */
  async function presentStates(sid: string, paths: string[], failures: string[]): Promise<TurnRecord> {
    const former = await ports.loadUndo(sid).catch(() => null);
    const taken = await Promise.all(
      Object.entries(former?.records ?? {}).map(async ([turn, record]) => {
        const remaining = await recordOf(sid, turn);
        return Object.keys(record).some((path) => Object.hasOwn(remaining, path));
      }),
    );
    const states: TurnRecord = {};
    for (const path of paths) {
      try {
        const state = await readFile(path);
        const isRestored = taken.includes(true) && former?.left[path] === hashOf(state);
        states[path] = isRestored ? former.files[path]! : state;
      } catch (error) {
        failures.push(`${path} (${(error as Error).message})`);
      }
    }
    return states;
  }

  async function rewind(sid: string, turns: string[], also: string[]): Promise<ChangedFile[]> {
    const journal = await journalOf(sid);
    const { turns: all, files } = journal;
    const spared = new Set(await edited(sid, turns)).difference(new Set(also));
    const found = [...(await originsOf(sid, turns, all))].filter(([path]) => !spared.has(path));
    const failures: string[] = [];
    const present = await presentStates(
      sid,
      found.map(([path]) => path),
      failures,
    );
    const origins = new Map(found.filter(([path]) => Object.hasOwn(present, path)));

    const records: Record<string, TurnRecord> = {};
    for (const turn of new Set([...turns, ...all])) {
      // What a later turn found in such a file is gone with the change that had made it.
      const isPast = (path: string) =>
        origins.has(path) && (turns.includes(turn) || origins.get(path)!.at < all.indexOf(turn));
      const taken = pick(await recordOf(sid, turn), isPast);
      if (Object.keys(taken).length > 0) records[turn] = taken;
    }
    const left = Object.fromEntries([...origins].map(([path, { state }]) => [path, hashOf(state)]));
    // On a full disk this fails before anything has changed.
    if (origins.size > 0) await ports.saveUndo(sid, { files: present, left, records, journal });

    // The records stay when one fails, so that the user can remove the obstacle and rewind again.
    await writeAll(
      [...origins].map(([path, { state }]) => [path, state]),
      failures,
    );
    // The latest first: after a crash, the same rewind must still find the oldest state.
    for (const turn of [...turns.filter((turn) => !all.includes(turn)), ...all].reverse()) {
      const taken = records[turn];
      if (!taken) continue;
      const kept = pick(await recordOf(sid, turn), (path) => !Object.hasOwn(taken, path));
      await save(sid, turn, remember(sid, turn, kept)).catch(() => {});
    }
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
    await ports.saveJournal(sid, { turns: all, files: { ...files, ...Object.fromEntries(traces) } }).catch(() => {});
    return changedFiles([...origins].map(([path, { state }]) => [path, state]));
  }

  /** When it breaks off, it can be done again. */
  async function undoRewind(sid: string): Promise<ChangedFile[]> {
    const undo = await ports.loadUndo(sid).catch(() => null);
    if (!undo) throw new Error(tx('撤销点已经不存在了'));
    const files = Object.entries(undo.files);
    const changed: string[] = [];
    for (const [path, state] of files) {
      const present = await readFile(path).then(hashOf, () => '');
      if (present !== undo.left[path] && present !== hashOf(state)) changed.push(path);
    }
    if (changed.length > 0)
      throw new Error(tx('这些文件在还原之后又变了，所以没有撤销：{files}', { files: changed.join(', ') }));
    await writeAll(files, []);
    for (const [turn, taken] of Object.entries(undo.records))
      await save(sid, turn, remember(sid, turn, { ...taken, ...(await recordOf(sid, turn)) }));
    const now = await journalOf(sid);
    const { turns, files: traces } = undo.journal;
    await ports.saveJournal(sid, {
      turns: [...new Set([...turns, ...now.turns])],
      files: { ...now.files, ...pick(traces, (path) => Object.hasOwn(undo.files, path)) },
    });
    await ports.saveUndo(sid, null);
    return changedFiles(files);
  }

  /** Those that the latest rewind has restored, while the conversation has hardly gone on since. */
  async function undoable(sid: string): Promise<ChangedFile[]> {
    const undo = await ports.loadUndo(sid).catch(() => null);
    const since = undo ? (await journalOf(sid)).turns.filter((turn) => !undo.journal.turns.includes(turn)) : [];
    return undo && since.length < 2 ? changedFiles(Object.entries(undo.files)) : [];
  }

  /** The files that are not as these turns, oldest first, have left them. */
  async function differing(sid: string, turns: string[]): Promise<string[]> {
    const { files } = await journalOf(sid);
    const paths: string[] = [];
    for (const [path, { leftBy = {} }] of Object.entries(files)) {
      const last = turns.findLast((turn) => Object.hasOwn(leftBy, turn));
      if (last !== undefined && (await readFile(path).then(hashOf, () => '')) !== leftBy[last]) paths.push(path);
    }
    return paths;
  }

  return {
    /** Later captures belong to this turn; without one the former turn goes on. */
    begin(sid: string, turn?: string): void {
      checkIds(sid);
      if (!turn) return;
      checkIds(turn);
      currentTurns.set(sid, turn);
      changing.delete(sid);
    },
    turnOf: (sid: string): string | undefined => currentTurns.get(sid),
    /** Await it before changing the file, and leave the file alone when it fails. */
    async capture(sid: string, path: string): Promise<void> {
      const turn = currentTurns.get(sid);
      if (!turn) return;
      await inOrder(sid, [turn], async () => {
        await capture(sid, turn, path);
        changing.set(sid, [...(changing.get(sid) ?? []), path]);
      });
    },
    /** After the change, also one that failed: a file that is as it was does not count as changed. */
    async settle(sid: string, path: string): Promise<void> {
      const turn = currentTurns.get(sid);
      if (turn) await inOrder(sid, [turn], () => settle(sid, turn, path));
    },
    changed: (sid: string, turn: string): Promise<ChangedFile[]> =>
      inOrder(sid, [turn], async () => changedFiles(Object.entries(await recordOf(sid, turn)))),
    /** Undefined when the turn did not change the file. */
    original: (sid: string, turn: string, path: string): Promise<FileState | undefined> =>
      inOrder(sid, [turn], async () => {
        const record = await recordOf(sid, turn);
        return Object.hasOwn(record, path) ? record[path] : undefined;
      }),
    /** Whether the turn has left the file like this. Of turns under former versions that is not known, and taken for so. */
    hasLeft: (sid: string, turn: string, path: string, state: FileState): Promise<boolean> =>
      inOrder(sid, [turn], async () => {
        const left = (await journalOf(sid)).files[path]?.leftBy?.[turn];
        return left === undefined || left === hashOf(state);
      }),
    /** The turns after this one, on whichever branch. Undefined when it is not known to have changed a file. */
    turnsAfter: (sid: string, turn: string): Promise<string[] | undefined> =>
      inOrder(sid, [turn], async () => {
        const { turns } = await journalOf(sid);
        return turns.includes(turn) ? turns.slice(turns.indexOf(turn) + 1) : undefined;
      }),
    /** The turns besides these whose changes can still be undone, oldest first. */
    otherTurns: (sid: string, turns: string[]): Promise<string[]> =>
      inOrder(sid, turns, async () => {
        const others = (await journalOf(sid)).turns.filter((turn) => !turns.includes(turn));
        const records = await Promise.all(others.map((turn) => recordOf(sid, turn)));
        return others.filter((_, at) => Object.keys(records[at]!).length > 0);
      }),
    /** The files that would lose somebody else's changes too, were these turns undone. */
    edited: (sid: string, turns: string[]): Promise<string[]> => inOrder(sid, turns, () => edited(sid, turns)),
    /**
     * Puts the files that these turns changed back as they were before the first of them. What somebody else has changed
     * since stays, but for the paths in `also`.
     */
    rewind: (sid: string, turns: string[], also: string[] = []): Promise<ChangedFile[]> =>
      inOrder(sid, turns, () => rewind(sid, turns, also)),
    /** Brings back what the latest rewind has taken, unless somebody has changed one of its files since. */
    undoRewind: (sid: string): Promise<ChangedFile[]> => inOrder(sid, [], () => undoRewind(sid)),
    undoable: (sid: string): Promise<ChangedFile[]> => inOrder(sid, [], () => undoable(sid)),
    differing: (sid: string, turns: string[]): Promise<string[]> => inOrder(sid, turns, () => differing(sid, turns)),
  };
}
