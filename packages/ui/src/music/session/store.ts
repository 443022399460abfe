import type { MusicProjectEntry, MusicStatus } from '@lumivane/core/channels';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { create } from 'zustand';
import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';

export interface MusicSession {
  project: ProjectClient | null;
  entry: MusicProjectEntry | null;
  /** What the main process says of the engine. */
  status: MusicStatus | null;
  conn: 'idle' | 'connecting' | 'ready' | 'restarting' | 'failed' | 'closed';
  wasReady: boolean;
  opening: boolean;
  /** Why the last opening failed. */
  error: unknown;
  /** Play was asked for: audio starts (1), or the engine still prepares (2). */
  playPending: 0 | 1 | 2;
  /** Why nothing is heard, when no sound device opens. */
  silent: string | null;
}

export const useMusicSession = create<MusicSession>()(() => ({
  project: null,
  entry: null,
  status: null,
  conn: 'idle',
  wasReady: false,
  opening: false,
  error: null,
  playPending: 0,
  silent: null,
}));

export const currentProject = (): ProjectClient | null => useMusicSession.getState().project;

/** A recorded session plays the engine: nothing can be changed. */
export const isMusicReadOnly = (): boolean => useMusicSession.getState().status?.readOnly === true;

export const canEditProject = (): boolean => currentProject() !== null && !isMusicReadOnly();

/** Whether engine tools can run now; not while the engine starts anew. */
export const canRunMusicTools = (): boolean => canEditProject() && useMusicSession.getState().conn === 'ready';

export function reportMusicError(error: unknown): void {
  useAppStore.getState().showToast(cleanErrorText(error));
}
