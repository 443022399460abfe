/*
 * Draws the button that starts or stops the preview of one library instrument. The browser store
 * holds a single audition, and the button shows its state when pack and entry both match, or else
 * idle.
 */
import { tx } from '@lumivane/core/i18n';
import type { LibraryInstrument } from '@lumivane/core/music';
import { LoaderCircle, Play, Square } from 'lucide-react';
import { unusable } from './assign.ts';
import { toggleAudition } from './audition.ts';
import { useInstrumentBrowser } from './browser.ts';

const ICONS = { idle: Play, rendering: LoaderCircle, playing: Square };

export function AuditionButton({ instrument }: { instrument: LibraryInstrument }) {
  const { pack, entry, preview, installed } = instrument;
  const state = useInstrumentBrowser(({ auditioning }) =>
    auditioning?.pack === pack && auditioning.entry === entry ? auditioning.state : 'idle',
  );
  // Just an installed instrument without a preview loses the button; one that isn't installed
  // keeps it.
  if (installed && !preview.available) return null;
  const Icon = ICONS[state];
  // A reason here disables the button and replaces its tooltip, while null leaves it usable.
  const why = unusable(instrument);
  return (
    <button
      type="button"
      className={state === 'idle' ? 'mu-lib-play' : 'mu-lib-play on'}
      data-state={state}
      title={why ?? tx('试听')}
      aria-label={tx('试听')}
      disabled={why !== null}
      tabIndex={-1}
      onPointerDown={(event) => event.stopPropagation()}
      onDoubleClick={(event) => event.stopPropagation()}
      onClick={() => void toggleAudition(instrument)}
    >
      <Icon size={13} fill={state === 'rendering' ? 'none' : 'currentColor'} aria-hidden />
    </button>
  );
}
