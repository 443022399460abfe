// What outlives a transfer. A store that can't be written never fails one: only undo and switching back lose by it.
import { existsSync } from 'node:fs';
import type { TransferCard } from '@lumivane/core/channels';
import { isRecord, type JsonRecord } from '@lumivane/core/formats';
import { keyOnDevice } from '../../library/index.ts';
import { readRecord, writeRecord } from '../../records/index.ts';
import { setAside } from '../../save/index.ts';
import type { HistoryItem } from '../history/index.ts';
import type { Counts, Lineage, Ref } from './lineage.ts';

export interface LedgerEntry {
  id: string;
  /** The chat that asked. */
  sid: string;
  /** Its `keyOnDevice`. Former versions noted none. */
  device?: string;
  /** The chat that goes on in the new session. */
  ownerSid?: string;
  /** Finds the entry again for the same source and target, until it is undone. */
  key?: string;
  from: { kind: 'shell' | 'zazeduz'; shell?: string; session?: string; chat?: string };
  to: { shell: string; session: string; root: string; file?: string; home?: string };
  mode: 'file' | 'inject';
  createdAt: number;
  snapshotAt: number;
  sourceModifiedAt?: number;
  wrote?: { size: number; lines: number };
  card: TransferCard;
  undoneAt?: number;
}

/** A block that waits for the chat's next message. */
export interface Pending {
  id: string;
  sid: string;
  shell: string;
  /** Absent while the session does not exist yet. */
  session?: string;
  /** The ids that rollbacks have given that session since. An undo may put the chat back on any of them. */
  aliases?: string[];
  text: string;
  /** What the session will have seen once it has the block. */
  covers: Counts;
  /** After a rollback has taken it out again: the session that still holds it, to which the chat may return. */
  former?: string;
  at: number;
}

export const waitsFor = (pending: Pending | undefined, { shell, session }: Ref): boolean =>
  pending?.shell === shell && [pending.session ?? '', ...(pending.aliases ?? [])].includes(session);

/** The window's record of a chat, redacted and cut at its transfers. */
export interface RecordSnap {
  sid: string;
  chunks: HistoryItem[][];
  /** How many segments the lineage had then. */
  segs: number;
  at: number;
}

/** Read on first use. Without a file it lives in memory, and has no limit. */
function entryList<Entry>(
  file: string | undefined,
  limit: number,
  isValid: (entry: JsonRecord) => boolean,
  goesFirst?: (entry: Entry) => boolean,
) {
  let entries: Entry[] | undefined;
  let isBroken = false;

  function load(): Entry[] {
    if (!file) return [];
    const { v, entries: stored } = readRecord(file) ?? {};
    if (v === 1 && Array.isArray(stored)) return stored.filter((entry) => isRecord(entry) && isValid(entry));
    isBroken = existsSync(file);
    return [];
  }

  return {
    all: (): readonly Entry[] => (entries ??= load()),
    save(next: Entry[]): void {
      entries = next;
      if (!file) return;
      while (next.length > limit) next.splice(Math.max(0, goesFirst ? next.findIndex(goesFirst) : 0), 1);
      try {
        if (isBroken && existsSync(file)) setAside(file);
        isBroken = false;
        writeRecord(file, { v: 1, entries: next });
      } catch {}
    },
  };
}

export type TransferStore = ReturnType<typeof createTransferStore>;

/** The ledger: which files transfers have created. It holds no text of any conversation. */
export function createTransferStore(file?: string) {
  const { all, save } = entryList<LedgerEntry>(
    file,
    300,
    ({ id, to }) => typeof id === 'string' && isRecord(to) && typeof to.session === 'string',
    ({ undoneAt }) => !!undoneAt,
  );
  return {
    all,
    get: (id: string) => all().find((entry) => entry.id === id),
    /** The newest, since an older one is there only because its file has gone. */
    find: (key: string) => all().findLast((entry) => entry.key === key && !entry.undoneAt),
    put: (entry: LedgerEntry): void => save([...all(), entry]),
    markUndone(id: string, undoneAt: number): void {
      save(all().map((entry) => (entry.id === id ? { ...entry, key: undefined, undoneAt } : entry)));
    },
  };
}

function byChat<Entry extends { sid: string }>(
  file: string | undefined,
  limit: number,
  isValid: (entry: JsonRecord) => boolean,
) {
  const { all, save } = entryList<Entry>(file, limit, (entry) => typeof entry.sid === 'string' && isValid(entry));
  const find = (sid: string) => all().find((entry) => entry.sid === keyOnDevice(sid));
  const others = (sid: string) => all().filter((entry) => entry.sid !== keyOnDevice(sid));
  function get(sid: string): Entry | undefined {
    const found = find(sid);
    return found && found.sid !== sid ? { ...found, sid } : found;
  }
  return {
    get,
    put: (entry: Entry): void => save([...others(entry.sid), { ...entry, sid: keyOnDevice(entry.sid) }]),
    remove(sid: string): void {
      if (find(sid)) save(others(sid));
    },
  };
}

export type LineageStore = ReturnType<typeof createLineageStore>;

export function createLineageStore(files: { lineage?: string; pending?: string; records?: string } = {}) {
  const { get, put } = byChat<Lineage>(files.lineage, 500, ({ segs, seen }) => Array.isArray(segs) && isRecord(seen));
  const blocks = byChat<Pending>(files.pending, 500, ({ text }) => typeof text === 'string');
  const records = byChat<RecordSnap>(files.records, 50, ({ chunks }) => Array.isArray(chunks));
  return {
    ...{ get, put },
    ...{ pending: blocks.get, setPending: blocks.put, clearPending: blocks.remove },
    ...{ record: records.get, setRecord: records.put },
  };
}
