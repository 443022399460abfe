import type { ProjectClient } from '@lumivane/tessik-client/client';
import { setOpenLanes, useAutomationLanes } from '../../state/index.ts';
import { nextLaneKey } from './targets.ts';

export const openLanesOf = (owner: string): readonly string[] => useAutomationLanes.getState().open[owner] ?? [];

export function addLane(project: ProjectClient, owner: string): void {
  const open = openLanesOf(owner);
  const next = nextLaneKey(project, owner, open);
  if (!open.includes(next)) setOpenLanes(owner, [...open, next]);
}

/** Shows the lanes that showed last, or hides all. */
export function toggleLanes(project: ProjectClient, owner: string): void {
  const last = useAutomationLanes.getState().last[owner] ?? [];
  if (openLanesOf(owner).length > 0) setOpenLanes(owner, []);
  else if (last.length > 0) setOpenLanes(owner, last);
  else addLane(project, owner);
}

export const closeLane = (owner: string, lane: string): void =>
  setOpenLanes(
    owner,
    openLanesOf(owner).filter((key) => key !== lane),
  );

/** Another parameter in the same place; one that shows already changes places with it. */
export function showInstead(owner: string, lane: string, next: string): void {
  const swap: Record<string, string> = { [lane]: next, [next]: lane };
  setOpenLanes(
    owner,
    openLanesOf(owner).map((key) => swap[key] ?? key),
  );
}

export function closeAllLanes(): void {
  for (const [owner, lanes] of Object.entries(useAutomationLanes.getState().open))
    if (lanes.length > 0) setOpenLanes(owner, []);
}
