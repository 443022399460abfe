/*
 * Pins down how the readers treat replies of varying shape: figures at the top level or under
 * probe, values of the wrong type, and incomplete records. It also checks that goals survive the
 * trip into form fields and back.
 */
import { expect, test } from 'vitest';
import { goalsPayload, readMixProbe, readMixQuality, readReferenceGoals, readVocalLevel } from './readers.ts';

test('a probe takes its figures from wherever the reply has them', () => {
  const trackTelemetry = { v: { relativeToMixLu: -3, relativeToMixLuDry: -3.02 } };
  // Wet and dry differ by only 0.02 LU, below the 0.05 threshold, so no separate wet level is
  // reported.
  expect(readMixProbe({ vocalTrack: 'v', trackTelemetry })).toMatchObject({ vocalRelLu: -3.02, vocalWetLu: null });
  // Here the gap is 1 LU, so the wet level is kept. The telemetry sits under probe while the bus
  // levels sit beside it, and the text value for one bus is dropped.
  const probe = { vocalTrack: 'v', trackTelemetry: { v: { relativeToMixLu: -2, relativeToMixLuDry: -3 } } };
  expect(readMixProbe({ probe, reverbRelLuByBus: { hall: -14, odd: 'x' }, fullSong: true })).toEqual({
    vocalTrack: 'v',
    vocalRelLu: -3,
    vocalWetLu: -2,
    reverbRelLu: null,
    reverbByBus: [{ bus: 'hall', lu: -14 }],
    fullSong: true,
  });
  expect([readMixProbe({}), readMixProbe(null), readMixProbe({ reverbRelLuByBus: {} })]).toEqual([null, null, null]);
});

test('quality has a target only between two bounds', () => {
  const target = (given: object) => readMixQuality({ mixQuality: { vocal: { target: given } } })?.vocal.target;
  // With one bound missing there is no range to judge against. With both, the center defaults to
  // their midpoint: (-6 + -2) / 2 = -4.
  expect(target({ lo: -6 })).toBeNull();
  expect(target({ lo: -6, hi: -2 })).toEqual({ lo: -6, hi: -2, center: -4, fromReference: false });
  const odd = readMixQuality({
    mixQuality: { masking: { alerts: ['x', { victim: 3, barkBand: 5 }] }, regressions: 1 },
  });
  // The plain string among the alerts is skipped, while the record with a numeric victim stays,
  // its names blank.
  expect(odd?.masking.alerts).toEqual([{ victim: '', aggressor: '', band: 5, hz: null, inBaseline: false }]);
  expect(odd?.regressions).toEqual([]);
  // Text is not parsed into a number, and 1 does not pass for true.
  expect(readVocalLevel({ vocalLevel: { stripId: 'v', beforeRelLu: '3', clamped: 1 } })).toMatchObject({
    stripId: 'v',
    before: null,
    clamped: false,
    refinements: 0,
  });
});

test('goals come back as they were given', () => {
  const goals = { vocalRelLu: -3, mixingNotes: ['warm', 'close'], label: 'ballad' };
  const form = readReferenceGoals({ reference: { goals } })!;
  expect(form.mixingNotes).toBe('warm\nclose');
  expect(goalsPayload(form)).toEqual(goals);
  // Blank notes and labels count as unset, so a form holding nothing else gives null instead of an
  // empty record.
  expect(goalsPayload({ ...form, vocalRelLu: null, mixingNotes: ' ', label: '  ' })).toBeNull();
});
