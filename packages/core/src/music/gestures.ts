/** The part of a note in which something is written; an end that is missing is the note's own. */
export interface GestureWindow {
  unit: 'ms' | 'ratio';
  from?: number;
  to?: number;
}

export interface VibratoGesture {
  op: 'vibrato';
  depthCents: number;
  rateHz: number;
  /** Without either it begins at once. */
  delayMs?: number;
  delayRatio?: number;
  fadeInRatio?: number;
  fadeOutRatio?: number;
  /** Those at its end, when they change on the way. */
  depthEndCents?: number;
  rateEndHz?: number;
  phaseDeg?: number;
  /** Takes the place of what is drawn there when it is false. */
  layered?: boolean;
  window?: GestureWindow;
}

export interface SlideGesture {
  op: 'scoop' | 'fall';
  /** Where a scoop comes from, or a fall goes to. */
  cents: number;
  lengthMs: number;
  layered?: boolean;
}

/** How a phrase dies away over the end of its last note. What is left out stays as it is. */
export interface TailGesture {
  op: 'tail';
  lengthMs: number;
  fallCents?: number;
  vibrato?: Pick<VibratoGesture, 'depthCents' | 'rateHz'>;
  /** By how much the singer's lanes go down until the end, from 0 to 1. */
  loudness?: number;
  voicing?: number;
  tension?: number;
}

/** Semitones a beat by which rapped words may rise or fall. */
export const MOST_SLOPE = 24;

/** What a singer does with the pitch of one note. */
export type PitchGesture = VibratoGesture | SlideGesture | TailGesture;

export interface GesturePoint {
  ms: number;
  cents: number;
}

const clamp = (value: number, least: number, most: number) => Math.min(Math.max(value, least), most);

/** In milliseconds from the note's start; null where nothing is left of it. */
export function windowSpan(window: GestureWindow | undefined, noteMs: number): [number, number] | null {
  if (noteMs <= 0) return null;
  const { unit = 'ms', from = 0, to } = window ?? {};
  const scale = unit === 'ms' ? 1 : noteMs;
  const start = clamp(from * scale, 0, noteMs);
  const end = to === undefined ? noteMs : clamp(to * scale, 0, noteMs);
  return end > start ? [start, end] : null;
}

function vibrato(gesture: VibratoGesture, [start, end]: [number, number], count: number): GesturePoint[] {
  const { depthCents, rateHz, delayMs, delayRatio = 0, depthEndCents, rateEndHz, phaseDeg = 0 } = gesture;
  const length = end - start;
  const delay = delayMs === undefined ? delayRatio * length : Math.min(delayMs, length);
  const fadeIn = (gesture.fadeInRatio ?? 0) * length;
  const fadeOut = (gesture.fadeOutRatio ?? 0) * length;
  let phase = (phaseDeg * Math.PI) / 180;
  let before = delay;
  return Array.from({ length: count + 1 }, (_, index) => {
    const t = (length * index) / count;
    if (t < delay) return { ms: start + t, cents: 0 };
    const along = length > delay ? (t - delay) / (length - delay) : 0;
    const rate = rateHz + ((rateEndHz ?? rateHz) - rateHz) * along;
    phase += (2 * Math.PI * rate * (t - before)) / 1000;
    before = t;
    const depth = depthCents + ((depthEndCents ?? depthCents) - depthCents) * along;
    const opening = fadeIn > 0 ? Math.min(1, (t - delay) / fadeIn) : 1;
    const closing = fadeOut > 0 ? Math.min(1, (length - t) / fadeOut) : 1;
    return { ms: start + t, cents: depth * opening * closing * Math.sin(phase) };
  });
}

/** The curve that a gesture draws over a note, and the part of the note that it takes. */
export function gestureCurve(
  gesture: PitchGesture,
  noteMs: number,
  count: number,
): { span: [number, number] | null; points: GesturePoint[] } {
  if (gesture.op === 'vibrato') {
    const span = windowSpan(gesture.window, noteMs);
    return { span, points: span ? vibrato(gesture, span, count) : [] };
  }
  if (gesture.op === 'tail') {
    const { lengthMs, fallCents = 0, vibrato: waves = { depthCents: 0, rateHz: 5 } } = gesture;
    const { span, points: fall } = gestureCurve({ op: 'fall', cents: -fallCents, lengthMs }, noteMs, count);
    if (!span || span[1] <= span[0]) return { span: null, points: [] };
    const trembling = vibrato({ op: 'vibrato', ...waves, fadeInRatio: 0.3 }, span, count);
    return { span, points: fall.map(({ ms, cents }, index) => ({ ms, cents: cents + trembling[index].cents })) };
  }
  const { op, cents, lengthMs } = gesture;
  const length = Math.min(noteMs, lengthMs);
  const span: [number, number] = op === 'scoop' ? [0, length] : [noteMs - length, noteMs];
  const points = Array.from({ length: count + 1 }, (_, index): GesturePoint => {
    const along = index / count;
    const eased = (1 - Math.cos(Math.PI * along)) / 2;
    return { ms: span[0] + along * length, cents: cents * (op === 'scoop' ? 1 - eased : eased) };
  });
  return { span, points };
}
