/*
 * Tests the playhead clock, the meter store and the waveform cache, each of which keeps what it
 * was last given and answers reads from it. The clock and the meters are read at times the test
 * names, so nothing there has to wait. The waveform tests use real timers, and `settled` lets the
 * fetches end between two looks.
 */
import type { MetersEvent, PeakTile, PositionEvent } from '@lumivane/core/music';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { float32, MeterStore, PeaksCache, PlayheadClock } from './index.ts';

describe('the playhead', () => {
  let clock: PlayheadClock;
  beforeEach(() => {
    clock = new PlayheadClock({ now: () => 0 });
  });
  // Playback at normal speed: 48 samples a millisecond and 50 samples a tick.
  const report = (tMs: number, sample: number, more: Partial<PositionEvent> = {}) =>
    clock.feed({
      ...{ ev: 'position', project: 'p', tMs, sample, tick: sample / 50, jumpGen: 1, playing: true, rate: 1 },
      ...{ sampleRate: 48_000, loop: null, loopTicks: null, version: 1, realtime: true, lateMaxMs: 0, ...more },
    });
  const at = (time: number) => clock.read(time).sample;

  it('runs on between reports, but not for long', () => {
    expect(clock.read()).toMatchObject({ sample: 0, playing: false, ageMs: Number.POSITIVE_INFINITY });
    report(1000, 48_000);
    report(1100, 52_800);
    // 300 ms after the last report: 52,800 + 300 × 48 = 67,200 samples, or 1344 ticks.
    expect(clock.read(1400)).toMatchObject({ sample: 67_200, tick: 1344, seconds: 1.4, ageMs: 300 });
    // After 1900 ms without news the clock has gone no further than 500 ms, or 24,000 samples.
    expect(at(3000)).toBe(52_800 + 24_000);
    report(1200, 57_600, { playing: false });
    expect(at(1300)).toBe(57_600);
  });

  it('closes small gaps smoothly, without a step back, and jumps over large ones', () => {
    report(0, 0);
    expect(at(100)).toBe(4800);
    report(100, 4800 + 480);
    // The report was 480 samples ahead of the clock. In 12 ms playback adds 576, and 48 of the 480
    // have been made up.
    expect(at(112)).toBeCloseTo(4800 + 576 + 48, 6);
    // The clock shows 5424 by now, so this report lies 1424 behind it. The clock must not run
    // backwards to meet it.
    report(112, 4000);
    const before = at(113);
    expect(before).toBeGreaterThanOrEqual(4800 + 576 + 48);
    expect(at(114)).toBeGreaterThanOrEqual(before);
    // Gaps of this size are taken at once in both directions, although `jumpGen` stays the same.
    for (const [time, sample] of [
      [120, 90_000],
      [130, 10_000],
    ]) {
      report(time!, sample!);
      expect(at(time!)).toBe(sample);
    }
  });

  it('follows a jump at once and ignores late news of the same run', () => {
    report(1000, 48_000);
    // Older than the last report and with the same `jumpGen`, so it is ignored. The next one is
    // just as old but has a new `jumpGen`, and counts.
    report(900, 1);
    expect(at(1000)).toBe(48_000);
    report(900, 480, { jumpGen: 2 });
    expect(at(900)).toBe(480);
  });

  it('goes round in a loop, also in one that is shorter than a small gap', () => {
    report(0, 95_000, { loop: [0, 96_000] });
    expect(at(10)).toBe(95_480);
    // 95,000 + 50 × 48 = 97,400, which is 1400 past the end of the loop.
    expect(at(50)).toBe(1400);
    report(60, 1880, { loop: [0, 2000] });
    // 1880 + 3 × 48 = 2024 passes the new end at 2000 and comes out as 24.
    expect([at(61), at(63)]).toEqual([1928, 24]);
  });
});

describe('the meters', () => {
  const db = (level: number) => 10 ** (level / 20);
  const frame = (more: Partial<MetersEvent> = {}): MetersEvent => ({
    ev: 'meters',
    project: 'p',
    layout: 1,
    tMs: 0,
    ...more,
  });

  it('fall, hold their peak and remember clipping', () => {
    const meters = new MeterStore({ now: () => 0 });
    // No frame has named the strips yet, so these values belong to nobody and the read gives the
    // floor.
    meters.feed(frame(), new Float32Array([1, 1, 1, 1]));
    expect(meters.read('a').peakDb).toEqual([-120, -120]);
    // Four values a strip: two peaks, then two RMS levels. The peak of 1 in `b` counts as
    // clipping.
    meters.feed(frame({ strips: ['a', 'b'] }), new Float32Array([db(-6), 0, db(-12), 0, 1, 0, 0, 0]));
    const levels = (time: number) => {
      const { peakDb, rmsDb, holdDb } = meters.read('a', time);
      return [peakDb[0], rmsDb[0], holdDb[0]].map((level) => Math.round(level));
    };
    // Peak and RMS fall by 24 dB a second down to −120. The held peak still stands after one
    // second and has begun to fall after two.
    expect([levels(0), levels(1000), levels(2000), levels(9000)]).toEqual([
      [-6, -12, -6],
      [-30, -36, -6],
      [-54, -60, -18],
      [-120, -120, -120],
    ]);
    expect([meters.read('a').clipped, meters.read('b').clipped]).toEqual([false, true]);
    meters.resetClip('b');
    expect(meters.read('b').clipped).toBe(false);
    // Nothing has named the strips of layout 2, so `a` keeps its levels.
    meters.feed(frame({ layout: 2 }), new Float32Array([1, 1, 1, 1]));
    expect(levels(0)[0]).toBe(-6);
  });

  it('read the further values only where the frame holds them', () => {
    const meters = new MeterStore({ now: () => 0 });
    const values = [0.5, 0.5, 0.5, 0.5, -20, -21, Number.NaN];
    const event = frame({ strips: ['a'], kinds: ['k14'], extra: 3 });
    // Six values where the event promises four and three more, so the further ones are left out.
    meters.feed(event, new Float32Array(values.slice(0, 6)));
    expect(meters.read('a')).not.toHaveProperty('ballistic');
    // The extra byte puts the floats at offset 1, where a `Float32Array` can't be laid over the
    // buffer: its offset must be a multiple of 4.
    const bytes = new Uint8Array([0, ...new Uint8Array(new Float32Array(values).buffer)]);
    meters.feed(event, float32(bytes.subarray(1)));
    expect(meters.read('a')).toMatchObject({ ballistic: { kind: 'k14', value: [-20, -21] }, gainReductionDb: null });
  });
});

