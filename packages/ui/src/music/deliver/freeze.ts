/*
 * Freezes, unfreezes or commits a track through a project tool, and supplies the track menu with
 * the matching items. freezeItems reads the track's state and offers actions that call
 * freezeTrack. That function marks the track busy in the mixer store and publishes progress and a
 * cancel function in useFreezing. The busy marks are kept per track, whereas useFreezing describes
 * one run at a time.
 */
import { tx } from '@lumivane/core/i18n';
import { PROJECT_ROW, type TrackRow } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { create } from 'zustand';
import { useAppStore } from '../../frame/app/index.ts';
import type { MenuItem } from '../../kit/controls/index.ts';
import { canEditProject, missingCapability, runProjectTool } from '../session/index.ts';
import { useMixerView } from '../state/index.ts';

export type FreezeAction = 'freeze' | 'unfreeze' | 'commit';

/** The freezing that runs, for whoever wants to see or end it. */
export const useFreezing = create<{ trackId: string | null; fraction: number; cancel: () => void }>()(() => ({
  trackId: null,
  fraction: 0,
  cancel: () => {},
}));

/**
 * An idle track loses its key instead of getting false, so the map holds only tracks with a run in
 * progress.
 */
const setBusy = (trackId: string, isBusy: boolean) =>
  useMixerView.setState(({ busy: { [trackId]: _, ...others } }) => ({
    busy: isBusy ? { ...others, [trackId]: true } : others,
  }));

/** Plays a track from a rendered file, takes that back, or makes it a recording. */
export async function freezeTrack(trackId: string, action: FreezeAction): Promise<void> {
  // This check and the mark after it run before the first await, so a second click on the same
  // track finds it busy and returns.
  if (useMixerView.getState().busy[trackId]) return;
  setBusy(trackId, true);
  const controller = new AbortController();
  useFreezing.setState({ trackId, fraction: 0, cancel: () => controller.abort() });
  // Runs on different tracks can overlap, and the latest takes over the shared display. An earlier
  // one must then neither write its fraction nor clear the display when it ends.
  const isShown = () => useFreezing.getState().trackId === trackId;
  try {
    const reply = await runProjectTool(
      'tessik_freeze_track',
      { trackId, action },
      {
        signal: controller.signal,
        onProgress: ({ fraction }) => isShown() && useFreezing.setState({ fraction }),
      },
    );
    const given = action === 'commit' && Array.isArray(reply?.notCarried) ? reply.notCarried : [];
    // The reply is untyped here, so entries that are not strings, or are empty, are dropped before
    // joining.
    const lost = given.filter((one): one is string => typeof one === 'string' && one !== '');
    const note = typeof reply?.note === 'string' ? reply.note : '';
    if (lost.length > 0) useAppStore.getState().showToast(note + lost.join(tx('；')));
  } finally {
    // In the finally block, this also runs after a failure or a cancel; otherwise the track would
    // stay busy and its menu items disabled.
    setBusy(trackId, false);
    if (isShown()) useFreezing.setState({ trackId: null });
  }
}

export function freezeItems(project: ProjectClient, { id, kind }: TrackRow): MenuItem[] {
  if (missingCapability('freeze')) return [];
  const frozen = project.mirror.getRow('project', PROJECT_ROW)?.mixer?.strips?.[id]?.frozen === true;
  const disabled = !canEditProject() || useMixerView.getState().busy[id] === true;
  const item = (action: FreezeAction, label: string): MenuItem => ({
    id: action,
    label,
    disabled,
    run: () => void freezeTrack(id, action),
  });
  const toggle = frozen ? item('unfreeze', tx('解冻轨道')) : item('freeze', tx('冻结轨道'));
  // An audio track gets only the toggle, without the item that makes it a recording.
  return kind === 'audio' ? [toggle] : [toggle, item('commit', tx('变成录音'))];
}
