import { tx } from '@lumivane/core/i18n';
import { Vault } from '@lumivane/core/library';
import type { Platform } from '../../kit/platform/index.ts';
import { useAppStore } from './app-store.ts';
import { cleanErrorText } from './error-text.ts';
import { beginsWithOverview, showOutline, useOutline } from './outline.ts';
import { startsInFeed } from './phone-start.ts';
import { nowhere } from './place-actions.ts';
import { markRestored, restoreScreen } from './restore-screen.ts';

/** Name of the event that tells which library files changed outside this window. */
export const FILES_CHANGED = 'kq:files-changed';

const loads = new WeakMap<Vault, Promise<void>>();
let dropSubscriptions: () => void = () => {};
let changing = false;

/** Whether this window's files lie in another library already, while the former one is still open in it. */
export const isChangingLibrary = (): boolean => changing;

/** Loads an engine once, however often it is asked for. */
function load(vault: Vault, outlined?: () => Promise<unknown>): Promise<void> {
  const running = loads.get(vault) ?? vault.load(outlined);
  loads.set(vault, running);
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
    const gone = set !== null && !vault.sets.has(set);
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

/** Opens the library in a folder, in place of the open one, and returns to its last screen. */
export async function openLibrary(path: string): Promise<void> {
  const { platform } = useAppStore.getState();
  if (!platform) return;
  const vault = new Vault(platform.fs, platform.fs.compares ?? platform.bots !== undefined);
  const phoneNavigates = platform.viaRemote?.phoneNav !== undefined;
  const deferred = !phoneNavigates && defersLibrary(platform);
  const vaultName = libraryName(path);
  const outlined = beginsWithOverview(platform) ? showOutline(vault, vaultName) : undefined;
  const loading = phoneNavigates || deferred ? undefined : load(vault, outlined);
  // From here on, so that no change made while the library loads is missed.
  follow(vault, platform);
  changing = true;
  try {
    await loading;
  } finally {
    changing = false;
  }
  useOutline.setState({ outline: null });
  useAppStore.setState({
    ...nowhere,
    practice: null,
    ocrPending: [],
    vault,
    vaultName,
    rev: vault.rev,
    localReadingDeferred: deferred,
    loadError: null,
    screen: 'library',
  });
  if (phoneNavigates) return;
  if (deferred) markRestored();
  else await restoreScreen(vault);
}

/** Loads the library that a phone left out at its start. */
export async function loadDeferredLibrary(): Promise<void> {
  const { vault, localReadingDeferred } = useAppStore.getState();
  if (!vault || !localReadingDeferred) return;
  useAppStore.setState({ localReadingDeferred: false });
  try {
    await load(vault);
    if (useAppStore.getState().vault === vault) await restoreScreen(vault, true);
  } catch (error) {
    useAppStore.setState({ loadError: cleanErrorText(error) });
  }
}
