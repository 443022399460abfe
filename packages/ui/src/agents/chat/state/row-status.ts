import type { ChatSession } from '@lumivane/ai/chat';
export type RowStatus = 'approval' | 'input' | 'working' | 'quota' | 'failed' | 'done-unread';

/** The main process's summary of a conversation; `end` is its last ended turn. */
export interface ChatSummary {
  appr?: number;
  ask?: number;
  run?: boolean;
  end?: { n: number; failed?: boolean; quota?: boolean };
}

/** The page's own view of a conversation. */
export interface LiveCounts {
  approvals: number;
  asks: number;
  running: boolean;
  subs: number;
}

/** The last turn that the user saw (`n`) and the last failed one that they acknowledged (`a`), in the run `boot`. */
export interface SeenRecord {
  boot: string;
  n: number;
  a?: number;
}

/** Counts within the current turn, so it is cheap enough to ask at every change of a session. */
export function liveCounts({ messages, running, privacy }: ChatSession): LiveCounts {
  const last = messages.at(-1);
  const waiting = last?.approvals?.filter(({ status }) => status === 'wait') ?? [];
  const asks = waiting.filter(({ tool, plan }) => tool === 'question' && !plan).length;
  const subs = last?.tools.filter(({ sub }) => sub?.running).length ?? 0;
  const ofShell = (last?.asks?.filter(({ status }) => status === 'wait').length ?? 0) + (privacy?.gate ? 1 : 0);
  return { approvals: waiting.length - asks, asks: asks + ofShell, running, subs };
}

/** The badge of a conversation in a list. `boot` names the current run of the main process. */
export function chatRowStatus(
  status: ChatSummary | undefined,
  live: Partial<LiveCounts> | undefined,
  seen?: SeenRecord,
  boot?: string,
): RowStatus | undefined {
  if (status?.appr || live?.approvals) return 'approval';
  if (status?.ask || live?.asks) return 'input';
  if (status?.run || live?.running || live?.subs) return 'working';
  const end = status?.end;
  if (!end) return undefined;
  const known = seen?.boot === boot ? seen : undefined;
  if (!end.failed) return known && known.n >= end.n ? undefined : 'done-unread';
  if (known && (known.a ?? -1) >= end.n) return undefined;
  return end.quota ? 'quota' : 'failed';
}
