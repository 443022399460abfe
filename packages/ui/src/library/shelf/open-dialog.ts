/*
 * Keeps the shelf's current question in a store, so that any part of the shelf can ask it without
 * holding the dialog itself.
 */
import type { SetKey } from '@lumivane/core/formats';
import { create } from 'zustand';
import type { ImportFile } from '../cards/index.ts';

/** The question that the shelf is asking. */
export type ShelfDialog =
  | { kind: 'new'; parent: SetKey | null; files?: ImportFile[] }
  | { kind: 'rename'; key: SetKey }
  | { kind: 'move'; keys: SetKey[] }
  | { kind: 'remove'; key: SetKey }
  | { kind: 'cover'; set: string };

export const useShelfDialog = create<{ dialog: ShelfDialog | null }>()(() => ({ dialog: null }));

/**
 * Replaces a question that is still open; there is no queue.
 */
export const askInShelf = (dialog: ShelfDialog): void => useShelfDialog.setState({ dialog });
export const closeShelfDialog = (): void => useShelfDialog.setState({ dialog: null });
