import type { Queue } from '@lumivane/core/queue';
import { messageOf } from './texts.ts';

/** Windows that could not be put back are tried again, each time after twice as long. */
const MOST_RETRIES = 6;

export interface IdlePorts {
  queued: Queue;
  screen(): { byUser: boolean } | undefined;
  /** Whether windows are still away from home. */
  hasMoved(): boolean;
  /** Forgets windows that their user has closed. */
  prune(): Promise<void>;
  close(): Promise<unknown>;
  /** Brings all windows home. */
  restore(): Promise<unknown>;
  log(...values: unknown[]): void;
}

export interface IdleTimes {
  idleMs: number;
  pruneMs: number;
  retryMs: number;
}

/** Sees to what an agent has left behind. To be called whenever the screen or its windows have changed. */
export function createIdleWatch(ports: IdlePorts, { idleMs, pruneMs, retryMs }: IdleTimes): () => void {
  const { queued, screen, hasMoved, log } = ports;
  let timer: NodeJS.Timeout | undefined;
  let retries = 0;

  const later = (job: () => void, ms: number) => {
    timer = setTimeout(job, ms).unref();
  };

  /** Without the screen nothing keeps its windows from home, unless the outside tool has failed. */
  function retryLater(): void {
    if (retries >= MOST_RETRIES) return;
    later(
      () => {
        retries += 1;
        void queued(async () => {
          if (!screen()) await ports.restore();
        });
      },
      retryMs * 2 ** retries,
    );
  }

  /** A screen that an agent opened closes once nothing has been on it for a while. */
  async function closeUnused(): Promise<void> {
    const open = screen();
    if (open && !open.byUser && !hasMoved()) await ports.close();
  }

  return () => {
    clearTimeout(timer);
    const open = screen();
    if (!hasMoved() || open) retries = 0;
    if (!open && hasMoved()) retryLater();
    if (!open || open.byUser) return;
    if (hasMoved()) later(() => void queued(ports.prune), pruneMs);
    else later(() => void queued(closeUnused).catch((error) => log('idle-close', messageOf(error))), idleMs);
  };
}
