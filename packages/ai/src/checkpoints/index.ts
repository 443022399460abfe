import type { ChangedFile } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { hashText } from '../messages/index.ts';

/** A file's bytes as base64, or null for a file that does not exist. */
export type FileState = string | null;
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
}

export interface CheckpointPorts {
  /** A failure counts as an empty record. */
  load(sid: string, turn: string): Promise<TurnRecord>;
  save(sid: string, turn: string, record: TurnRecord): Promise<void>;
  /** A failure counts as an empty journal. */
  loadJournal(sid: string): Promise<Journal>;
  saveJournal(sid: string, journal: Journal): Promise<void>;
  readFile(path: string): Promise<FileState>;
  writeFile(path: string, content: FileState): Promise<void>;
}

/** Ids come from pages and become names on the disk. */
export function checkIds(...ids: string[]): void {
  for (const id of ids) {
    if (typeof id !== 'string' || /^\.*$/.test(id)) throw new Error(tx('不是有效的对话或消息编号：{id}', { id }));
  }
}

const hashOf = (content: FileState): string => hashText(content ?? '\0');

const changedFiles = (files: Iterable<[string, FileState]>): ChangedFile[] =>
  Array.from(files, ([path, content]) => ({ path, existed: content !== null }));

/**
 * Keeps what files held before each turn of a conversation changed them, so that turns can be compared and undone.
 * Branches of a conversation share the files on the disk, so what one of them restores concerns the others too.
 */
export function createCheckpoints(ports: CheckpointPorts) {
  const { load, save, readFile, writeFile } = ports;
  const currentTurns = new Map<string, string>();
  const cache = new Map<string, TurnRecord>();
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
    if (Object.hasOwn(record, path)) return;
    const content = await readFile(path).catch(() => undefined);
    if (content === undefined || (content?.length ?? 0) * 0.75 > MAX_CHECKPOINT_BYTES) return;
    const { turns, files } = await journalOf(sid);
    const trace = files[path];
    const isFound = trace !== undefined && trace.left !== hashOf(content);
    if (isFound) files[path] = { ...trace, found: [...trace.found, turn] };
    const isNew = !turns.includes(turn);
    if (isNew || isFound) await ports.saveJournal(sid, { turns: isNew ? [...turns, turn] : turns, files });
    const extended = { ...record, [path]: content };
    await save(sid, turn, extended);
    remember(sid, turn, extended);
  }

  async function settle(sid: string, turn: string, path: string): Promise<void> {
    const { [path]: before, ...others } = await recordOf(sid, turn);
    if (before === undefined) return;
    const content = await readFile(path);
    if (content === before) return save(sid, turn, remember(sid, turn, others));
    const { turns, files } = await journalOf(sid);
    await ports.saveJournal(sid, {
      turns,
      files: { ...files, [path]: { found: files[path]?.found ?? [], left: hashOf(content) } },
    });
  }

  /** By path, what the file held before the first of these turns, and the place of that turn among all. */
  async function originsOf(sid: string, turns: string[], all: string[]) {
    const origins = new Map<string, { content: FileState; at: number }>();
    for (const turn of turns.toSorted((a, b) => all.indexOf(a) - all.indexOf(b))) {
      for (const [path, content] of Object.entries(await recordOf(sid, turn)))
        if (!origins.has(path)) origins.set(path, { content, at: all.indexOf(turn) });
    }
    return origins;
  }

  async function edited(sid: string, turns: string[]): Promise<string[]> {
    const { turns: all, files } = await journalOf(sid);
    const paths: string[] = [];
    for (const [path, { content, at }] of await originsOf(sid, turns, all)) {
      const { left, found } = files[path] ?? { found: [] };
      const isFound = found.some((turn) => all.indexOf(turn) > at);
      const present = await readFile(path).then(hashOf, () => '');
      if (present !== hashOf(content) && (isFound || present !== left)) paths.push(path);
    }
    return paths;
  }

  async function rewind(sid: string, turns: string[]): Promise<ChangedFile[]> {
    const { turns: all, files } = await journalOf(sid);
    const origins = await originsOf(sid, turns, all);
    const failures: string[] = [];
    for (const [path, { content }] of origins) {
      await writeFile(path, content).catch((error: Error) => failures.push(`${path} (${error.message})`));
    }
    // The records stay, so that the user can remove the obstacle and rewind again.
    if (failures.length > 0) throw new Error(tx('这些文件没能恢复：{files}', { files: failures.join(', ') }));
    let canUndo = false;
    // The latest first: after a crash, the same rewind must still find the oldest state.
    for (const turn of [...turns.filter((turn) => !all.includes(turn)), ...all].reverse()) {
      // What a later turn found in such a file is gone with the change that had made it.
      const isPast = (path: string) => origins.has(path) && origins.get(path)!.at < all.indexOf(turn);
      const record = await recordOf(sid, turn);
      const kept = turns.includes(turn) ? [] : Object.entries(record).filter(([path]) => !isPast(path));
      canUndo ||= kept.length > 0;
      if (kept.length < Object.keys(record).length)
        await save(sid, turn, remember(sid, turn, Object.fromEntries(kept))).catch(() => {});
    }
    for (const [path, { content, at }] of origins) {
      const found = files[path]?.found.filter((turn) => all.indexOf(turn) <= at) ?? [];
      files[path] = { left: hashOf(content), found };
    }
    await ports.saveJournal(sid, canUndo ? { turns: all, files } : { turns: [], files: {} }).catch(() => {});
    return changedFiles([...origins].map(([path, { content }]) => [path, content]));
  }

  return {
    /** Later captures belong to this turn; without one the former turn goes on. */
    begin(sid: string, turn?: string): void {
      checkIds(sid);
      if (!turn) return;
      checkIds(turn);
      currentTurns.set(sid, turn);
    },
    /** Await it before changing the file, and leave the file alone when it fails. */
    async capture(sid: string, path: string): Promise<void> {
      const turn = currentTurns.get(sid);
      if (turn) await inOrder(sid, [turn], () => capture(sid, turn, path));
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
    /** Puts every file that these turns changed back as it was before the first of them. */
    rewind: (sid: string, turns: string[]): Promise<ChangedFile[]> => inOrder(sid, turns, () => rewind(sid, turns)),
  };
}
