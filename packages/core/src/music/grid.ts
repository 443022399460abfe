/*
 * Turns the zoom into a grid and ticks into places on it. `gridDensity` picks the spacing from the
 * pixels per tick; `gridLines` draws with it, and the smart mode of `snapStep` and `snapTick`
 * follows it, so snapping matches the lines on screen. Bars count from 1, and a group of several
 * bars starts at bar 1 plus a multiple of its size. `chordSlotAt` uses the same bar map but not
 * the zoom.
 */
import type { Chord, SectionRow } from './rows.ts';
import { type BarMap, barAt, barStartTick, barTicks, beatTicks } from './timeline.ts';

/** A stretch of the song on screen. */
export interface TimelineView {
  pxPerTick: number;
  /** The tick at x = 0. */
  originTick: number;
  /** CSS pixels. */
  width: number;
}

export interface GridDensity {
  /** Bars from one bar line to the next: a power of two. */
  bars: number;
  /**
   * True only when `bars` is 1, which `gridLines` relies on when it fills a bar up to the next
   * one.
   */
  beats: boolean;
  /** Lines for each beat: 1, 2, 4, 8 or 16. */
  div: number;
  labelEvery: number;
}

export interface GridLine {
  tick: number;
  kind: 'bar' | 'beat' | 'div';
  bar: number;
  label: boolean;
}

/**
 * Only 'smart' depends on the zoom; 'div' is a quarter of a beat whatever is drawn.
 */
export type SnapMode = 'off' | 'bar' | 'beat' | 'div' | 'smart' | { ticks: number };

const LINE_SPACING = 14;
const LABEL_SPACING = 44;
const MOST_LINES = 100_000;
/**
 * Ends the doubling even when the zoom is 0 and no number of bars would ever be wide enough.
 */
const MOST_BARS = 2 ** 20;

function doubled(from: number, tooClose: (value: number) => boolean, cap: number): number {
  let value = from;
  while (value < cap && tooClose(value)) value *= 2;
  return value;
}

export function gridDensity({ pxPerTick }: TimelineView, map: BarMap, spacing = LINE_SPACING): GridDensity {
  // The shortest bar and beat of the song decide, so the density stays the same while scrolling
  // through meter changes.
  const bar = Math.min(...map.meters.map((meter) => barTicks(map, meter.bar))) * pxPerTick;
  const beatLength = Math.min(...map.meters.map((meter) => beatTicks(map, meter.bar)));
  const beat = beatLength * pxPerTick;
  const bars = doubled(1, (count) => count * bar < spacing, MOST_BARS);
  const beats = bars === 1 && beat >= spacing;
  // Asks whether twice as many lines still fit. A beat of 120 pixels ends at 8, as 120 / 8 = 15 is
  // enough and 120 / 16 = 7.5 is not. The remainder test keeps the shortest beat's divisions on
  // whole ticks.
  const fits = (div: number) => beat / (2 * div) >= spacing && beatLength % (2 * div) === 0;
  return {
    bars,
    beats,
    div: beats ? doubled(1, fits, 16) : 1,
    labelEvery: doubled(bars, (count) => count * bar < LABEL_SPACING, MOST_BARS),
  };
}

/** Writes the lines on screen into `lines`, whose records are used again, and gives their number. */
export function gridLines(
  view: TimelineView,
  map: BarMap,
  lines: GridLine[],
  density: GridDensity = gridDensity(view, map),
): number {
  const from = view.originTick;
  const to = from + view.width / view.pxPerTick;
  const { bars, beats, div, labelEvery } = density;
  let count = 0;
  const write = (tick: number, kind: GridLine['kind'], bar: number, label: boolean) => {
    const line = lines[count];
    // Every field has to be set, since an old record still holds the previous drawing. Records
    // past the returned count are stale.
    if (line) {
      line.tick = tick;
      line.kind = kind;
      line.bar = bar;
      line.label = label;
    } else lines[count] = { tick, kind, bar, label };
    count++;
  };
  const first = barAt(map, Math.max(0, from)).bar;
  // Goes back to the start of the group, so lines don't shift while scrolling: with 8 bars a
  // group, bar 13 gives 13 - 12 % 8 = 9.
  for (let bar = first - ((first - 1) % bars); count < MOST_LINES; bar += bars) {
    const start = barStartTick(map, bar);
    if (start > to) break;
    if (start >= from) write(start, 'bar', bar, (bar - 1) % labelEvery === 0);
    if (!beats) continue;
    const end = barStartTick(map, bar + 1);
    const step = beatTicks(map, bar) / div;
    // Index 0 is the bar line itself. With the view 1000 ticks into the bar and a step of 240, it
    // starts at 5, tick 1200.
    for (let index = Math.max(1, Math.ceil((from - start) / step)); count < MOST_LINES; index++) {
      const tick = start + index * step;
      if (tick >= end || tick > to) break;
      write(tick, index % div === 0 ? 'beat' : 'div', bar, false);
    }
  }
  return count;
}

