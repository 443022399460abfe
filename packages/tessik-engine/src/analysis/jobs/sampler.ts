/*
 * Derives what a sampler needs to play a recorded sound on keys: root key, tuning, envelope and,
 * for held notes, loop points. The channels are mixed to mono, which feeds both the pitch search
 * and a level curve in steps of a hundredth of a second. Peak, audible range and held level are
 * read from that curve as step numbers, and they decide whether and where a loop is looked for. A
 * sound without a pitch still gets a key and an envelope, but never a loop.
 */
import type { SamplerFacts } from '@lumivane/core/music';
import { findRoot } from '../../signal/index.ts';
import { monoOf, type Sound } from './read.ts';

/**
 * Sorts the array it is given in place, so callers pass a copy. An even count gives the upper of
 * the two middle values, an empty array undefined.
 */
const middleOf = (values: number[]): number | undefined => values.sort((a, b) => a - b)[values.length >> 1];

/** How like the sound is in the moments before two places. */
function likeness(samples: Float32Array, one: number, other: number, length: number): number {
  let difference = 0;
  let power = 1e-9;
  for (let i = -length; i < length; i++) {
    const a = samples[one + i] ?? 0;
    const b = samples[other + i] ?? 0;
    difference += (a - b) ** 2;
    power += a * a + b * b;
  }
  // Equal stretches give 1, a stretch against its mirror image about -1. The tiny starting power
  // keeps two silent stretches from dividing zero by zero.
  return 1 - difference / power;
}

/** Two places between which a held note can go round without a click. */
function loopIn(samples: Float32Array, sampleRate: number, from: number, to: number): [number, number] | undefined {
  const window = Math.round(sampleRate / 50);
  const shortest = Math.round(sampleRate * 0.08);
  const end = Math.min(to, samples.length - window) - 1;
  if (end - from < shortest * 1.5) return undefined;
  let best = { at: -1, height: 0.8 };
  const search = (first: number, last: number, step: number) => {
    for (let at = first; at <= last; at += step) {
      const height = likeness(samples, at, end, window);
      if (height > best.height) best = { at, height };
    }
  };
  // The window is the lower limit because the comparison also reads that many samples before the
  // place. It also covers a start below zero, which arises when no end of the decay was found.
  search(Math.max(from, window), end - shortest, 8);
  if (best.at < 0) return undefined;
  // The coarse pass tries every eighth sample; this one tries each sample around its winner, which
  // is replaced only by a better match.
  search(best.at - 8, best.at + 8, 1);
  return [best.at, end];
}

const STEP_SECONDS = 0.01;

/** The root mean square around each hundredth of a second. */
function levelsOf(samples: Float32Array, sampleRate: number): Float32Array {
  const step = STEP_SECONDS * sampleRate;
  return Float32Array.from({ length: Math.floor(samples.length / step) }, (_, index) => {
    // Each level covers three steps, its own and both neighbours, which smooths the curve. The
    // step can be a fraction, 220.5 samples at 22050 Hz, so the borders are rounded.
    const around = samples.subarray(Math.max(0, Math.round((index - 1) * step)), Math.round((index + 2) * step));
    return Math.sqrt(around.reduce((sum, value) => sum + value * value, 0) / around.length);
  });
}

/** What a sampler needs to know of a sound to play it on keys. */
export function samplerFactsOf({ channels, sampleRate, seconds }: Sound): SamplerFacts {
  const mono = monoOf(channels);
  const cents = findRoot(mono, sampleRate);
  const level = levelsOf(mono, sampleRate);
  // 6912 cents give key 69 and a tuning of 12. Without a pitch the key is 60.
  const rootKey = cents === undefined ? 60 : Math.min(127, Math.max(0, Math.round(cents / 100)));

  const loudest = level.reduce((most, value) => Math.max(most, value), 1e-9);
  // In silence the floor of 1e-9 is no value of the curve, so indexOf gives -1 and the peak falls
  // back to step 0.
  const peak = Math.max(0, level.indexOf(loudest));
  const firstHeard = Math.max(
    0,
    level.findIndex((value) => value > loudest * 0.1),
  );
  const lastHeard = level.findLastIndex((value) => value > loudest * 0.1);
  // The middle third between peak and last audible step: a peak at 10 and an end at 70 give steps
  // 30 to 49.
  const middle = level.slice(peak + Math.floor((lastHeard - peak) / 3), peak + Math.ceil(((lastHeard - peak) * 2) / 3));
  const held = (middleOf([...middle]) ?? 0) / loudest;
  // The decay counts as over once nine tenths of the way down to the held level are done: held at
  // 0.5, that is 0.55 of the loudest.
  const decayEnd = level.findIndex((value, step) => step > peak && value <= loudest * (held + 0.1 * (1 - held)));
  const lasts = cents !== undefined && held > 0.25 && seconds > 0.3;
  const loop = lasts
    ? loopIn(
        mono,
        sampleRate,
        Math.round(decayEnd * STEP_SECONDS * sampleRate),
        lastHeard * STEP_SECONDS * sampleRate * 0.9,
      )
    : undefined;
  const milliseconds = (steps: number) => Math.round(Math.max(0, steps) * STEP_SECONDS * 1000);
  return {
    rootKey,
    tuneCents: cents === undefined ? 0 : Math.round(cents - rootKey * 100),
    pitchTrack: cents !== undefined,
    // The material brings its own attack and decay; these only soften the edges of what is cut out.
    adsr: { attack: milliseconds(peak - firstHeard) > 30 ? 5 : 0, decay: 0, sustain: 100, release: loop ? 200 : 60 },
    ...(loop && { loopPoints: { startSeconds: loop[0] / sampleRate, endSeconds: loop[1] / sampleRate } }),
  };
}
