/*
 * Checks bars, tempo and curves against figures worked out by hand. The first two tests build a
 * bar map; the second goes on to tempo segments and a sample map, which must agree with each
 * other. The third only reads a list of points. A beat has 960 ticks here, so a 4/4 bar has 3840.
 */
import { expect, test } from 'vitest';
import {
  barAt,
  barStartTick,
  beatTicks,
  bpmAt,
  buildBarMap,
  buildTimeMap,
  sampleOfTick,
  secondsAt,
  tempoSegments,
  tickOfSample,
  valueAtTick,
} from './index.ts';

const meter = (bar: number, numerator: number, denominator = 4) => ({ bar, numerator, denominator });

test('bars follow the meters, also past the end of the song', () => {
  // The 9/0 meter is dropped for its denominator; the others are sorted into four bars of 3840
  // ticks, then 3/4 bars of 2880.
  const map = buildBarMap({ totalBars: 6, meterChanges: [meter(5, 3), meter(1, 4), meter(0, 9, 0)] });
  expect([...map.starts]).toEqual([0, 3840, 7680, 11520, 15360, 18240, 21120]);
  expect(barAt(map, 15359)).toEqual({ bar: 4, tickInBar: 3839 });
  expect(barAt(map, 15360)).toEqual({ bar: 5, tickInBar: 0 });
  expect(barAt(map, 21120 + 2880 + 7)).toEqual({ bar: 8, tickInBar: 7 });
  expect(barStartTick(map, 8)).toBe(21120 + 2880);

  // Both changes name bar 3, so the later 3/8 wins, and it reaches back to bar 1: 3 * 480 = 1440
  // ticks.
  const late = buildBarMap({ totalBars: 0, meterChanges: [meter(3, 6, 8), meter(3, 3, 8)] });
  expect(late.totalBars).toBe(1);
  expect(late.starts[1]).toBe(1440);
  expect(beatTicks(late, 1)).toBe(480);
});

test('time follows the tempo through steps and ramps, there and back', () => {
  const timeline = {
    totalBars: 4,
    meterChanges: [],
    tempoAutomation: [
      { position: { bar: 2 }, bpm: 120, curve: 'linear' as const },
      { position: { bar: 3 }, bpm: 60 },
      { position: { bar: 4 }, bpm: Number.NaN },
    ],
  };
  const map = buildBarMap(timeline);
  const segments = tempoSegments(timeline, map);
  expect(bpmAt(segments, 0)).toBe(120);
  expect(bpmAt(segments, 3840 * 1.5)).toBe(90);
  expect(secondsAt(segments, 3840, 960)).toBeCloseTo(2, 9);
  // Four beats from 120 down to 60: the integral of 1 / tempo.
  expect(secondsAt(segments, 7680, 960)).toBeCloseTo(2 + 4 * Math.log(2), 9);

  const time = buildTimeMap(timeline, map, 48_000);
  // Ramps get an entry every 120 ticks, an eighth of a beat: 3840 / 120 leaves 31 between the
  // ends.
  expect([...time.ticks].filter((tick) => tick > 3840 && tick < 7680)).toHaveLength(31);
  for (const tick of [0, 3000, 5000, 7680, 40_000]) {
    expect(tickOfSample(time, sampleOfTick(time, tick))).toBeCloseTo(tick, 6);
    expect(sampleOfTick(time, tick) / 48_000).toBeCloseTo(secondsAt(segments, tick, 960), 3);
  }
});

test('a curve says the same to whoever draws and whoever plays it', () => {
  const points = [
    { tick: 100, value: 0, interp: 'linear' as const },
    { tick: 200, value: 10, interp: 'smooth' as const },
    { tick: 300, value: 0, interp: 'step' as const },
    { tick: 400, value: 5, interp: 'gap' as const },
  ];
  // A point's `interp` shapes the stretch after it, so tick 399 still holds 0 and nothing follows
  // the gap.
  const cases: [number, number | undefined][] = [
    [99, undefined],
    [100, 0],
    [150, 5],
    [250, 5],
    [399, 0],
    [400, 5],
    [401, undefined],
  ];
  for (const [tick, value] of cases) expect(valueAtTick(points, tick), `tick ${tick}`).toBe(value);
  // The smooth stretch must not overshoot its two ends.
  for (let tick = 200; tick <= 300; tick += 5) {
    expect(valueAtTick(points, tick)).toBeGreaterThanOrEqual(0);
    expect(valueAtTick(points, tick)).toBeLessThanOrEqual(10);
  }
});
