import { strengthOf } from '../expression.ts';
import type { SungPhrase } from '../phrase.ts';
import type { Consonant, Reading, Vowel } from '../syllable.ts';
import { type Formants, VOWELS } from '../vowels.ts';
import { layOut, type Sounding, type Word } from './layout.ts';
import { CONSONANTS, type Gesture, INHALED, widthsOf } from './sounds.ts';

/** How the mouth stands at a moment; on the way to the next one all moves in straight lines. */
export interface Frame {
  at: number;
  formants: Formants;
  widths: Formants;
  voice: number;
  breath: number;
  hiss: number;
  hissHz: number;
  hissWidth: number;
  /** 0 or 1, and between them on the way. */
  whisper: number;
  growl: number;
}

/** A vowel is heard so much later than it begins. */
const EARLY = 0.012;
const VOWEL_RISE = 0.02;
/** From one vowel to the next. */
const GLIDE = 0.04;
const CONSONANT_RISE = 0.012;
const BURST_RISE = 0.003;
const RELEASE = { before: 0.05, after: 0.03 };
/** The same vowel sung again without a consonant: the voice gives way for a moment. */
const DIP = { level: 0.35, seconds: 0.03 };
const BREATH_LEVEL = 1;

const isVowel = (sound: Sounding['sound']): sound is Vowel => sound in VOWELS;

class Track {
  readonly frames: Frame[] = [];

  add(frame: Frame): void {
    this.frames.push({ ...frame, at: Math.max(frame.at, this.frames.at(-1)?.at ?? frame.at) });
  }

  /** All levels sink to nothing, or rise from it, with the mouth as it stands. */
  silence(at: number, like: Frame): void {
    this.add({ ...like, at, voice: 0, breath: 0, hiss: 0 });
  }
}

const frameOf = (gesture: Omit<Gesture, 'ms'>, beside: Formants, level: number, at: number): Frame => {
  const [hiss, hissHz, hissWidth] = gesture.hiss ?? [0, 0, 0];
  const formants = gesture.formants ?? beside;
  return {
    at,
    formants,
    widths: gesture.widths ?? widthsOf(formants),
    voice: (gesture.voice ?? 0) * level,
    breath: (gesture.breath ?? 0) * level,
    hiss: hiss * level,
    hissHz,
    hissWidth,
    whisper: 0,
    growl: 0,
  };
};

/** The frames of one sound: it takes a moment to reach its place, and then stays there. */
function framesOf({ sound, start, end, beside }: Sounding, before: Sounding | undefined, level: number): Frame[] {
  const held = (gesture: Omit<Gesture, 'ms'>, near: Formants, from: number, to: number, rise: number): Frame[] => {
    const full = Math.min(from + rise, (from + to) / 2);
    return [frameOf(gesture, near, level, full), frameOf(gesture, near, level, to)];
  };
  if (isVowel(sound)) {
    const fromVowel = before && isVowel(before.sound);
    const frames = held({ voice: 1 }, VOWELS[sound], start, end, fromVowel ? GLIDE : VOWEL_RISE);
    if (before?.sound !== sound) return frames;
    const dip = frameOf({ voice: DIP.level }, VOWELS[sound], level, start);
    return [{ ...dip, at: start - DIP.seconds, voice: level }, dip, ...frames];
  }
  const near = beside ? VOWELS[beside] : VOWELS.ə;
  const gestures = CONSONANTS[sound as Consonant];
  // One that hums has the voice of a vowel.
  if (!beside) return held({ ...gestures.at(-1)!, voice: 1 }, near, start, end, VOWEL_RISE);
  const whole = gestures.reduce((sum, { ms }) => sum + ms, 0);
  let at = start;
  return gestures.flatMap((gesture) => {
    const from = at;
    at += ((end - start) * gesture.ms) / whole;
    return held(gesture, near, from, at, gesture.ms < 20 ? BURST_RISE : CONSONANT_RISE);
  });
}

/** Air drawn in, the more the longer it lasts. */
function inhale(track: Track, on: number, off: number, level: number): void {
  const full = frameOf({ breath: BREATH_LEVEL }, INHALED, level, on + 0.6 * (off - on));
  track.silence(on, full);
  track.add(full);
  track.silence(off, full);
}

/** What the mouth does throughout the phrase. */
export function framesOfPhrase(phrase: SungPhrase, readings: readonly Reading[]): Frame[] {
  const { notes } = phrase;
  const track = new Track();
  const words = layOut(phrase, readings);
  const breaths = readings.flatMap(({ kind }, index) => (kind === 'breath' ? notes[index] : []));
  let breath = 0;
  let last: Sounding | undefined;
  const sing = ({ notes: own, sounds, joined, off }: Word, next: Word | undefined) => {
    const { velocity, mode } = notes[own[0]];
    const level = strengthOf(velocity);
    const how = { whisper: mode === 'whisper' ? 1 : 0, growl: mode === 'growl' ? 1 : 0 };
    const frames = sounds.flatMap((sound, index) => {
      const before = index > 0 ? sounds[index - 1] : joined ? last : undefined;
      return framesOf(sound, before, level).map((frame) => ({ ...frame, ...how, at: frame.at - EARLY }));
    });
    const first = frames[0];
    if (!joined) track.silence(sounds[0].start - EARLY, first);
    last = sounds.at(-1);
    const final = frames.pop()!;
    for (const frame of frames) track.add(frame);
    const ends = !next?.joined;
    track.add(ends ? { ...final, at: Math.min(final.at, off - RELEASE.before) } : final);
    if (ends) track.silence(off + RELEASE.after, final);
  };
  words.forEach((word, index) => {
    for (; breath < breaths.length && breaths[breath].on < word.on; breath++)
      inhale(track, breaths[breath].on, breaths[breath].off, strengthOf(breaths[breath].velocity));
    sing(word, words[index + 1]);
  });
  for (const { on, off, velocity } of breaths.slice(breath)) inhale(track, on, off, strengthOf(velocity));
  return track.frames;
}
