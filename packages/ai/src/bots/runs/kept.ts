import type { Clock } from '../ports/index.ts';

const RETRY_MS = 10_000;

/**
 * Values whose work is done, so that nothing is won by failing when the disk refuses them: they are read from here, and
 * written as soon as the disk takes them.
 */
export function createKeptWrites(clock: Clock, log: (tag: string, ...values: unknown[]) => void) {
  const waiting = new Map<string, { value: unknown; write(): Promise<void> }>();
  let isRetrying = false;

  async function attempt(key: string): Promise<void> {
    const entry = waiting.get(key);
    if (!entry) return;
    try {
      await entry.write();
      if (waiting.get(key) === entry) waiting.delete(key);
    } catch (error) {
      log('bot-write', key, String(error).slice(0, 200));
      retryLater();
    }
  }
  function retryLater(): void {
    if (isRetrying) return;
    isRetrying = true;
    clock.after(RETRY_MS, () => {
      isRetrying = false;
      void retry();
    });
  }
  async function retry(): Promise<void> {
    for (const key of [...waiting.keys()]) await attempt(key);
  }

  return {
    get: <Value>(key: string): Value | undefined => waiting.get(key)?.value as Value | undefined,
    values: <Value>(): Value[] => [...waiting.values()].map(({ value }) => value as Value),
    /** Resolves once the value is safe from all but the end of this process. */
    keep(key: string, value: unknown, write: () => Promise<void>): Promise<void> {
      waiting.set(key, { value, write });
      return attempt(key);
    },
    /** Writes something newer. When that fails, what waited waits on. */
    async supersede(key: string, write: () => Promise<void>): Promise<void> {
      const old = waiting.get(key);
      waiting.delete(key);
      try {
        await write();
      } catch (error) {
        if (old) waiting.set(key, old);
        if (old) retryLater();
        throw error;
      }
    },
  };
}
