/*
 * Notes which window was in front before the mouse is lent, and afterwards returns cursor and
 * focus through commands to the tool. `capture` supplies the window that `refocus` and `restore`
 * later raise by its id. `restore` first checks that the expected program is still in front, so it
 * doesn't disturb a user who has moved on.
 */
import { type AdWindow, sameApp } from '@lumivane/ai/desktop';
import type { LeaseApp, LeasePorts } from '../lease/index.ts';
import type { Host } from './host.ts';
import type { Lookups } from './lookups.ts';

const STEP_MS = 8000;

const sameFront = (one: LeaseApp, other: LeaseApp): boolean =>
  one.pid !== undefined && other.pid !== undefined ? one.pid === other.pid : sameApp(one.app, other.app);

/** Remembers how the user had windows and cursor before the mouse was lent, and puts them back. */
export function lendingPorts(
  { run }: Pick<Host, 'run'>,
  { everyWindow }: Pick<Lookups, 'everyWindow'>,
): Pick<LeasePorts, 'capture' | 'refocus' | 'restore'> {
  const appOf = ({ app_name: app, pid }: AdWindow): LeaseApp => ({ app, ...(pid !== undefined && { pid }) });
  // A failed list counts as no focused window: `capture` then gives null and `restore` leaves
  // everything alone.
  const focused = (by?: number) =>
    everyWindow({ by }).then(
      (all) => all.find(({ is_focused }) => is_focused),
      () => undefined,
    );
  const raise = (id: string, by?: number) =>
    run(['focus-window', '--window-id', id], { headed: true, timeoutMs: STEP_MS, by });

  return {
    async capture() {
      const front = await focused();
      return front ? { ...appOf(front), id: front.id } : null;
    },
    async refocus({ id }) {
      await raise(id);
    },
    async restore({ cursor, front }, last, { by, still }) {
      const expected = last ?? front;
      const now = await focused(by);
      // Whoever has gone to another program meanwhile stays there.
      if (!expected || !now || !sameFront(appOf(now), expected) || !(await still())) return;
      if (cursor) {
        const place = `--xy=${Math.round(cursor.x)},${Math.round(cursor.y)}`;
        await run(['mouse-move', place], { headed: true, timeoutMs: STEP_MS, by });
      }
      // Compared by window and not by program, so another window of the same program still gives
      // way to the earlier one.
      if (front && front.id !== now.id) await raise(front.id, by);
    },
  };
}
