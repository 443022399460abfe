/*
 * Translates between the tuning forms and the engine: builders turn form values into requests,
 * readers turn replies into fixed shapes. In the forms null mostly means that nothing is set, and
 * the builders leave such fields out. Builders that can find a form unusable give null instead of
 * a request, so callers must check before sending. vibratoOp and slideOp also feed the previews,
 * which therefore show the same gesture that the builders describe.
 */
import {
  type GesturePoint,
  type GestureWindow,
  gestureCurve,
  type SlideGesture,
  type TailGesture,
  type VibratoGesture,
  windowSpan,
} from '@lumivane/core/music';
import { clamp } from '../state/index.ts';
import { readIssues, type ToolIssue } from './issues.ts';
import { fieldsOf, listOf, numberOf, textOf, textsOf } from './reading.ts';

/** What goes to the engine; fields without a value are left out. */
type Request = Record<string, unknown>;

export interface BarRange {
  on: boolean;
  start: number;
  end: number;
}

export interface TuneRange {
  /** Ids; none stands for all. */
  sections: readonly string[];
  bars: BarRange;
  phrase: 'head' | 'tail' | 'all' | null;
  /** The last notes of each phrase. */
  tailNotes: number | null;
  minMs: number | null;
  maxMs: number | null;
}

/**
 * Bars count from 1 and the end is included: 5 to 5 is one bar, 5 to 4 gives null. An end that is
 * NaN fails the comparison and gives null too.
 */
const barsOf = ({ start, end }: BarRange) =>
  Number.isFinite(start) && start >= 1 && end >= start ? { startBar: start, endBar: end } : null;

/** Which notes are meant; undefined for all of the track, null while the form says nothing that can be meant. */
export function tuneScope(range: TuneRange): Request | undefined | null {
  const { sections, bars, phrase, tailNotes, minMs, maxMs } = range;
  // Undefined means that no bars are asked for, null that they are but can't be used; only null
  // stops the form.
  const within = bars.on ? barsOf(bars) : undefined;
  if (within === null || (tailNotes !== null && tailNotes < 1)) return null;
  if (minMs !== null && maxMs !== null && minMs > maxMs) return null;
  // Numbers are compared with null and not tested for truth, so a minMs of 0 is still sent.
  const scope = {
    ...(sections.length > 0 && { sectionIds: [...sections] }),
    ...(within && { bars: within }),
    ...(phrase && { phrase }),
    ...(tailNotes !== null && { tailNotes: Math.round(tailNotes) }),
    ...(minMs !== null && { minMs }),
    ...(maxMs !== null && { maxMs }),
  };
  // Undefined and null mean opposite things to the caller, so test with `=== null`, as breathArgs
  // does.
  return Object.keys(scope).length > 0 ? scope : undefined;
}

// Correcting a recorded voice

export interface ScaleChoice {
  by: 'auto' | 'detect' | 'score' | 'chromatic' | 'key';
  root: number;
  scale: string;
  scoreTrackId: string | null;
}

export interface CorrectionSettings {
  strength: number;
  transitionMs: number;
  keepVibrato: number;
  minNoteMs: number;
}

interface CorrectionOptions {
  range?: { startBar: number; endBar: number } | null;
  dryRun?: boolean;
  ignoreBlueprint?: boolean;
}

/**
 * Rounds first, then limits to 0 up to `most`: with 50 as the limit, 7.6 becomes 8 and 72 becomes
 * 50.
 */
const whole = (value: number, most: number) => clamp(Math.round(value), 0, most);

export function pitchCorrectionArgs(
  trackId: string,
  audioClipId: string | null,
  { by, root, scale, scoreTrackId }: ScaleChoice,
  { strength, transitionMs, keepVibrato, minNoteMs }: CorrectionSettings,
  { range, dryRun, ignoreBlueprint }: CorrectionOptions = {},
): Request {
  // 'auto' sends no scale, 'key' sends an object such as { root: 9, scale: 'minor' }, and the
  // other choices send their own name. The score track and ignoreBlueprint go along only with the
  // choices they apply to, so values left in the form from an earlier choice aren't sent.
  return {
    trackId,
    ...(by !== 'auto' && { scale: by === 'key' ? { root: whole(root, 11), scale } : by }),
    strength: whole(strength, 100),
    transitionMs: whole(transitionMs, 50),
    keepVibrato: whole(keepVibrato, 100),
    minNoteMs: whole(minNoteMs, 300),
    ...(audioClipId && { audioClipId }),
    ...((by === 'score' || by === 'auto') && scoreTrackId && { scoreTrackId }),
    ...(range && { range }),
    ...(dryRun && { dryRun }),
    ...(ignoreBlueprint && (by === 'detect' || by === 'auto') && { ignoreBlueprint }),
  };
}

