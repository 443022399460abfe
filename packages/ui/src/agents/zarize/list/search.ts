import { useEffect } from 'react';
import { create } from 'zustand';
import { useAppStore } from '../../../frame/app/index.ts';

/** `wanted` holds until the sidebar's search field has taken the focus. */
export const useChatSearch = create<{ wanted: boolean }>(() => ({ wanted: false }));

export function searchChats(): void {
  useAppStore.getState().patch({ sidebarOpen: true });
  useChatSearch.setState({ wanted: true });
}

/** Gives the search key to the chat list. */
export function useSidebarSearchKey(): void {
  useEffect(() => {
    const take = (event: Event) => {
      event.preventDefault();
      searchChats();
    };
    window.addEventListener('kq:vibe-search', take);
    return () => window.removeEventListener('kq:vibe-search', take);
  }, []);
}
