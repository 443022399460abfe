/*
 * Lays a canvas over the lanes for the recording under way, plus a banner for recordings that can
 * be recovered. One effect builds the painter and ties its repainting to palette changes, live
 * reports, settings and the moving playhead; a second passes on the size of the view. The hidden
 * probe elements carry the colours that `recordingPalette` reads.
 */
import { tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { X } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { IconButton } from '../../../kit/controls/index.ts';
import { type CanvasPainter, createPainter, createPaletteSource, musicFrames } from '../../canvas/index.ts';
import { useArrangeView, useRecording } from '../../state/index.ts';
import { liveRecording, onLiveRecording } from '../live.ts';
import { recoverRecordings } from '../recorder.ts';
import { isRecordingBlank, paintRecording } from './paint.ts';
import { RECORDING_PROBES, recordingPalette } from './palette.ts';

/** Offers recordings that the song never got. */
function RecoveryBanner() {
  // Closing the banner just clears `recover` in the store; it doesn't call for a recovery.
  const recover = useRecording((recording) => recording.recover);
  const [busy, setBusy] = useState(false);
  if (!recover) return null;
  return (
    <div className="mu-recover" role="status" onPointerDown={(event) => event.stopPropagation()}>
      {tx('找到 {n} 段没保存的录音', { n: recover.count })}
      <button
        type="button"
        className="btn s p mu-recover-go"
        disabled={busy}
        onClick={() => {
          // Disables the button until the recovery ends, well or badly, so a second click can't
          // start another.
          setBusy(true);
          void recoverRecordings().finally(() => setBusy(false));
        }}
      >
        {tx('恢复⟨录音⟩')}
      </button>
      <IconButton label={tx('关闭')} onClick={() => useRecording.setState({ recover: null })}>
        <X size={14} aria-hidden />
      </IconButton>
    </div>
  );
}

/** Over the lanes: what is being recorded, as it comes in. */
export function RecordingOverlay({ project }: { project: ProjectClient }) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const painter = useRef<CanvasPainter | null>(null);
  const width = useArrangeView((view) => view.width);
  const height = useArrangeView((view) => view.height);
  useEffect(() => {
    const element = canvas.current;
    // Both the palette source and the probe lookup work from this ancestor, so nothing is painted
    // outside an arrangement.
    const root = element?.closest<HTMLElement>('.mu-arr');
    if (!element || !root) return;
    const source = createPaletteSource(root);
    // The paint callback reads this variable anew each time, so a change of theme needs a new
    // value and a repaint, not a new painter.
    let colors = recordingPalette(root);
    const own = createPainter(element, 'arrange', (painting) => paintRecording(painting, colors), isRecordingBlank);
    painter.current = own;
    const ends = [
      source.subscribe(() => {
        colors = recordingPalette(root);
        own.invalidate();
      }),
      onLiveRecording(own.invalidate),
      useRecording.subscribe((now, before) => now.settings !== before.settings && own.invalidate()),
      musicFrames.onFrame(() => {
        const { session } = liveRecording;
        const { tick } = project.playhead.read();
        // Repaints only when the playhead has moved on during a recording. The drawn head never
        // goes back here, so an unchanged or earlier tick costs nothing.
        if (!session || useRecording.getState().phase !== 'recording' || tick <= session.headTick) return;
        session.headTick = tick;
        own.invalidate();
      }),
    ];
    // The subscriptions end first, so none of them can call the painter after it is disposed.
    return () => {
      for (const end of ends) end();
      own.dispose();
      source.dispose();
    };
  }, [project]);
  // Effects run in order, so on mounting the painter above is already there to take the first
  // size.
  useEffect(() => painter.current?.resize(width, height), [width, height]);
  return (
    <>
      <div className="mu-probes" aria-hidden>
        {RECORDING_PROBES.map((name) => (
          <i key={name} className={`mu-rpb-${name}`} />
        ))}
      </div>
      <canvas ref={canvas} className="mu-cv mu-cv-rec" aria-hidden />
      <RecoveryBanner />
    </>
  );
}
