import type { LibDoc } from '@lumivane/core/formats';
import type { Vault } from '@lumivane/core/library';
import { dropSetDeletions } from '../set-deletions.ts';
import { clearShelf, useShelfStore } from '../shelf-store.ts';

interface HeldLib {
  vault: Vault | null;
  /** Rises when this window replaces the lib data itself: older reads that are still under way no longer count. */
  generation: number;
  /** What this window wrote last. */
  written: string | null;
  migration: Promise<boolean> | null;
}

/** What this window knows of the open library's lib file. */
export const held: HeldLib = { vault: null, generation: 0, written: null, migration: null };

/** Begins anew with another library. */
export function holdVault(vault: Vault): void {
  if (held.vault === vault) return;
  Object.assign(held, { vault, generation: held.generation + 1, written: null, migration: null } satisfies HeldLib);
  dropSetDeletions();
  clearShelf();
}

/** Takes over what this window has just written. */
export function holdWritten(vault: Vault, text: string, data: LibDoc): void {
  if (held.vault !== vault) return;
  held.generation++;
  held.written = text;
  useShelfStore.setState({ data });
}
