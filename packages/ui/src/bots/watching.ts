import type { BotId } from '@lumivane/core/bots';
import { create } from 'zustand';

/** Whose screen fills the window. */
export const useScreenView = create<{ bot: BotId | null }>(() => ({ bot: null }));

export const openScreenView = (bot: BotId): void => useScreenView.setState({ bot });
export const closeScreenView = (): void => useScreenView.setState({ bot: null });
