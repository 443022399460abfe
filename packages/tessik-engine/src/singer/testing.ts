import type { Curves, SungNote, SungPhrase } from './phrase.ts';
import { HOP, LEAD } from './phrase.ts';

/** A sung phrase with all that is known of how it should sound. */
export interface Sung {
  phrase: SungPhrase;
  curves: Curves;
  sound: Float32Array;
  sampleRate: number;
}

const samplesOf = ({ sampleRate }: Sung, seconds: number) => Math.round((LEAD + seconds) * sampleRate);

/** How like the sound is to itself one lag later, from -1 to 1. */
function likeness(sound: Float32Array, start: number, length: number, lag: number): number {
  let product = 0;
  let here = 0;
  let there = 0;
  for (let i = start; i < start + length; i++) {
    product += sound[i] * sound[i + lag];
    here += sound[i] ** 2;
    there += sound[i + lag] ** 2;
  }
  return product / (Math.sqrt(here * there) || 1);
}

/** The pitch around a sample in semitones, by the first lag that is nearly as good as the best. Undefined for noise. */
export function pitchAround(sound: Float32Array, middle: number, sampleRate: number): number | undefined {
  const shortest = Math.floor(sampleRate / 1200);
  const longest = Math.ceil(sampleRate / 70);
  const length = longest;
  const start = middle - longest;
  if (start < 0 || start + length + longest + 1 >= sound.length) return undefined;
  const found = Float64Array.from({ length: longest + 2 }, (_, lag) =>
    lag < shortest - 1 ? 0 : likeness(sound, start, length, lag),
  );
  const best = found.reduce((most, value) => Math.max(most, value), 0);
  if (best < 0.7) return undefined;
  for (let lag = shortest; lag <= longest; lag++) {
    const [before, here, after] = [found[lag - 1], found[lag], found[lag + 1]];
    if (here < 0.93 * best || here < before || here < after) continue;
    const exact = lag + (before - after) / (2 * (before - 2 * here + after) || 1);
    return 69 + 12 * Math.log2(sampleRate / exact / 440);
  }
  return undefined;
}

export const quantile = (values: readonly number[], share: number): number =>
  values.toSorted((a, b) => a - b)[Math.min(values.length - 1, Math.floor(share * values.length))] ?? Number.NaN;

/** By how many cents each note is off its curve: the middle of some looks at what it holds. NaN where nothing has a pitch. */
export function pitchErrors(sung: Sung): number[] {
  const { phrase, curves, sound, sampleRate } = sung;
  return phrase.notes.map(({ on, off }) => {
    const from = on + Math.min(0.08, (off - on) / 3);
    const to = off - Math.min(0.08, (off - on) / 3);
    const errors = Array.from({ length: 7 }, (_, look) => {
      const seconds = from + ((to - from) * look) / 6;
      const pitch = pitchAround(sound, samplesOf(sung, seconds), sampleRate);
      return pitch === undefined ? [] : 100 * (pitch - curves.pitch[Math.round((seconds + LEAD) / HOP)]);
    }).flat();
    return errors.length > 3 ? quantile(errors, 0.5) : Number.NaN;
  });
}

/** The strength of what has a pitch, below the hiss of consonants, every millisecond. */
function voiceLevels({ sound, sampleRate }: Sung): Float32Array {
  const step = sampleRate / 1000;
  const levels = new Float32Array(Math.floor(sound.length / step));
  const smooth = 1 - Math.exp((-2 * Math.PI * 900) / sampleRate);
  const follow = 1 - Math.exp(-1 / (0.004 * sampleRate));
  let low = 0;
  let lower = 0;
  let power = 0;
  for (let i = 0, at = 0; i < sound.length; i++) {
    low += smooth * (sound[i] - low);
    lower += smooth * (low - lower);
    power += follow * (lower ** 2 - power);
    if (i >= at * step && at < levels.length) levels[at++] = Math.sqrt(power);
  }
  return levels;
}

/** By how many milliseconds each vowel comes after its note. Only for notes that begin without voice. */
export function vowelDelays(sung: Sung, begins: (note: SungNote, index: number) => boolean): number[] {
  const levels = voiceLevels(sung);
  const msOf = (seconds: number) => Math.round((LEAD + seconds) * 1000);
  return sung.phrase.notes.flatMap((note, index) => {
    if (!begins(note, index)) return [];
    const on = msOf(note.on);
    const settled = Math.min(on + 90, msOf((note.on + note.off) / 2));
    const half = quantile([...levels.slice(settled - 20, settled + 20)], 0.5) / 2;
    let at = settled;
    while (at > on - 150 && levels[at] > half) at--;
    // Behind the filter it is seen so much later.
    return at - on - 3;
  });
}

/**
 * How much sharper the sharpest edge around each joint is than the next one beside it: a voice and a hiss have many
 * alike, a click stands alone.
 */
export function clicks(sung: Sung, joints: readonly number[]): number[] {
  const { sound, sampleRate } = sung;
  const edge = (i: number) => Math.abs((sound[i + 1] ?? 0) - 2 * (sound[i] ?? 0) + (sound[i - 1] ?? 0));
  const near = Math.round(0.03 * sampleRate);
  const apart = Math.round(0.001 * sampleRate);
  return joints.map((seconds) => {
    const middle = samplesOf(sung, seconds);
    let sharpest = middle;
    for (let i = middle - near; i < middle + near; i++) if (edge(i) > edge(sharpest)) sharpest = i;
    let next = 0;
    for (let i = sharpest - near; i < sharpest + near; i++)
      if (Math.abs(i - sharpest) > apart) next = Math.max(next, edge(i));
    return edge(sharpest) / Math.max(next, 1e-4);
  });
}
