/*
 * Copies, cuts and pastes points through a single clip in the automation store, so what is copied
 * in one lane can be pasted in another. Ticks in the clip count from its start, and values are
 * normalized only on pasting, by the spec of the lane that receives them.
 */
import { tx } from '@lumivane/core/i18n';
import type { ControlPointRow, NewPoint } from '@lumivane/core/music';
import { useAutomationLanes } from '../../state/index.ts';
import type { LanePointDrag } from '../editor/lane-point-drag.ts';

const chosen = (editor: LanePointDrag): ControlPointRow[] => {
  const ids = editor.selIds();
  return editor.points().filter(({ id }) => ids.has(id));
};

export function copyPoints(editor: LanePointDrag): boolean {
  const points = chosen(editor);
  const first = points[0];
  const last = points.at(-1);
  if (!first || !last) return false;
  // A selected range keeps its empty edges. Without one, points at 480 and 960 give ticks 0 and
  // 480 and a length of 481.
  const [start, end] = editor.selRange() ?? [first.tick, last.tick + 1];
  const copied = points.map(({ tick, value, interp }): NewPoint => ({ tick: tick - start, value, interp }));
  useAutomationLanes.setState({ clip: { points: copied, ticks: Math.max(1, end - start) } });
  return true;
}

export function cutPoints(editor: LanePointDrag): void {
  if (editor.canEdit && copyPoints(editor)) editor.deleteSelected(tx('剪切自动化'));
}

/** Lays what was copied over the lane from a tick on. */
export function pastePoints(editor: LanePointDrag, playhead: number): void {
  const { clip } = useAutomationLanes.getState();
  const { target, spec } = editor;
  if (!clip || !target || !editor.canEdit) return;
  const startTick = Math.max(0, Math.round(playhead));
  const points = clip.points
    .filter(({ tick }) => tick >= 0)
    .map(({ tick, value, interp }) => ({ tick: startTick + tick, value: spec.normalize(value), interp }));
  // The end is exclusive, so it must lie past the last pasted point even where the clip is shorter
  // than its points reach.
  const endTick = Math.max(startTick + clip.ticks, (points.at(-1)?.tick ?? 0) + 1);
  const commands = [{ cmd: 'replaceLaneRange' as const, target, startTick, endTick, points }];
  editor.commit({ commands, label: tx('粘贴自动化'), snapshot: true });
}
