import { buildBarMap } from '@lumivane/core/music';
import { expect, test } from 'vitest';
import { normalizeRecordSettings } from '../state/index.ts';
import { fourBarsFrom, recordStartArgs } from './start-args.ts';
import { compTakeRange } from './takes/comp.ts';

const segment = (startSample: number, endSample: number, takeId: string) => ({ startSample, endSample, takeId });

test('a take sounds over the stretch it is brushed on, and only there', () => {
  const once = compTakeRange([segment(0, 300, 'A')], 200, 100, 'B');
  expect(once).toEqual([segment(0, 100, 'A'), segment(100, 200, 'B'), segment(200, 300, 'A')]);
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
  expect(recordStartArgs(settings, { ...now, loop, playing: true })).toEqual({ midiMode: 'overdub' });
});
