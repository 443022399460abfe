/*
 * Turns times and pitches of a recorded voice into places on the canvas, and back. Seconds of
 * sound become song ticks through a SoundClock, ticks become x through the timeline view, and
 * cents become y through PitchRows. blobBox chains these steps for one note, and painting, hit
 * testing and box selection all go through it, so what is seen and what is hit agree. Notes
 * without a centre pitch get a place in a strip at the bottom. No state is kept here: callers hand
 * in a BlobScene.
 */
import {
  type AudioClipRow,
  type BarMap,
  buildBarMap,
  DEFAULT_PPQ,
  type ProjectRow,
  secondsAt,
  type TimelineView,
  tempoSegments,
  tickAtSeconds,
} from '@lumivane/core/music';
import { type BlobView, clamp, KEYS, type SungBlob } from '../state/index.ts';

/** Ticks of the song, and seconds of the analysed sound. */
export interface SoundClock {
  map: BarMap;
  tickOf(second: number): number;
  secondOf(tick: number): number;
}

export function soundClock(row: ProjectRow | undefined, clip: AudioClipRow | null): SoundClock {
  const timeline = row?.timelineMap ?? { totalBars: 1, meterChanges: [], tempoAutomation: [] };
  // `||` rather than `??`, so that a ppq of 0 falls back to the default as well.
  const ppq = row?.metadata.ppq || DEFAULT_PPQ;
  const map = buildBarMap(timeline, ppq);
  const { startTick = 0, loopMode } = clip ?? {};
  // Sound that follows the tempo has a fixed number of ticks per second, set by its own tempo: 120
  // BPM at 960 ppq gives 120 / 60 * 960 = 1920.
  if (loopMode?.followTempo) {
    const perSecond = (loopMode.sourceBpm / 60) * ppq;
    return {
      map,
      tickOf: (second) => startTick + second * perSecond,
      secondOf: (tick) => (tick - startTick) / perSecond,
    };
  }
  const segments = tempoSegments(timeline, map);
  // Offsets are added in seconds before the conversion to ticks, so tempo changes after the clip's
  // start are counted.
  const start = secondsAt(segments, startTick, ppq);
  return {
    map,
    tickOf: (second) => tickAtSeconds(segments, start + second, ppq),
    secondOf: (tick) => secondsAt(segments, tick, ppq) - start,
  };
}

export interface PitchRows {
  keyH: number;
  scrollY: number;
}

/**
 * Gives the middle of a pitch's row: with keyH 10 and scrollY 0, 6000 cents lie at (127 - 60 +
 * 0.5) * 10 = 675, in the row from 670 to 680.
 */
export const yOfCents = ({ keyH, scrollY }: PitchRows, cents: number): number =>
  (127 - cents / 100 + 0.5) * keyH - scrollY;
export const centsAtY = ({ keyH, scrollY }: PitchRows, y: number): number => (127.5 - (y + scrollY) / keyH) * 100;

export const PITCHES = 128;
/** Below the pitches: what has none. */
export const STRIP_HEIGHT = 20;
const SHORTEST_SPAN = 480;

export interface BlobScene {
  view: TimelineView;
  rows: PitchRows;
  height: number;
  clock: SoundClock;
  blobs: readonly SungBlob[];
  /** In cents, of what has a pitch. */
  centers: ReadonlyMap<string, number>;
  /** Notes that show moved. */
  moved: { ids: ReadonlySet<string>; cents: number } | null;
}

export interface Box {
  x: number;
  y: number;
  w: number;
  h: number;
}

const xAt = ({ originTick, pxPerTick }: TimelineView, tick: number) => (tick - originTick) * pxPerTick;

export function blobBox({ view, rows, height, clock, centers, moved }: BlobScene, { id, t0, t1 }: SungBlob): Box {
  const x = xAt(view, clock.tickOf(t0));
  // At least 2 pixels, so that short notes stay visible when zoomed far out.
  const w = Math.max(2, xAt(view, clock.tickOf(t1)) - x);
  const center = centers.get(id);
  if (center === undefined) return { x, y: height - STRIP_HEIGHT + 4, w, h: STRIP_HEIGHT - 8 };
  const shift = moved?.ids.has(id) ? moved.cents : 0;
  return { x, y: yOfCents(rows, center + shift) - rows.keyH / 2, w, h: rows.keyH };
}

