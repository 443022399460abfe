import { create } from 'zustand';
import { LANE_HEIGHT } from './dimensions.ts';
import { openLanes } from './stored.ts';

export interface AutomationLanesState {
  /** The lanes that show below each track, and those that showed last. */
  open: Record<string, string[]>;
  last: Record<string, string[]>;
  /** Rises with every change of the two. */
  ver: number;
  /** The height of a lane. */
  laneH: number;
  /** The selected points of the active lane. */
  sel: ReadonlySet<string> | null;
  active: { owner: string; key: string } | null;
}

export const useAutomationLanes = create<AutomationLanesState>()(() => ({
  open: {},
  last: {},
  ver: 0,
  laneH: LANE_HEIGHT,
  sel: null,
  active: null,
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
