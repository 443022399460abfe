import {
  DEFAULT_PPQ,
  type Groove,
  type MotifEvent,
  type MotifRow,
  type MotifTransform,
  type SectionRow,
} from './rows.ts';

/** Semitones of the seven degrees over the root. */
export const SCALES: Record<string, readonly number[]> = {
  major: [0, 2, 4, 5, 7, 9, 11],
  minor: [0, 2, 3, 5, 7, 8, 10],
  harmonic_minor: [0, 2, 3, 5, 7, 8, 11],
  melodic_minor: [0, 2, 3, 5, 7, 9, 11],
  dorian: [0, 2, 3, 5, 7, 9, 10],
  phrygian: [0, 1, 3, 5, 7, 8, 10],
  lydian: [0, 2, 4, 6, 7, 9, 11],
  mixolydian: [0, 2, 4, 5, 7, 9, 10],
  locrian: [0, 1, 3, 5, 6, 8, 10],
};

const LETTERS: Record<string, number> = { C: 0, D: 2, E: 4, F: 5, G: 7, A: 9, B: 11 };

export interface Key {
  root: string;
  scale?: string;
}

/** The pitch class of a root such as `C`, `F#` or `Bb`; an unknown name counts as C. */
export function rootClass(root: string): number {
  const [, letter, accidental] = /^([A-Ga-g])([#♯b♭]?)$/.exec(root.trim()) ?? [];
  if (!letter) return 0;
  const shift = { '#': 1, '♯': 1, b: -1, '♭': -1 }[accidental] ?? 0;
  return (LETTERS[letter.toUpperCase()] + shift + 12) % 12;
}

const intervalsOf = (key: Key) => SCALES[key.scale ?? 'major'] ?? SCALES.major;

/** The key in force at a bar: that of its section, else C major. */
export function keyAt(sections: Iterable<SectionRow>, bar: number): Key {
  for (const { startBar, endBar, keySignature } of sections)
    if (keySignature && startBar <= bar && bar <= endBar) return keySignature;
  return { root: 'C', scale: 'major' };
}

/** The key in which a motif is read at a bar. Drums are keys of a kit, which follow no key of the song. */
export const motifKeyAt = ({ role }: Pick<MotifRow, 'role'>, sections: Iterable<SectionRow>, bar: number): Key =>
  role === 'drum_groove' ? { root: 'C', scale: 'major' } : keyAt(sections, bar);

export interface CapturedNote {
  start: number;
  dur: number;
  pitch: number;
  vel?: number;
}

/** Notes as a motif: in steps of the key's scale, from the first start. Null without notes. */
export function captureMotif(
  notes: readonly CapturedNote[],
  key: Key,
): Pick<MotifRow, 'events' | 'lengthTicks' | 'baseOctave'> | null {
  if (notes.length === 0) return null;
  const sorted = notes.toSorted((a, b) => a.start - b.start || a.pitch - b.pitch);
  const origin = sorted[0].start;
  const root = rootClass(key.root);
  const intervals = intervalsOf(key);
  const lowest = Math.min(...sorted.map((note) => note.pitch));
  const baseOctave = Math.floor((lowest - root) / 12) - 1;
  const events = sorted.map(({ start, dur, pitch, vel }): MotifEvent => {
    const height = pitch - root - (baseOctave + 1) * 12;
    const semitone = height % 12;
    const distance = (step: number) => Math.abs(intervals[step] - semitone);
    let degree = 0;
    for (const step of intervals.keys()) if (distance(step) < distance(degree)) degree = step;
    const chromaticAlter = semitone - intervals[degree];
    return {
      offsetTicks: start - origin,
      durationTicks: dur,
      scaleDegree: degree + 1 + 7 * Math.floor(height / 12),
      ...(chromaticAlter !== 0 && { chromaticAlter }),
      ...(vel !== undefined && { accentWeight: Math.round((vel / 127) * 100) / 100 }),
    };
  });
  const end = Math.max(...sorted.map((note) => note.start + note.dur));
  return { events, lengthTicks: end - origin, baseOctave };
}

type Grooves = Readonly<Record<string, Groove>>;

interface Step {
  on: number;
  dur: number;
  degree: number | null;
  alter: number;
  accent: number;
}

/** The last note of a phrase is the one with a pitch that starts last. */
function phraseEnd(steps: readonly Step[]): Step | undefined {
  return steps
    .filter((step) => step.degree !== null)
    .reduce<Step | undefined>((last, step) => (last && last.on > step.on ? last : step), undefined);
}

/** Less than this is no swing, but how somebody plays. */
const SWUNG = 54;

/** Where a groove puts a tick of a bar. What begins together or in a row stays so. */
export function inGroove({ swingPercent, offsets }: Groove, tick: number): number {
  const swing = swingPercent / 100;
  /** The places of a beat's sixteenths. */
  const swung = [0, swing / 2, swing, (1 + swing) / 2];
  const placeOf = (slot: number): number => {
    const late = (offsets[slot % (offsets.length || 1)] ?? 0) / DEFAULT_PPQ;
    const isSwung = swingPercent >= SWUNG && slot % 4 > 0;
    return isSwung ? Math.floor(slot / 4) + swung[slot % 4] : slot / 4 + late;
  };
  const at = (tick * 4) / DEFAULT_PPQ;
  const slot = Math.floor(at);
  const place = placeOf(slot);
  return Math.max(0, Math.round((place + (at - slot) * (placeOf(slot + 1) - place)) * DEFAULT_PPQ));
}

/** One link of a chain; null when it can't be applied. */
function transformed(steps: Step[], transform: MotifTransform, grooves: Grooves): Step[] | null {
  switch (transform.op) {
    case 'apply_groove': {
      if (!Object.hasOwn(grooves, transform.grooveId)) return steps;
      const groove = grooves[transform.grooveId];
      const strength = transform.strength ?? 1;
      const moved = (tick: number) => Math.round(tick + strength * (inGroove(groove, tick) - tick));
      return steps.map((step) => {
        const on = moved(step.on);
        return { ...step, on, dur: Math.max(1, moved(step.on + step.dur) - on) };
      });
    }
    case 'transpose_diatonic':
      return steps.map((step) => (step.degree === null ? step : { ...step, degree: step.degree + transform.steps }));
    case 'invert':
      return steps.map((step) =>
        step.degree === null
          ? step
          : { ...step, degree: 2 * transform.pivotDegree - step.degree, alter: 0 - step.alter },
      );
    case 'rhythmic_scale': {
      const { factor } = transform;
      if (factor !== 0.5 && factor !== 2) return null;
      return steps.map((step) => ({
        ...step,
        on: Math.round(step.on * factor),
        dur: Math.max(1, Math.round(step.dur * factor)),
      }));
    }
    case 'answer': {
      const end = phraseEnd(steps);
      if (!end) return null;
      return steps.map((step) => (step === end ? { ...step, degree: transform.endDegree, alter: 0 } : step));
    }
    case 'tension': {
      const end = phraseEnd(steps);
      if (!end || end.degree === null || transform.steps === 0) return null;
      if (end.dur < 2) return steps;
      const half = Math.floor(end.dur / 2);
      const held = { ...end, dur: half, degree: end.degree + transform.steps, alter: 0 };
      const rest = { ...end, on: end.on + half, dur: end.dur - half };
      return [...steps.map((step) => (step === end ? held : step)), rest];
    }
    default:
      return steps;
  }
}

function pitchOf({ degree, alter }: Step, key: Key, baseOctave: number): number | null {
  if (degree === null) return null;
  const octave = Math.floor((degree - 1) / 7);
  const interval = intervalsOf(key)[degree - 1 - 7 * octave];
  const pitch = rootClass(key.root) + (baseOctave + 1 + octave) * 12 + interval + alter;
  return pitch >= 0 && pitch <= 127 ? pitch : null;
}

export interface ExpandedNote {
  on: number;
  dur: number;
  pitch: number | null;
  vel: number;
}

/** The notes of a motif that begins with a bar, in a key and after its chain. Null when the chain can't be applied. */
export function expandMotif(
  { events, baseOctave = 4 }: Pick<MotifRow, 'events' | 'baseOctave'>,
  chain: readonly MotifTransform[],
  key: Key,
  grooves: Grooves = {},
): ExpandedNote[] | null {
  let steps: Step[] | null = events.map((event) => ({
    on: event.offsetTicks,
    dur: event.durationTicks,
    degree: event.scaleDegree ?? null,
    alter: event.chromaticAlter ?? 0,
    accent: event.accentWeight ?? 0.5,
  }));
  for (const transform of chain) {
    steps = transformed(steps, transform, grooves);
    if (!steps) return null;
  }
  return steps
    .sort((a, b) => a.on - b.on)
    .map((step) => ({
      on: step.on,
      dur: step.dur,
      pitch: pitchOf(step, key, baseOctave),
      vel: Math.min(127, Math.max(1, Math.round(40 + 80 * step.accent))),
    }));
}
