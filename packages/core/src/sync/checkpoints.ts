import { createQueue } from '../queue/index.ts';
import type { Local } from './local.ts';
import type { SyncState } from './state.ts';

const EVERY = 3000;

interface Ports {
  local: Local;
  reached(): SyncState;
  keep(reached: SyncState): Promise<void>;
  now(): number;
}

/** Keeps what a run has reached, one state after another, for the case that it is cut off. */
export function createCheckpoints({ local, reached, keep, now }: Ports, start: number) {
  let next = start + EVERY;
  const inTurn = createQueue();
  return {
    /** Listing many files takes longer than that, and has done nothing yet that could be lost. */
    begin(): void {
      next = now() + EVERY;
    },
    isDue: (): boolean => now() >= next,
    save(): Promise<void> {
      next = Number.POSITIVE_INFINITY;
      return inTurn(async () => {
        const present = reached();
        await Promise.all([local.flush(), local.bases.flush()]);
        await keep(present);
        next = now() + EVERY;
      });
    },
  };
}
