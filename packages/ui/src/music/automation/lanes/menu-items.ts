/*
 * Builds the menu entries of one lane from its editor, its row and the lane store as they are when
 * laneMenuItems is called. What is disabled or checked is fixed at that moment, while the `run`
 * callbacks act later through the editor, commitEdit or the store. Changing the lane itself needs
 * a stored row, changing single points needs a selection, and the entries for layout and strip
 * mode are added only outside the roll.
 */
import { tx } from '@lumivane/core/i18n';
import { type Interpolation, PROJECT_ROW } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import type { MenuItem } from '../../../kit/controls/index.ts';
import { commitEdit } from '../../edits/index.ts';
import { type LaneRef, useAutomationLanes } from '../../state/index.ts';
import { editorOf } from '../editor/lane-point-drag.ts';
import { copyPoints, cutPoints, pastePoints } from './clipboard.ts';
import { setInterpolation, thinLane } from './lane-actions.ts';
import { addLane, closeLane } from './open-lanes.ts';
import { laneInfo, laneRowOf } from './targets.ts';

const INTERPOLATIONS: [Interpolation, () => string][] = [
  ['linear', () => tx('直线')],
  ['step', () => tx('阶跃')],
  ['smooth', () => tx('平滑')],
  ['gap', () => tx('间断')],
];

const HEIGHTS = [32, 48, 72, 120];

interface LaneMenuOptions {
  ref: LaneRef;
  owner: string;
  /** The lane lies below the piano roll, which chooses and sizes it by itself. */
  roll: boolean;
  editable: boolean;
}

/** What can be done with one lane and its selected points. */
export function laneMenuItems(project: ProjectClient, { ref, owner, roll, editable }: LaneMenuOptions): MenuItem[] {
  const editor = editorOf(ref);
  const row = laneRowOf(project, owner, ref.key);
  // Nearly all entries act through the editor or show its selection, so without one the menu is
  // empty.
  if (!editor) return [];
  const chosen = editor.selIds();
  const selected = editor.points().filter(({ id }) => chosen.has(id));
  // Needed beside `every` below, which is true for an empty list and would check all four
  // interpolations when nothing is selected.
  const none = selected.length === 0;
  const { clip, laneH } = useAutomationLanes.getState();
  const { target } = laneInfo(project, owner, ref.key);
  // Read on the click and not while the menu is built, so a paste during playback starts where the
  // playhead is by then.
  const playhead = () => project.playhead.read().tick;
  const mode = project.mirror.getRow('project', PROJECT_ROW)?.mixer?.strips?.[owner]?.automation ?? 'read';
  const setMode = (next: 'read' | 'off') =>
    void commitEdit([{ cmd: 'mixer', op: { op: 'setAutomationMode', stripId: owner, mode: next } }], tx('自动化模式'));
  const items: MenuItem[] = [
    { heading: tx('插值') },
    ...INTERPOLATIONS.map(([interp, label]) => ({
      id: interp,
      label: label(),
      radio: true,
      checked: !none && selected.every((point) => point.interp === interp),
      disabled: none || !editable,
      run: () => setInterpolation(editor, interp),
    })),
    { separator: true },
    { id: 'cut', label: tx('剪切自动化'), disabled: none || !editable, run: () => cutPoints(editor) },
    { id: 'copy', label: tx('复制自动化'), disabled: none, run: () => void copyPoints(editor) },
    {
      id: 'paste',
      label: tx('粘贴自动化'),
      disabled: !clip || !editable,
      run: () => pastePoints(editor, playhead()),
    },
    { id: 'thin', label: tx('稀疏化'), disabled: !row || !editable, run: () => thinLane(editor) },
    { separator: true },
    {
      id: 'off',
      label: row?.off ? tx('启用车道') : tx('停用车道'),
      disabled: !row || !editable,
      // Uses the row seen when the menu was built, so the click does what its label said even if
      // the lane was switched in between.
      run: () =>
        row &&
        void commitEdit([{ cmd: 'setLane', laneId: row.id, off: !row.off }], row.off ? tx('启用车道') : tx('停用车道')),
    },
    {
      id: 'delete',
      label: tx('删除车道'),
      danger: true,
      disabled: !row || !editable,
      run: () => row && void commitEdit([{ cmd: 'deleteLane', laneId: row.id }], tx('删除车道')),
    },
  ];
  if (roll) return items;
  // The automation mode belongs to a strip, so a target without a stripId, or a key that gave no
  // target, gets no entries for it.
  const strip = target !== undefined && 'stripId' in target;
  return [
    ...items,
    { separator: true },
    { id: 'add', label: tx('加一条车道'), run: () => addLane(project, owner) },
    { id: 'close', label: tx('收起这条'), run: () => closeLane(owner, ref.key) },
    { heading: tx('车道高度') },
    ...HEIGHTS.map((height) => ({
      id: `height-${height}`,
      label: `${height} px`,
      radio: true,
      checked: laneH === height,
      // One height in the store, not kept by lane or by owner.
      run: () => useAutomationLanes.setState({ laneH: height }),
    })),
    ...(strip
      ? [
          { heading: tx('自动化模式') },
          ...(['read', 'off'] as const).map((each) => ({
            id: `mode-${each}`,
            label: each === 'read' ? tx('读取') : tx('关'),
            radio: true,
            checked: (mode === 'off') === (each === 'off'),
            disabled: !editable,
            run: () => setMode(each),
          })),
        ]
      : []),
  ];
}
