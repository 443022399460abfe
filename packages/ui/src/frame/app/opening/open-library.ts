import { splitMark } from '@lumivane/core/chat-memory';
import { tx } from '@lumivane/core/i18n';
import { Vault } from '@lumivane/core/library';
import { create } from 'zustand';
import type { Platform } from '../../../kit/platform/index.ts';
import { useAppStore } from '../app-store.ts';
import { cleanErrorText } from '../error-text.ts';
import { startsInFeed } from '../phone-start.ts';
import { nowhere } from '../place-actions.ts';
import { followUnwritten } from '../saving/unwritten.ts';
import { letClosedSetsGo } from './closed-sets.ts';
import { firstSetRead, readFirst, readShown } from './first-sets.ts';
import { lastScreen } from './last-screen.ts';
import { beginsWithOverview, painted, readOverview } from './outline.ts';
import { markRestored, restoreScreen } from './restore-screen.ts';

/** Where the platform's files lie, known before the library there has loaded. */
export const useLibraryFolder = create(() => ({ path: '' }));

/** Not empty where the library and another one of this device have conversations of the same keys. */
export const useLibraryMark = create(() => '');

/** Under which the device's storage keeps something of a conversation. */
export const nameOnDevice = (key: string): string => key + useLibraryMark.getState();

/** The key behind such a name; nothing for another library's. */
export function keyOnDevice(name: string): string | undefined {
  const [key, mark] = splitMark(name);
  return mark === useLibraryMark.getState() ? key : undefined;
}

/** Name of the event that tells which library files changed outside this window. */
export const FILES_CHANGED = 'kq:files-changed';

let dropSubscriptions: () => void = () => {};
let endKeeping: () => void = () => {};
/** The library that is being opened in this window, as long as its files lie there. */
let next: Vault | undefined;

/** Whether this window's files lie in another library already, while the former one is still open in it. */
export const isChangingLibrary = (): boolean => next !== undefined;

function libraryName(path: string): string {
  if (/(^|[\\/])lumivane[\\/]Library[\\/]?$/.test(path)) return tx('本机书库');
  return path.split(/[\\/]/).filter(Boolean).at(-1) ?? path;
}

/** A phone that starts elsewhere and works on the computer leaves its library until it is asked for. */
function defersLibrary(platform: Platform): boolean {
  const { mode } = useAppStore.getState();
  return platform.shell === 'mobile' && mode === 'zarize' && !platform.linux && !startsInFeed();
}

/** Brings a phone's page to where its last visit ended, once its library is asked for and the sets are known. */
function arriveLater(vault: Vault): void {
  const off = vault.subscribe(() => {
    const { vault: open, set } = useAppStore.getState();
    if (open === vault && !vault.hasOutline) return;
    off();
    if (open !== vault) return;
    if (set === null) void restoreScreen(vault, true);
    else readShown(vault, set);
  });
}

function follow(vault: Vault, platform: Platform): void {
  dropSubscriptions();
  const offEngine = vault.subscribe(() => {
    const { vault: open, set } = useAppStore.getState();
    if (open !== vault) return;
    const gone = set !== null && vault.lacks(set);
    useAppStore.setState({ rev: vault.rev, ...(gone && { ...nowhere, screen: 'library' }) });
  });
  const offChanges = platform.onVaultChanged?.((paths) => {
    vault.follow(paths).catch(() => {});
    window.dispatchEvent(new CustomEvent(FILES_CHANGED, { detail: paths }));
  });
  const offSets = useAppStore.subscribe(({ vault: open, set }, before) => {
    if (open === vault && set !== null && set !== before.set) readShown(vault, set);
  });
  const offClosed = letClosedSetsGo(vault);
  dropSubscriptions = () => {
    offClosed();
    offEngine();
    offChanges?.();
    offSets();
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

/** Opens the library in a folder, in place of the open one, and returns to its last screen. */
export async function openLibrary(path: string): Promise<void> {
  const { platform } = useAppStore.getState();
  if (!platform) return;
  useLibraryFolder.setState({ path });
  const vault = new Vault(platform.fs, platform.fs.compares ?? platform.bots !== undefined);
  const marked = platform.agent?.libraryMark?.().catch(() => '');
  // The page of a phone begins with the conversations, which need nothing of the library.
  const deferred = platform.viaRemote !== undefined || defersLibrary(platform);
  const isOverview = beginsWithOverview(platform);
  // From here on, so that no change made while the library loads is missed.
  follow(vault, platform);
  next = vault;
  const read = async () => {
    if (isOverview) await readOverview(vault);
    else if (!deferred) await Promise.race([vault.load(readLastSet(vault, platform)), firstSetRead(vault)]);
  };
  const [outcome] = await Promise.allSettled([read()]);
  const mark = (await marked) ?? '';
  // The user may have chosen another one meanwhile.
  if (next !== vault) return;
  next = undefined;
  if (outcome.status === 'rejected') throw outcome.reason;
  useLibraryMark.setState(mark, true);
  useAppStore.setState({
    ...nowhere,
    practice: null,
    ocrPending: [],
    vault,
    vaultName: libraryName(path),
    rev: vault.rev,
    loadError: null,
    screen: 'library',
  });
  endKeeping();
  endKeeping = platform.viaRemote ? followUnwritten(vault, path) : () => {};
  if (deferred) {
    markRestored();
    arriveLater(vault);
    return;
  }
  await restoreScreen(vault);
  readLibrary();
  // Whatever else the window begins with comes after its first frame.
  if (isOverview) await painted();
}

/** The open library once its sets are known. Where that takes a moment, it says so. */
export async function openedLibrary(): Promise<Vault | null> {
  const { vault, showToast } = useAppStore.getState();
  if (vault?.hasOutline === false) showToast(tx('正在打开书库…'));
  await vault?.readOutline();
  return vault;
}

/** Has all of the library read. Where that fails, the reading mode says so. */
export function readLibrary(): void {
  const { vault } = useAppStore.getState();
  if (!vault || vault.isRead()) return;
  vault.load(painted).catch((error) => {
    // In another mode the user may be writing, and learns of it on coming here.
    const { vault: open, mode } = useAppStore.getState();
    if (open === vault && mode === 'reading') useAppStore.setState({ loadError: cleanErrorText(error) });
  });
}

/** Has a phone's browser read its library once the conversations show. Inside the phone app, it may never be needed. */
export function loadLibraryBehind(): void {
  const viaRemote = useAppStore.getState().platform?.viaRemote;
  if (viaRemote && !viaRemote.phoneNav) readLibrary();
}
