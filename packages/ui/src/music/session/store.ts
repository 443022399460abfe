import type { MusicProjectEntry, MusicStatus } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { REFUSALS } from '@lumivane/core/music';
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

/** Asked when the user begins an edit: where a recording can't be changed, it says so. */
export function mayEditProject(): boolean {
  if (isMusicReadOnly()) useAppStore.getState().showToast(readOnlyText());
  return canEditProject();
}

/** Whether engine tools can run now; not while the engine starts anew. */
export const canRunMusicTools = (): boolean => canEditProject() && useMusicSession.getState().conn === 'ready';

const readOnlyText = () => tx('这是录好的示例，能播放和查看，不能修改');

/** What is said in the interface's language, where the engine has only two. */
const ERROR_TEXTS: Record<string, () => string> = {
  [REFUSALS.diskFull]: () => tx('磁盘满了，请腾出一些空间'),
  'fixture.read_only': readOnlyText,
  'fixture.unsupported': () => tx('录这个示例时没有做过这一步'),
};

export const musicErrorText = (error: unknown): string =>
  ERROR_TEXTS[(error as { code?: string } | null)?.code ?? '']?.() ?? cleanErrorText(error);

export const reportMusicError = (error: unknown): void => useAppStore.getState().showToast(musicErrorText(error));
