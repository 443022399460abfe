import type { Clock } from '../ports/index.ts';

const RETRY_MS = 10_000;

/**
 * Values whose work is done, so that nothing is won by failing when the disk refuses them: they are read from here, and
 * written as soon as the disk takes them. They reach it in their order, as later ones build on earlier ones.
 */
export function createKeptWrites(clock: Clock, log: (tag: string, ...values: unknown[]) => void) {
  const waiting = new Map<string, { value: unknown; write(): Promise<void> }>();
  let flushing: Promise<void> | undefined;
  let isRetrying = false;

  async function writeAll(): Promise<void> {
    for (const [key, entry] of waiting) {
      try {
        await entry.write();
        if (waiting.get(key) === entry) waiting.delete(key);
      } catch (error) {
        log('bot-write', key, String(error).slice(0, 200));
        retryLater();
        return;
      }
    }
  }
  function flush(): Promise<void> {
    flushing ??= writeAll().finally(() => {
      flushing = undefined;
    });
    return flushing;
  }
  function retryLater(): void {
    if (isRetrying) return;
    isRetrying = true;
    clock.after(RETRY_MS, () => {
      isRetrying = false;
      void flush();
    });
  }

  return {
    get: <Value>(key: string): Value | undefined => waiting.get(key)?.value as Value | undefined,
    values: <Value>(prefix: string): Value[] =>
      [...waiting].flatMap(([key, { value }]) => (key.startsWith(prefix) ? [value as Value] : [])),
    /** Resolves once the value is safe from all but the end of this process. */
    async keep(key: string, value: unknown, write: () => Promise<void>): Promise<void> {
      waiting.delete(key);
      waiting.set(key, { value, write });
      await flush();
      // It may have come after the last one that was being written.
      if (waiting.has(key) && !isRetrying) await flush();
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
