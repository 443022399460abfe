import { useEffect, useState } from 'react';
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

const TYPING_PAUSE = 300;
const NONE: ReadonlyMap<string, string> = new Map();

/** On a phone: by chat, what was said around the words that are searched for. The computer reads its files. */
export function useSaid(query: string): ReadonlyMap<string, string> {
  const chatList = useAppStore((app) => app.platform?.viaRemote?.chatList);
  const words = query.trim();
  const [found, setFound] = useState({ words: '', said: NONE });
  useEffect(() => {
    if (!chatList || !words) return;
    let wanted = true;
    const timer = setTimeout(() => {
      const show = (said: ReadonlyMap<string, string>) => wanted && setFound({ words, said });
      chatList(words).then((rows) => show(new Map(rows.map(({ id, text }) => [id, text]))), console.warn);
    }, TYPING_PAUSE);
    return () => {
      wanted = false;
      clearTimeout(timer);
    };
  }, [chatList, words]);
  return found.words === words ? found.said : NONE;
}
