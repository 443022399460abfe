import { join } from 'node:path';
import { mergeMemoryFiles } from '@lumivane/ai/bots/files';
import type { SyncProgress, SyncResolve, SyncRun } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import {
  type Local,
  MassDeleteError,
  mergeSyncedFile,
  needsBase,
  type Reached,
  type Remote,
  SyncAbort,
  type SyncOptions,
  type SyncResult,
  syncOnce,
} from '@lumivane/core/sync';
import { toDiskPath } from '../disk-names/index.ts';
import { pruneSyncTrash } from './folders.ts';
import { keptUnder, takeOver } from './kept-states.ts';
import { nodeLocal } from './local.ts';
import type { StateFile } from './state-file.ts';

export type RunStates = Omit<StateFile, 'memories'>;

export interface RunPorts {
  states: RunStates;
  /** Made for the run unless it is given. */
  local?: Local;
  root: string;
  /** The id of this one. */
  computer?: string;
  key: string;
  remoteName: string;
  /** Null when library or account were changed while it was made. */
  remote(): Promise<Remote | null>;
  /** The user has disconnected meanwhile: the run ends, and the key's state must not come back. */
  isDisconnected(): boolean;
  stopReason(): string | undefined;
  /** Calls back each time that what these two tell has changed. */
  onStop?(changed: () => void): void;
  resolve?: SyncResolve;
  only?: readonly string[];
  onProgress(progress: SyncProgress): void;
  tellWindows(paths: string[]): void;
  sourceMoved: SyncOptions['onSourceMoved'];
  /** By its place on the disk. */
  releaseSong?(path: string): Promise<void>;
}

const MOST_GROUPS = 8;

const BOT_MEMORY = /^\.bots\/([^/]+)\/memory\.md$/;

const merge: typeof mergeSyncedFile = (path, mine, theirs, preferTheirs, base) => {
  const [, bot] = BOT_MEMORY.exec(path) ?? [];
  if (!bot) return mergeSyncedFile(path, mine, theirs, preferTheirs, base);
  const [agreed, own, others] = [base ?? Buffer.alloc(0), mine, theirs].map((bytes) => Buffer.from(bytes).toString());
  return Buffer.from(mergeMemoryFiles(bot, agreed!, own!, others!));
};

function succeeded(result: SyncResult): SyncRun {
  const { uploaded, downloaded, conflicts, ms, limited } = result;
  const deleted = result.deletedLocal + result.deletedRemote;
  const run = { time: Date.now(), ok: !limited, uploaded, downloaded, deleted, conflicts, ms };
  if (!limited) return run;
  const v0 = uploaded + downloaded;
  return {
    ...run,
    error: tx('被网盘限流（请求太频繁），已同步 {v0} 个文件，进度已保存，15 分钟后自动接着同步', { v0 }),
  };
}

function failed(error: unknown): SyncRun {
  // What it has settled before it failed is not told again by the next run.
  const conflicts = error instanceof SyncAbort ? error.result.conflicts : [];
  const counts = { uploaded: 0, downloaded: 0, deleted: 0, conflicts, ms: 0 };
  const run = { time: Date.now(), ok: false, error: (error as Error).message, ...counts };
  if (!(error instanceof MassDeleteError)) return run;
  const { where, n, total, groups, replaced, versions } = error;
  return { ...run, guard: { where, n, total, groups: groups.slice(0, MOST_GROUPS), replaced, versions } };
}

/** Where what the run has reached can't be kept. */
export const noteFailure = ({ states, key }: RunPorts, error: unknown): Promise<void> =>
  states.noteRun(key, failed(error)).catch(console.error);

/** Runs the engine once and stores what came of it, also a failure. Null when there was no remote after all. */
export async function runAndRecord(ports: RunPorts): Promise<SyncResult | null> {
  const { states, root, computer, key, remoteName, resolve, only, onProgress, local } = ports;
  await takeOver(states).catch(console.error);
  const former = (await states.last(key)) ?? undefined;
  let last = former;
  const kept = keptUnder(states, key, () => (ports.isDisconnected() ? null : last));
  /** Where nothing was reached, what was kept stays, which may be a checkpoint. */
  async function store(run: SyncRun, reached?: Reached): Promise<void> {
    last = run;
    if (ports.isDisconnected()) await states.forget(key);
    else await (reached ? kept.save(reached) : states.noteRun(key, run));
  }

  let outcome: Awaited<ReturnType<typeof syncOnce>>;
  try {
    const dav = await ports.remote();
    if (!dav) return null;
    outcome = await syncOnce({
      local: local ?? nodeLocal(root, computer),
      dav,
      states: kept,
      remoteName,
      merge,
      keepBase: needsBase,
      // Another window may have answered, or the question be no more.
      resolve: former?.guard && resolve,
      only,
      asked: former?.guard,
      onProgress,
      onWritten: ports.tellWindows,
      onSourceMoved: ports.sourceMoved,
      releaseSong: async (path) => ports.releaseSong?.(join(root, toDiskPath(path))),
      stopReason: ports.stopReason,
    });
  } catch (error) {
    const reached = error instanceof SyncAbort ? error.reached : undefined;
    await store(failed(error), reached).catch(() => noteFailure(ports, error));
    throw error;
  }
  void pruneSyncTrash(root, former?.time);
  try {
    await store(succeeded(outcome.result), outcome.reached);
  } catch (error) {
    await noteFailure(ports, error);
    throw error;
  }
  return outcome.result;
}
