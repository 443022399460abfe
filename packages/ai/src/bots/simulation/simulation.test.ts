import { expect, it } from 'vitest';
import { playDeaths, playSeed } from './index.ts';

const settle = () => new Promise<void>((done) => setImmediate(done));

it('loses and repeats nothing, wherever the application dies', async () => {
  const { faults, points } = await playDeaths([], settle);
  expect(faults).toEqual([]);
  let unsure = 0;
  for (let at = 1; at <= points; at++) {
    const { faults: found, doubts } = await playDeaths([at], settle);
    expect([at, found]).toEqual([at, []]);
    unsure += doubts;
  }
  // Only between an act and its outcome may it be unsure, two points for each of the six acts, and in the two runs that
  // act, once the run's file says that there is a record and before its first line is written.
  expect(unsure).toBeLessThanOrEqual(14);
});

/** Those that once found a fault are played besides the first 200. */
const FAULTY = [313, 365, 617, 638, 701, 868, 1032, 2411, 5950, 6392, 7106, 53404, 54629];

it('keeps its promises through a life of messages, answers, stops, clock changes, full disks and deaths', async () => {
  for (const seed of [...Array(200).keys(), ...FAULTY])
    expect([seed, await playSeed(seed, settle)]).toEqual([seed, []]);
});
