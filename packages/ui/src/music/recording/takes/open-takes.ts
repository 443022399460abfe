/*
 * Opens and closes the lanes that show a track's takes, within the same list of open lanes that
 * automation uses. Take lanes are told apart by the TAKE_LANE prefix, and no separate flag is
 * kept: takes count as shown when one such lane is open.
 */
import type { AudioClipRow, Take } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { setOpenLanes, TAKE_LANE, useAutomationLanes } from '../../state/index.ts';

export const takeName = ({ name, id }: Take): string => name ?? id;

export const clipsWithTakes = ({ mirror }: ProjectClient, trackId: string): AudioClipRow[] =>
  mirror.list('audioClips').filter((clip) => clip.trackId === trackId && (clip.takes?.length ?? 0) > 1);

/** The lanes of a track's takes: those of one name share one. */
function takeLanes(project: ProjectClient, trackId: string): string[] {
  const names = clipsWithTakes(project, trackId).flatMap(({ takes = [] }) => takes.map(takeName));
  // Two clips with takes "1", "2" and "2", "3" give three lanes, in order of first appearance.
  return [...new Set(names)].map((name) => `${TAKE_LANE}${name}`);
}

const openOf = (trackId: string) => useAutomationLanes.getState().open[trackId] ?? [];
const isTake = (lane: string) => lane.startsWith(TAKE_LANE);
export const takesShown = (trackId: string): boolean => openOf(trackId).some(isTake);

const show = (project: ProjectClient, trackId: string, on: boolean) => {
  // Lanes without the prefix survive both opening and closing; takes go in front of them.
  const others = openOf(trackId).filter((lane) => !isTake(lane));
  setOpenLanes(trackId, [...(on ? takeLanes(project, trackId) : []), ...others]);
};

export const toggleTakes = (project: ProjectClient, trackId: string): void =>
  show(project, trackId, !takesShown(trackId));

/** Where takes show already, a new one joins them. */
export function showNewTakes(project: ProjectClient): void {
  // Passing true rebuilds the lanes from the present takes instead of toggling; tracks with closed
  // takes stay closed.
  for (const id of project.mirror.trackOrder()) if (takesShown(id)) show(project, id, true);
}
