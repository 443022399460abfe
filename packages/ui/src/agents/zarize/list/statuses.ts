/*
 * Merges three sources into one state per chat: the live counts of this window's sessions, the
 * open approval cards, and how chats ended, as the local end marks and the hub tell it. A chat
 * enters the map as soon as one source names it, and drops out where `chatRowStatus` finds nothing
 * to report.
 */
import { useMemo } from 'react';
import {
  chatRowStatus,
  isVibeKey,
  type LiveCounts,
  liveCounts,
  type RowStatus,
  useApprovalList,
  useChatStore,
} from '../../chat/index.ts';
import { useChatEnds } from './end-marks.ts';
import { useHubStatusStore } from './hub-status.ts';

export interface RowState {
  status: RowStatus;
  /** Subagents that run. */
  subs?: number;
  /** When a used-up quota is renewed, in ms. */
  resetsAt?: number;
}

/**
 * Shared fallback for keys without a live session. It is spread into a new object before a count
 * changes, never written to.
 */
const IDLE: LiveCounts = { approvals: 0, asks: 0, running: false, subs: 0 };

/** By session key, the state of every chat that has something to report. */
export function useChatRowStatuses(): Map<string, RowState> {
  // One text, so that the pieces of an answer change nothing.
  const liveText = useChatStore(({ sessions }) =>
    JSON.stringify(
      Object.entries(sessions)
        .filter(([key]) => isVibeKey(key))
        .map(([key, session]) => [key, liveCounts(session)] as const)
        .filter(([, live]) => Object.values(live).some(Boolean)),
    ),
  );
  const cards = useApprovalList((approvals) => approvals.list);
  const ends = useChatEnds();
  const hub = useHubStatusStore();
  return useMemo(() => {
    const lives = new Map<string, LiveCounts>(JSON.parse(liveText));
    // A card counts as one approval only where the live counts show neither approval nor ask, so
    // nothing is counted twice. Two cards of one idle chat still give `approvals: 1`, as the
    // second finds the first one's entry.
    for (const { k } of cards) {
      const live = lives.get(k) ?? IDLE;
      if (live.approvals + live.asks === 0) lives.set(k, { ...live, approvals: 1 });
    }
    const states = new Map<string, RowState>();
    for (const key of new Set([...lives.keys(), ...Object.keys(ends), ...Object.keys(hub.chats)])) {
      const live = lives.get(key) ?? IDLE;
      const end = ends[key];
      const facts = hub.chats[key];
      // The hub's facts win over the local end mark, which serves only for chats that the hub does
      // not list.
      const status = facts
        ? chatRowStatus(facts, live, hub.seen[key], hub.boot)
        : chatRowStatus(end && { end: { n: 0, ...end } }, live);
      if (status) states.set(key, { status, subs: live.subs, resetsAt: (facts?.end ?? end)?.resetsAt });
    }
    return states;
  }, [liveText, cards, ends, hub]);
}
