import {
  addGrain,
  findPitch,
  LOOK,
  type Looks,
  lookAt,
  markAt,
  marksOf,
  monoOf,
  phasesOf,
  strikeOf,
} from '../signal/index.ts';

/** How far around the pitches of the notes a period is looked for, as a factor. */
const AROUND = 1.4;
/** In looks: so slowly a voice takes the place of what has no pitch. */
const BLEND = 2;

/** How much of the sound is voice, from 0 to 1, at a frame. */
function voiceAt({ voiced }: Looks, second: number): number {
  const look = Math.round(second / LOOK);
  let sum = 0;
  for (let near = -BLEND; near <= BLEND; near++) sum += voiced[Math.min(Math.max(look + near, 0), voiced.length - 1)];
  return sum / (2 * BLEND + 1);
}

/**
 * Sung notes at other pitches, built anew from their own periods (pitch-synchronous overlap-add): the mouth stays as it
 * was, so a voice keeps its colour. Undefined where nothing has a pitch.
 */
export function resynthesised(
  channels: readonly Float32Array[],
  sampleRate: number,
  centsAt: (frame: number) => number,
): Float32Array[] | undefined {
  const mono = monoOf([...channels]);
  const heard = findPitch(mono, sampleRate)
    .cents.filter((value) => !Number.isNaN(value))
    .sort();
  if (heard.length === 0) return undefined;
  const hzAt = (share: number) => 440 * 2 ** ((heard[Math.floor(share * (heard.length - 1))] - 6900) / 1200);
  const looks = lookAt(mono, sampleRate, hzAt(0.05) / AROUND, hzAt(0.95) * AROUND);
  const { re, im } = strikeOf(mono, sampleRate, phasesOf(mono, sampleRate, looks));
  const marks = marksOf(mono, sampleRate, looks, Math.atan2(im, re));
  if (marks.length < 3) return undefined;
  const results = channels.map((samples) => new Float32Array(samples.length));
  for (let centre = marks[0]; centre < mono.length; ) {
    const hz = looks.hz[Math.min(Math.round(centre / sampleRate / LOOK), looks.hz.length - 1)];
    const ratio = 2 ** (centsAt(centre) / 1200);
    const period = sampleRate / hz;
    const mark = markAt(marks, centre);
    // More periods in the same time carry more power.
    const level = Math.sqrt(1 / ratio);
    for (const [index, sound] of channels.entries())
      addGrain(results[index], centre, { sound, mark, step: 1, reach: period }, level);
    centre += period / ratio;
  }
  for (let i = 0; i < mono.length; i++) {
    const share = voiceAt(looks, i / sampleRate);
    for (const [index, result] of results.entries()) result[i] = share * result[i] + (1 - share) * channels[index][i];
  }
  return results;
}
