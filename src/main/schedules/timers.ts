import type { ChatTimer, ChatTimers } from '@lumivane/core/channels';
import { splitMark } from '@lumivane/core/chat-memory';
import { isRecord } from '@lumivane/core/formats';
import type { AppWindow } from '@lumivane/runtime';
import { sendTo } from '../channels/index.ts';
import { readForChange } from '../records/index.ts';
import { saveFile } from '../save/index.ts';
import { realWindows } from '../window-list/index.ts';

/** Older files don't name the library. */
type StoredTimer = ChatTimer & { library?: string };

/** The chat that a timer belongs to, by its name in the file. */
const chatOf = (name: string): string => splitMark(name)[0];

/**
 * The wake-ups and loops of all chats, and which page counts each. Owners are not kept over a restart. The timers of
 * other libraries wait until theirs is opened.
 */
export function createChatTimers(path: string) {
  const timers = new Map<string, StoredTimer>();
  let isLoaded = false;
  /** A file that can't be read just now is tried again when a page asks or changes one, and not replaced until then. */
  function load(): void {
    if (isLoaded) return;
    try {
      const stored = readForChange(path, (value) => (isRecord(value) ? value : undefined)) ?? {};
      isLoaded = true;
      for (const [key, timer] of Object.entries(stored as Record<string, StoredTimer>))
        if (timer && !timers.has(key)) timers.set(key, timer);
    } catch (error) {
      console.warn(error);
    }
  }
  load();
  const owners = new Map<string, number>();
  const isOf = (library: string, timer?: StoredTimer) => (timer?.library ?? library) === library;
  const timersOf = (library: string) => [...timers].filter(([, timer]) => isOf(library, timer));
  /** A library and a copy of it have chats of the same keys. */
  function nameOf(library: string, chat: string): string {
    const [own] = timersOf(library).find(([name]) => chatOf(name) === chat) ?? [];
    if (own !== undefined) return own;
    let name = chat;
    for (let at = 1; timers.has(name); at++) name = `${chat}~${at}`;
    return name;
  }

  return {
    count: (library: string): number => timersOf(library).length,

    /** Whether any chat has one, of whatever library. */
    areThere(): boolean {
      load();
      return timers.size > 0;
    },

    /** `libraryNow` gives the present place of a library; without it all are forgotten. */
    async settle(libraryNow?: (path: string) => string): Promise<void> {
      load();
      for (const [key, timer] of timers) {
        if (!libraryNow) timers.delete(key);
        else if (timer.library) timers.set(key, { ...timer, library: libraryNow(timer.library) });
      }
      if (isLoaded) await saveFile(path, JSON.stringify(Object.fromEntries(timers)));
    },

    /** Gives the window every timer that no other page counts, and tells it of the others. */
    claim(window: AppWindow, library: string): ChatTimers {
      load();
      const claimed = timersOf(library);
      for (const [name, timer] of claimed) {
        if (!owners.has(name)) owners.set(name, window.id);
        if (owners.get(name) !== window.id) sendTo(window, 'schedules:timer', chatOf(name), timer, false);
      }
      const own = claimed.filter(([name]) => owners.get(name) === window.id);
      return Object.fromEntries(own.map(([name, timer]) => [chatOf(name), timer]));
    },

    /** Whether the page counted any. */
    release(page: number): boolean {
      const before = owners.size;
      for (const [key, owner] of owners) if (owner === page) owners.delete(key);
      return owners.size < before;
    },

    async set(page: number, library: string, key: string, timer: ChatTimer | null): Promise<void> {
      load();
      const name = nameOf(library, key);
      // Only another library has one.
      if (!timer && name !== key && !timers.has(name)) return;
      if (timer) {
        timers.set(name, { ...timer, library });
        owners.set(name, page);
      } else {
        timers.delete(name);
        owners.delete(name);
      }
      // The sender too: when two windows change a timer at once, both must learn who was last.
      for (const window of realWindows()) sendTo(window, 'schedules:timer', key, timer, window.id === page);
      if (isLoaded) await saveFile(path, JSON.stringify(Object.fromEntries(timers))).catch(console.warn);
    },
  };
}
