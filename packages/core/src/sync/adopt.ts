import type { Local } from './local.ts';
import { isConflictCopy, keyOf } from './paths.ts';
import { sameVersion } from './plan.ts';
import type { Remote } from './remote.ts';
import type { SyncState } from './state.ts';

interface Ports {
  local: Local;
  dav: Remote;
  state: SyncState;
}

const listed = async (dav: Remote) => new Map(Array.from(await dav.walk(), ([path, stat]) => [keyOf(path), stat]));

/** Whether most of the files that a library folder remembers lie on this remote as it says. It may speak of any other. */
export async function liesOn(dav: Remote, { files }: SyncState): Promise<boolean> {
  const there = await listed(dav);
  const named = Object.entries(files).filter(([, { remote }]) => remote);
  const same = named.filter(([path, { remote }]) => there.has(path) && sameVersion(remote!, there.get(path)!));
  return same.length * 2 > named.length;
}

/**
 * What is still known of a folder from which most files are gone, as when a disk leaves it empty; else null. What is there
 * in another version may be from a backup, and so replaces nothing without a conflict copy. Those come back unasked.
 */
async function knownOfEmptied(local: Local, state: SyncState): Promise<SyncState | null> {
  const here = new Map(Array.from(await local.walk(), ([path, stat]) => [keyOf(path), stat]));
  const records = Object.entries(state.files);
  if (records.filter(([key]) => here.has(key)).length * 2 >= records.length) return null;
  const isDoubtful = ([key, { size, mtime }]: (typeof records)[number]) => {
    const stat = here.get(key);
    return stat ? stat.size !== size || stat.mtime !== mtime : isConflictCopy(key);
  };
  const doubtful = new Set(records.filter(isDoubtful).map(([key]) => key));
  const files = Object.fromEntries(records.filter(([key]) => !doubtful.has(key)));
  const versions = [...(state.origins?.versions ?? []), ...doubtful];
  return { ...state, files, origins: { ...state.origins, versions } };
}

/**
 * The state to begin with. Without one, after a disconnect, under a new address, in a moved folder or a restored backup,
 * nobody could tell which side's version is the newer one. What the last run left in the library folder can, as long as
 * the remote is still the same: then most of its files are as they were.
 */
export async function startingState({ local, dav, state }: Ports): Promise<SyncState> {
  const memory = await local.memory.read(state.memory).catch((error) => {
    // Without either, all that was deleted would come back, and the run would leave another memory in its place.
    if (Object.keys(state.files).length === 0) throw error;
    return null;
  });
  if (!memory) return state;
  const isPutBack = memory.state.time! < (state.memory ?? 0);
  const there = await listed(dav);
  const named = Object.entries(memory.state.files).filter(([, { remote }]) => remote);
  const known = named.filter(([path]) => there.has(path));
  const same = known.filter(([path, { remote }]) => sameVersion(remote!, there.get(path)!));
  const { time } = memory.state;
  const isBackup = memory.isCopy || isPutBack;
  // After much work a backup has hardly a file in the present version. Another remote has none.
  if (same.length * 2 <= known.length && !(isBackup && same.length > 0)) {
    // Somebody has synced a copy of this library elsewhere, and may have rewritten it.
    const hasDiverged = (memory.isCopy || memory.isOthers) && known.length * 2 > named.length;
    if (hasDiverged) return { files: {}, memory: time, isCopy: true, hasDiverged };
    // The user is asked what became of a folder that lost its files along with the memory.
    const left = time ? null : await knownOfEmptied(local, state);
    return left ?? (isPutBack ? { files: {} } : state);
  }
  const adopted = { ...memory.state, memory: time };
  if (!isBackup) return adopted;
  // A copy has times of its own, and may lack files that nobody has deleted.
  const files = Object.entries(adopted.files).map(([path, record]) => [path, { ...record, mtime: null }] as const);
  return { ...adopted, files: Object.fromEntries(files), isCopy: true, copied: time };
}
