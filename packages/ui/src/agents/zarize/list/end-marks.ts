/*
 * Marks chats whose turn failed, or ended off screen, until they come on screen or run again. One
 * watcher compares the chat store before and after each change: a turn that starts removes the
 * chat's mark, one that ends may set it. Changes of the page, the panes or the active chat remove
 * the marks of what is then visible. The marks live in memory only.
 */
import { create } from 'zustand';
import { useAppStore } from '../../../frame/app/index.ts';
import { type ChatSession, isVibeKey, useChatStore, VIBE } from '../../chat/index.ts';
import { BROWSER_CHAT_TAB } from '../../chat-places/index.ts';
import { useVibeSplitStore } from '../split/store.ts';

/** A turn that has ended without the user having seen it, or with an error. */
export interface ChatEnd {
  failed: boolean;
  quota?: boolean;
  resetsAt?: number;
}

export const useChatEnds = create<Record<string, ChatEnd>>(() => ({}));

/** The Zarize chats on screen. */
export function visibleChatKeys(): string[] {
  if (typeof document === 'undefined' || document.hidden) return [];
  const { mode, inspectorOpen, inspectorTab } = useAppStore.getState();
  const besidePages = mode === 'browser' && inspectorOpen && inspectorTab === BROWSER_CHAT_TAB;
  if (mode !== 'zarize' && !besidePages) return [];
  const active = useChatStore.getState().active[VIBE];
  // Beside the browser only the active chat counts, not the split panes. The set drops a second
  // entry when the active chat is also a pane.
  return [...new Set([...(besidePages ? [] : useVibeSplitStore.getState().panes), ...(active ? [active] : [])])];
}

function clearMarks(keys: string[]): void {
  const marks = useChatEnds.getState();
  if (!keys.some((key) => key in marks)) return;
  // `true` replaces the whole record; a merge would keep the removed keys.
  useChatEnds.setState(Object.fromEntries(Object.entries(marks).filter(([key]) => !keys.includes(key))), true);
}

function markEnd(key: string, { messages }: ChatSession): void {
  const last = messages.at(-1);
  // A failure is marked even when the chat is on screen.
  if (last?.error) {
    const quota = last.errInfo?.kind === 'quota';
    useChatEnds.setState({ [key]: { failed: true, ...(quota && { quota, resetsAt: last.errInfo?.resetsAt }) } });
  } else if (!visibleChatKeys().includes(key)) useChatEnds.setState({ [key]: { failed: false } });
}

let watching = false;

/** Sets and clears the end marks for as long as the page lives. */
export function watchChatNotices(): void {
  if (watching) return;
  watching = true;
  const clearSeen = () => clearMarks(visibleChatKeys());
  useChatStore.subscribe((now, before) => {
    for (const [key, session] of Object.entries(now.sessions)) {
      // A session that was not there before counts as idle, so one that appears idle is no ended
      // turn.
      const ran = before.sessions[key]?.running ?? false;
      if (session.running === ran || !isVibeKey(key) || session.engine === 'harness') continue;
      if (session.running) clearMarks([key]);
      else markEnd(key, session);
    }
    if (now.active[VIBE] !== before.active[VIBE]) clearSeen();
  });
  useAppStore.subscribe((now, before) => {
    const shows = ['mode', 'inspectorOpen', 'inspectorTab'] as const;
    if (shows.some((name) => now[name] !== before[name])) clearSeen();
  });
  useVibeSplitStore.subscribe((now, before) => now.panes !== before.panes && clearSeen());
  // Also fires when the page gets hidden, but then no key is visible and nothing is cleared.
  document.addEventListener('visibilitychange', clearSeen);
}
