import type { Vault } from '@lumivane/core/library';
import { useEffect } from 'react';
import type { AppState } from './app-state.ts';
import { useAppStore } from './app-store.ts';

/** So many milliseconds the rest may still take for the library to open as a whole. */
const PATIENCE = 300;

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

/** Resolves when a set is there that the user waits for, and the rest takes longer. Drawing it then comes first. */
export async function firstSetRead(vault: Vault): Promise<void> {
  await new Promise<void>((resolve) => waiting.set(vault, resolve));
  vault.pauseReading(wait(DRAWING));
}

/** Whether the place that the reading mode shows is there although the library may still be being read. */
export function isPlaceRead({ vault, localReadingDeferred, screen, set, practice }: AppState): boolean {
  if (!vault) return true;
  if (localReadingDeferred) return false;
  if (practice !== null) return vault.isRead();
  return screen !== 'set' || set === null || vault.isRead(set);
}

/** Has a set read, or without one the whole library, and tells whether it is there. */
export function useRead(set?: string): boolean {
  const vault = useAppStore((app) => app.vault);
  const isRead = useAppStore((app) => app.vault?.isRead(set) === true);
  useEffect(() => {
    if (!isRead) vault?.read(set).catch(() => {});
  }, [vault, set, isRead]);
  return isRead;
}
