// Conversations on outside shells may run for another window, or for none, so the hub is asked how they stand.
import type { StatusMap } from '@lumivane/core/channels';
import { useEffect } from 'react';
import { create } from 'zustand';
import { useAppStore } from '../../../frame/app/index.ts';
import { isHubChat, liveCounts, type SeenRecord, useChatStore } from '../../chat/index.ts';
import { visibleChatKeys } from './end-marks.ts';

const POLL_MS = 4000;

export const useHubStatusStore = create<StatusMap & { seen: Record<string, SeenRecord> }>(() => ({
  boot: '',
  chats: {},
  seen: {},
}));

/** Stores the status, with the last turns of the chats on screen as seen. */
function take({ boot, chats }: StatusMap): void {
  const known = useHubStatusStore.getState();
  const seen = { ...known.seen };
  for (const key of visibleChatKeys()) {
    const n = chats[key]?.end?.n;
    if (n !== undefined) seen[key] = { boot, n, a: n };
  }
  const next = { boot, chats, seen };
  if (JSON.stringify(next) !== JSON.stringify(known)) useHubStatusStore.setState(next);
}

export function useHubStatusPolling(openKey: string | undefined, enabled: boolean): void {
  const live = useChatStore(({ sessions }) =>
    JSON.stringify(Object.values(sessions).filter(isHubChat).map(liveCounts)),
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: what this page sees happen is asked about at once
  useEffect(() => {
    if (!enabled) return;
    const poll = () =>
      document.hidden || useAppStore.getState().platform?.agent?.corvash.status().then(take, console.warn);
    void poll();
    const timer = setInterval(poll, POLL_MS);
    document.addEventListener('visibilitychange', poll);
    return () => {
      clearInterval(timer);
      document.removeEventListener('visibilitychange', poll);
    };
  }, [enabled, openKey, live]);
}
