import { createQueue } from '../queue/index.ts';
import type { KeptState, Reached } from './kept-state.ts';
import type { Local } from './local.ts';

const EVERY = 3000;

interface Ports {
  local: Local;
  states: KeptState;
  reached(): Promise<Reached>;
  now(): number;
}

/** Keeps what a run has reached, one state after another, for the case that it is cut off. */
export function createCheckpoints({ local, states, reached, now }: Ports, start: number) {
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
        const present = await reached();
        await Promise.all([local.flush(), local.bases.flush()]);
        await states.save(present);
        next = now() + EVERY;
      });
    },
  };
}
