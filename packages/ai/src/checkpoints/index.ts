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
  readFile(path: string): Promise<FileState>;
  writeFile(path: string, content: FileState): Promise<void>;
}

/** Ids come from pages and become names on the disk. */
function checkIds(...ids: string[]): void {
  for (const id of ids) {
    if (typeof id !== 'string' || /^\.*$/.test(id)) throw new Error(tx('不是有效的对话或消息编号：{id}', { id }));
  }
}

const changedFiles = (files: Iterable<[string, FileState]>): ChangedFile[] =>
  Array.from(files, ([path, content]) => ({ path, existed: content !== null }));

/** Keeps what files held before each turn of a conversation changed them, so that turns can be compared and undone. */
export function createCheckpoints({ load, save, readFile, writeFile }: CheckpointPorts) {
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

  async function capture(sid: string, turn: string, path: string): Promise<void> {
    const record = await recordOf(sid, turn);
    if (Object.hasOwn(record, path)) return;
    const content = await readFile(path).catch(() => undefined);
    if (content === undefined || (content?.length ?? 0) * 0.75 > MAX_CHECKPOINT_BYTES) return;
    const extended = { ...record, [path]: content };
    await save(sid, turn, extended);
    remember(sid, turn, extended);
  }

  async function release(sid: string, turn: string, path: string): Promise<void> {
    const { [path]: content, ...others } = await recordOf(sid, turn);
    if (content === (await readFile(path))) await save(sid, turn, remember(sid, turn, others));
  }

  async function rewind(sid: string, turns: string[]): Promise<ChangedFile[]> {
    const earliest = new Map<string, FileState>();
    for (const turn of turns) {
      for (const [path, content] of Object.entries(await recordOf(sid, turn))) {
        if (!earliest.has(path)) earliest.set(path, content);
      }
    }
    const failures: string[] = [];
    for (const [path, content] of earliest) {
      await writeFile(path, content).catch((error: Error) => failures.push(`${path} (${error.message})`));
    }
    // The records stay, so that the user can remove the obstacle and rewind again.
    if (failures.length > 0) throw new Error(tx('这些文件没能恢复：{files}', { files: failures.join(', ') }));
    for (const turn of turns) await save(sid, turn, remember(sid, turn, {})).catch(() => {});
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
    /** Puts every file that these turns changed back as it was before the first of them. Oldest turn first. */
    rewind: (sid: string, turns: string[]): Promise<ChangedFile[]> => inOrder(sid, turns, () => rewind(sid, turns)),
  };
}
