/*
 * Makes the resolvers that turn a dragged distance in ticks into a proposal: where the mark would
 * lie, whether that place is free, and the edit to run on release. They are called again on each
 * move with the whole distance from the press, so they start from the mark's stored place and
 * change nothing themselves. The map and rows are those given when the resolver was made, while
 * tempo and meter look for occupied places in the current project.
 */
import { tx } from '@lumivane/core/i18n';
import {
  type BarMap,
  barAt,
  barStartTick,
  barTicks,
  type Chord,
  type MeterChange,
  type SectionRow,
  snapTick,
  type TempoPoint,
  tickOf,
} from '@lumivane/core/music';
import { useArrangeView } from '../../state/index.ts';
import { overlaps } from '../clips/ranges.ts';
import type { DragHandle } from './drag.ts';
import { changeChord, changeMeter, changeTempo, findMeter, findTempo, moveSection } from './items.ts';
import { chordId, isFirstMeter, isFirstTempo, meterId, tempoId } from './lists.ts';

type Resolve = DragHandle['resolve'];

/**
 * Exactly half a bar stays in its bar: with 1920 ticks to a bar, 960 keeps it and 961 goes to the
 * next. Ticks before the song count as 0.
 */
const nearestBar = (map: BarMap, tick: number): number => {
  const { bar, tickInBar } = barAt(map, Math.max(0, tick));
  return tickInBar > barTicks(map, bar) / 2 ? bar + 1 : bar;
};

export const tempoDrag =
  (map: BarMap, point: TempoPoint): Resolve =>
  (ticks) => {
    if (isFirstTempo(point)) return null;
    const view = useArrangeView.getState();
    const tick = snapTick(tickOf(map, point.position) + ticks, map, view, 'smart');
    const position = barAt(map, tick);
    // The point's own place counts as taken too, so dropping it back there sends nothing.
    const free = tick > 0 && position.bar <= map.totalBars && !findTempo(tempoId({ position }));
    return {
      a: tick,
      b: tick,
      ok: free,
      run: () => changeTempo(tempoId(point), { position }, tx('移动变速点')),
    };
  };

export const meterDrag =
  (map: BarMap, change: MeterChange): Resolve =>
  (ticks) => {
    if (isFirstMeter(change)) return null;
    const bar = nearestBar(map, barStartTick(map, change.bar) + ticks);
    const tick = barStartTick(map, bar);
    // Bar 1 is ruled out as a target.
    const free = bar >= 2 && bar <= map.totalBars && !findMeter(String(bar));
    return { a: tick, b: tick, ok: free, run: () => changeMeter(meterId(change), { bar }, tx('移动拍号')) };
  };

export const chordDrag =
  (map: BarMap, section: SectionRow, chord: Chord): Resolve =>
  (ticks) => {
    const start = barStartTick(map, chord.bar) + chord.onsetTickInBar;
    const tick = snapTick(start + ticks, map, useArrangeView.getState(), 'beat');
    const { bar, tickInBar } = barAt(map, tick);
    // A chord is shortened to end with its bar: 1920 ticks dropped at tick 480 of a 1920-tick bar
    // leave 1440.
    const durationTicks = Math.min(chord.durationTicks, barTicks(map, bar) - tickInBar);
    const others = (section.chordProgression ?? []).filter((other) => other !== chord && other.bar === bar);
    // The chord must stay in its section. Touching is allowed: one may start just where another
    // ends.
    const free =
      bar >= section.startBar &&
      bar <= section.endBar &&
      others.every(
        ({ onsetTickInBar: from, durationTicks: length }) =>
          tickInBar + durationTicks <= from || tickInBar >= from + length,
      );
    const moved = { bar, onsetTickInBar: tickInBar, durationTicks };
    return {
      a: tick,
      b: tick + durationTicks,
      ok: free,
      run: () => changeChord(chordId(section, chord), moved, tx('移动和弦')),
    };
  };

export const sectionDrag =
  (map: BarMap, section: SectionRow, all: readonly SectionRow[], part: 'start' | 'end' | 'body'): Resolve =>
  (ticks) => {
    const { startBar, endBar } = section;
    // A body drag keeps the number of bars: 5 to 8 with its start moved to 7 gives 8 + 7 - 5 = 10
    // as the last.
    let first = startBar;
    let last = endBar;
    if (part !== 'end') first = nearestBar(map, barStartTick(map, startBar) + ticks);
    if (part === 'body') last = endBar + first - startBar;
    // The dragged edge is the start of the bar after the section, hence one less: an edge at bar 9
    // means last bar 8.
    if (part === 'end') last = nearestBar(map, barStartTick(map, endBar + 1) + ticks) - 1;
    const range = { startBar: first, endBar: last };
    const free = all.every((other) => other.id === section.id || !overlaps(other, range));
    return {
      a: barStartTick(map, first),
      b: barStartTick(map, last + 1),
      ok: free && first >= 1 && last <= map.totalBars && first <= last,
      // A drag that ends on the same bars sends no command.
      run: () => (first !== startBar || last !== endBar) && moveSection(section, first, last, part === 'body'),
    };
  };
