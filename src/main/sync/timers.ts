import type { CloudRemote } from '@lumivane/core/sync';
import { BadSecret } from './secrets.ts';

/** One pending call at most: setting it again replaces it. */
export function singleTimer(fire: () => void) {
  let timer: NodeJS.Timeout | undefined;
  return (delay: number): void => {
    clearTimeout(timer);
    timer = setTimeout(fire, delay).unref();
  };
}

/** Debounce with a longest wait, which counts from the first call of a burst. */
export function afterBurst(fire: () => void) {
  let first: number | undefined;
  const arm = singleTimer(() => {
    first = undefined;
    fire();
  });
  return ({ quiet, longest }: { quiet: number; longest: number }): void => {
    first ??= Date.now();
    arm(Math.max(0, Math.min(quiet, first + longest - Date.now())));
  };
}

export interface WatchPorts {
  /** Null when there is nothing to watch any more. */
  remote(): Promise<CloudRemote> | null;
  onChange(): void;
  onBadSecret(): void;
}

const WAIT_SECONDS = 120;

/** Waits for a change on a cloud drive. A watch ends with the first one. */
export function changeWatch({ remote, onChange, onBadSecret }: WatchPorts) {
  let watch: { aborted: boolean } | null = null;

  async function loop(signal: { aborted: boolean }): Promise<void> {
    for (let failures = 0; !signal.aborted; ) {
      try {
        const drive = await remote();
        if (!drive) return;
        const hasChanged = await drive.waitChange(WAIT_SECONDS, signal);
        failures = 0;
        if (hasChanged && !signal.aborted) return onChange();
      } catch (error) {
        if (error instanceof BadSecret) return onBadSecret();
        const pause = Math.min(300_000, 5000 * 2 ** Math.min(++failures, 6));
        await new Promise((resolve) => setTimeout(resolve, pause).unref());
      }
    }
  }

  return {
    /** Whether one has been started since the last stop. */
    wasStarted: (): boolean => watch !== null,
    start(): void {
      if (watch && !watch.aborted) return;
      const signal = { aborted: false };
      watch = signal;
      void loop(signal)
        .catch(console.error)
        .finally(() => {
          signal.aborted = true;
        });
    },
    stop(): void {
      if (watch) watch.aborted = true;
      watch = null;
    },
  };
}