/** The keys in which a voice may sing, the likeliest first. */
export function readKeyCandidates(reply: unknown) {
  const { key, blueprint } = fieldsOf(reply);
  const { candidates, confident, doubts } = fieldsOf(key);
  const planned = fieldsOf(blueprint);
  // Kept as it came, so that a missing signature gives a null blueprint below and not a key made
  // of the word "undefined".
  const signature = fieldsOf(planned.key).keySignature;
  const { root, scale } = fieldsOf(signature);
  // Nothing is sorted here: the first five candidates are taken in the order of the reply. A
  // confidence outside 0 to 1 is limited to that range, and a missing one counts as 0.
  return {
    rows: listOf(candidates)
      .slice(0, 5)
      .map((one) => ({
        name: textOf(one.name),
        root: numberOf(one.root),
        mode: textOf(one.mode),
        share: clamp(numberOf(one.confidence) ?? 0, 0, 1),
        relation: textOf(one.relation),
      })),
    confident: Boolean(confident),
    doubts: textsOf(doubts),
    blueprint: signature ? { key: `${root} ${scale}`, agreement: textOf(planned.agreement) } : null,
  };
}

// Shaping sung notes

export interface NoteWindow {
  on: boolean;
  unit: 'ms' | 'ratio';
  /** Null for the note's head and its tail. */
  from: number | null;
  to: number | null;
}

export interface VibratoForm {
  depthCents: number;
  rateHz: number;
  delayMode: 'ms' | 'ratio';
  delayMs: number;
  delayRatio: number;
  fadeInRatio: number;
  fadeOutRatio: number;
  depthEndCents: number | null;
  rateEndHz: number | null;
  phaseDeg: number | null;
  layered: boolean;
  win: NoteWindow;
}

/**
 * A window that is on with both ends null still goes out with its unit alone; one that is off
 * gives undefined, so the field is dropped.
 */
const vibratoWindow = ({ on, unit, from, to }: NoteWindow): GestureWindow | undefined =>
  on ? { unit, ...(from !== null && { from }), ...(to !== null && { to }) } : undefined;

export function vibratoOp(form: VibratoForm): VibratoGesture {
  const { depthCents, rateHz, fadeInRatio, fadeOutRatio, depthEndCents, rateEndHz, phaseDeg, win } = form;
  const window = vibratoWindow(win);
  // Exactly one of delayMs and delayRatio is sent, by the chosen mode. A fade-out or phase of 0 is
  // left out, as it changes nothing, while a depthEndCents of 0 is sent, since it lets the vibrato
  // die away. `layered` is written only when it is false.
  return {
    op: 'vibrato',
    depthCents,
    rateHz,
    fadeInRatio,
    ...(form.delayMode === 'ms' ? { delayMs: form.delayMs } : { delayRatio: form.delayRatio }),
    ...(fadeOutRatio > 0 && { fadeOutRatio }),
    ...(depthEndCents !== null && { depthEndCents }),
    ...(rateEndHz !== null && { rateEndHz }),
    ...(phaseDeg !== null && phaseDeg !== 0 && { phaseDeg }),
    ...(!form.layered && { layered: false }),
    ...(window && { window }),
  };
}

export interface SlideForm {
  /** Where a scoop comes from, or a fall goes to. */
  cents: number;
  lengthMs: number;
  layered: boolean;
}

/**
 * The cents pass through unchanged for both kinds, so the sign is the form's to choose.
 */
export const slideOp = (op: 'scoop' | 'fall', { cents, lengthMs, layered }: SlideForm): SlideGesture => ({
  op,
  cents,
  lengthMs,
  ...(!layered && { layered: false }),
});

/** Null: stays as it is sung. */
export interface TailForm {
  lengthMs: number;
  fallCents: number | null;
  loudness: number | null;
  voicing: number | null;
  tension: number | null;
  vibrato: boolean;
  depthCents: number;
  rateHz: number;
}

export const tailOp = (form: TailForm): TailGesture => {
  const { lengthMs, fallCents, loudness, voicing, tension, vibrato, depthCents, rateHz } = form;
  // Zero is a value here and is sent; only null leaves a field out. Depth and rate matter only
  // while vibrato is on.
  return {
    op: 'tail',
    lengthMs,
    ...(fallCents !== null && { fallCents }),
    ...(loudness !== null && { loudness }),
    ...(voicing !== null && { voicing }),
    ...(tension !== null && { tension }),
    ...(vibrato && { vibrato: { depthCents, rateHz } }),
  };
};

export interface BreathForm {
  mode: 'breath' | 'silent';
  strength: number;
  minRestMs: number;
  /** Null: as long as the rest allows. */
  lengthMs: number | null;
}

type Scope = { by: 'notes'; noteIds: readonly string[] } | { by: 'range'; range: TuneRange };

