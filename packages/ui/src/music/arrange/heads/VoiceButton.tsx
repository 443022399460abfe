import { tx } from '@lumivane/core/i18n';
import type { TrackRow } from '@lumivane/core/music';
import { missingCapability } from '../../session/index.ts';
import { showPanel } from '../../state/index.ts';

/** Who sings a track. The way to a better voice than the engine's own leads through the library. */
export function VoiceButton({ track }: { track: TrackRow }) {
  const missing = missingCapability('singing');
  if (missing)
    return (
      <span className="mu-th-sound" title={missing}>
        {tx('人声 · 没有声音')}
      </span>
    );
  return (
    <button
      type="button"
      className="mu-th-sound"
      title={tx('换歌手：资源库的“歌手”里有录下来的声音，比引擎自带的简单歌声更像真人')}
      onPointerDown={(event) => event.stopPropagation()}
      onClick={() => showPanel('library')}
    >
      {track.vocal?.voicebank ? tx('人声') : tx('人声 · 简单歌声')}
    </button>
  );
}
