// How each chat's last turn ended. Ends are counted, not timed: a phone's clock is not the computer's.
import { randomBytes } from 'node:crypto';
import type { KvEvent, RunEnd, RunFacts, StatusMap } from '@lumivane/core/channels';

const MAX_ENDS = 500;

export type Runs = ReturnType<typeof createRuns>;

export function createRuns(boot = randomBytes(6).toString('hex')) {
  const ends = new Map<string, RunEnd>();
  /** The last error of each running turn. */
  const errors = new Map<string, Pick<RunEnd, 'quota' | 'resetsAt'>>();
  let count = 0;

  return {
    boot,
    endOf: (sid: string): RunEnd | undefined => ends.get(sid),

    note(sid: string, event: KvEvent): void {
      if (event.type === 'error') {
        const { kind, resetsAt } = event;
        errors.set(sid, kind === 'usage_limit' ? { quota: true, ...(resetsAt && { resetsAt }) } : {});
      } else if (event.type === 'done') {
        ends.set(sid, { n: ++count, failed: errors.has(sid), ...errors.get(sid) });
        errors.delete(sid);
        if (ends.size > MAX_ENDS) ends.delete(ends.keys().next().value!);
      }
    },

    forget(sid: string): void {
      ends.delete(sid);
      errors.delete(sid);
    },

    /** Of these chats and of all that have ended a turn, those that have something to say. */
    snapshot(live: (sid: string) => Omit<RunFacts, 'end'>, sids: Iterable<string>): StatusMap {
      const rows = [...new Set([...sids, ...ends.keys()])].flatMap((sid): [string, RunFacts][] => {
        const [{ run, appr, ask }, end] = [live(sid), ends.get(sid)];
        return run || appr > 0 || ask > 0 || end ? [[sid, { run, appr, ask, ...(end && { end }) }]] : [];
      });
      return { boot, chats: Object.fromEntries(rows) };
    },
  };
}
