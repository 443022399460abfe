import { valueAtTick } from '@lumivane/core/music';
import { type Curves, HOP, holdsSound, LEAD, type PhraseLane, type SungNote, type SungPhrase, TAIL } from './phrase.ts';

/** Between joined notes the voice glides, most of the way before the new one. */
const GLIDE = { seconds: 0.09, ofNote: 0.4, before: 0.7 };
const VIBRATO = { from: 0.45, delay: 0.15, delayRatio: 0.3, hz: 5.5, cents: 35, rise: 0.15, fall: 0.08 };
/** Around a voice's middle: where it speaks, and how words move. In semitones. */
const SPEECH = { below: 3, start: 1, perStress: 1.5, fallOfWord: 3, fallOfPhrase: 2 };
/** No voice goes further, whatever a lane says. */
const LOWEST = 21;
const HIGHEST = 96;

const clamp = (value: number, least: number, most: number) => Math.min(Math.max(value, least), most);
const ease = (share: number) => (1 - Math.cos(Math.PI * clamp(share, 0, 1))) / 2;

/** A stretch with one pitch, or with one spoken word. */
interface Tone {
  on: number;
  off: number;
  /** The semitone at a moment. */
  at(seconds: number): number;
  /** When the voice has to leave its own vibrato. */
  until: number;
}

/** A part of a lane without gaps: somebody drew the pitch there. */
interface Drawn {
  points: PhraseLane[];
  end: number;
}

/** So much a curve has to move within a note to be more than another pitch for it. */
const MOVES_CENTS = 1;

const endOf = ({ notes }: Pick<SungPhrase, 'notes'>) => notes.reduce((last, { off }) => Math.max(last, off), 0);

/** How many values the curves of a phrase have. */
const hopsOf = (phrase: SungPhrase): number => Math.ceil((LEAD + endOf(phrase) + TAIL) / HOP) + 1;

/** What a lane says at each moment; undefined for one that is silent throughout. Outside its points it is NaN. */
function readLane(lane: readonly PhraseLane[] | undefined, hops: number): Float32Array | undefined {
  const points = (lane ?? [])
    .filter(({ value, seconds }) => Number.isFinite(value) && Number.isFinite(seconds))
    .map(({ seconds, ...point }) => ({ ...point, tick: seconds }));
  if (points.length === 0) return undefined;
  return Float32Array.from({ length: hops }, (_, hop) => valueAtTick(points, hop * HOP - LEAD) ?? Number.NaN);
}

function drawnIn(lane: readonly PhraseLane[] = []): Drawn[] {
  const drawn: Drawn[] = [];
  let isOpen = false;
  for (const point of lane) {
    if (!isOpen) drawn.push({ points: [], end: Number.POSITIVE_INFINITY });
    const last = drawn.at(-1)!;
    isOpen = point.interp !== 'gap';
    last.points.push(point);
    if (!isOpen) last.end = point.seconds;
  }
  return drawn;
}

function movesWithin({ points }: Drawn, { on, off }: SungNote): boolean {
  const values = points.filter(({ seconds }) => seconds >= on && seconds < off).map(({ value }) => value);
  return values.some((value) => Math.abs(value - values[0]) > MOVES_CENTS);
}

const vibratoStart = ({ on, off }: Pick<Tone, 'on' | 'off'>) =>
  on + Math.max(VIBRATO.delay, VIBRATO.delayRatio * (off - on));

function tonesOf({ notes, lanes }: SungPhrase, centre: number, intonation: Float32Array | undefined): Tone[] {
  const tones: Tone[] = [];
  const end = endOf({ notes });
  // Who draws how the pitch of a note moves also draws its vibrato.
  const drawn = [...drawnIn(lanes.pitch), ...drawnIn(lanes.pitch_abs)];
  for (const note of notes) {
    const { on, off, pitch, mode } = note;
    const ofOthers = drawn.filter((one) => one.end > vibratoStart(note) && movesWithin(one, note));
    const until = ofOthers.reduce((least, { points }) => Math.min(least, points[0].seconds), Number.POSITIVE_INFINITY);
    if (mode === 'rap') tones.push({ on, off, until: on, at: speech(note, centre, end, intonation) });
    else if (pitch !== undefined && Number.isFinite(pitch)) {
      const before = tones.at(-1);
      const isFree = Math.min(until, before?.until ?? 0) === Number.POSITIVE_INFINITY;
      if (before && isFree && holdsSound(note) && before.at(before.on) === pitch) before.off = off;
      else tones.push({ on, off, until, at: () => pitch });
    }
  }
  return tones;
}

/** Words fall, strong ones from higher up, and so does the whole phrase. */
function speech({ on, off, pitch, stress = 0 }: SungNote, centre: number, end: number, lane: Float32Array | undefined) {
  const { below, start, perStress, fallOfWord, fallOfPhrase } = SPEECH;
  return (seconds: number) => {
    const along = clamp((seconds - on) / Math.max(off - on, HOP), 0, 1);
    const drift = fallOfPhrase * clamp(seconds / Math.max(end, HOP), 0, 1);
    const liveliness = 1 + clamp(lane?.[Math.round((seconds + LEAD) / HOP)] || 0, -1, 1);
    return (pitch ?? centre - below) + liveliness * (start + perStress * stress - fallOfWord * along - drift);
  };
}

