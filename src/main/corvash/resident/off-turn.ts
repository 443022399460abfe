// What a shell says while no turn holds it waits here, until the hub runs a follow-on for it.
import type { FollowSpec } from '../adapter/index.ts';
import type { Notification } from '../streams/index.ts';
import type { Resident } from './table.ts';

const OFFQ_MAX = 5000;

export type OffTurnQueue = ReturnType<typeof createOffTurnQueue>;

/** `tag` is for the log. `run` is called only on a process that is still current and free. */
export function createOffTurnQueue(resident: Resident, tag: string, run: FollowSpec['run']) {
  let notes: Notification[] = [];
  let asked: PromiseWithResolvers<void> | undefined;

  const dropped = () => {
    asked?.resolve();
    asked = undefined;
  };

  const follow: FollowSpec = {
    dropped,
    async run(ctl, send) {
      try {
        if (!resident.isCurrent() || resident.turn) return { aborted: false, failed: false };
        resident.clearIdle();
        asked?.resolve();
        return await run(ctl, send);
      } finally {
        dropped();
      }
    },
  };

  return {
    size: () => notes.length,
    /** When it is full, later ones are lost. */
    add(note: Notification): void {
      if (notes.length < OFFQ_MAX) notes.push(note);
    },
    /** Asks the hub for a follow-on, unless one is on its way. After a refusal the queue stays. */
    ask(...logged: string[]): void {
      if (asked) return;
      asked = Promise.withResolvers();
      resident.log(tag, 'start', ...logged);
      if (resident.deps.follow?.(resident.sid, follow)) return;
      dropped();
      resident.log(tag, 'held', String(notes.length));
    },
    /** Settles when a follow-on that was asked for has begun, or is known not to come. */
    answered: () => asked?.promise,
    /** Empties it, oldest first. */
    drain(): Notification[] {
      const taken = notes;
      notes = [];
      return taken;
    },
    /** The follow-on has let go of the process: from now on another may be asked for. `counts` are for the log. */
    ended(counts: Map<string, number>): void {
      dropped();
      resident.log(tag, 'end', [...counts].map(([kind, count]) => `${kind}=${count}`).join(',') || '-');
    },
  };
}
