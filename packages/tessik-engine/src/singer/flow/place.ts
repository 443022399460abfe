import { type BarMap, barStartTick, barTicks } from '@lumivane/core/music';
import type { FlowPattern, Groove } from './patterns.ts';

/** Where one syllable goes. */
export interface Placed {
  bar: number;
  slot: number;
  stress: number;
  /** 1 for the second syllable of a roll. */
  sub: 0 | 1;
  /** Ticks from the song's start, and by how many of them it leaves the grid. */
  tick: number;
  nudge: number;
  durationTicks: number;
  breathAfter: boolean;
}

/** The second slot of each pair at two thirds, where it is fully swung. */
const FULL_SWING = 1 / 3;

/** A pattern's syllables over some bars. Bars of another length begin it anew after its own slots. */
export function placeFlow(
  pattern: FlowPattern,
  map: BarMap,
  { startBar, endBar, groove, random }: { startBar: number; endBar: number; groove: Groove; random: () => number },
): Placed[] {
  const step = pattern.grid === 'triplet' ? map.ppq / 3 : map.ppq / 4;
  const end = barStartTick(map, endBar + 1);
  const hits: Omit<Placed, 'durationTicks'>[] = [];
  for (let bar = startBar; bar <= endBar; bar++) {
    const barStart = barStartTick(map, bar);
    const count = Math.floor(barTicks(map, bar) / step);
    const latest = barStartTick(map, bar + 1) - 1;
    const cycle = (bar - startBar) % pattern.cycleBars;
    for (let from = 0; from < count; from += pattern.slotsPerBar)
      for (const { slot: place, stress, roll } of pattern.slots[cycle]) {
        const slot = from + place;
        if (slot >= count) continue;
        const isBreath = pattern.breath[cycle].includes(place);
        for (const sub of roll ? ([0, 1] as const) : ([0] as const)) {
          const { swing, pocket, jitter, drag } = groove;
          const late = pattern.grid === '16th' && slot % 2 === 1 ? swing * FULL_SWING * step : 0;
          const isStressed = stress === 2 && sub === 0;
          const wanted = Math.round(late + pocket + (isStressed ? drag : 0) + (random() * 2 - 1) * jitter);
          const exact = Math.round((slot + sub / 2) * step);
          const earliest = Math.max(barStart, (hits.at(-1)?.tick ?? barStart - 1) + 1);
          const tick = Math.max(earliest, Math.min(barStart + exact + wanted, latest));
          hits.push({
            bar,
            slot,
            stress: sub === 0 ? stress : 0,
            sub,
            tick,
            nudge: tick - barStart - exact,
            breathAfter: isBreath && (!roll || sub === 1),
          });
        }
      }
  }
  return hits.map((hit, index) => {
    const room = (hits[index + 1]?.tick ?? end) - hit.tick;
    // Time for the breath, and no syllable longer than a beat.
    const longest = hit.breathAfter ? Math.max(step / 2, room - step) : room;
    return { ...hit, durationTicks: Math.max(1, Math.floor(Math.min(longest, map.ppq))) };
  });
}
