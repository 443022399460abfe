import { create } from 'zustand';

/** Whether the open library has had a bot while this page was open. */
export const useBotsHere = create<{ here: boolean }>(() => ({ here: false }));
