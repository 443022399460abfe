/*
 * Checks the pure parts of recording with plain numbers: choosing takes by range, the arguments of
 * a start, and moving notes to the grid. No engine or window is needed, as each function gets its
 * map and settings passed in.
 */
import { buildBarMap } from '@lumivane/core/music';
import { expect, test } from 'vitest';
import { normalizeRecordSettings } from '../state/index.ts';
import { quantizePerformance } from './quantize/quantize.ts';
import { fourBarsFrom, recordStartArgs } from './start-args.ts';
import { compTakeRange } from './takes/comp.ts';

const segment = (startSample: number, endSample: number, takeId: string) => ({ startSample, endSample, takeId });

test('a take sounds over the stretch it is brushed on, and only there', () => {
  // Brushed from right to left, 200 to 100, which must give the same as left to right.
  const once = compTakeRange([segment(0, 300, 'A')], 200, 100, 'B');
  expect(once).toEqual([segment(0, 100, 'A'), segment(100, 200, 'B'), segment(200, 300, 'A')]);
  // Giving the middle back to A must join the three pieces into one; a stroke of no length changes
  // nothing.
  expect(compTakeRange(once, 100, 200, 'A')).toEqual([segment(0, 300, 'A')]);
  expect(compTakeRange(once, 150, 150, 'A')).toEqual(once);
});

test('a recording begins as the settings and the song say', () => {
  const map = buildBarMap({ totalBars: 8, meterChanges: [{ bar: 1, numerator: 4, denominator: 4 }] });
  const now = {
    playing: false,
    playheadTick: 6 * 3840 + 5,
    loop: null,
    loopOn: false,
    fourBarsFrom: (tick: number) => fourBarsFrom(tick, map),
  };
  const settings = normalizeRecordSettings({ countIn: 2, loopRec: true, punch: 'range', punchRange: [0, 10] });
  const begin = { countInBars: 2, preRollBars: 0, midiMode: 'overdub', punchTicks: [0, 10] };
  expect(recordStartArgs(settings, now)).toEqual({ ...begin, loopTicks: [6 * 3840, 8 * 3840] });
  const loop: [number, number] = [960, 1920];
  expect(recordStartArgs(settings, { ...now, loop })).toEqual({ ...begin, loopTicks: loop });
  // While the song plays, count-in and punch are dropped, and `loopOn` is false here, so the loop
  // goes too.
  expect(recordStartArgs(settings, { ...now, loop, playing: true })).toEqual({ midiMode: 'overdub' });
});

test('a performance comes nearer to the beat, and keeps its feel and its clip', () => {
  const map = buildBarMap({ totalBars: 2, meterChanges: [{ bar: 1, numerator: 4, denominator: 4 }] });
  const settings = { div: 8, triplet: false, strength: 0.5, swing: 50, leave: 0.1, ends: false } as const;
  const put = (tick: number, changes: Partial<Parameters<typeof quantizePerformance>[2]> = {}) => {
    const note = { id: 'a', tick, durationTicks: 200, first: 0, last: 3840 };
    const [{ tick: start, durationTicks }] = quantizePerformance([note], map, { ...settings, ...changes });
    return [start, durationTicks];
  };
  // A step is 480 ticks: 580 is 100 late and goes half the way. 500 is only 20 late, under the 48
  // that are left alone.
  expect(put(580)).toEqual([530, 200]);
  expect(put(500)).toEqual([500, 200]);
  expect(put(580, { strength: 1, swing: 75 })).toEqual([720, 200]);
  expect(put(700, { strength: 1, div: 8, triplet: true })).toEqual([640, 200]);
  // The target 3840 is the clip's end, so the note moves back by its length of 200.
  expect(put(3800, { strength: 1 })).toEqual([3640, 200]);
  // The start goes to 480, and the end at 900 goes to 960.
  expect(put(700, { strength: 1, ends: true })).toEqual([480, 480]);
});