/** The first bar of the group that a wide grid draws as one. */
const groupStart = (bar: number, bars: number) => bar - ((bar - 1) % bars);

/** How far one nudge goes. */
export function snapStep(tick: number, map: BarMap, view: TimelineView, mode: SnapMode): number {
  if (mode === 'off') return 1;
  if (typeof mode === 'object') return Math.max(1, mode.ticks);
  const { bar } = barAt(map, Math.max(0, tick));
  if (mode === 'bar') return barTicks(map, bar);
  if (mode === 'beat') return beatTicks(map, bar);
  if (mode === 'div') return Math.max(1, beatTicks(map, bar) / 4);
  const { beats, div, bars } = gridDensity(view, map);
  if (beats) return beatTicks(map, bar) / div;
  if (bars === 1) return barTicks(map, bar);
  const first = groupStart(bar, bars);
  // Measured between bar starts, because the bars of a group may differ in meter.
  return barStartTick(map, first + bars) - barStartTick(map, first);
}

export function snapTick(tick: number, map: BarMap, view: TimelineView, mode: SnapMode): number {
  const from = Math.max(0, tick);
  if (mode === 'off') return Math.round(from);
  const { bar, tickInBar } = barAt(map, from);
  const density = mode === 'smart' ? gridDensity(view, map) : undefined;
  if (density && density.bars > 1) {
    const first = groupStart(bar, density.bars);
    const before = barStartTick(map, first);
    const after = barStartTick(map, first + density.bars);
    return from - before <= after - from ? before : after;
  }
  const step = snapStep(from, map, view, mode);
  const start = barStartTick(map, bar);
  // The next bar line is the limit: with steps of 1000 in a bar of 3840, tick 3600 would go to
  // 4000 and stops at 3840.
  return Math.round(Math.min(start + Math.round(tickInBar / step) * step, barStartTick(map, bar + 1)));
}

const MINOR = new Set(['minor', 'harmonic_minor', 'melodic_minor', 'dorian', 'phrygian', 'locrian']);

/** A new chord on the beat of a tick, up to the next chord or the bar's end; null where one stands or the section doesn't reach. */
export function chordSlotAt(section: SectionRow, map: BarMap, tick: number): Chord | null {
  const { bar, tickInBar } = barAt(map, tick);
  if (bar < section.startBar || bar > section.endBar) return null;
  const beat = beatTicks(map, bar);
  // Rounds down, so the chord starts on the beat that contains the tick, not on the nearest.
  const onset = Math.floor(tickInBar / beat) * beat;
  let end = barTicks(map, bar);
  for (const chord of section.chordProgression ?? []) {
    if (chord.bar !== bar) continue;
    const from = chord.onsetTickInBar;
    // A chord's end is exclusive: a new one may start right where it stops.
    if (onset >= from && onset < from + chord.durationTicks) return null;
    // Taking the least makes the order of the progression irrelevant.
    if (from > onset) end = Math.min(end, from);
  }
  const { root, scale } = section.keySignature ?? { root: 'C', scale: 'major' };
  const minor = MINOR.has(scale);
  return {
    bar,
    onsetTickInBar: onset,
    durationTicks: end - onset,
    roman: minor ? 'i' : 'I',
    symbol: minor ? `${root}m` : root,
  };
}
