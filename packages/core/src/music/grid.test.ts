/*
 * Checks the grid's density, lines, snapping and free chord slots against one shared map of 64
 * bars without meter changes, where a beat is 960 ticks and a bar 3840. The views differ mainly in
 * zoom, written as pixels over ticks, so that `14 / 3840` makes a bar 14 pixels wide.
 */
import { expect, test } from 'vitest';
import {
  buildBarMap,
  chordSlotAt,
  type GridLine,
  gridDensity,
  gridLines,
  type SnapMode,
  snapStep,
  snapTick,
} from './index.ts';

const map = buildBarMap({ totalBars: 64, meterChanges: [] });
const view = (pxPerTick: number, originTick = 0, width = 1000) => ({ pxPerTick, originTick, width });

test('the grid gets coarser and finer with the zoom', () => {
  expect(gridDensity(view(14 / 3840), map)).toMatchObject({ bars: 1, beats: false, labelEvery: 4 });
  expect(gridDensity(view(3 / 3840), map)).toMatchObject({ bars: 8, beats: false });
  expect(gridDensity(view(60 / 960), map)).toMatchObject({ bars: 1, beats: true, div: 4, labelEvery: 1 });

  // The view runs from tick 3800 to 3800 + 100 / (60 / 960) = 5400, so bar 1 gives no line and the
  // next division, 5520, is outside.
  const lines: GridLine[] = [];
  const drawn = () => lines.slice(0, gridLines(view(60 / 960, 3800, 100), map, lines));
  const first = drawn();
  expect(first.map(({ tick, kind }) => `${kind} ${tick}`)).toEqual([
    'bar 3840',
    'div 4080',
    'div 4320',
    'div 4560',
    'beat 4800',
    'div 5040',
    'div 5280',
  ]);
  // `toBe` compares identity: a second drawing has to fill the same records, not make new ones.
  expect(drawn()[0]).toBe(first[0]);
});

test('ticks snap inside their own bar, and to the nearer group on a coarse grid', () => {
  // Halfway cases differ: 1920 goes up to the next bar, but 7680, the middle of a group of four
  // bars, goes back to 0.
  const cases: [number, SnapMode, number, number][] = [
    [2880, 'bar', 0.1, 3840],
    [1920, 'bar', 0.1, 3840],
    [1919, 'bar', 0.1, 0],
    [500, 'beat', 0.1, 960],
    [-40, 'beat', 0.1, 0],
    [130, 'div', 0.1, 240],
    [700.4, 'off', 0.1, 700],
    [1000, { ticks: 320 }, 0.1, 960],
    [3840 * 2, 'smart', 4 / 3840, 0],
    [3840 * 2 + 1, 'smart', 4 / 3840, 3840 * 4],
  ];
  for (const [tick, mode, zoom, snapped] of cases)
    expect(snapTick(tick, map, view(zoom), mode), `${tick} ${JSON.stringify(mode)}`).toBe(snapped);
  expect(snapStep(0, map, view(4 / 3840), 'smart')).toBe(3840 * 4);
});

test('a new chord fills the gap up to the next one', () => {
  const chord = { bar: 2, onsetTickInBar: 1920, durationTicks: 960, roman: 'V', symbol: 'E' };
  const section = {
    id: 's',
    type: 'verse' as const,
    startBar: 1,
    endBar: 2,
    keySignature: { root: 'A', scale: 'dorian' },
    chordProgression: [chord],
  };
  expect(chordSlotAt(section, map, 3840 + 1000)).toEqual({
    bar: 2,
    onsetTickInBar: 960,
    durationTicks: 960,
    roman: 'i',
    symbol: 'Am',
  });
  // Tick 2000 of bar 2 lies on the beat at 1920, where the chord already stands.
  expect(chordSlotAt(section, map, 3840 + 2000)).toBeNull();
  expect(chordSlotAt(section, map, 3840 * 2)).toBeNull();
});
