import type { Clock } from '../ports/index.ts';

/** Time that passes only when it is told to. */
export function createMemoryClock(start = Date.UTC(2026, 0, 5, 9)) {
  let now = start;
  const timers = new Set<{ at: number; every?: number; action(): void }>();

  function add(ms: number, action: () => void, every?: number): () => void {
    const timer = { at: now + ms, action, ...(every !== undefined && { every }) };
    timers.add(timer);
    return () => void timers.delete(timer);
  }

  const clock: Clock = {
    now: () => now,
    after: (ms, action) => add(ms, action),
    every: (ms, action) => add(ms, action, ms),
  };

  return {
    ...clock,
    /** Lets time pass; what falls due runs in its order. */
    advance(ms: number): void {
      const end = now + ms;
      for (;;) {
        const due = [...timers].filter((timer) => timer.at <= end).sort((a, b) => a.at - b.at)[0];
        if (!due) break;
        now = Math.max(now, due.at);
        if (due.every) due.at = now + due.every;
        else timers.delete(due);
        due.action();
      }
      now = end;
    },
    /** Sets the clock, as a user or a time server would: what waits for an interval goes on waiting for it. */
    set(time: number): void {
      for (const timer of timers) timer.at += time - now;
      now = time;
    },
    stop: () => timers.clear(),
  };
}

export type MemoryClock = ReturnType<typeof createMemoryClock>;
