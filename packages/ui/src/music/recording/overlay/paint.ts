/*
 * Paints the punch range, then for each recording track a framed block with its waveform, all from
 * the stores and `liveRecording` at the moment of painting. Ticks become pixels through the view's
 * zoom and origin.
 */
import type { CanvasPainter } from '../../canvas/index.ts';
import { rowTop, useArrangeView, useRecording, useRowLayout } from '../../state/index.ts';
import { liveRecording } from '../live.ts';
import type { RecordingPalette } from './palette.ts';

const INSET = 3;

export const isRecordingBlank = (): boolean =>
  liveRecording.session === null && useRecording.getState().settings.punch !== 'range';

/** The recording under way on its tracks, and the stretch that is to be recorded. */
export function paintRecording({ context, width, height }: CanvasPainter, pal: RecordingPalette): void {
  const { pxPerTick, originTick, scrollY } = useArrangeView.getState();
  const layout = useRowLayout.getState();
  const { settings } = useRecording.getState();
  const xOf = (tick: number) => (tick - originTick) * pxPerTick;
  context.clearRect(0, 0, width, height);
  if (settings.punch === 'range' && settings.punchRange) {
    const [from, to] = settings.punchRange.map(xOf);
    context.fillStyle = pal.punchFill;
    context.fillRect(from, 0, to - from, height);
  }
  const { session } = liveRecording;
  // During count-in the punch range is visible, but no block yet.
  if (!session || useRecording.getState().phase === 'count_in') return;
  const left = xOf(session.startTick);
  const right = xOf(session.headTick);
  for (const { trackId, env } of session.tracks.values()) {
    const row = layout.order.indexOf(trackId);
    // A track without a row in the layout is skipped, as is a block that has no width yet.
    if (row < 0 || right <= left) continue;
    const top = rowTop(layout, row) - scrollY + INSET;
    const tall = layout.rowH - 2 * INSET;
    context.fillStyle = pal.recFill;
    context.fillRect(left, top, right - left, tall);
    context.strokeStyle = pal.recEdge;
    context.strokeRect(left + 0.5, top + 0.5, Math.max(0, right - left - 1), tall - 1);
    context.fillStyle = pal.wave;
    // `env` holds tick and peak by turns, hence steps of two. Each bar reaches to the next tick,
    // the last to the playhead. In a block 40 px tall a peak of 0.5 gives `half` = 0.5 * 34 / 2 =
    // 8.5, so 17 px around the middle.
    for (let at = 0; at < env.length; at += 2) {
      const x = Math.round(xOf(env[at]));
      const next = Math.round(at + 2 < env.length ? xOf(env[at + 2]) : right);
      const half = Math.max(0.5, (Math.min(1, env[at + 1]) * (tall - 6)) / 2);
      if (next >= 0 && x <= width) context.fillRect(x, top + tall / 2 - half, Math.max(1, next - x), 2 * half);
    }
  }
}
