/*
 * Shows a button for each offered way of shaping an instrument's playing, which opens the
 * expression dialog with the track and that shape. The buttons are disabled while the capability
 * is missing or music tools can't run; in the first case the tooltip carries what the hook
 * returned.
 */
import { tx } from '@lumivane/core/i18n';
import type { TrackRow } from '@lumivane/core/music';
import { canRunMusicTools, useMissingCapability } from '../session/index.ts';
import { openMusicDialog } from '../state/index.ts';
import type { ShapeKind } from './shape.ts';

export const SHAPE_LABELS: Record<ShapeKind, () => string> = {
  vibrato: () => tx('揉弦'),
  portamento: () => tx('滑音'),
  legato: () => tx('连奏软化'),
  clear: () => tx('清掉弯音'),
};

/**
 * Clearing has a label above but no button here.
 */
const OFFERED = ['vibrato', 'portamento', 'legato'] as const;

/** The ways into shaping how an instrument is played. */
export function ExpressionSection({ track }: { track: TrackRow }) {
  // Called before the return so that the hook order stays the same for any kind of track.
  const missing = useMissingCapability('expression');
  if (track.kind !== 'instrument') return null;
  return (
    <section className="mu-insp-sec" data-sec="shape">
      <h4>{tx('乐器表情')}</h4>
      <div className="mu-insp-actions">
        {OFFERED.map((kind) => (
          <button
            key={kind}
            type="button"
            className="btn s sm"
            data-act={kind}
            disabled={missing !== null || !canRunMusicTools()}
            title={missing ?? undefined}
            onClick={() => openMusicDialog({ kind: 'expression', trackId: track.id, shape: kind })}
          >
            {SHAPE_LABELS[kind]()}
          </button>
        ))}
      </div>
    </section>
  );
}
