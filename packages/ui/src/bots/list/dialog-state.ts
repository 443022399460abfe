/*
 * Holds the one dialog that is open, or null, in a store that any part of the interface can set.
 * Setting a new one replaces the former, so two cannot be open at once.
 */
import type { BotChat } from '@lumivane/core/bots';
import { create } from 'zustand';
import type { BotRowModel } from './rows.ts';

export type BotDialog =
  | { kind: 'new' }
  | { kind: 'connect' }
  | { kind: 'rename' | 'remove' | 'section'; row: BotRowModel }
  /** With the bot from whose menu it was opened. */
  | { kind: 'new-group'; first?: string }
  | { kind: 'members' | 'rename-group' | 'remove-group'; chat: BotChat };

export const useDialog = create<{ dialog: BotDialog | null }>(() => ({ dialog: null }));
export const openDialog = (dialog: BotDialog | null): void => useDialog.setState({ dialog });
export const askForNewBot = (): void => openDialog({ kind: 'new' });
