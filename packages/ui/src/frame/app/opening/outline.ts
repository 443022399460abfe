import type { Vault } from '@lumivane/core/library';
import type { Platform } from '../../../kit/platform/index.ts';
import type { AppState } from '../app-state.ts';
import { useAppStore } from '../app-store.ts';
import { readFirst } from './first-sets.ts';
import { lastScreen } from './last-screen.ts';

/** Milliseconds that the cards wait at most for the overview. */
const LONGEST_FRAME = 300;

type Reading = (vault: Vault) => Promise<unknown>;
const readings: Reading[] = [];

/** Has something read beside the library's outline that its overview can't do without. */
export function readWithOutline(reading: Reading): void {
  readings.push(reading);
}

/** Whether the window begins with the library's overview, which needs no card. */
export function beginsWithOverview({ shell }: Platform): boolean {
  const { vault, mode } = useAppStore.getState();
  return shell === 'desktop' && vault === null && mode === 'reading' && lastScreen.get().screen === 'library';
}

/** Resolves when what has just changed is on the screen. A window that is hidden paints nothing. */
export const painted = (patience = LONGEST_FRAME) =>
  new Promise<void>((resolve) => {
    requestAnimationFrame(() => setTimeout(resolve));
    setTimeout(resolve, patience);
  });

/** Begins to read the library, and resolves when its overview can be shown. Cards follow once that is on the screen. */
export function readOverview(vault: Vault): Promise<void> {
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  const read = Promise.allSettled(readings.map((reading) => reading(vault)));
  const outlined = async () => {
    await read;
    // Without sets, damaged files may be all that there is to show.
    if (vault.sets.size === 0) return;
    resolve();
    await painted();
  };
  vault.load(outlined).then(resolve, reject);
  return promise;
}

/**
 * Whether the set, or without one the whole library, has yet to open. Then it is read before the others, and `then` is
 * called once it is there.
 */
export function waitsToOpen(then: () => void, set?: string): boolean {
  const isOpen = ({ vault }: AppState) => vault?.isRead(set) === true;
  if (isOpen(useAppStore.getState())) return false;
  const { vault } = useAppStore.getState();
  if (vault && set !== undefined) readFirst(vault, set).catch(() => {});
  const off = useAppStore.subscribe((app) => {
    if (!isOpen(app)) return;
    off();
    then();
  });
  return true;
}
