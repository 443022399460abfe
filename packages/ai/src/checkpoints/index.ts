import type { ChangedFile } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';

/** A file's bytes as base64, or null for a file that does not exist. */
export type FileState = string | null;
/** Absolute path to what the file held before the turn first changed it. */
export type TurnRecord = Record<string, FileState>;

/** A larger file is changed without a way back. */
export const MAX_CHECKPOINT_BYTES = 20_000_000;
/** Records hold whole files, so only the latest stay in memory. */
const CACHED_RECORDS = 16;

export interface CheckpointPorts {
  /** A failure counts as an empty record. */
  load(sid: string, turn: string): Promise<TurnRecord>;
  save(sid: string, turn: string, record: TurnRecord): Promise<void>;
  /** The turns that changed files, oldest first. */
  loadOrder(sid: string): Promise<string[]>;
  saveOrder(sid: string, turns: string[]): Promise<void>;
  readFile(path: string): Promise<FileState>;
  writeFile(path: string, content: FileState): Promise<void>;
}

/** Ids come from pages and become names on the disk. */
export function checkIds(...ids: string[]): void {
  for (const id of ids) {
    if (typeof id !== 'string' || /^\.*$/.test(id)) throw new Error(tx('不是有效的对话或消息编号：{id}', { id }));
  }
}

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

  const orderOf = (sid: string): Promise<string[]> => ports.loadOrder(sid).catch(() => []);

  async function capture(sid: string, turn: string, path: string): Promise<void> {
    const record = await recordOf(sid, turn);
    if (Object.hasOwn(record, path)) return;
    const content = await readFile(path).catch(() => undefined);
    if (content === undefined || (content?.length ?? 0) * 0.75 > MAX_CHECKPOINT_BYTES) return;
    const order = await orderOf(sid);
    if (!order.includes(turn)) await ports.saveOrder(sid, [...order, turn]);
    const extended = { ...record, [path]: content };
    await save(sid, turn, extended);
    remember(sid, turn, extended);
  }

  async function release(sid: string, turn: string, path: string): Promise<void> {
    const { [path]: content, ...others } = await recordOf(sid, turn);
    if (content === (await readFile(path))) await save(sid, turn, remember(sid, turn, others));
  }

  async function rewind(sid: string, turns: string[]): Promise<ChangedFile[]> {
    const order = await orderOf(sid);
    const earliest = new Map<string, FileState>();
    /** By path, the turn to whose beginning the file returns. */
    const origins = new Map<string, string>();
    for (const turn of turns.toSorted((a, b) => order.indexOf(a) - order.indexOf(b))) {
      for (const [path, content] of Object.entries(await recordOf(sid, turn))) {
        if (earliest.has(path)) continue;
        earliest.set(path, content);
        origins.set(path, turn);
      }
    }
    const failures: string[] = [];
    for (const [path, content] of earliest) {
      await writeFile(path, content).catch((error: Error) => failures.push(`${path} (${error.message})`));
    }
    // The records stay, so that the user can remove the obstacle and rewind again.
    if (failures.length > 0) throw new Error(tx('这些文件没能恢复：{files}', { files: failures.join(', ') }));
    for (const turn of turns) await save(sid, turn, remember(sid, turn, {})).catch(() => {});
    const others = order.filter((turn) => !turns.includes(turn));
    for (const turn of others) {
      // What a later turn found in such a file is gone with the change that had made it.
      const isPast = (path: string) => order.indexOf(origins.get(path) ?? turn) < order.indexOf(turn);
      const record = await recordOf(sid, turn);
      const valid = Object.fromEntries(Object.entries(record).filter(([path]) => !isPast(path)));
      if (Object.keys(valid).length < Object.keys(record).length)
        await save(sid, turn, remember(sid, turn, valid)).catch(() => {});
    }
    await ports.saveOrder(sid, others).catch(() => {});
    return changedFiles(earliest);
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
    /** After a change that failed: a file that is as it was does not count as changed, and a rewind leaves it alone. */
    async release(sid: string, path: string): Promise<void> {
      const turn = currentTurns.get(sid);
      if (turn) await inOrder(sid, [turn], () => release(sid, turn, path));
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
        const order = await orderOf(sid);
        return order.includes(turn) ? order.slice(order.indexOf(turn) + 1) : undefined;
      }),
    /** The turns besides these whose changes can still be undone, oldest first. */
    otherTurns: (sid: string, turns: string[]): Promise<string[]> =>
      inOrder(sid, turns, async () => {
        const others = (await orderOf(sid)).filter((turn) => !turns.includes(turn));
        const records = await Promise.all(others.map((turn) => recordOf(sid, turn)));
        return others.filter((_, at) => Object.keys(records[at]!).length > 0);
      }),
    /** Puts every file that these turns changed back as it was before the first of them. */
    rewind: (sid: string, turns: string[]): Promise<ChangedFile[]> => inOrder(sid, turns, () => rewind(sid, turns)),
  };
}
