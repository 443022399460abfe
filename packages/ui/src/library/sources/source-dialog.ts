/*
 * Holds the question that the sources list has open, in a store of its own. There is one at a
 * time: askAboutSource replaces the last, and null ends it.
 */
import type { SourceEntry } from '@lumivane/core/library';
import { create } from 'zustand';

/** The question that the sources list is asking. */
export type SourceDialog =
  | { kind: 'link'; set: string }
  | { kind: 'inkbook' | 'inkcanvas'; set: string }
  | { kind: 'remove'; source: SourceEntry }
  | { kind: 'move-to-set'; source: SourceEntry };

export const useSourceDialog = create<{ dialog: SourceDialog | null }>()(() => ({ dialog: null }));

export const askAboutSource = (dialog: SourceDialog | null): void => useSourceDialog.setState({ dialog });