describe('waveforms', () => {
  const source = { kind: 'track', id: 't' } as const;
  const tile = (start: number, key = 'k', offset = 0): PeakTile => ({
    start,
    frames: 64,
    samplesPerBin: 16,
    key,
    offset,
    bins: 4,
  });
  // Five pairs of lowest and highest value, one more than a tile's four bins, so that an offset of
  // 1 shows in the data.
  const answer = (...tiles: PeakTile[]) => ({
    result: { tiles },
    bin: new Uint8Array(new Int16Array([-1, 1, -2, 2, -3, 3, -4, 4, -5, 5]).buffer),
  });
  const settled = () => new Promise((resolve) => setTimeout(resolve));

  it('come once for each part, and stay while they are fetched anew', async () => {
    const fetch = vi.fn(async (_source, start: number) => answer(tile(start, `${start}`, 1)));
    const peaks = new PeaksCache(fetch, { chunkBins: 4 });
    const heard = vi.fn();
    peaks.subscribe(heard);
    const look = () => peaks.get(source, 10, 150, 20);
    expect([look(), look()]).toEqual([[], []]);
    // Four bins of 16 samples make parts of 64, and 10 to 150 touches three of them. The second
    // look asks for nothing more.
    expect(fetch.mock.calls.map((call) => call.slice(1))).toEqual([
      [0, 64, 16],
      [64, 128, 16],
      [128, 192, 16],
    ]);
    await settled();
    const tiles = look();
    expect(tiles.map(({ start }) => start)).toEqual([0, 64, 128]);
    expect([...tiles[0].data]).toEqual([-2, 2, -3, 3, -4, 4, -5, 5]);
    expect(heard).toHaveBeenCalledTimes(3);

    peaks.invalidate();
    fetch.mockImplementation(async (_source, start: number) => answer(...(start === 0 ? [] : [tile(start, '64')])));
    expect(look()).toEqual(tiles);
    await settled();
    expect(heard).toHaveBeenCalledTimes(5);
    // The part from 64 came back with its old key and kept its data without a notice. The one from
    // 128 has another key and got new data, and the one from 0 is gone: two notices on top of
    // three.
    expect(look().map(({ data }) => data === tiles[1].data)).toEqual([true, false]);
  });

  it('are fetched again after a failure, and after an edit during the fetch', async () => {
    const fetch = vi.fn(async () => answer(tile(0)));
    fetch.mockRejectedValueOnce(new Error('Gone'));
    const peaks = new PeaksCache(fetch, { chunkBins: 4 });
    peaks.get(source, 0, 64, 16);
    await settled();
    peaks.get(source, 0, 64, 16);
    peaks.invalidate();
    await settled();
    // The second fetch began before `invalidate`, so its answer doesn't count. This look starts
    // the third.
    expect(peaks.get(source, 0, 64, 16)).toEqual([]);
    await settled();
    expect(peaks.get(source, 0, 64, 16)).toHaveLength(1);
    expect(fetch).toHaveBeenCalledTimes(3);
  });

  it('that were not looked at for longest make room', async () => {
    const peaks = new PeaksCache(async (_source, start) => answer(tile(start)), { chunkBins: 4, maxBins: 20 });
    for (let at = 0; at < 5; at++) peaks.get(source, at * 64, at * 64 + 1, 16);
    await settled();
    // Five tiles of 4 bins fill the limit of 20. Looking at the first again leaves the one from 64
    // as the oldest, so it has to go when a sixth arrives.
    peaks.get(source, 0, 1, 16);
    peaks.get(source, 320, 321, 16);
    await settled();
    expect(peaks.stats()).toEqual({ bins: 16, tiles: 4 });
    expect(peaks.get(source, 0, 1, 16)).toHaveLength(1);
    expect(peaks.get(source, 64, 65, 16)).toEqual([]);
    peaks.clear();
    expect(peaks.stats()).toEqual({ bins: 0, tiles: 0 });
  });
});
