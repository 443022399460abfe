/*
 * Turns a key press into an edit of the automation lane that is active. One entry function finds
 * that lane and tries Escape, the add shortcut, a table of shortcut ids, plain Delete and finally
 * the letters held with the command key, in that order. The first match decides the result. A
 * boolean tells the caller whether the key was used, so a lane with nothing to act on lets the key
 * go on. A separate store subscription drops the active lane when focus moves off automation.
 */
import { isMac, matchShortcut } from '../../kit/shortcuts/index.ts';
import { currentProject } from '../session/index.ts';
import { useArrangeView, useAutomationLanes } from '../state/index.ts';
import { activeEditor, type LanePointDrag } from './editor/lane-point-drag.ts';
import { copyPoints, cutPoints, pastePoints } from './lanes/clipboard.ts';
import type { LaneSpec } from './model/index.ts';

/** How far the up and down keys go, as a share of the lane's height. */
function valueStep({ toggle, unit, min, max }: LaneSpec): number {
  if (toggle) return 1;
  // Half a dB as a share of the range: from -60 to 12 this gives 0.5 / 72, about 0.007.
  if (unit === 'dB') return 0.5 / (max - min);
  // A wide range with a whole minimum moves in whole units near a hundredth: 0 to 127 gives 1 /
  // 127, 0 to 250 gives 3 / 250. Other ranges move by exactly 0.01.
  return Number.isInteger(min) && max - min >= 100 ? Math.max(1, Math.round((max - min) / 100)) / (max - min) : 0.01;
}

const needsSelection =
  (act: (lane: LanePointDrag) => void) =>
  (lane: LanePointDrag): boolean => {
    // An empty selection reports the key as unused instead of swallowing it.
    if (lane.selIds().size === 0) return false;
    act(lane);
    return true;
  };

type Action = (lane: LanePointDrag, playhead: number) => boolean;

const ACTIONS: Record<string, Action> = {
  'music.auto.delete': needsSelection((lane) => lane.deleteSelected()),
  'music.auto.nudgeLeft': needsSelection((lane) => lane.keyNudge(-1, 0)),
  'music.auto.nudgeRight': needsSelection((lane) => lane.keyNudge(1, 0)),
  'music.auto.up': needsSelection((lane) => lane.keyNudge(0, valueStep(lane.spec))),
  'music.auto.down': needsSelection((lane) => lane.keyNudge(0, -valueStep(lane.spec))),
  'music.auto.prev': (lane, playhead) => {
    lane.keySelect(-1, playhead);
    return true;
  },
  'music.auto.next': (lane, playhead) => {
    lane.keySelect(1, playhead);
    return true;
  },
};

const WITH_COMMAND: Record<string, Action> = {
  c: needsSelection((lane) => void copyPoints(lane)),
  x: needsSelection(cutPoints),
  v(lane, playhead) {
    // Without copied points the paste key stays free for others.
    if (!useAutomationLanes.getState().clip) return false;
    pastePoints(lane, playhead);
    return true;
  },
  a(lane) {
    lane.selectAll();
    return true;
  },
};

const onControl = ({ target }: KeyboardEvent) =>
  target instanceof Element && target.closest('button, a, [role=button], summary') !== null;

/** The keys of the lane that was used last. True when the key was one of them. */
export function automationKeys(event: KeyboardEvent, command = isMac() ? event.metaKey : event.ctrlKey): boolean {
  const lane = activeEditor();
  if (!lane) return false;
  const { key, altKey, shiftKey } = event;
  if (key === 'Escape') {
    // Escape counts as used only while there are selected points or a range to clear.
    if (lane.selIds().size === 0 && !lane.selRange()) return false;
    lane.setSel(new Set());
    return true;
  }
  const playhead = currentProject()?.playhead.read().tick ?? 0;
  // With a button or link in focus, this key is left to that control. The search goes upwards, so
  // a target inside a button counts too.
  if (matchShortcut(event, 'music.auto.add') && !onControl(event)) {
    lane.keyAdd(playhead);
    return true;
  }
  const action = Object.keys(ACTIONS).find((id) => matchShortcut(event, id));
  if (action) return ACTIONS[action](lane, playhead);
  if (key === 'Delete' && !command) return ACTIONS['music.auto.delete'](lane, playhead);
  return command && !altKey && !shiftKey && (WITH_COMMAND[key.toLowerCase()]?.(lane, playhead) ?? false);
}

/** A press elsewhere takes the keyboard from the lane. */
export const clearActiveLaneOnOutsideClick = (): (() => void) =>
  useArrangeView.subscribe(({ focus }, before) => {
    // Comparing with the earlier focus makes this run on a change of focus, not on every update of
    // the arrange view.
    if (focus !== before.focus && focus !== 'automation') useAutomationLanes.setState({ active: null });
  });
