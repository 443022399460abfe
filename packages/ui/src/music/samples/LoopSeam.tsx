/*
 * Draws two short pieces of a recording side by side, the one before the loop's end on the left
 * and the one from its start on the right. Both have the same length and scale, so the middle of
 * the canvas looks the way the jump sounds. It is redrawn when the clip's geometry, a loop point
 * or the project's version changes.
 */
import { tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { PaletteProbes } from '../canvas/index.ts';
import { useCanvasRedraw } from './Waveform.tsx';
import { blankCanvas, type ClipGeometry, drawPeakBars } from './waveform.ts';

/** Seconds to either side: enough for a period of a low note. */
const AROUND = 0.012;

interface LoopSeamProps {
  project: ProjectClient;
  geometry: ClipGeometry;
  loopStart: number;
  loopEnd: number;
}

/** The sound right before a loop's end, and what follows it from the loop's start: a leap between them clicks. */
export function LoopSeam({ project, geometry, loopStart, loopEnd }: LoopSeamProps) {
  const { clipId, toPeak } = geometry;
  const { ref } = useCanvasRedraw(
    project,
    (canvas, palette) => {
      const blank = blankCanvas(canvas, palette.bg);
      if (!blank) return;
      const { context, width, height } = blank;
      const half = width / 2;
      const sides = [
        [loopEnd - AROUND, 0],
        [loopStart, half],
      ] as const;
      for (const [from, left] of sides) {
        // Peak positions are fractions, so whole peaks are fetched beyond both ends. If the piece
        // spans 300 peaks on 150 pixels, the last argument is 2 peaks per pixel.
        const first = toPeak(from);
        const last = toPeak(from + AROUND);
        const tiles = project.audioClipPeaks(clipId, Math.floor(first), Math.ceil(last), (last - first) / half);
        context.save();
        context.beginPath();
        context.rect(left, 0, half, height);
        // Bars of the outer peaks may reach past their half, and without the clip they would paint
        // over the other side.
        context.clip();
        drawPeakBars(context, tiles, first, last, left, 2, half, height - 4, palette.slots[0].edge);
        context.restore();
      }
      // Drawn last, so the line at the seam lies over the bars.
      context.fillStyle = palette.accent;
      context.fillRect(Math.round(half), 0, 1, height);
    },
    [geometry, loopStart, loopEnd, project.version],
  );
  return (
    <div className="mu-dl-field">
      <span>{tx('接缝')}</span>
      <div className="mu-seam" title={tx('左边是循环终点之前，右边是循环起点之后：两边接得上，就听不见接缝。')}>
        <canvas ref={ref} role="img" aria-label={tx('接缝')} />
        <PaletteProbes />
      </div>
    </div>
  );
}
