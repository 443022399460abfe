/*
 * Keeps the cuts of one recording in the slice of useDeliverView, and turns them into an
 * instrument. detectSlices asks the engine for cuts in a dry run and stores them; buildSlices
 * later sends the stored cuts to the same tool for the real work. In between, movedPoint,
 * withPoint and sliceKey only compute changes, and the caller has to store them, for which
 * setSlice is the way. The cuts are seconds of the source in ascending order, and the neighbour
 * checks rely on that order.
 */
import { tx } from '@lumivane/core/i18n';
import { keyName, type PressedKey } from '@lumivane/core/shortcuts';
import { currentProject, runProjectTool } from '../session/index.ts';
import { clamp, type Slicing, useDeliverView } from '../state/index.ts';

const NUDGE_SECONDS = 0.005;
/** Shorter slices are refused by the engine. */
const SHORTEST = 0.01;

/**
 * Number of the latest detection; an answer that carries an older number is dropped.
 */
let detection = 0;

/**
 * Merges into the open slice. While it is null it stays null, so a late change can't bring a
 * closed one back.
 */
export const setSlice = (change: Partial<Slicing>): void =>
  useDeliverView.setState(({ slice }) => ({ slice: slice && { ...slice, ...change } }));

/** Finds the cuts anew; the newest answer for the same clip counts. */
export async function detectSlices(): Promise<void> {
  const { slice } = useDeliverView.getState();
  if (!slice) return;
  const attempt = ++detection;
  setSlice({ busy: true, error: null });
  const { clipId, by, sensitivity, grid, range } = slice;
  const how = by === 'transient' ? { sensitivity } : { gridDivision: grid };
  const reply = await runProjectTool('tessik_slice_audio', { clipId, by, dryRun: true, ...how }, { quiet: true });
  // A newer run owns the busy flag by now, or the clip has changed, so this answer must not touch
  // the state.
  if (attempt !== detection || useDeliverView.getState().slice?.clipId !== clipId) return;
  if (!reply) {
    setSlice({ busy: false, error: tx('检测失败') });
    return;
  }
  // A cut at the very start would leave an empty first slice. With a start of 2 s, 2.004 is
  // dropped and 2.006 stays.
  const points = reply.slices.map(({ startSeconds }) => startSeconds).filter((at) => at > range.start + SHORTEST / 2);
  setSlice({ busy: false, points, sourceBpm: reply.sourceBpm ?? null, edited: false, sel: -1 });
}

/** Moves a cut, never past its neighbours. */
export function movedPoint({ points, range }: Pick<Slicing, 'points' | 'range'>, index: number, to: number): number[] {
  const now = points[index];
  // Including the present place keeps low <= now <= high even where cuts already lie closer than
  // SHORTEST. With cuts at 1.000 and 1.004, the second can't go left, but it isn't pushed to 1.010
  // either.
  const low = Math.min(now, (points[index - 1] ?? range.start) + SHORTEST);
  const high = Math.max(now, (points[index + 1] ?? range.end) - SHORTEST);
  return points.with(index, clamp(to, low, high));
}

/** Adds a cut; without a place in the middle of the longest slice. */
export function withPoint({ points, range }: Pick<Slicing, 'points' | 'range'>, at?: number): Partial<Slicing> | null {
  const edges = [range.start, ...points, range.end];
  let place = at;
  if (place === undefined) {
    // With a range of 0 to 4 and a cut at 1, the lengths are 1 and 3, so the new cut goes to 2.5.
    // The first of equal lengths wins.
    const lengths = edges.slice(1).map((edge, index) => edge - edges[index]);
    const longest = lengths.indexOf(Math.max(...lengths));
    place = (edges[longest] + edges[longest + 1]) / 2;
  }
  if (edges.some((edge) => Math.abs(edge - place) < SHORTEST) || place < range.start || place > range.end) return null;
  const next = [...points, place].sort((a, b) => a - b);
  return { points: next, sel: next.indexOf(place), edited: true };
}

/** What a key does to the cuts; null when it means nothing here. */
export function sliceKey(slice: Slicing, key: PressedKey, editable: boolean): Partial<Slicing> | null {
  if (key.metaKey || key.ctrlKey) return null;
  const { points, sel } = slice;
  const way = { ArrowLeft: -1, ArrowRight: 1 }[key.key];
  if (way !== undefined && points.length > 0) {
    if (key.shiftKey && sel >= 0 && editable)
      return { points: movedPoint(slice, sel, points[sel] + way * NUDGE_SECONDS), edited: true };
    // The first arrow key selects cut 0; after that the selection stops at both ends.
    return { sel: sel < 0 ? 0 : clamp(sel + way, 0, points.length - 1) };
  }
  if (!editable) return null;
  if ((key.key === 'Backspace' || key.key === 'Delete') && sel >= 0) {
    const rest = points.toSpliced(sel, 1);
    // Selects the cut that moves into the gap, or the new last one. Removing the only cut gives
    // -1, which means no selection.
    return { points: rest, sel: Math.min(sel, rest.length - 1), edited: true };
  }
  // An empty change still tells the caller that the key was used, though no cut fitted; null would
  // say that it wasn't.
  return keyName(key) === 'A' && !key.altKey ? (withPoint(slice) ?? {}) : null;
}

export interface SliceOptions {
  startKey: number;
  mono: boolean;
  writeClip: boolean;
  /** Each slice lasts its beats at any tempo. */
  stretch: boolean;
}

/** Makes an instrument with a key for each slice; gives its track. */
export async function buildSlices(options: SliceOptions): Promise<string | undefined> {
  const { slice } = useDeliverView.getState();
  if (!slice || !currentProject()) return undefined;
  const { clipId, points } = slice;
  return (await runProjectTool('tessik_slice_audio', { clipId, points, ...options }))?.trackId;
}
