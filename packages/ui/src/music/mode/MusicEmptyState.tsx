/*
 * Shows what music mode offers before a song is open: a failure, a busy placeholder, or the start
 * screen with its buttons and recent songs. The session's connection state picks between them.
 * Once it is ready, one effect warms the canvas from the palette probes and another lists the
 * projects, again after each change.
 */
import type { MusicProjectEntry } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { AudioLines } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { useAppStore, useFilesChanged } from '../../frame/app/index.ts';
import { PaletteProbes, warmCanvas } from '../canvas/index.ts';
import { createMusicProject, isMusicReadOnly, pickMusicProject, useMusicSession } from '../session/index.ts';
import { EngineFailure } from './EngineFailure.tsx';
import { noteProjects } from './navigation.ts';
import { RecentProjects } from './RecentProjects.tsx';

/** Music mode while no song is open. */
export function MusicEmptyState() {
  const platform = useAppStore((app) => app.platform);
  const conn = useMusicSession((session) => session.conn);
  const opening = useMusicSession((session) => session.opening);
  const readOnly = useMusicSession(isMusicReadOnly);
  const [recent, setRecent] = useState<MusicProjectEntry[]>([]);
  // The number itself means nothing; raising it makes the effect below list the projects again.
  const [changes, setChanges] = useState(0);

  const probes = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // The probes are in the page just when the connection is ready, so the effect depends on conn
    // and checks the ref too.
    if (conn === 'ready' && probes.current) warmCanvas(probes.current);
  }, [conn]);

  // A sync brings songs, too.
  useFilesChanged(
    (path) => path.startsWith('.music/'),
    () => setChanges((count) => count + 1),
  );

  // biome-ignore lint/correctness/useExhaustiveDependencies: read again after each of these
  useEffect(() => {
    if (conn !== 'ready' || opening) return;
    // Set by the cleanup, so that a slow answer to an earlier request can't replace a newer list.
    let gone = false;
    platform?.music?.projects.list().then(
      (entries) => {
        if (gone) return;
        // Gets all entries, while the list below leaves out those whose files are missing. A
        // failed listing keeps what was shown before.
        noteProjects(entries);
        setRecent(entries.filter(({ missing }) => !missing));
      },
      () => {},
    );
    return () => {
      gone = true;
    };
  }, [conn, opening, platform, changes]);

  if (conn === 'failed') return <EngineFailure />;
  if (conn !== 'ready') return <div className="mu-body mu-empty" aria-busy />;
  return (
    <div ref={probes} className="mu-body mu-empty">
      <PaletteProbes />
      <AudioLines size={44} strokeWidth={1.2} aria-hidden />
      {readOnly && <p>{tx('这里没有音乐引擎。打开录好的示例，可以播放和查看。')}</p>}
      {!readOnly && (
        <div className="mu-empty-actions">
          <button type="button" className="btn p" onClick={() => void createMusicProject(tx('未命名工程'))}>
            {tx('新建工程')}
          </button>
          <button type="button" className="btn s" onClick={() => void pickMusicProject()}>
            {tx('打开工程…')}
          </button>
        </div>
      )}
      {recent.length > 0 && (
        <RecentProjects entries={recent} readOnly={readOnly} onChanged={() => setChanges((count) => count + 1)} />
      )}
    </div>
  );
}
