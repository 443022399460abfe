import type { ChangedFile } from '@lumivane/core/channels';
import { keyInLibrary } from '@lumivane/core/chat-memory';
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

export const hashOf = ({ content }: FileState): string => hashText(content ?? '\0');

export const changedFiles = (files: Iterable<[string, FileState]>): ChangedFile[] =>
  Array.from(files, ([path, { content }]) => ({ path, existed: content !== null }));

/** What is stored of conversations' turns, read through a small cache. */
export function createRecords(ports: CheckpointPorts) {
  const cache = new Map<string, TurnRecord>();
  const keyOf = (sid: string, turn: string) => keyInLibrary(sid) + turn;

  function remember(sid: string, turn: string, record: TurnRecord): TurnRecord {
    const key = keyOf(sid, turn);
    cache.delete(key);
    cache.set(key, record);
    if (cache.size > CACHED_RECORDS) cache.delete(cache.keys().next().value as string);
    return record;
  }

  return {
    ports,
    recordOf: async (sid: string, turn: string): Promise<TurnRecord> =>
      remember(sid, turn, cache.get(keyOf(sid, turn)) ?? (await ports.load(sid, turn).catch(() => ({})))),
    /** Adds to a record. What can't be stored does not count. */
    async extend(sid: string, turn: string, record: TurnRecord): Promise<void> {
      await ports.save(sid, turn, record);
      remember(sid, turn, record);
    },
    /** Counts at once, whether or not it can be stored. */
    replace: (sid: string, turn: string, record: TurnRecord): Promise<void> =>
      ports.save(sid, turn, remember(sid, turn, record)),
    journalOf: (sid: string): Promise<Journal> => ports.loadJournal(sid).catch(() => ({ turns: [], files: {} })),
    undoOf: (sid: string): Promise<RewindUndo | null> => ports.loadUndo(sid).catch(() => null),
  };
}

export type Records = ReturnType<typeof createRecords>;
