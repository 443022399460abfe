import type { Vault } from '@lumivane/core/library';
import { useEffect } from 'react';
import type { AppState } from '../app-state.ts';
import { useAppStore } from '../app-store.ts';
import { cleanErrorText } from '../error-text.ts';
import { holdSets } from './closed-sets.ts';
import { lastPlaceIn } from './last-screen.ts';

/** So many milliseconds the rest may still take for the library to open as a whole. */
const PATIENCE = 300;

const RETRY = 3000;

/** In which a set that was read first is drawn, undisturbed by the rest. */
const DRAWING = 1000;
const wait = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms));

const waiting = new WeakMap<Vault, () => void>();

/** Has a set read before the others, so that it can open while they are still on their way. */
export async function readFirst(vault: Vault, set: string): Promise<void> {
  if (!vault.sets.has(set) || vault.isRead(set)) return;
  await vault.read(set);
  if (useAppStore.getState().vault === vault) vault.pauseReading(wait(DRAWING));
  else setTimeout(() => waiting.get(vault)?.(), PATIENCE);
}

/** A set may have been opened when nobody knew yet what it holds. */
function placeAfterReading(vault: Vault, set: string): Pick<AppState, 'source' | 'map'> {
  const { source, map } = useAppStore.getState();
  const last = lastPlaceIn(vault, set);
  return { source: source ?? last.source, map: map ?? last.map };
}

/** The same for the set that the window shows. Where it can't be read now, it is tried again for as long as it shows. */
export function readShown(vault: Vault, set: string, isAgain = false): void {
  const isShown = () => useAppStore.getState().vault === vault && useAppStore.getState().set === set;
  const wasRead = vault.isRead(set);
  const reading = readFirst(vault, set).then(() => {
    if (!wasRead && isShown()) useAppStore.setState(placeAfterReading(vault, set));
  });
  reading.catch((error) => {
    // While the whole library is being read, that says what is wrong.
    if (!isAgain && isShown() && vault.isRead()) useAppStore.getState().showToast(cleanErrorText(error));
    setTimeout(() => isShown() && readShown(vault, set, true), RETRY);
  });
}

/** Resolves when a set is there that the user waits for, and the rest takes longer. Drawing it then comes first. */
export async function firstSetRead(vault: Vault): Promise<void> {
  await new Promise<void>((resolve) => waiting.set(vault, resolve));
  vault.pauseReading(wait(DRAWING));
}

/** Whether the place that the reading mode shows is there although the library may still be being read. */
export function isPlaceRead({ vault, screen, set, practice }: AppState): boolean {
  if (!vault) return true;
  if (practice !== null) return vault.isRead();
  return screen === 'set' && set !== null ? vault.isRead(set) : vault.hasOutline;
}

function useHeldSet(set?: string): void {
  useEffect(() => (set === undefined ? undefined : holdSets(() => [set])), [set]);
}

/** Keeps the cards of a set for what shows them while another set may be open. */
export function useKeptSet(set?: string): void {
  const vault = useAppStore((app) => app.vault);
  const isAway = useAppStore((app) => app.vault?.isRead() === true && !app.vault.isRead(set));
  useEffect(() => {
    if (isAway) vault?.read(set).catch(() => {});
  }, [vault, set, isAway]);
  useHeldSet(set);
}

/** Has a set read and keeps it, or has the whole library read, and tells whether it is there. */
export function useRead(set?: string): boolean {
  const vault = useAppStore((app) => app.vault);
  const isRead = useAppStore((app) => app.vault?.isRead(set) === true);
  useEffect(() => {
    if (!isRead) vault?.read(set).catch(() => {});
  }, [vault, set, isRead]);
  useHeldSet(set);
  return isRead;
}
