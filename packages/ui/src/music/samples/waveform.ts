/*
 * Works out how a clip's waveform maps to its source, and paints peaks on a canvas.
 * samplerClipGeometry turns sample counts into source seconds and into a length in song samples,
 * which differ when the rates or tempos differ. blankCanvas hands out a context that is measured
 * in page pixels, and drawPeakBars fills it with one bar for each visible bin.
 */
import {
  type AudioClipRow,
  buildBarMap,
  buildTimeMap,
  DEFAULT_SAMPLE_RATE,
  PROJECT_ROW,
  sampleOfTick,
} from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { canvasDensity } from '../canvas/index.ts';

export interface ClipGeometry {
  clipId: string;
  trackId: string;
  /** Seconds of the source. */
  start: number;
  end: number;
  srcRate: number;
  /** How long the clip's waveform is, in samples of the song. */
  peakLen: number;
  loop: boolean;
  /** Where in the waveform a second of the source lies. */
  toPeak(second: number): number;
}

export function samplerClipGeometry({ mirror }: Pick<ProjectClient, 'mirror'>, clip: AudioClipRow): ClipGeometry {
  // A rate of 0 falls back too, so the divisions below stay finite.
  const srcRate = clip.source.sampleRate || DEFAULT_SAMPLE_RATE;
  const start = clip.offsetSamples / srcRate;
  const end = (clip.offsetSamples + clip.lengthSamples) / srcRate;
  const row = mirror.getRow('project', PROJECT_ROW);
  const sampleRate = row?.metadata.sampleRate || DEFAULT_SAMPLE_RATE;
  // 88200 samples at 44100 Hz last 2 s, which is 96000 samples in a song at 48000 Hz.
  let peakLen = (clip.lengthSamples * sampleRate) / srcRate;
  const { loopMode, startTick } = clip;
  if (loopMode && loopMode.followTempo !== false && row) {
    const { ppq } = row.metadata;
    const time = buildTimeMap(row.timelineMap, buildBarMap(row.timelineMap, ppq), sampleRate);
    // The source's own tempo gives its beats: 2 s at 120 BPM are 4 beats, or 1920 ticks at 480
    // ppq. The song's time map then says how long those ticks last, tempo changes inside the clip
    // included.
    const endTick = startTick + (((end - start) * loopMode.sourceBpm) / 60) * ppq;
    peakLen = sampleOfTick(time, endTick) - sampleOfTick(time, startTick);
  }
  return {
    clipId: clip.id,
    trackId: clip.trackId,
    start,
    end,
    srcRate,
    peakLen,
    loop: loopMode !== undefined,
    toPeak: (second) => ((second - start) / Math.max(end - start, 1e-9)) * peakLen,
  };
}

/**
 * The data holds a low and a high value for each bin; start counts in the same samples as the
 * window that drawPeakBars gets.
 */
interface PeakTile {
  start: number;
  samplesPerBin: number;
  data: ArrayLike<number>;
}

/** The canvas at its size on the page, filled with one colour; nothing while it has none. */
export function blankCanvas(canvas: HTMLCanvasElement, color: string) {
  const { clientWidth: width, clientHeight: height } = canvas;
  if (width === 0 || height === 0) return undefined;
  const density = canvasDensity();
  // Setting the size also resets the context, so scaling has to come after it and doesn't add up
  // over repeated calls.
  canvas.width = Math.round(width * density);
  canvas.height = Math.round(height * density);
  const context = canvas.getContext('2d')!;
  context.scale(density, density);
  context.fillStyle = color;
  context.fillRect(0, 0, width, height);
  return { context, width, height };
}

/** Tells how many bars it has drawn. */
export function drawPeakBars(
  context: Pick<CanvasRenderingContext2D, 'fillRect' | 'fillStyle'>,
  tiles: readonly PeakTile[],
  first: number,
  last: number,
  left: number,
  top: number,
  width: number,
  height: number,
  color: string,
): number {
  const samplesPerPixel = (last - first) / Math.max(1, width);
  const middle = top + height / 2;
  context.fillStyle = color;
  let drawn = 0;
  for (const { start, samplesPerBin, data } of tiles) {
    for (let bin = 0; bin * 2 + 1 < data.length; bin++) {
      const from = start + bin * samplesPerBin;
      // Bins that only touch the window are still drawn, so a bar may begin a little left of the
      // area.
      if (from + samplesPerBin < first || from > last) continue;
      // Brings 16-bit values to -1..1. At a height of 100, a low of -16384 and a high of 16384
      // give a bar 50 high that starts 25 below the top.
      const low = data[bin * 2] / 32768;
      const high = data[bin * 2 + 1] / 32768;
      const x = left + (from - first) / samplesPerPixel;
      context.fillRect(
        x,
        middle - (high * height) / 2,
        Math.max(1, samplesPerBin / samplesPerPixel),
        Math.max(1, ((high - low) * height) / 2),
      );
      drawn++;
    }
  }
  return drawn;
}
