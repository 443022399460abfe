/*
 * Checks the pure parts of the ideas feature: requests built from dialog forms, values read from
 * an analysis, and the bar, key and groove arithmetic behind motifs. The table cases lay a small
 * change over a shared base form, so a row shows just what matters to it. The motif cases run
 * through the core helpers themselves.
 */
import { buildBarMap, captureMotif, expandMotif, inGroove, motifKeyAt, type SectionRow } from '@lumivane/core/music';
import { expect, it } from 'vitest';
import { analyzeAudioRequest, guessStemRole, readAnalysisMusic } from './analysis.ts';
import { type AudioToolForm, audioToolRequest } from './audio-tool.ts';
import { barsOfMotif } from './motifs.ts';
import { type TransitionForm, transitionRequest } from './transitions.ts';

// The second column is a label that can settle the role where the file name says nothing:
// mix_final.wav is other with it and keeps its own name without it. The two negated vocal names
// must not pass for vocals.
it.each([
  ['/a/Lead Vocals.wav', '', 'vocals'],
  ['no_vocals.wav', '', 'instrumental'],
  ['Minus-Vocal.flac', '', 'instrumental'],
  ['drum_loop.wav', '', 'drums'],
  ['mix_final.wav', 'other · model', 'other'],
  ['mix_final.wav', '', 'mix_final'],
])('takes %s (%s) for %s', (path, label, role) => {
  expect(guessStemRole(path, label)).toBe(role);
});

// Blank entries drop out: the stem whose role is a space, the empty subtitle path and the groove
// with a blank id. Start bars are whole, so 2.7 becomes 2.
it('asks for an analysis only with what is known', () => {
  const pick = { main: 'm', deverber: 'd' };
  expect(
    analyzeAudioRequest('a.wav', {
      separate: { mode: 'chain', pick },
      stems: [
        { role: ' ', path: 'x' },
        { role: ' bass ', path: 'b.wav' },
      ],
      subtitlePaths: [''],
      toTracks: { startBar: 2.7 },
      groove: { id: ' ', replace: true },
    }),
  ).toEqual({
    audioPath: 'a.wav',
    separate: { preset: 'deverb_vocals', presetArgs: { main: { model: { sha256: 'm' } }, deverber: { sha256: 'd' } } },
    stems: [{ role: 'bass', path: 'b.wav' }],
    toTracks: { startBar: 2 },
  });
  expect(analyzeAudioRequest('a.wav', { toTracks: { startBar: 0 } }).toTracks).toEqual({ startBar: 1 });
  const { tempo, arc } = readAnalysisMusic({ tempo: { confidence: 1 }, energyArc: { bars: [{ energy: 2 }, {}] } });
  expect(tempo).toBeNull();
  expect(arc?.energies).toEqual([2, 0]);
});

/**
 * The base holds two settings that must leave no trace in the request: a section type that doesn't
 * exist and a reverse effect with no vocal track.
 */
const form: TransitionForm = {
  mode: 'sections',
  atBar: 3,
  style: 'riser',
  secStyle: 'sweep',
  byType: {},
  extra: '',
  onlyInto: ['nowhere'],
  lengthBars: 1,
  gainDb: -6,
  fxTrackId: '',
  reverse: true,
  vocalTrackId: '',
};
const common = { lengthBars: 1, gainDb: -6 };

// Bar mode joins repeated parts as they are, giving riser+riser, while section mode merges them,
// so a+b with b+c gives a+b+c. onlyInto comes back in the order of the section types, not in the
// order chosen.
it.each([
  [{}, { atSections: {}, style: 'sweep', ...common }],
  [
    { mode: 'bar', extra: 'riser' },
    { atBar: 3, style: 'riser+riser', ...common },
  ],
  [
    { onlyInto: ['chorus', 'verse'], byType: { verse: 'a+b' }, extra: 'b+c', secStyle: '' },
    {
      atSections: { onlyInto: ['verse', 'chorus'], styleByType: { verse: 'a+b+c', chorus: 'riser+impact+b+c' } },
      ...common,
    },
  ],
] as const)('places transitions for %j', (change, request) => {
  expect(transitionRequest({ ...form, ...change } as TransitionForm)).toEqual(request);
});

it('ends a motif with the song', () => {
  const map = buildBarMap(
    {
      totalBars: 4,
      meterChanges: [{ bar: 1, numerator: 4, denominator: 4 }],
    },
    960,
  );
  const motif = { id: 'a', events: [], lengthTicks: 3840 };
  expect(barsOfMotif(motif, [], map, 2)).toEqual({ startBar: 2, endBar: 2 });
  expect(barsOfMotif(motif, [{ op: 'rhythmic_scale', factor: 2 }], map, 2)).toEqual({ startBar: 2, endBar: 3 });
  // Bar 9 is clamped to the last bar, 4, but the doubled motif may still end in bar 5, past the
  // song.
  expect(barsOfMotif(motif, [{ op: 'rhythmic_scale', factor: 2 }], map, 9)).toEqual({ startBar: 4, endBar: 5 });
});

it('moves a motif into the key of its place, but no drum to another one', () => {
  const sections = [
    { startBar: 1, endBar: 4 },
    { startBar: 5, endBar: 8, keySignature: { root: 'G', scale: 'major' } },
  ];
  const pitchesOf = (role: string, pitches: number[]) => {
    const keyAt = (bar: number) => motifKeyAt({ role }, sections as SectionRow[], bar);
    const motif = captureMotif(
      pitches.map((pitch, at) => ({ start: at, dur: 1, pitch })),
      keyAt(1),
    )!;
    return expandMotif(motif, [], keyAt(5))!.map(({ pitch }) => pitch);
  };
  // The lead goes up seven semitones from the first section, which has no key signature, to G
  // major. Drums keep their pitches, since there a pitch picks a sound.
  expect(pitchesOf('synth_lead', [60, 64, 65])).toEqual([67, 71, 72]);
  expect(pitchesOf('drum_groove', [36, 38, 42])).toEqual([36, 38, 42]);
});

it('leans on the beat as a groove does, and never turns notes round', () => {
  const even = { swingPercent: 50, offsets: [0, 120, -120, 0] };
  // With 66 percent swing the off-beat moves from 480 to 0.66 of 960, rounded to 634, and the
  // beats stay put.
  expect([0, 480, 960, 1440].map((tick) => inGroove({ swingPercent: 66, offsets: [] }, tick))).toEqual([
    0, 634, 960, 1594,
  ]);
  // The offsets bring 240 and 480 to the same tick, 360, and the notes between them land there too
  // instead of crossing.
  expect([240, 300, 420, 480].map((tick) => inGroove(even, tick))).toEqual([360, 360, 360, 360]);
});

it.each<[Partial<AudioToolForm>, object | null]>([
  [{ tool: 'manual_ensemble', inputs: ['a'] }, null],
  [{ tool: 'change_pitch', inputs: ['a', 'b'] }, null],
  [
    { tool: 'time_stretch', inputs: ['a'], out: ' b.wav ' },
    { out: 'b.wav', rate: 2 },
  ],
  [
    { tool: 'align', inputs: ['a', 'b'] },
    { phaseOption: 'auto', matchSilence: true, specMatch: false, saveAligned: true },
  ],
])('asks an audio tool for %j', (change, request) => {
  const form = { out: '', outputFormat: 'wav', rate: 2, phaseOption: 'auto', matchSilence: true } as AudioToolForm;
  const { tool, inputs } = change;
  expect(audioToolRequest({ ...form, specMatch: false, saveAligned: true, ...change })).toEqual(
    request && { tool, inputs, outputFormat: 'wav', ...request },
  );
});