/** In semitones, 0 outside of the notes that are long enough. */
function vibratoAt(tone: Tone, seconds: number): number {
  const end = Math.min(tone.off, tone.until);
  const since = seconds - vibratoStart(tone);
  if (tone.off - tone.on < VIBRATO.from || since <= 0 || seconds >= end) return 0;
  const strength = Math.min(1, since / VIBRATO.rise, (end - seconds) / VIBRATO.fall);
  return (VIBRATO.cents / 100) * strength * Math.sin(2 * Math.PI * VIBRATO.hz * since);
}

/** What the score alone makes a voice do, at each moment of the phrase. */
function modelOf(tones: readonly Tone[], hops: number, centre: number): Float32Array {
  const model = new Float32Array(hops);
  let at = 0;
  for (let hop = 0; hop < hops; hop++) {
    const seconds = hop * HOP - LEAD;
    const glideTo = (index: number) => {
      const { ofNote, before } = GLIDE;
      const a = tones[index - 1];
      const b = tones[index];
      const length = a && b ? Math.min(GLIDE.seconds, ofNote * (a.off - a.on), ofNote * (b.off - b.on)) : 0;
      return { from: (b?.on ?? Number.POSITIVE_INFINITY) - before * length, length };
    };
    while (at + 1 < tones.length && seconds >= glideTo(at + 1).from) at++;
    const tone = tones[at];
    if (!tone) {
      model[hop] = centre;
      continue;
    }
    const sungAs = (one: Tone) => one.at(seconds) + vibratoAt(one, seconds);
    const { from, length } = glideTo(at);
    const share = at > 0 && length > 0 ? ease((seconds - from) / length) : 1;
    model[hop] = sungAs(tone) * share + (share < 1 ? sungAs(tones[at - 1]) * (1 - share) : 0);
  }
  return model;
}

/** The notes and the way from one to the next, without vibrato. */
export function glideOf(phrase: SungPhrase, centre: number): Float32Array {
  const tones = tonesOf(phrase, centre, undefined).map((tone) => ({ ...tone, until: tone.on }));
  return modelOf(tones, hopsOf(phrase), centre);
}

/** Where nobody but the user says how high it is sung: by a drawn pitch, or as spoken words. NaN elsewhere. */
export function fixedPitch(phrase: SungPhrase, model: Float32Array): Float32Array {
  const drawn = readLane(phrase.lanes.pitch_abs, model.length);
  const spoken = phrase.notes.filter(({ mode }) => mode === 'rap');
  return model.map((semitone, hop) => {
    const seconds = hop * HOP - LEAD;
    if (drawn?.[hop]) return clamp(drawn[hop] / 100, LOWEST, HIGHEST);
    return spoken.some(({ on, off }) => seconds >= on && seconds < off) ? semitone : Number.NaN;
  });
}

/** `centre` is the semitone at which the voice is at ease. `model` is what it makes of the notes, unless that is ours. */
export function pitchOf(
  phrase: SungPhrase,
  centre: number,
  model = ownPitch(phrase, centre),
): { model: Float32Array; sung: Float32Array } {
  const hops = model.length;
  const fixed = readLane(phrase.lanes.pitch_abs, hops);
  const bend = readLane(phrase.lanes.pitch, hops);
  const sung = model.map((semitone, hop) => {
    const cents = (fixed?.[hop] || semitone * 100) + (bend?.[hop] || 0);
    return clamp(cents / 100, LOWEST, HIGHEST);
  });
  return { model, sung };
}

function ownPitch(phrase: SungPhrase, centre: number): Float32Array {
  const hops = hopsOf(phrase);
  return modelOf(tonesOf(phrase, centre, readLane(phrase.lanes.intonation, hops)), hops, centre);
}

/** The pitch that is sung each hundredth of a second, where 6000 is the middle C. */
export function centsOf(phrase: SungPhrase, centre: number, model?: Float32Array): number[] {
  const { sung } = pitchOf(phrase, centre, model);
  const step = Math.round(0.01 / HOP);
  return Array.from({ length: Math.ceil(sung.length / step) }, (_, index) => Math.round(100 * sung[index * step]));
}

export function curvesOf(phrase: SungPhrase, centre: number, model?: Float32Array): Curves {
  const { sung } = pitchOf(phrase, centre, model);
  const expression = (name: string) => {
    const lane = readLane(phrase.lanes[name], sung.length);
    return lane?.map((value) => clamp(value || 0, -1, 1)) ?? new Float32Array(sung.length);
  };
  return {
    pitch: sung,
    loudness: expression('loudness'),
    tension: expression('tension'),
    gender: expression('gender'),
    breathiness: expression('breathiness'),
    voicing: expression('voicing'),
  };
}
