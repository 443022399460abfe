import { create } from 'zustand';
import { preference } from '../kit/preferences/index.ts';

/** Whether the open library has had a bot while this page was open. */
export const useBotsHere = create<{ here: boolean }>(() => ({ here: false }));

/** The bot or group that showed last; empty for none. */
export const lastBot = preference<string>('bots-selected', '');