export function breathArgs(trackId: string, scope: Scope, form: BreathForm, dryRun = false): Request | null {
  const { mode, strength, minRestMs, lengthMs } = form;
  const request = {
    trackId,
    mode,
    strength,
    minRestMs,
    ...(lengthMs !== null && { lengthMs }),
    ...(dryRun && { dryRun }),
  };
  // An empty choice gives null: without afterNoteIds the request would look just like one for the
  // whole track.
  if (scope.by === 'notes') {
    const afterNoteIds = [...scope.noteIds];
    return afterNoteIds.length > 0 ? { ...request, afterNoteIds } : null;
  }
  const { sections, bars } = scope.range;
  // Only sections and bars count for breaths; the other limits of the range are set to null, so an
  // odd value there can't block the request.
  const select = tuneScope({ sections, bars, phrase: null, tailNotes: null, minMs: null, maxMs: null });
  // Null stops the request, while undefined sends it without `select`, for the whole track.
  return select === null ? null : { ...request, ...(select && { select }) };
}

export interface PhonemeRow {
  ph: string;
  /** Milliseconds by which it comes later. */
  off: number;
}

/** How the engine says that a note is sung. */
export function readPhonemeRows(reply: unknown): PhonemeRow[] {
  const { phonemes, offsetsMs } = fieldsOf(reply);
  // Offsets belong to phonemes by index, and a missing or odd one counts as 0: ['a', 'n'] with
  // [12] gives 12 and 0.
  return textsOf(phonemes).map((ph, index) => ({
    ph,
    off: (Array.isArray(offsetsMs) && numberOf(offsetsMs[index])) || 0,
  }));
}

export function phonemeArgs(
  trackId: string,
  noteId: string,
  rows: readonly PhonemeRow[],
  current: readonly string[],
  reset?: 'all' | 'offsets',
): Request | null {
  const note = { trackId, noteId };
  // Null is sent on purpose: a field that is left out says nothing, as with the phonemes in the
  // next case.
  if (reset === 'all') return { ...note, phonemes: null, offsetsMs: null };
  if (reset === 'offsets') return { ...note, offsetsMs: null };
  const phonemes = rows.map(({ ph }) => ph.trim());
  // One blank phoneme or unusable offset rejects the whole form, since the two lists must keep the
  // same length.
  if (rows.length === 0 || phonemes.includes('') || rows.some(({ off }) => !Number.isFinite(off))) return null;
  // The length is compared first, or ['a'] would pass as equal to ['a', 'n']. Phonemes are sent
  // only when they differ after trimming, so moving a boundary sends offsets alone.
  const isSame = phonemes.length === current.length && phonemes.every((one, index) => one === current[index]);
  return { ...note, offsetsMs: rows.map(({ off }) => off), ...(!isSame && { phonemes }) };
}

// What is shown of them

/** The stretch of a note in which something is written, in milliseconds. */
export const writtenSpan = ({ win }: VibratoForm, noteMs: number): [number, number] | null =>
  windowSpan(vibratoWindow(win), noteMs);

export const vibratoPreview = (form: VibratoForm, noteMs: number, points = 120): GesturePoint[] =>
  gestureCurve(vibratoOp(form), noteMs, points).points;

/**
 * Gives the whole result of gestureCurve, where vibratoPreview gives only its points.
 */
export const slidePreview = (kind: 'scoop' | 'fall', form: SlideForm, noteMs: number) =>
  gestureCurve(slideOp(kind, form), noteMs, 32);

export interface TuneOutcome {
  sculpt?: { notes?: number; selected: string[]; unsupported: string[]; issues: ToolIssue[] };
  breath?: {
    dryRun: boolean;
    placed: number;
    skipped: { afterNoteId: string; reason: string }[];
    issues: ToolIssue[];
  };
  phon?: {
    boundaries: { symbol: string; startMs: number; endMs: number }[];
    phonemes: string[];
    issues: ToolIssue[];
  };
}

/**
 * Fills only the field named by `kind`; the issues are read in the same way for all three.
 */
export function readTuneOutcome(kind: keyof TuneOutcome, reply: unknown): TuneOutcome {
  const fields = fieldsOf(reply);
  const issues = readIssues(fields.issues);
  // `notes` stays undefined when the reply has no count, so an unknown number isn't shown as 0.
  if (kind === 'sculpt')
    return {
      sculpt: {
        notes: numberOf(fields.notes),
        selected: textsOf(fields.selected),
        unsupported: textsOf(fields.unsupported),
        issues,
      },
    };
  // A boundary without a usable time gets 0, and is kept in the list.
  if (kind === 'phon')
    return {
      phon: {
        boundaries: listOf(fields.boundaries).map(({ symbol, startMs, endMs }) => ({
          symbol: textOf(symbol),
          startMs: numberOf(startMs) ?? 0,
          endMs: numberOf(endMs) ?? 0,
        })),
        phonemes: textsOf(fields.phonemes),
        issues,
      },
    };
  // `placed` may come as a list or as a count: a list of three and the number 3 both give 3,
  // anything else 0.
  return {
    breath: {
      dryRun: fields.dryRun === true,
      placed: Array.isArray(fields.placed) ? fields.placed.length : (numberOf(fields.placed) ?? 0),
      skipped: listOf(fields.skipped).map(({ afterNoteId, reason }) => ({
        afterNoteId: textOf(afterNoteId),
        reason: textOf(reason),
      })),
      issues,
    },
  };
}
