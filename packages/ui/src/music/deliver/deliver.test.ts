/*
 * Tests the pure helpers of delivery: reading recording codes, laying user values over a preset,
 * building export arguments and reading diffusion credits. One small preset with a wav, a flac and
 * an opus output serves the preset and argument cases, since the three differ in which overrides
 * they accept.
 */
import type { DeliveryPreset } from '@lumivane/core/music';
import { expect, it } from 'vitest';
import { type DeliverySettings, useDeliverView } from '../state/index.ts';
import { customPreset, masterExportArgs } from './arguments.ts';
import { readDiffusionCredits } from './diffusion.ts';
import { checkIsrc } from './isrc.ts';

// The second column holds the compact code on success and the reason on failure. "ISRC-US-…" fails
// because a hyphen is no separator after the prefix, which leaves five pieces instead of four.
it.each([
  ['isrc: us-s1z-99-00001', 'USS1Z9900001'],
  ['ISRCUSS1Z9900001', 'USS1Z9900001'],
  ['ISRC-US-S1Z-99-00001', 'hyphen'],
  ['US-S1Z-9900001', 'hyphen'],
  ['USS1Z990000', 'length'],
  ['', 'length'],
  ['U5S1Z9900001', 'country'],
  ['USS_Z9900001', 'registrant'],
  ['USS1Z990000A', 'digits'],
])('reads the recording code %j as %s', (typed, wanted) => {
  const check = checkIsrc(typed);
  expect(check.ok ? check.compact : check.why).toBe(wanted);
});

/**
 * The wav has neither rate nor dither, so it shows the filled-in null and "tpdf"; the opus shows
 * what must stay untouched.
 */
const preset: DeliveryPreset = {
  id: 'p',
  name: { zh: '', en: '' },
  outputs: [
    { format: 'wav', bitDepth: 16 },
    { format: 'flac', bitDepth: 24, sampleRate: 48_000 },
    { format: 'opus', sampleRate: 48_000, bitRateKbps: 160 },
  ],
  loudness: { targetLufs: -14, maxTruePeakDbtp: -1, maxTruePeakIfLouderDbtp: -2 },
  sources: [],
};

it('puts the user’s values in place of the preset’s, where they have a meaning', () => {
  // Zero, null and NaN each count as no value, so no custom preset arises.
  expect(customPreset(preset, { sampleRate: 0, bitDepth: 0, targetLufs: null, truePeak: Number.NaN })).toBeNull();
  expect(customPreset(preset, { truePeak: -2 })).toMatchObject({
    id: 'p-custom',
    loudness: { targetLufs: -14, maxTruePeakDbtp: -2 },
    outputs: [{ sampleRate: null, dither: 'tpdf' }, { sampleRate: 48_000 }, { sampleRate: 48_000 }],
  });
  // toMatchObject ignores additional properties, so the removed limit needs a check of its own.
  expect(customPreset(preset, { truePeak: -2 })!.loudness).not.toHaveProperty('maxTruePeakIfLouderDbtp');
  const { outputs } = customPreset(preset, { sampleRate: 96_000, bitDepth: 24 })!;
  expect(outputs.map(({ sampleRate, bitDepth }) => [sampleRate, bitDepth])).toEqual([
    [96_000, 24],
    [96_000, 24],
    [48_000, undefined],
  ]);
});

it('sends only what differs from the preset', () => {
  // The settings start from the store's current state, so the exact comparisons below also depend
  // on its starting values adding no argument.
  const settings: DeliverySettings = { ...useDeliverView.getState().settings, preset: 'p' };
  const args = (change: Partial<DeliverySettings>, metadata = {}) =>
    masterExportArgs([preset], { ...settings, ...change }, metadata);
  // All three formats equal the full set, and neither a blank artist nor a bad code survives,
  // which leaves the preset id alone.
  expect(args({ formats: ['wav', 'flac', 'opus'] }, { artist: ' ', isrc: 'nonsense' })).toEqual({ preset: 'p' });
  // A tail of 0 seconds is sent, because only null means "not set".
  expect(args({ formats: ['opus'], naming: ' x ', tailSeconds: 0 }, { isrc: 'us-s1z-99-00001' })).toEqual({
    preset: 'p',
    formats: ['opus'],
    naming: 'x',
    tailSeconds: 0,
    metadata: { isrc: 'USS1Z9900001' },
  });
  expect(args({ targetLufs: -16 })).toMatchObject({ preset: 'custom', custom: { loudness: { targetLufs: -16 } } });
});

it('finds what of an export a diffusion model made', () => {
  // The bare 1 among the stages is no record and is dropped; the missing route is read as null.
  const diffusion = { containsDiffusion: true, tracks: [{ trackId: 'v', stages: [{ stage: 'vocal_synth' }, 1] }] };
  const read = { containsDiffusion: true, tracks: [{ trackId: 'v', stages: [{ stage: 'vocal_synth', route: null }] }] };
  expect(readDiffusionCredits({ credits: { diffusion } })).toEqual(read);
  // "yes" is truthy, so the reply itself is examined, but only a literal true is accepted.
  expect(readDiffusionCredits({ ...diffusion, containsDiffusion: 'yes' })).toBeNull();
  expect(readDiffusionCredits({ files: [] })).toBeNull();
});
