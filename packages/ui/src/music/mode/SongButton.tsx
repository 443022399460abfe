/*
 * Draws a button labelled with a song's title that switches to music mode and opens the song. One
 * navigation object, made when the module loads, ties the session store to the shared record of
 * missing songs, and that record disables the button.
 */
import { tx } from '@lumivane/core/i18n';
import { Music } from 'lucide-react';
import { useSyncExternalStore } from 'react';
import { switchMode } from '../../frame/app/index.ts';
import { openMusicProject, useMusicSession } from '../session/index.ts';
import { projectNavigation } from './navigation.ts';

const navigation = projectNavigation({
  current: () => useMusicSession.getState().entry,
  open: openMusicProject,
  failed: () => useMusicSession.getState().error !== null,
  subscribe: useMusicSession.subscribe,
});

/** Leads from a conversation to the song that it is about. */
export function SongButton({ path }: { path: string }) {
  // The snapshot is a boolean, so news about other songs doesn't draw this button again.
  const exists = useSyncExternalStore(navigation.subscribe, () => navigation.exists(path));
  const title = navigation.titleOf(path);
  return (
    <button
      type="button"
      className="btn s sm"
      disabled={!exists}
      title={exists ? tx('打开歌曲「{title}」', { title }) : tx('歌曲不见了')}
      onClick={() => {
        switchMode('music');
        void navigation.go(path);
      }}
    >
      <Music size={14} aria-hidden />
      {title}
    </button>
  );
}
