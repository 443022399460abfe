import { create } from 'zustand';

/** By conversation of the reading assistant, whether its web page shows. */
export const useAssistantPages = create<Record<string, boolean>>(() => ({}));
