/*
 * Runs LaneChanges on points in memory, with a send that takes a few milliseconds, to see how
 * edits pile up.
 */
import type { ControlPointRow } from '@lumivane/core/music';
import { expect, it } from 'vitest';
import { LaneChanges } from './lane-changes.ts';

it('adds up what is typed while an edit is on its way, and gives way to others', async () => {
  let points: ControlPointRow[] = [{ id: 'a', laneId: 'l', tick: 0, value: 0, interp: 'linear' }];
  let sent = 0;
  let meanwhile = () => {};
  const send = async ({ commands }: { commands: object[] }) => {
    sent++;
    await new Promise((done) => setTimeout(done, 5));
    const [{ edits }] = commands as [{ edits: { value: number }[] }];
    points = points.map((point) => ({ ...point, ...edits[0] }));
    meanwhile();
    return true;
  };
  const lane = new LaneChanges(
    () => points,
    () => {},
    send,
  );
  const press = () => {
    const to = lane.points().map((point) => ({ ...point, value: point.value + 1 }));
    return lane.move(new Set(['a']), to, '');
  };
  const all = Array.from({ length: 20 }, press);
  // Each press builds on what the lane shows, so the sum is there before anything is sent.
  expect(lane.points()[0].value).toBe(20);
  await Promise.all(all);
  // The first move still waits for the key's release when the others join it, so one send carries
  // all 20.
  expect([points[0].value, sent]).toEqual([20, 1]);

  meanwhile = () => {
    points = [{ ...points[0], value: -50 }];
  };
  // Both presses share the second send. The lane then drops its own picture and shows the song's
  // -50.
  await Promise.all([press(), press()]);
  expect([points[0].value, lane.points()[0].value, sent]).toEqual([-50, -50, 2]);
});
