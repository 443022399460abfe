/*
 * Holds the onsets found in recordings and draws them over the clips. The module keeps one current
 * Stored value, which setTransientHits and dropChangedHits replace rather than alter, so a reader
 * keeps a consistent set. Hits arrive as a flat list and are turned into sorted parallel arrays
 * per clip, which drawTransients relies on.
 */
import type { TimelineView } from '@lumivane/core/music';
import { lowerBound } from './mini-notes.ts';

/** The onsets of a recording; the lists run alongside, sorted by tick. */
export interface ClipHits {
  ticks: Float64Array;
  strength: Float32Array;
  peak: Float32Array;
}

export interface Hit {
  clipId: string;
  tick: number;
  strength: number;
  peak?: number;
}

interface Stored {
  hits: ReadonlyMap<string, ClipHits>;
  /** What each clip looked like when its onsets were found. */
  signatures: ReadonlyMap<string, string>;
  /** Why a track has none. */
  skipped: ReadonlyMap<string, string>;
}

const NOTHING: Stored = { hits: new Map(), signatures: new Map(), skipped: new Map() };
let stored = NOTHING;

export const transientHits = (): Stored => stored;

export function setTransientHits(
  hits: readonly Hit[],
  signatures: Stored['signatures'] = new Map(),
  skipped: Stored['skipped'] = new Map(),
): void {
  const byClip = new Map<string, Hit[]>();
  for (const hit of hits) {
    const known = byClip.get(hit.clipId);
    if (known) known.push(hit);
    else byClip.set(hit.clipId, [hit]);
  }
  const lists = [...byClip].map(([clip, found]): [string, ClipHits] => {
    // Ascending order is required: drawing starts at the index from lowerBound and stops at the
    // first tick past the range.
    found.sort((a, b) => a.tick - b.tick);
    return [
      clip,
      {
        ticks: Float64Array.from(found, (hit) => hit.tick),
        strength: Float32Array.from(found, (hit) => hit.strength),
        peak: Float32Array.from(found, (hit) => hit.peak ?? 1),
      },
    ];
  });
  stored = { hits: new Map(lists), signatures, skipped };
}

/** Forgets the onsets of clips that look different now; tells whether there were any. */
export function dropChangedHits(signatures: ReadonlyMap<string, string>): boolean {
  // A clip that has left the new map yields undefined there, so it loses its onsets as well if it
  // had a signature.
  const kept = [...stored.hits].filter(([clip]) => stored.signatures.get(clip) === signatures.get(clip));
  if (kept.length === stored.hits.size) return false;
  stored = { ...stored, hits: new Map(kept) };
  return true;
}

const QUIET = 0.1;
const STRONG = 0.5;
/**
 * Scratch buffers shared by all calls. They grow in step and are never shrunk, so painting seldom
 * allocates.
 */
let weakXs = new Float32Array(256);
let strongXs = new Float32Array(256);

/** Draws a clip's onsets as lines over a band, quiet ones faintly. */
export function drawTransients(
  context: CanvasRenderingContext2D,
  { ticks, strength, peak }: ClipHits,
  [from, to]: readonly [number, number],
  { pxPerTick, originTick }: TimelineView,
  [start, end]: readonly [number, number],
  top: number,
  height: number,
  color: string,
): void {
  const first = lowerBound(ticks, Math.max(from, start));
  const until = Math.min(to, end);
  const lines = (xs: Float32Array, count: number, width: number) => {
    // Centres the line on its onset: at x = 10, a width of 1.5 covers 9.25 to 10.75.
    for (let index = 0; index < count; index++) context.fillRect(xs[index] - width / 2, top, width, height);
  };
  context.fillStyle = color;
  // Quiet onsets go first so that the loud ones lie on top, and the alpha is set just once per
  // pass.
  for (const quiet of [true, false]) {
    let weak = 0;
    let strong = 0;
    for (let index = first; index < ticks.length && ticks[index] <= until; index++) {
      // The comparison with QUIET is evaluated first: a peak of 0.05 gives true, so it is drawn in
      // the first pass and skipped in the second.
      if (peak[index] < QUIET !== quiet) continue;
      // Checks the fuller list before writing, as a write past the end of a typed array is
      // silently lost.
      if (Math.max(weak, strong) >= weakXs.length) {
        const doubled = (xs: Float32Array) => {
          const larger = new Float32Array(xs.length * 2);
          larger.set(xs);
          return larger;
        };
        weakXs = doubled(weakXs);
        strongXs = doubled(strongXs);
      }
      const x = (ticks[index] - originTick) * pxPerTick;
      if (strength[index] >= STRONG) strongXs[strong++] = x;
      else weakXs[weak++] = x;
    }
    context.globalAlpha = quiet ? 0.4 : 1;
    lines(weakXs, weak, 1);
    lines(strongXs, strong, 1.5);
  }
  context.globalAlpha = 1;
}
