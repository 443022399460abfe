/**
 * Translates between the shaping form and the engine's tool, in both directions and without
 * touching any state. On the way out, shapeArgs first refuses settings that can't run, then works
 * out the bar bounds and wraps the single operation built by shapeOp. On the way back,
 * readShapeResult takes an untyped reply apart field by field and fills gaps with defaults, so the
 * view can rely on the shape of the outcome. Notes must be passed in time order, because
 * portamento joins neighbours in the list.
 */
export type ShapeKind = 'vibrato' | 'portamento' | 'legato' | 'clear';

export interface ShapeSettings {
  vib: { depthCents: number; rateHz: number; delayMs: number; fadeMs: number };
  port: { timeMs: number };
  leg: { amount: number; gapMs: number };
  clear: 'pitchBend' | 'all';
  /** The selected notes, or a range. */
  scope: 'notes' | 'range';
  /**
   * The bounds keep their values while on is false. They may be reversed while someone is typing;
   * shapeArgs then returns null.
   */
  range: { bars: { on: boolean; start: number; end: number } };
  /** In cents; null for that of the instrument. */
  bendRange: number | null;
}

export const SHAPE_DEFAULTS: ShapeSettings = {
  vib: { depthCents: 25, rateHz: 5.5, delayMs: 200, fadeMs: 200 },
  port: { timeMs: 80 },
  leg: { amount: 0.2, gapMs: 30 },
  clear: 'pitchBend',
  scope: 'range',
  range: { bars: { on: false, start: 1, end: 8 } },
  bendRange: null,
};

/** A selected note, in the order of time. */
export interface ShapeNote {
  id: string;
  bar: number;
}

/**
 * Joins each note to the one before it: a, b, c gives [a, b] and [b, c]. The slice drops the first
 * note, so an index in it points at the predecessor in the full list.
 */
const pairsOf = (notes: readonly ShapeNote[]) => notes.slice(1).map(({ id }, before) => [notes[before].id, id]);

/** What is to be done with the notes, as the engine takes it. */
export function shapeOp(kind: ShapeKind, settings: ShapeSettings, notes: readonly ShapeNote[]) {
  const { vib, port, leg, clear, scope, range } = settings;
  const { on, start, end } = range.bars;
  const select = on ? { select: { bars: { startBar: start, endBar: end } } } : {};
  const byNotes = scope === 'notes';
  switch (kind) {
    case 'vibrato':
      return { op: 'vibrato', ...vib, ...(byNotes ? { noteIds: notes.map(({ id }) => id) } : select) };
    case 'portamento':
      return { op: 'portamento', ...port, ...(byNotes ? { pairs: pairsOf(notes) } : select) };
    case 'legato':
      // Legato carries no note ids. With the notes scope, it is narrowed just by the startBar and
      // endBar that shapeArgs adds.
      return { op: 'legatoSoften', ...leg, ...(byNotes ? {} : select) };
    default:
      return { op: 'clear', target: clear };
  }
}

/** The arguments of the tool; null while the form can't run. */
export function shapeArgs(
  trackId: string,
  kind: ShapeKind,
  settings: ShapeSettings,
  dryRun: boolean,
  notes: readonly ShapeNote[],
) {
  const { scope, range, bendRange } = settings;
  const { on, start, end } = range.bars;
  // Portamento runs between two notes, so a single one gives it no pair to work on.
  const needed = kind === 'portamento' ? 2 : 1;
  // Equal bounds pass, as they mean one bar. For a range, the notes are not looked at, and with
  // bars off the bounds aren't either.
  if (scope === 'notes' ? notes.length < needed : on && end < start) return null;
  const bars = scope === 'notes' ? notes.map(({ bar }) => bar) : [start, end];
  const bends = kind === 'vibrato' || kind === 'portamento';
  // Spreading false adds no key, so the bars are absent for a whole track, as is the bend range
  // when it is null. Selected notes in bars 3, 3 and 5 give startBar 3 and endBar 5.
  return {
    trackId,
    ...((scope === 'notes' || on) && { startBar: Math.min(...bars), endBar: Math.max(...bars) }),
    ops: [shapeOp(kind, settings, notes)],
    ...(bends && bendRange !== null && { bendRangeCents: bendRange }),
    ...(dryRun && { dryRun }),
  };
}

export interface ShapeOutcome {
  dryRun: boolean;
  ops: { op: string; n: number; skipped: number }[];
  points: number;
  issues: { code: string; message: string; severity: string; fixHint?: string }[];
}

type Fields = Record<string, unknown>;
/**
 * Anything that isn't an array counts as empty, and entries that aren't objects are dropped, so
 * destructuring them later can't throw.
 */
const recordsOf = (value: unknown): Fields[] =>
  Array.isArray(value) ? value.filter((one) => typeof one === 'object' && one !== null) : [];
const countOf = (value: unknown) => (Array.isArray(value) ? value.length : 0);

/**
 * Null stands for a reply whose ok isn't exactly true. Otherwise portamento is counted by its
 * pairs and other operations by their notes, and an issue without a text severity becomes a
 * warning.
 */
export function readShapeResult(reply: unknown): ShapeOutcome | null {
  const { ok, dryRun, planned, written, issues } = (reply ?? {}) as Fields;
  if (ok !== true) return null;
  return {
    dryRun: dryRun === true,
    ops: recordsOf(planned).map(({ op, notes, pairs, skipped }) => ({
      op: String(op ?? ''),
      n: countOf(op === 'portamento' ? pairs : notes),
      skipped: countOf(skipped),
    })),
    points: recordsOf(written).reduce((sum, { points }) => sum + (typeof points === 'number' ? points : 0), 0),
    issues: recordsOf(issues).map(({ code, message, severity, fixHint }) => ({
      code: String(code ?? ''),
      message: String(message ?? ''),
      severity: typeof severity === 'string' ? severity : 'warn',
      ...(typeof fixHint === 'string' && { fixHint }),
    })),
  };
}
