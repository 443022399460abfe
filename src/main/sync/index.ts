import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { keyStorage, openPath } from '@lumivane/runtime';
import { handle } from '../channels/index.ts';
import { loadConfig } from '../config/index.ts';
import { askBeforeChoosing, onLibraryChange, onLibraryChosen, resolvedVaultRoot } from '../library/index.ts';
import { onWindowFocus } from '../window-list/index.ts';
import type { Driver } from './driver.ts';
import { deviceName } from './settings.ts';

const FIRST_RUN = 8000;
const CHECK_EVERY = 60_000;
const AFTER_RETURN = 60_000;

let loading: Promise<Driver> | undefined;
/** What a run has changed calls for no further run. */
let isOwnChange = false;

let releaseSong = async (_path: string): Promise<void> => {};

/** Lets music save and close a song before a run takes its file away. */
export function releaseSongsWith(release: typeof releaseSong): void {
  releaseSong = release;
}

function quietly(tell: () => void): void {
  isOwnChange = true;
  try {
    tell();
  } finally {
    isOwnChange = false;
  }
}

function driver(): Promise<Driver> {
  loading ??= import('./service.ts').then(({ createSyncService }) =>
    createSyncService(quietly, (path) => releaseSong(path)),
  );
  return loading;
}

/** Nothing is loaded for someone who has never set sync up. */
function ifSetUp(act: (driver: Driver) => unknown): void {
  if (loading || loadConfig().sync) driver().then(act).catch(console.error);
}

async function withStatus(act?: (driver: Driver) => Promise<void>) {
  const loaded = await driver();
  await act?.(loaded);
  return { ...(await loaded.status()), keyStorage: await keyStorage() };
}

/** The name by which other computers know this one. */
export const thisDevice = (): string => deviceName(loadConfig().sync ?? {});

/** Syncs shortly, where sync is set up. */
export const syncSoon = (): void => ifSetUp((loaded) => loaded.syncSoon());

export function registerSync(): void {
  handle('sync:status', () => withStatus());
  handle('sync:configure', (_, change) => withStatus(({ configure }) => configure(change ?? {})));
  handle('sync:test', async (_, change) => (await driver()).test(change ?? {}));
  handle('sync:now', (_, options) => withStatus(({ syncNow }) => syncNow(options ?? {})));
  handle('sync:cancel', async () => (await driver()).cancel());
  handle('sync:disconnect', () => withStatus(({ disconnect }) => disconnect()));
  handle('sync:cloudConnect', (_, cloud, client) => withStatus(({ cloudConnect }) => cloudConnect(cloud, client)));
  handle('sync:cloudCancel', async () => (await driver()).cancelLogin());
  handle('sync:revealConflicts', async () => {
    const folder = join(resolvedVaultRoot(), (await import('@lumivane/core/sync')).CONFLICTS);
    if (existsSync(folder)) await openPath(folder);
  });
  handle('sync:removed', async () => (await import('./folders.ts')).removedFiles(resolvedVaultRoot()));

  askBeforeChoosing(async (window, folder) => {
    if (!loading && !loadConfig().sync) return true;
    return (await import('./other-library.ts')).askBeforeJoining(await driver(), window, folder);
  });
  onLibraryChosen((root) => ifSetUp(({ libraryChosen }) => libraryChosen(root)));
  onLibraryChange(({ by, paths }) => {
    // What a run writes is reported as well.
    const isMaybeOwn = (driver: Driver) => by === 'outside' && driver.syncing();
    if (!isOwnChange) ifSetUp((driver) => (isMaybeOwn(driver) ? driver.noteEdits(paths) : driver.syncSoon(paths)));
  });
  // Somebody who comes from another computer looks for what was written there.
  onWindowFocus(() => ifSetUp(({ syncAutomatically }) => syncAutomatically(AFTER_RETURN)));
  setTimeout(() => {
    ifSetUp(({ syncAutomatically }) => syncAutomatically(0));
    setInterval(() => ifSetUp(({ syncAutomatically }) => syncAutomatically()), CHECK_EVERY).unref();
  }, FIRST_RUN).unref();
}
