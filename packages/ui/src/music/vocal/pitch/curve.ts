/*
 * Keeps a shared store filled with the pitch curve the engine expects for the visible part of a
 * voice, and reads values out of it. loadPitchCurve watches the mirror and the roll, asks through
 * a project tool, and passes the answer through readPitchCurve into usePitchCurve; curveAt then
 * looks up single ticks. A request for cached results goes first, and a full one can follow if
 * segments are still pending. A loader runs one request at a time until the function it returned
 * is called.
 */
import { listOf } from '@lumivane/core/formats';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { create } from 'zustand';
import { musicFrames } from '../../canvas/index.ts';
import { capability, runProjectTool } from '../../session/index.ts';
import { usePianoRoll } from '../../state/index.ts';

export interface CurveSegment {
  t0: number;
  /** Rising. */
  ticks: number[];
  /** In semitones: what the singer would do, and what sounds after all changes. */
  model: number[];
  sung: number[];
}

/** What the engine expects a voice to sing. */
export interface PitchCurve {
  track: string;
  version: number;
  source: 'predicted' | 'score';
  segs: CurveSegment[];
  override: unknown[];
  /** Segments that are still computed. */
  pending: number;
  /**
   * The range that was asked for, wider than the view, so that small scrolls stay covered.
   */
  from: number;
  to: number;
  warnings: string[];
}

export const usePitchCurve = create<{ curve: PitchCurve | null }>()(() => ({ curve: null }));

type Fields = Record<string, unknown>;
/**
 * Puts NaN in place of a non-number rather than dropping it, so the values after it keep their
 * index and still match their ticks.
 */
const numbersOf = (value: unknown) => listOf(value).map((each) => (typeof each === 'number' ? each : Number.NaN));

type Asked = Pick<PitchCurve, 'track' | 'version' | 'from' | 'to'>;

/** Nothing when the answer holds no segments at all. */
export function readPitchCurve(result: unknown, asked: Asked): PitchCurve | undefined {
  const { segments, source, override, cache, issues } = (result ?? {}) as Fields;
  if (!Array.isArray(segments)) return undefined;
  const { pending } = (cache ?? {}) as Fields;
  return {
    ...asked,
    source: source === 'predicted' ? source : 'score',
    segs: segments.map(({ startTick, ticks, model, sung }) => ({
      t0: Number(startTick) || 0,
      ticks: numbersOf(ticks),
      model: numbersOf(model),
      sung: numbersOf(sung),
    })),
    override: listOf(override),
    pending: typeof pending === 'number' ? pending : 0,
    warnings: listOf(issues).flatMap((issue) => {
      const { message } = (issue ?? {}) as Fields;
      return typeof message === 'string' && message !== '' ? message : [];
    }),
  };
}

/** The last of the rising values that is not after a tick; -1 before the first. */
function lastBefore(count: number, tickAt: (at: number) => number, tick: number): number {
  // Starts at -1, the answer when the first value is already after the tick. Rounding middle up
  // keeps the loop moving: with low 0 and high 1 it is 1, where rounding down would give 0 again
  // and again.
  let low = -1;
  let high = count - 1;
  while (low < high) {
    const middle = (low + high + 1) >> 1;
    if (tickAt(middle) <= tick) low = middle;
    else high = middle - 1;
  }
  return low;
}

/** The curve's value at a tick, in semitones. */
export function curveAt(
  { segs }: Pick<PitchCurve, 'segs'>,
  tick: number,
  series: 'model' | 'sung' = 'model',
): number | undefined {
  // An index of -1 finds no segment, so a tick before the first one gives undefined, as does a
  // tick in the space between two.
  const segment = segs[lastBefore(segs.length, (at) => segs[at].t0, tick)];
  if (!segment || tick > (segment.ticks.at(-1) ?? -1)) return undefined;
  const { ticks } = segment;
  const at = lastBefore(ticks.length, (place) => ticks[place], tick);
  const value = segment[series][at];
  if (value === undefined || Number.isNaN(value)) return undefined;
  const next = segment[series][at + 1];
  if (next === undefined || ticks[at] === tick) return value;
  // Values 60 and 62 at ticks 100 and 120 give 60 + 2 * 5 / 20 = 60.5 at tick 105.
  return value + ((next - value) * (tick - ticks[at])) / (ticks[at + 1] - ticks[at]);
}

