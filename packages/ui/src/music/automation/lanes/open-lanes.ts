/*
 * Changes which lanes are open for an owner, as an ordered list of lane keys in the automation
 * store. Lanes of takes share that list under the TAKE_LANE prefix, so reads go through
 * openLanesOf, which leaves them out, and writes go through setOwn, which puts them back.
 */
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { setOpenLanes, TAKE_LANE, useAutomationLanes } from '../../state/index.ts';
import { nextLaneKey } from './targets.ts';

const allOf = (owner: string): readonly string[] => useAutomationLanes.getState().open[owner] ?? [];
const isOwn = (lane: string) => !lane.startsWith(TAKE_LANE);

/** Without the lanes of takes, which stay as they are. */
export const openLanesOf = (owner: string): readonly string[] => allOf(owner).filter(isOwn);

/**
 * Lanes of takes come first in the stored list, then `lanes` in the order given.
 */
const setOwn = (owner: string, lanes: readonly string[]) =>
  setOpenLanes(owner, [...allOf(owner).filter((lane) => !isOwn(lane)), ...lanes]);

export function addLane(project: ProjectClient, owner: string): void {
  const open = openLanesOf(owner);
  const next = nextLaneKey(project, owner, open);
  // nextLaneKey can fall back to a key that is open already, which would then be listed twice.
  if (!open.includes(next)) setOwn(owner, [...open, next]);
}

/** Shows the lanes that showed last, or hides all. */
export function toggleLanes(project: ProjectClient, owner: string): void {
  const last = (useAutomationLanes.getState().last[owner] ?? []).filter(isOwn);
  if (openLanesOf(owner).length > 0) setOwn(owner, []);
  else if (last.length > 0) setOwn(owner, last);
  else addLane(project, owner);
}

export const closeLane = (owner: string, lane: string): void =>
  setOwn(
    owner,
    openLanesOf(owner).filter((key) => key !== lane),
  );

/** Another parameter in the same place; one that shows already changes places with it. */
export function showInstead(owner: string, lane: string, next: string): void {
  // With a, b, c open, showing c in place of a gives c, b, a. If the next key isn't open, only the
  // first half of the swap matters.
  const swap: Record<string, string> = { [lane]: next, [next]: lane };
  setOwn(
    owner,
    openLanesOf(owner).map((key) => swap[key] ?? key),
  );
}

export function closeAllLanes(): void {
  for (const owner of Object.keys(useAutomationLanes.getState().open))
    if (openLanesOf(owner).length > 0) setOwn(owner, []);
}
