import { tx } from '@lumivane/core/i18n';
import type {
  LibraryError,
  LibraryEvent,
  LibraryLocation,
  LibraryUsage,
  LibraryVerb,
  LibraryVerbs,
} from '@lumivane/core/music';
import { create } from 'zustand';
import { useAppStore } from '../../frame/app/index.ts';
import { showLibraryError } from './errors.ts';
import { callLibrary, libraryBridge } from './port.ts';

/** A pack on its way to another place, or left where it was when that failed. */
export interface Move {
  to: string;
  done: number;
  total: number;
  error: LibraryError | null;
  stopped: boolean;
}

interface LibraryStorage {
  usage: LibraryUsage | null;
  /** Packs whose move a crash has broken off, and whose new disk is away. */
  unfinished: readonly { pack: string; to: string }[];
  error: LibraryError | null;
  migrating: Readonly<Record<string, Move>>;
}

/** Where packs lie on this computer, and what they take up. */
export const useLibraryStorage = create<LibraryStorage>()(() => ({
  usage: null,
  unfinished: [],
  error: null,
  migrating: {},
}));
const { setState: set } = useLibraryStorage;

export async function loadStorage(): Promise<void> {
  const [answer, places] = await Promise.all([callLibrary('usage'), callLibrary('locations')]);
  set({ unfinished: places.ok ? places.result.pendingMigrations : [] });
  set(answer.ok ? { usage: answer.result, error: null } : { error: answer.error });
}

export const reclaimableIn = (usage: LibraryUsage | null): number =>
  (usage?.locations ?? []).reduce((sum, { reclaimableBytes }) => sum + reclaimableBytes, 0);

/** Changes something about the places, and shows how they are then. */
export async function changeStorage<Verb extends LibraryVerb>(
  ...request: Parameters<typeof callLibrary<Verb>>
): Promise<LibraryVerbs[Verb][1] | null> {
  const answer = await callLibrary(...request);
  if (!answer.ok) showLibraryError(answer.error);
  await loadStorage();
  return answer.ok ? answer.result : null;
}

/** Lets the user pick a disk or folder for instruments. */
export async function addPlace(): Promise<LibraryLocation | null> {
  const picked = await libraryBridge()?.pickFolder();
  if (!picked) return null;
  if ('path' in picked) return changeStorage('addLocation', { path: picked.path });
  useAppStore.getState().showToast(tx('这个文件夹不能放乐器库'));
  return null;
}

const isCancelled = ({ code }: LibraryError) => code === 'cancelled' || code === 'canceled';

const setMove = (pack: string, move: Move | null): void =>
  set(({ migrating: { [pack]: _, ...others } }) => ({ migrating: move ? { ...others, [pack]: move } : others }));

export function applyStorageEvent(event: LibraryEvent): void {
  if (event.event === 'migrateProgress') {
    const { pack, to, bytesDone: done, bytesTotal: total, error, done: stopped } = event;
    const isOver = stopped && (!error || isCancelled(error));
    setMove(pack, isOver ? null : { to, done, total, error, stopped });
  } else if (event.event === 'locationsChanged' || event.event === 'libraryChanged') {
    if (useLibraryStorage.getState().usage) void loadStorage();
  }
}

export async function migratePack(pack: string, to: string): Promise<void> {
  setMove(pack, { to, done: 0, total: 0, error: null, stopped: false });
  const answer = await callLibrary('migrate', { pack, to });
  if (answer.ok || isCancelled(answer.error)) setMove(pack, null);
  else {
    const { done = 0, total = 0 } = useLibraryStorage.getState().migrating[pack] ?? {};
    setMove(pack, { to, done, total, error: answer.error, stopped: true });
    showLibraryError(answer.error);
  }
  await loadStorage();
}

export const cancelMigration = (pack: string): Promise<unknown> => callLibrary('cancelMigration', { pack });

/** Ends broken off moves, now that their disks may be back. */
export async function finishMoves(): Promise<void> {
  const answer = await changeStorage('recoverMigrations');
  if (answer?.results.some(({ done }) => !done)) useAppStore.getState().showToast(tx('未连接'));
}
