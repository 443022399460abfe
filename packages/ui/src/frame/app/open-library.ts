import { tx } from '@lumivane/core/i18n';
import { Vault } from '@lumivane/core/library';
import { create } from 'zustand';
import type { Platform } from '../../kit/platform/index.ts';
import { useAppStore } from './app-store.ts';
import { cleanErrorText } from './error-text.ts';
import { firstSetRead, hasOpenedEarly, openEarly, readFirst } from './first-sets.ts';
import { lastPlaceIn, lastScreen } from './last-screen.ts';
import { beginsWithOverview, painted, showOutline, useOutline } from './outline.ts';
import { startsInFeed } from './phone-start.ts';
import { nowhere } from './place-actions.ts';
import { markRestored, restoreScreen } from './restore-screen.ts';
import { followUnwritten } from './unwritten.ts';

/** Where the platform's files lie, known before the library there has loaded. */
export const useLibraryFolder = create(() => ({ path: '' }));

/** Name of the event that tells which library files changed outside this window. */
export const FILES_CHANGED = 'kq:files-changed';

const loads = new WeakMap<Vault, Promise<void>>();
const outlines = new WeakMap<Vault, Promise<void>>();
/** The engines that know which sets there are and what sources these have. */
const outlined = new WeakSet<Vault>();
let dropSubscriptions: () => void = () => {};
let endKeeping: () => void = () => {};
let changing = false;

/** Whether this window's files lie in another library already, while the former one is still open in it. */
export const isChangingLibrary = (): boolean => changing;

/** False while a phone has yet to learn which sets there are, so that none may be taken for missing. */
export const knowsSets = (vault: Vault): boolean =>
  !useAppStore.getState().localReadingDeferred || hasOpenedEarly(vault) || outlined.has(vault);

/** Loads an engine once, however often it is asked for. After a failure, whoever asks next has it tried again. */
function load(vault: Vault, onOutline?: () => Promise<unknown>): Promise<void> {
  const begun = loads.get(vault);
  if (begun) return begun;
  const running = vault.load(onOutline);
  loads.set(vault, running);
  running.catch(() => {
    loads.delete(vault);
    outlines.delete(vault);
  });
  return running;
}

/** Resolves when the sets and the names of their sources are there. Their maps and cards follow. */
function loadOutline(vault: Vault): Promise<void> {
  const begun = outlines.get(vault);
  if (begun) return begun;
  const running = new Promise<void>((resolve, reject) => {
    const tell = () => {
      outlined.add(vault);
      vault.announce();
      resolve();
      return painted();
    };
    load(vault, tell).then(resolve, reject);
  });
  outlines.set(vault, running);
  return running;
}

function libraryName(path: string): string {
  if (/(^|[\\/])lumivane[\\/]Library[\\/]?$/.test(path)) return tx('本机书库');
  return path.split(/[\\/]/).filter(Boolean).at(-1) ?? path;
}

/** A phone that starts elsewhere and works on the computer leaves its library until it is asked for. */
function defersLibrary(platform: Platform): boolean {
  const { mode } = useAppStore.getState();
  return platform.shell === 'mobile' && mode === 'zarize' && !platform.linux && !startsInFeed();
}

function follow(vault: Vault, platform: Platform): void {
  dropSubscriptions();
  const offEngine = vault.subscribe(() => {
    const { vault: open, set } = useAppStore.getState();
    if (open !== vault) return;
    const gone = set !== null && knowsSets(vault) && !vault.sets.has(set);
    useAppStore.setState({ rev: vault.rev, ...(gone && { ...nowhere, screen: 'library' }) });
  });
  const offChanges = platform.onVaultChanged?.((paths) => {
    loads
      .get(vault)
      ?.then(() => vault.reloadPaths(paths))
      .catch(() => {});
    window.dispatchEvent(new CustomEvent(FILES_CHANGED, { detail: paths }));
  });
  dropSubscriptions = () => {
    offEngine();
    offChanges?.();
  };
}

