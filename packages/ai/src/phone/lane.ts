import type { PhoneTiming } from '../messages/index.ts';
import type { PhoneLane } from './call.ts';
import { cancelled } from './errors.ts';
import { newGuardState } from './guards.ts';
import { NO_REFS, type RefTable } from './screen/index.ts';
import type { PhoneToolOptions } from './types.ts';

/** One agent, with the background screen that it uses. */
export interface Lane extends PhoneLane {
  /** Of the conversation, or of a subagent in it. */
  id: string;
  sid: string;
  /** Those of its latest tools. */
  options?: PhoneToolOptions;
  refs: RefTable;
  /** Apps whose guide it has got. */
  guided: Set<string>;
  /** The helper's at its last result. */
  epoch?: number;
  hasNotes?: boolean;
  /** Why the phone was not ready, and how often in a row. */
  failure?: { reason: string; count: number };
  replayed?: { id: string; mode: 'done' | 'handback' };
  /** The end of its last call. */
  queue: Promise<unknown>;
  running?: { timing: PhoneTiming; isSteerable: boolean; isPoked: boolean };
  /** A learned road that it goes, and whether the user has spoken since. */
  road?: { isPoked: boolean };
  /** Since when it waits for a background screen. */
  queuedSince?: number;
}

export const newLane = (id: string, sid: string): Lane => ({
  id,
  sid,
  native: NO_REFS.indexes,
  refs: NO_REFS,
  guard: newGuardState(),
  shots: new Set(),
  guided: new Set(),
  records: [],
  fresh: true,
  queue: Promise.resolve(),
});

/** Runs something in its lane's turn. */
export async function inTurn<Result>(
  lane: Lane,
  isSteerable: boolean,
  signal: AbortSignal | undefined,
  work: (timing: PhoneTiming) => Promise<Result>,
): Promise<Result> {
  const since = performance.now();
  const previous = lane.queue;
  const done = Promise.withResolvers<void>();
  lane.queue = done.promise;
  await previous;
  const timing: PhoneTiming = { queue: Math.round(performance.now() - since) };
  lane.running = { timing, isSteerable, isPoked: false };
  try {
    if (signal?.aborted) throw cancelled();
    return await work(timing);
  } finally {
    timing.ms = Math.round(performance.now() - since);
    lane.running = undefined;
    done.resolve();
  }
}
