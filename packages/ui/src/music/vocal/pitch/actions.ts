import { tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { create } from 'zustand';
import { useAppStore } from '../../../frame/app/index.ts';
import { rollController } from '../../roll/current.ts';
import { capability, runProjectTool } from '../../session/index.ts';
import { useVocalEditor } from '../../state/index.ts';
import { pitchPoints } from './points.ts';
import { insideNotes } from './score.ts';

/** The engine writes or clears absolute pitch; null when it doesn't. */
export const usePitchBake = create<{ cancel: (() => void) | null; progress: number }>()(() => ({
  cancel: null,
  progress: 0,
}));

async function bake(args: Record<string, unknown>): Promise<void> {
  const controller = new AbortController();
  const { signal } = controller;
  usePitchBake.setState({ cancel: () => controller.abort(), progress: 0 });
  const result = await runProjectTool('tessik_bake_pitch', args, {
    signal,
    onProgress: ({ fraction }) => usePitchBake.setState({ progress: fraction }),
  });
  usePitchBake.setState({ cancel: null });
  const issues = Array.isArray(result?.issues) ? result.issues : [];
  const [message] = issues.flatMap((issue) => issue?.message ?? []);
  if (message) useAppStore.getState().showToast(String(message));
}

/** The chosen points, and those within the notes that are selected in the roll. */
function chosen(project: Pick<ProjectClient, 'mirror'>) {
  const roll = rollController();
  if (!roll?.isVocal) return null;
  const points = pitchPoints(project, roll.trackId);
  const noteIds = roll.selected();
  const inside = insideNotes(roll.cols, noteIds);
  const { pitchSel } = useVocalEditor.getState();
  return { trackId: roll.trackId, points, noteIds, inside, pitchSel, ...points.split() };
}

/** Evens out the selected points, or without any those of the selected notes. Tells whether anything was done. */
export function smoothPitchPoints(project: Pick<ProjectClient, 'mirror'>): boolean {
  const found = chosen(project);
  if (!found) return false;
  const { points, inside, pitchSel } = found;
  const ofNotes = () => new Set(points.all().flatMap(({ id, tick }) => (inside(tick) ? id : [])));
  return points.smooth(pitchSel.size > 0 ? pitchSel : ofNotes());
}

/** Takes away the selected points and those of the selected notes. Tells whether anything was done. */
export function clearPitchPoints(project: Pick<ProjectClient, 'mirror'>): boolean {
  const found = chosen(project);
  if (!found) return false;
  const { trackId, points, noteIds, inside, pitchSel, relative, absolute } = found;
  const fixed = absolute.filter(({ tick }) => inside(tick)).map(({ id }) => id);
  const ids = new Set([...pitchSel, ...relative.flatMap(({ id, tick }) => (inside(tick) ? id : []))]);
  const deletePointIds = points.all().flatMap(({ id }) => (ids.has(id) ? id : []));
  if (fixed.length > 0 && capability('pitchCurve')) {
    const withPoints = deletePointIds.length > 0 && { deletePointIds };
    void bake({ trackId, noteIds, clear: true, ...withPoints });
  } else if (fixed.length + deletePointIds.length > 0) points.remove([...fixed, ...deletePointIds], tx('清除音高'));
  else return false;
  useVocalEditor.setState({ pitchSel: new Set() });
  return true;
}

/** Writes what the singer would do over the selected notes as points, to go on from there. */
export function bakeModelCurve(): void {
  const roll = rollController();
  if (roll) void bake({ trackId: roll.trackId, noteIds: roll.selected() });
}