/** Milliseconds between samples; coarser ones where the engine gives nothing finer. */
const STEPS_MS = [10, 25, 50];
const SETTLE_MS = 150;
const FULL_AFTER_MS = 600;

/** Keeps the curve of what is in view. Gives the function that ends it. */
export function loadPitchCurve(
  project: Pick<ProjectClient, 'mirror'>,
  currentTrack: () => string | null,
  visibleRange: () => readonly [number, number],
): () => void {
  const { mirror } = project;
  const stopping = new AbortController();
  const { signal } = stopping;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isRunning = false;
  let again = false;
  // The key of the last full request that gave a curve. It keeps a cached answer with pending
  // segments from starting the same full request over and over.
  let computed = '';
  const keyNow = () => `${currentTrack()}:${mirror.version}`;
  let seen = keyNow();

  const schedule = (cachedOnly: boolean, after: number) => {
    clearTimeout(timer);
    timer = setTimeout(() => {
      timer = undefined;
      void ask(cachedOnly);
    }, after);
  };

  async function ask(cachedOnly: boolean): Promise<void> {
    if (signal.aborted) return;
    if (isRunning) {
      // However many calls come while a request runs, they lead to one more cached request after
      // it.
      again = true;
      return;
    }
    const track = currentTrack();
    if (track === null || !capability('pitchCurve')) {
      usePitchCurve.setState({ curve: null });
      return;
    }
    const [start, end] = visibleRange();
    // A view from 1000 to 2000 has a span of 1000 and asks for 0 to 3000, one view more on each
    // side.
    const span = Math.max(1, end - start);
    const asked = {
      track,
      version: mirror.version,
      from: Math.max(0, Math.floor(start - span)),
      to: Math.ceil(end + span),
    };
    // Taken before the wait, so an edit made meanwhile has another key and its full request
    // doesn't count as done.
    const key = keyNow();
    isRunning = true;
    let curve: PitchCurve | undefined;
    for (const stepMs of STEPS_MS) {
      const args = { trackId: track, startTick: asked.from, endTick: asked.to, stepMs, cachedOnly };
      curve = readPitchCurve(await runProjectTool('tessik_pitch_curve', args, { quiet: true, signal }), asked);
      if (curve || signal.aborted) break;
    }
    isRunning = false;
    if (signal.aborted) return;
    if (curve) {
      usePitchCurve.setState({ curve });
      musicFrames.invalidateGroup('roll');
      if (!cachedOnly) computed = key;
      else if (curve.pending > 0 && computed !== key) schedule(false, FULL_AFTER_MS);
    }
    if (!again) return;
    again = false;
    void ask(true);
  }

  const ends = [
    mirror.subscribe(() => {
      if (keyNow() === seen) return;
      seen = keyNow();
      schedule(true, SETTLE_MS);
    }),
    usePianoRoll.subscribe(() => {
      const { curve } = usePitchCurve.getState();
      const [start, end] = visibleRange();
      const isCovered = curve && curve.track === currentTrack() && start >= curve.from && end <= curve.to;
      // Leaves a waiting timer alone, so steady scrolling doesn't keep putting the request off.
      if (!isCovered && timer === undefined) schedule(true, SETTLE_MS);
    }),
  ];
  void ask(true);
  return () => {
    // Aborting first makes a request that is still waiting return before it can write to the
    // store, which is emptied below.
    stopping.abort();
    for (const end of ends) end();
    clearTimeout(timer);
    usePitchCurve.setState({ curve: null });
  };
}
