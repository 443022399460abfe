import { tx } from '@lumivane/core/i18n';
import type { AudioClipRow } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useMemo } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { useTable } from '../mirror/index.ts';
import { useArrangeView } from '../state/index.ts';
import { type ClipGeometry, samplerClipGeometry } from './waveform.ts';

/** The selected recording, and how it is drawn. */
export function useSelectedSound(project: ProjectClient): { clip: AudioClipRow; geometry: ClipGeometry } | null {
  const selected = useArrangeView((view) => view.selClips);
  const clip = useTable(project.mirror, 'audioClips').find(({ id }) => selected.has(id));
  const [row] = useTable(project.mirror, 'project');
  // biome-ignore lint/correctness/useExhaustiveDependencies: the song's tempo is read from its row
  return useMemo(() => (clip ? { clip, geometry: samplerClipGeometry(project, clip) } : null), [project, clip, row]);
}

/** Selects the track that has just got its instrument, so that it can be played. */
export async function showNewInstrument(project: ProjectClient, trackId: string): Promise<void> {
  for (let tries = 0; tries < 50 && !project.mirror.has('tracks', trackId); tries++)
    await new Promise((resolve) => setTimeout(resolve, 20));
  const track = project.mirror.getRow('tracks', trackId);
  if (!track) return;
  useArrangeView.setState({ selTrack: trackId });
  useAppStore.getState().showToast(tx('乐器在轨道「{name}」上，可以用琴键弹了', { name: track.name }));
}
