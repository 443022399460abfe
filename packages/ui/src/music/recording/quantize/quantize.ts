import { type BarMap, barAt, barStartTick } from '@lumivane/core/music';

export interface PerformanceSettings {
  /** Steps to a whole note. */
  div: 4 | 8 | 16 | 32;
  triplet: boolean;
  /** 0 to 1: how far a note goes towards its place. */
  strength: number;
  /** Where the second of two steps lies, in percent of both: 50 is straight, 67 a shuffle. */
  swing: number;
  /** Notes that miss their place by less than this share of a step stay as they were played. */
  leave: number;
  /** Ends go to the grid too. */
  ends: boolean;
}

export interface PlayedNote {
  id: string;
  tick: number;
  durationTicks: number;
  /** Its clip, in ticks. */
  first: number;
  last: number;
}

export interface Placed {
  id: string;
  tick: number;
  durationTicks: number;
}

/** The nearest step, where the second of each pair may be late. */
function nearestStep(tick: number, map: BarMap, step: number, swing: number): number {
  const { bar, tickInBar } = barAt(map, Math.max(0, tick));
  const start = barStartTick(map, bar);
  const length = barStartTick(map, bar + 1) - start;
  const pair = Math.floor(tickInBar / (2 * step)) * 2 * step;
  const steps = [pair, pair + (2 * step * swing) / 100, pair + 2 * step].map((at) => Math.min(at, length));
  return start + steps.reduce((best, at) => (Math.abs(at - tickInBar) < Math.abs(best - tickInBar) ? at : best));
}

/** Brings what was played nearer to the beat, and leaves as much of its feel as the settings say. */
export function quantizePerformance(
  notes: readonly PlayedNote[],
  map: BarMap,
  settings: PerformanceSettings,
): Placed[] {
  const { div, triplet, strength, swing, leave, ends } = settings;
  const step = ((4 * map.ppq) / div) * (triplet ? 2 / 3 : 1);
  const near = (tick: number) => {
    const target = nearestStep(tick, map, step, triplet ? 50 : swing);
    return Math.abs(target - tick) < leave * step ? tick : Math.round(tick + (target - tick) * strength);
  };
  return notes.map(({ id, tick, durationTicks, first, last }) => {
    const start = Math.max(first, near(tick));
    const wantedEnd = ends ? near(tick + durationTicks) : start + durationTicks;
    const shortest = Math.min(durationTicks, Math.round(step / 2));
    const end = Math.max(wantedEnd, start + shortest);
    // A clip keeps its notes.
    const over = Math.max(0, end - last);
    const from = Math.max(first, ends ? start : start - over);
    return { id, tick: from, durationTicks: Math.max(1, Math.min(end - over, last) - from) };
  });
}
