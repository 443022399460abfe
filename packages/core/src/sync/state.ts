import type { SyncGuard } from '../channels/index.ts';
import { tx } from '../i18n/index.ts';
import type { HalfSet } from './deleted-sets.ts';
import type { Homeless } from './homes.ts';
import type { Reached } from './kept-state.ts';
import type { Origins } from './namesakes.ts';
import { type RemoteStat, type ServerTraits, statusOf } from './remote.ts';

/** The version of a file that both sides last agreed on. */
export interface FileRecord {
  /** SHA-256 of the content. */
  hash: string;
  size: number;
  /** How it showed on each side. Null where that proves nothing: the content is then compared. */
  mtime: number | null;
  remote: RemoteStat | null;
  /** Of a card that the remote had first: what it cites is the source that lies there. */
  foreign?: true;
  /** Of a source that was added on this device: it alone knows when. */
  isOurs?: true;
  /** No other device has this version: whatever takes its place leaves it as a conflict copy. */
  isOnlyHere?: true;
}

export interface SyncState {
  /** By library path, in Unicode's composed form. */
  files: Record<string, FileRecord>;
  /** When it was so, and the time of what was last left in the library folder. */
  time?: number;
  memory?: number;
  server?: ServerTraits;
  /** What was refused, or broke the connection, when it was last tried. */
  refused?: string[];
  origins?: Origins;
  /** The library folder doesn't know yet what the last runs have reached. */
  isAhead?: true;
  /** The library is a copy or a backup: no file that it lacks, or that only it has, goes without a question. */
  isCopy?: true;
  /** When that copy was last in step with the remote. */
  copied?: number;
  /** The copy has gone its own way on another remote: neither side's versions are surely the later ones. */
  hasDiverged?: true;
  /** Where sources went that cards of other devices may still cite by their former names. */
  renamed?: Record<string, string>;
  /** Cards that no map shows any more, by their paths. */
  homeless?: Record<string, Homeless>;
  /** Sets that another device has deleted in part, by their names. */
  halves?: Record<string, HalfSet>;
}

export interface SyncResult {
  uploaded: number;
  downloaded: number;
  deletedLocal: number;
  deletedRemote: number;
  conflicts: string[];
  ms: number;
  /** The remote began to refuse requests, and the run stopped early. */
  limited: boolean;
  /** The library paths that were written or removed. */
  changed: string[];
}

function question({ where, n, total, replaced, versions }: SyncGuard, isCopy: boolean): string {
  const side = where === 'local' ? tx('这台设备上') : tx('网盘上');
  if (versions && versions.since === undefined)
    return tx('这个书库是别处的副本：有 {n} 个文件和网盘上的不一样。留哪边的，等你决定。', { n });
  if (replaced)
    return tx('这个书库是拷来的，或者是恢复的备份：有 {n} 个文件在网盘上后来改过或者删掉了。留哪边的，等你决定。', {
      n,
    });
  if (isCopy)
    return tx('这个书库是拷来的，或者是恢复的备份：有 {n} 个文件只有{where}还有。留下还是删掉，等你决定。', {
      where: side,
      n,
    });
  return tx('这次同步要删掉{where}的 {n} 个文件（共 {total} 个），太多了，先停下。检查一下网盘文件夹是不是选对了。', {
    where: side,
    n,
    total,
  });
}

/** The run would have deleted or replaced too many files, and has changed nothing. */
export class MassDeleteError extends Error implements SyncGuard {
  readonly where: SyncGuard['where'];
  readonly n: number;
  readonly total: number;
  readonly groups: SyncGuard['groups'];
  readonly replaced: SyncGuard['replaced'];
  readonly versions: SyncGuard['versions'];

  constructor(guard: SyncGuard, isCopy = false) {
    super(question(guard, isCopy));
    this.where = guard.where;
    this.n = guard.n;
    this.total = guard.total;
    this.groups = guard.groups;
    this.replaced = guard.replaced;
    this.versions = guard.versions;
  }
}

/** The run was interrupted; `reached` tells how far it came and must be kept. It is missing where that is kept already. */
export class SyncAbort extends Error {
  readonly reached: Reached | undefined;
  readonly result: SyncResult;
  readonly status: number | undefined;

  constructor(cause: unknown, result: SyncResult, reached?: Reached) {
    super(cause instanceof Error ? cause.message : String(cause), { cause });
    this.reached = reached;
    this.result = result;
    this.status = statusOf(cause);
  }
}
