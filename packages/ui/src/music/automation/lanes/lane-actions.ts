import { tx } from '@lumivane/core/i18n';
import type { Interpolation } from '@lumivane/core/music';
import type { LanePointDrag } from '../editor/lane-point-drag.ts';
import { deletePointsEdit, thinDrawnPoints } from '../model/index.ts';

/** How the lane goes on from each of the selected points. */
export function setInterpolation(editor: LanePointDrag, interp: Interpolation): void {
  const { target } = editor;
  const ids = editor.selIds();
  const points = editor.points();
  const first = points.findIndex(({ id }) => ids.has(id));
  if (!target || first < 0 || !editor.canEdit) return;
  const last = points.findLastIndex(({ id }) => ids.has(id));
  const stretch = points.slice(first, last + 1).map((point) => ({
    tick: point.tick,
    value: point.value,
    interp: ids.has(point.id) ? interp : point.interp,
  }));
  const startTick = points[first].tick;
  const endTick = points[last].tick + 1;
  // Points of the same tick that lie outside would go with the stretch.
  const around = points.filter(({ tick }, at) => (at < first || at > last) && tick >= startTick && tick < endTick);
  const all = [...stretch, ...around.map(({ tick, value, interp: own }) => ({ tick, value, interp: own }))];
  const commands = [{ cmd: 'replaceLaneRange' as const, target, startTick, endTick, points: all }];
  editor.commit({ commands, label: tx('插值'), snapshot: true });
}

/** Of the lane's height: what nobody hears. */
const TOLERANCE = 0.01;

/** Takes away points without which the curve stays what it is: of the selected ones, else of the lane. */
export function thinLane(editor: LanePointDrag): void {
  const ids = editor.selIds();
  const points = editor.points().filter(({ id, interp }) => (ids.size < 2 || ids.has(id)) && interp !== 'gap');
  const { min, max } = editor.spec;
  const scaled = points.map(({ tick, value }) => ({ tick, value: ((value - min) / (max - min)) * 1000 }));
  const kept = new Set(thinDrawnPoints(scaled, TOLERANCE * 1000, Infinity).map(({ tick }) => tick));
  const gone = points.filter(({ tick }) => !kept.has(tick)).map(({ id }) => id);
  if (gone.length > 0 && editor.canEdit) editor.commit({ ...deletePointsEdit(gone), label: tx('稀疏化') });
}
