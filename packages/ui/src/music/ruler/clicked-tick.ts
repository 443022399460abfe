import { type BarMap, barStartTick, snapStep, snapTick, type TimelineView } from '@lumivane/core/music';
import { currentProject } from '../session/index.ts';

/**
 * Where a click puts the playhead: on the grid, and in the last bar at most, since a song begins anew from its end. Only a
 * recording may go on behind it.
 */
export function clickedTick(tick: number, map: BarMap, view: TimelineView): number {
  const snapped = snapTick(tick, map, view, 'smart');
  const end = barStartTick(map, map.totalBars + 1);
  const isArmed = currentProject()
    ?.mirror.list('tracks')
    .some(({ record }) => record?.armed);
  if (snapped < end || isArmed) return snapped;
  const lastBar = barStartTick(map, map.totalBars);
  return tick < end ? Math.max(lastBar, end - snapStep(lastBar, map, view, 'smart')) : lastBar;
}
