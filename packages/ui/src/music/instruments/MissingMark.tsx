import './instruments.css';
import { tx } from '@lumivane/core/i18n';
import type { TrackRow } from '@lumivane/core/music';
import { TriangleAlert } from 'lucide-react';
import { showPanelPage } from '../state/index.ts';
import { useInstrumentBrowser } from './browser.ts';

/** In the head of a track whose sound is not on this computer; leads to the library, which can bring it back. */
export function MissingMark({ track }: { track: TrackRow }) {
  const names = useInstrumentBrowser(({ missingByTrack }) => missingByTrack[track.id]);
  if (!names) return null;
  const label = tx('这条轨缺 {names}', { names });
  return (
    <button
      type="button"
      className="mu-lib-gone"
      title={label}
      aria-label={label}
      onClick={() => showPanelPage('library', 'library')}
    >
      <TriangleAlert size={12} aria-hidden />
    </button>
  );
}
