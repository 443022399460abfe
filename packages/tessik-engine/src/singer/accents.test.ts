/*
 * Checks when an unstressed second syllable takes the accent from the first, with notes placed by
 * beats counted from 0 across two bars.
 */
import { buildBarMap, DEFAULT_PPQ, type NoteRow } from '@lumivane/core/music';
import { expect, test } from 'vitest';
import { wrongAccent } from './accents.ts';

/** A word whose first syllable has the stress, by the beats on which its two begin. */
test.each([
  { meter: '4/4', first: 1, second: 2, accent: 'beat' },
  { meter: '6/8', first: 2, second: 3, accent: 'beat' },
  { meter: '3/4', first: 2, second: 3, accent: 'downbeat' },
  { meter: '3/4', first: 1, second: 2, accent: undefined },
  { meter: '2/4', first: 0.5, second: 1, accent: undefined },
])('in $meter, beats $first and $second', ({ meter, first, second, accent }) => {
  const [numerator = 4, denominator = 4] = meter.split('/').map(Number);
  const bars = buildBarMap({ totalBars: 2, meterChanges: [{ bar: 1, numerator, denominator }] });
  const beat = (4 * DEFAULT_PPQ) / denominator;
  // In 3/4, beat 3 becomes bar 2 at tick 0, hence a downbeat.
  const noteOn = (at: number) =>
    ({
      bar: 1 + Math.floor(at / numerator),
      onsetTickInBar: (at % numerator) * beat,
      durationTicks: beat / 2,
    }) as NoteRow;
  // The unstressed syllable is passed first. Both notes last half a beat, so the exception for a
  // longer stressed note never applies.
  expect(wrongAccent(bars, noteOn(second), noteOn(first))).toBe(accent);
});
