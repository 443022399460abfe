import type { Vault } from '@lumivane/core/library';
import type { AppState } from './app-state.ts';

/** So many milliseconds the rest may still take for the library to open as a whole. */
const PATIENCE = 300;

/** In which a set that was read first is drawn, undisturbed by the rest. */
const DRAWING = 1000;
const drawing = (): Promise<void> => new Promise((resolve) => setTimeout(resolve, DRAWING));

const waiting = new WeakMap<Vault, () => void>();
const early = new WeakSet<Vault>();

/** Has a set read before the others, so that it can open while they are still on their way. */
export async function readFirst(vault: Vault, set: string): Promise<void> {
  if (!vault.sets.has(set)) return;
  await vault.readFirst(set);
  if (early.has(vault)) vault.pauseReading(drawing());
  setTimeout(() => waiting.get(vault)?.(), PATIENCE);
}

/** Resolves when a set is there that the user waits for, and the rest takes longer. */
export const firstSetRead = (vault: Vault): Promise<void> => new Promise((resolve) => waiting.set(vault, resolve));

/** The library opens although only some of its sets have been read. */
export function openEarly(vault: Vault): void {
  early.add(vault);
  vault.pauseReading(drawing());
}

export const hasOpenedEarly = (vault: Vault | null): boolean => vault !== null && early.has(vault);

/** Whether the place that the reading mode shows is there although the library is still being read. */
export function isPlaceRead({ vault, screen, set, practice }: AppState): boolean {
  if (!vault || !early.has(vault) || practice !== null) return false;
  return screen !== 'set' || set === null || vault.firstSets.has(set);
}
