/*
 * Shows the engine's failure with its status message, if there is one, and a button to try again.
 * Laid over an open song it also offers to close that song, which would make no sense on the empty
 * screen.
 */
import { tx } from '@lumivane/core/i18n';
import { TriangleAlert } from 'lucide-react';
import { useAppStore } from '../../frame/app/index.ts';
import { closeMusicProject, reportMusicError, useMusicSession } from '../session/index.ts';

/** Says why there is no engine, in place of everything or over the open song. */
export function EngineFailure({ over = false }: { over?: boolean }) {
  const message = useMusicSession((session) => session.status?.message);
  // Without a platform or its music part this does nothing. A failed retry is reported instead of
  // becoming an unhandled rejection.
  const retry = () => useAppStore.getState().platform?.music?.retry().catch(reportMusicError);
  return (
    <div className={over ? 'mu-failure over' : 'mu-body mu-empty mu-failure'} role="alert">
      <TriangleAlert size={28} strokeWidth={1.4} aria-hidden />
      <strong>{tx('音乐引擎起不来了')}</strong>
      {message && <p>{message}</p>}
      <button type="button" className="btn p" onClick={() => void retry()}>
        {tx('重试')}
      </button>
      {over && (
        <button type="button" className="btn s" onClick={() => void closeMusicProject()}>
          {tx('关闭工程')}
        </button>
      )}
    </div>
  );
}
