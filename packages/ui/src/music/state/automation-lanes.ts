import type { NewPoint } from '@lumivane/core/music';
import { create } from 'zustand';
import { LANE_HEIGHT } from './dimensions.ts';
import { openLanes } from './stored.ts';

/** Begins the keys of lanes that show a track's takes. They lie among those of its automation. */
export const TAKE_LANE = 'take:';

export type LaneTool = 'pointer' | 'pencil' | 'eraser' | 'line';

/** A lane: of a track, or the one below the piano roll. */
export interface LaneRef {
  where: string;
  key: string;
}

export interface AutomationClipboard {
  /** Ticks from the start of what was copied. */
  points: NewPoint[];
  ticks: number;
}

export interface AutomationLanesState {
  /** The lanes that show below each track, and those that showed last. */
  open: Record<string, string[]>;
  last: Record<string, string[]>;
  /** Rises with every change of the two. */
  ver: number;
  /** The height of a lane. */
  laneH: number;
  tool: LaneTool;
  /** The selected points, and the stretch of time that was selected with them. */
  sel: { ref: LaneRef; ids: ReadonlySet<string>; range: [number, number] | null } | null;
  /** The lane that has the keyboard. */
  active: LaneRef | null;
  clip: AutomationClipboard | null;
}

export const useAutomationLanes = create<AutomationLanesState>()(() => ({
  open: {},
  last: {},
  ver: 0,
  laneH: LANE_HEIGHT,
  tool: 'pointer',
  sel: null,
  active: null,
  clip: null,
}));

let project: string | null = null;

export function loadAutomationLanes(key: string | null): void {
  project = key;
  const { open, last } = (key !== null && openLanes.load(key)) || { open: {}, last: {} };
  useAutomationLanes.setState(({ ver }) => ({ open, last, ver: ver + 1, sel: null, active: null }));
}

export function setOpenLanes(track: string, lanes: string[]): void {
  useAutomationLanes.setState(({ open, last, ver }) => ({
    open: { ...open, [track]: lanes },
    last: lanes.length > 0 ? { ...last, [track]: lanes } : last,
    ver: ver + 1,
  }));
  const { open, last } = useAutomationLanes.getState();
  if (project !== null) openLanes.save(project, { open, last });
}