/** The topmost one under a point; thin notes can be hit a little beside. */
export function blobAt(scene: BlobScene, x: number, y: number): SungBlob | undefined {
  // Notes are painted in list order, so the last match lies on top.
  return scene.blobs.findLast((blob) => {
    const box = blobBox(scene, blob);
    // Widens the target to 6 pixels: a box 2 wide gains 2 on each side, one of 6 or more gains
    // nothing.
    const reach = Math.max(0, (6 - box.w) / 2);
    return x >= box.x - reach && x <= box.x + box.w + reach && y >= box.y && y <= box.y + box.h;
  });
}

export function blobsWithin(scene: BlobScene, x0: number, y0: number, x1: number, y1: number): string[] {
  const left = Math.min(x0, x1);
  const right = Math.max(x0, x1);
  const top = Math.min(y0, y1);
  const bottom = Math.max(y0, y1);
  return scene.blobs.flatMap((blob) => {
    const { x, y, w, h } = blobBox(scene, blob);
    // Overlap is enough, touching edges included; a note needn't lie wholly inside.
    return x <= right && x + w >= left && y <= bottom && y + h >= top ? [blob.id] : [];
  });
}

/** The zoom and place at which all notes can be seen. */
export function fitBlobs(
  { blobs, lengthSeconds }: Pick<BlobView, 'blobs' | 'lengthSeconds'>,
  clock: SoundClock,
  { width, height }: { width: number; height: number },
  zoom: { min: number; max: number },
) {
  const first = clock.tickOf(blobs[0]?.t0 ?? 0);
  // Takes the end of the last note, so the list must be in order of time.
  const span = Math.max(SHORTEST_SPAN, clock.tickOf(blobs.at(-1)?.t1 ?? lengthSeconds) - first);
  const centers = blobs.flatMap(({ center }) => center ?? []).sort((a, b) => a - b);
  // The median, so a few stray notes don't pull the view away; 6000 cents when nothing has a
  // pitch.
  const middle = centers[centers.length >> 1] ?? 6000;
  const lowest = centers[0] ?? middle - 600;
  const highest = centers.at(-1) ?? middle + 600;
  const free = height - STRIP_HEIGHT;
  // The range in semitones plus 4 spare rows: 5800 to 6700 cents make 13 rows, and 276 free pixels
  // give (276 - 16) / 13 = 20 before clamping.
  const keyH = clamp((free - 16) / Math.max(6, (highest - lowest) / 100 + 4), KEYS.min + 4, KEYS.max);
  return {
    pxPerTick: clamp((width * 0.9) / span, zoom.min, zoom.max),
    originTick: Math.max(0, first - span * 0.05),
    keyH,
    scrollY: Math.max(0, (127.5 - middle / 100) * keyH - free / 2),
  };
}

interface Pen {
  moveTo(x: number, y: number): void;
  lineTo(x: number, y: number): void;
}

/** Draws the visible stretch of a measured pitch, with a gap wherever nothing is sung. */
export function traceCurve(
  pen: Pen,
  series: readonly number[],
  step: number,
  { view, rows, clock, blobs, moved }: BlobScene,
): void {
  const { originTick, pxPerTick, width } = view;
  const indexAt = (x: number) => clock.secondOf(originTick + x / pxPerTick) / step;
  // One sample beyond the edge, so that the line runs off the canvas instead of starting inside
  // it.
  const first = clamp(Math.floor(indexAt(0)) - 1, 0, series.length);
  const last = clamp(Math.ceil(indexAt(width)) + 1, 0, series.length - 1);
  // Thins out dense curves: 6000 samples across 1000 pixels give a stride of 4.
  const stride = Math.max(1, Math.floor((last - first) / (1.5 * width)));
  const lifted = moved ? blobs.filter(({ id }) => moved.ids.has(id)) : [];
  let isDown = false;
  for (let index = first; index <= last; index += stride) {
    const cents = series[index];
    if (!Number.isFinite(cents)) {
      isDown = false;
      continue;
    }
    const second = index * step;
    // t1 is excluded, so a sample on the border of two notes belongs to the later one.
    const isMoved = lifted.some(({ t0, t1 }) => second >= t0 && second < t1);
    const y = yOfCents(rows, cents + (isMoved && moved ? moved.cents : 0));
    const x = xAt(view, clock.tickOf(second));
    if (isDown) pen.lineTo(x, y);
    else pen.moveTo(x, y);
    isDown = true;
  }
}
