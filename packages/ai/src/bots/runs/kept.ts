import type { Clock } from '../ports/index.ts';

const RETRY_MS = 10_000;

interface Write {
  key: string;
  value: unknown;
  write(): Promise<void>;
}

/**
 * Values whose work is done, so that nothing is won by failing when the disk refuses them: they are read from here, and
 * written as soon as the disk takes them. All reach it in their order, since each builds on those before it.
 */
export function createKeptWrites(clock: Clock, log: (tag: string, ...values: unknown[]) => void) {
  const waiting: Write[] = [];
  let flushing: Promise<unknown> | undefined;
  let isRetrying = false;

  /** Answers with what stopped it. */
  async function writeAll(): Promise<unknown> {
    let stoppedBy: unknown;
    for (let next = waiting[0]; next; next = waiting[0]) {
      try {
        await next.write();
        waiting.shift();
      } catch (error) {
        log('bot-write', next.key, String(error).slice(0, 200));
        retryLater();
        stoppedBy = error;
        break;
      }
    }
    // At once, so that whatever comes next is not taken for written.
    flushing = undefined;
    return stoppedBy;
  }
  async function flush(): Promise<unknown> {
    if (waiting.length === 0) return undefined;
    flushing ??= writeAll();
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
    get: <Value>(key: string): Value | undefined =>
      waiting.findLast((one) => one.key === key)?.value as Value | undefined,
    /** The newest of each key. */
    values: <Value>(prefix: string): Value[] => [
      ...new Map(waiting.flatMap(({ key, value }) => (key.startsWith(prefix) ? [[key, value as Value]] : []))).values(),
    ],
    /** Resolves once the value is safe from all but the end of this process. */
    async keep(key: string, value: unknown, write: () => Promise<void>): Promise<void> {
      waiting.push({ key, value, write });
      await flush();
    },
    /** For what may fail: it comes after all that waits, or not at all. */
    async write(write: () => Promise<void>): Promise<void> {
      const error = await flush();
      if (error) throw error;
      await write();
    },
  };
}