/** A window that returns to a set has that one read first. */
function readLastSet(vault: Vault, { shell }: Platform): (() => Promise<void>) | undefined {
  const { vault: open, mode } = useAppStore.getState();
  const { screen, set } = lastScreen.get();
  if (shell !== 'desktop' || open || mode !== 'reading' || screen !== 'set' || set === null) return undefined;
  return async () => {
    readFirst(vault, set).catch(() => {});
  };
}

/** Reads on behind the set that is open, and first the others that the user opens meanwhile. */
function openRest(vault: Vault): void {
  const off = useAppStore.subscribe(({ set }, before) => {
    if (set !== null && set !== before.set) readFirst(vault, set).catch(() => {});
  });
  loadDeferredLibrary()
    .catch(() => {})
    .finally(off);
}

/** Opens the library in a folder, in place of the open one, and returns to its last screen. */
export async function openLibrary(path: string): Promise<void> {
  const { platform } = useAppStore.getState();
  if (!platform) return;
  useLibraryFolder.setState({ path });
  const vault = new Vault(platform.fs, platform.fs.compares ?? platform.bots !== undefined);
  // The page of a phone begins with the conversations, which need nothing of the library.
  const deferred = platform.viaRemote !== undefined || defersLibrary(platform);
  const vaultName = libraryName(path);
  const overview = beginsWithOverview(platform) ? showOutline(vault, vaultName) : undefined;
  const loading = deferred ? undefined : load(vault, overview ?? readLastSet(vault, platform));
  let isWhole = false;
  loading?.then(
    () => (isWhole = true),
    () => {},
  );
  // From here on, so that no change made while the library loads is missed.
  follow(vault, platform);
  changing = true;
  try {
    await Promise.race([loading, firstSetRead(vault)]);
  } finally {
    changing = false;
  }
  const isEarly = !deferred && !isWhole;
  if (isEarly) openEarly(vault);
  useOutline.setState({ outline: null });
  useAppStore.setState({
    ...nowhere,
    practice: null,
    ocrPending: [],
    vault,
    vaultName,
    rev: vault.rev,
    localReadingDeferred: deferred || isEarly,
    loadError: null,
    screen: 'library',
  });
  endKeeping();
  endKeeping = platform.viaRemote ? followUnwritten(vault, path, loadDeferredLibrary) : () => {};
  if (deferred) markRestored();
  else await restoreScreen(vault);
  if (isEarly) openRest(vault);
}

/** Resolves when all of the library is there that a phone left for later at its start. */
export async function loadDeferredLibrary(): Promise<void> {
  const { vault, localReadingDeferred } = useAppStore.getState();
  if (!vault || !localReadingDeferred) return;
  try {
    await loadOutline(vault);
    await load(vault);
  } catch (error) {
    // In another mode the user may be writing, and learns of it on coming here.
    if (useAppStore.getState().mode === 'reading') useAppStore.setState({ loadError: cleanErrorText(error) });
    throw error;
  }
  const now = useAppStore.getState();
  // Of all that have waited, the first does the rest.
  if (now.vault !== vault || !now.localReadingDeferred) return;
  useAppStore.setState({ localReadingDeferred: false });
  if (hasOpenedEarly(vault)) return;
  if (now.set === null) return restoreScreen(vault, true);
  // It was opened when nobody knew yet what it holds.
  const { source, map } = lastPlaceIn(vault, now.set);
  useAppStore.setState({ source: now.source ?? source, map: now.map ?? map });
}

/** Has a phone's browser read its library once the conversations show. Inside the phone app, it may never be needed. */
export function loadLibraryBehind(): void {
  const viaRemote = useAppStore.getState().platform?.viaRemote;
  if (viaRemote && !viaRemote.phoneNav) loadDeferredLibrary().catch(() => {});
}

/** Resolves as soon as a phone knows the sets and the names of their sources; all else follows. */
export async function loadDeferredSets(): Promise<void> {
  const { vault } = useAppStore.getState();
  if (!vault || knowsSets(vault)) return;
  loadDeferredLibrary().catch(() => {});
  await loadOutline(vault);
}
