import type { SyncProgress } from '../channels/index.ts';
import { inParallel, setOf } from '../library/index.ts';
import { type Entry, isEmptied } from './plan.ts';
import { type Run, requireWanted } from './run.ts';
import { isOvertaken } from './versions.ts';

/** Milliseconds for which another program may have a file open that it has emptied. */
const LONGEST_SAVING = 600_000;

export const nameOfSet = ({ key }: Entry): string => setOf(key).toLowerCase();

export type Round = ReturnType<typeof startRound>;

/** One look at both sides, and the work that follows from it. */
export function startRound(run: Run) {
  const { options, now, failures, checkpoints } = run;
  const { local, dav, onProgress } = options;
  /** What was no longer as it was listed: the next round looks again. */
  const overtaken = new Set<Entry>();
  /** The sets whose files can't be settled now: no other waits for them. */
  const held = new Set<string>();
  return {
    overtaken,
    held,
    hasLost: (entries: readonly Entry[]): boolean => entries.some((entry) => overtaken.has(entry)),
    mustWait: (entry: Entry): boolean =>
      (held.size > 0 && held.has(nameOfSet(entry))) ||
      (isEmptied(entry) && Math.abs(now() - entry.local!.stat.mtime) < LONGEST_SAVING),

    /** Gives a function that works through some of the phase's entries. What it has written by then is there for good. */
    phase(name: SyncProgress['phase'], total: number) {
      let done = 0;
      return (entries: readonly Entry[], step: (entry: Entry) => Promise<void>, most = dav.concurrency ?? 4) =>
        inParallel(entries, most, async (entry) => {
          requireWanted(run);
          try {
            await step(entry);
            failures.noteSuccess();
          } catch (error) {
            if (isOvertaken(error)) overtaken.add(entry);
            else failures.note(entry, error);
          }
          onProgress?.({ phase: name, done: ++done, total });
          run.tellWritten(true);
          if (checkpoints.isDue()) await checkpoints.save();
        }).finally(local.flush);
    },
  };
}
