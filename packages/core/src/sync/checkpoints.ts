import type { Local } from './local.ts';
import type { SyncState } from './state.ts';

const EVERY = 3000;

interface Ports {
  local: Local;
  state(): SyncState;
  onCheckpoint?(state: SyncState): Promise<void>;
  now(): number;
}

/** Keeps what a run has reached, one state after another, for the case that it is cut off. */
export function createCheckpoints({ local, state, onCheckpoint, now }: Ports, start: number) {
  let next = start + EVERY;
  let saving: Promise<unknown> = Promise.resolve();
  return {
    /** Listing many files takes longer than that, and has done nothing yet that could be lost. */
    begin(): void {
      next = now() + EVERY;
    },
    isDue: (): boolean => now() >= next,
    save(): Promise<void> {
      next = Number.POSITIVE_INFINITY;
      const saved = saving.then(async () => {
        const reached = state();
        await Promise.all([local.flush(), local.bases.flush()]);
        await onCheckpoint?.(reached);
        next = now() + EVERY;
      });
      saving = saved.catch(() => {});
      return saved;
    },
  };
}
