/*
 * Checks the logic below the voice dialogs without rendering: how form values become tool
 * arguments, how replies are read, and how a conversion runs from start to undo. The pure
 * functions get tables of input and expected output. The conversion tests drive the useConverting
 * store against a scripted engine, whose asked and edits lists record the tool calls and the
 * project commands. Such a test hands the engine's stop to a variable of the file, so that it also
 * ends after a failure.
 */
import { fitVibrato } from '@lumivane/core/music';
import { afterEach, expect, it, vi } from 'vitest';
import { useVocalEditor } from '../state/index.ts';
import { readVcBackend, voiceConversionArgs, voiceState } from './conversion.ts';
import { applyConversion, confirmConversion, startConverting, undoConversion, useConverting } from './converting.ts';
import { readVocalSynth, voiceQuality } from './synth-check.ts';
import { scriptedEngine } from './testing.ts';
import {
  breathArgs,
  phonemeArgs,
  pitchCorrectionArgs,
  readKeyCandidates,
  type TuneRange,
  tuneScope,
  type VibratoForm,
  vibratoOp,
  vibratoPreview,
} from './tune.ts';

/**
 * Does nothing at first, so the hook below also works after tests that start no engine.
 */
let stop = async () => {};
// The arrow looks the variable up when the hook runs; passing stop itself would keep the first,
// empty function.
afterEach(() => stop());

const track = (voiceConversion?: Record<string, unknown>) => ({ id: 'voice', kind: 'audio' as const, voiceConversion });

// Values out of range are brought to the nearest limit and not refused: 30 semitones become 24, a
// protect of 0.8 becomes 0.5. Transpose and speaker are rounded to whole numbers, the index rate
// to two places. Null is sent as a value, while undefined counts as not given.
it.each([
  [{ transpose: 30 }, { transpose: 24 }],
  [
    { transpose: 7.4, protect: 0.8, indexRate: 0.333 },
    { transpose: 7, protect: 0.5, indexRate: 0.33 },
  ],
  [
    { seed: -5, speakerId: null },
    { seed: 0, speakerId: null },
  ],
  [
    { speakerId: 2.6, modelRef: null },
    { speakerId: 3, modelRef: null },
  ],
  [{ bypass: false, backend: undefined }, { bypass: false }],
])('asks for a voice within its limits: %j', (given, sent) => {
  expect(voiceConversionArgs('t', given)).toEqual({ trackId: 't', ...sent });
});

it('reads which back end works, and how far a voice is', () => {
  const sessions = [{ role: 'encoder', requested: 'coreml', effective: 'cpu', reason: 'no memory' }];
  // Each reason is put together from the session's role and its own reason, and loaded is false
  // when the reply doesn't mention it.
  expect(readVcBackend({ backend: { requested: 'coreml', effective: 'mixed', sessions } })).toMatchObject({
    effective: 'mixed',
    reasons: ['encoder：no memory'],
    loaded: false,
  });
  // A bare name is not a report, so there is nothing to show.
  expect(readVcBackend({ backend: 'cpu' })).toBeNull();
  // One case for each state, in the order expected below. A model without consent is pending, and
  // a bypass outranks a consent that was given.
  const states = [undefined, { model: 'm' }, { model: 'm', consent: {} }, { model: 'm', consent: {}, bypass: true }];
  expect(states.map((one) => voiceState({ name: '', ...track(one) }, false))).toEqual([
    ...['none', 'pending', 'on', 'bypassed'],
  ]);
});

const terms = { model: 'new', modelHash: '', statement: 'Only for songs' };

it('puts the former voice back without agreeing to its terms for the user', async () => {
  const { project, asked } = await scriptedEngine({
    tracks: [track({ model: 'old', modelHash: 'h', transpose: 3, consent: { statement: 'Ask me' } })],
    tools: {
      // Only the old voice asks for its terms, so it is the undo and not the first change that
      // runs into them.
      tessik_set_voice_conversion: ({ modelRef }) =>
        modelRef === 'old'
          ? { pendingUserConsent: { ...terms, model: 'old', modelHash: 'h' } }
          : { consent: 'confirmed' },
    },
  }).then((engine) => {
    // The parentheses are needed: a statement that starts with a brace would be read as a block.
    ({ stop } = engine);
    return engine;
  });
  startConverting('voice', 'new');
  // Converts on the track itself instead of on a new one, so undoing has to call the tool with the
  // old voice again.
  useConverting.setState({ target: 'same' });
  await applyConversion(project);
  expect(useConverting.getState()).toMatchObject({ phase: 'done', result: { name: 'new' } });
  await undoConversion(project);
  // Entries are pairs of tool and arguments; the last one is the call made by the undo.
  const [, back] = asked.at(-1)!;
  expect(back).toMatchObject({ trackId: 'voice', modelRef: 'old', transpose: 3, bypass: false });
  // Looks for the key and not its value: even a consent of false would count as answering for the
  // user.
  expect(asked.filter(([, args]) => 'consent' in args)).toEqual([]);
  // The terms go to the editor's store instead, where the user can answer them.
  expect(useVocalEditor.getState().consent).toMatchObject({
    model: 'old',
    modelHash: 'h',
    statement: 'Only for songs',
  });
  expect(useConverting.getState()).toMatchObject({ phase: 'idle', last: null });
});

it('takes the new track away again when the model fails or the user cancels', async () => {
  // The tool reads this variable when it is called, so the second half of the test can change the
  // answer without a new engine.
  let answer: unknown = 'No memory';
  const { project, edits, ...engine } = await scriptedEngine({
    tracks: [track()],
    audioClips: [{ trackId: 'voice' }],
    tools: { tessik_set_voice_conversion: () => answer },
  });
  ({ stop } = engine);
  startConverting('voice', 'new');
  // The target is left as startConverting sets it, which here means a new track with copied clips.
  await applyConversion(project);
  expect(useConverting.getState()).toMatchObject({ phase: 'idle', error: 'No memory', last: null });
  const names = () => edits.map(([, commands]) => commands.map(({ cmd }) => cmd));
  // Track and clips are added in one batch, and the failure takes the whole track away with a
  // second one.
  expect(names()).toEqual([['addTrack', 'duplicateAudioClips'], ['removeTrack']]);

  answer = new Promise((resolve) => {
    setTimeout(() => {
      // Set from a timer, so the cancelling happens while the call is still waiting and before its
      // reply comes.
      useConverting.setState({ cancelled: true });
      resolve({ pendingUserConsent: terms });
    });
  });
  await applyConversion(project);
  // The reply did ask for consent, but after a cancel it must not be shown. A cancel isn't an
  // error either, so that field is null.
  expect(useConverting.getState()).toMatchObject({ phase: 'idle', error: null, consent: null, last: null });
  // Skips the two batches of the failed run above.
  expect(names().slice(2)).toEqual([['addTrack', 'duplicateAudioClips'], ['removeTrack']]);
});

it('confirms only the model whose terms were shown', async () => {
  const issue = { code: 'voice.param_ignored', message: 'No index' };
  const { project, asked, patch, ...engine } = await scriptedEngine({
    tracks: [track()],
    tools: {
      // Asks for the terms until a call carries the consent, and reports the same issue both
      // times.
      tessik_set_voice_conversion: ({ consent }) => ({
        issues: [issue],
        ...(!consent && { pendingUserConsent: terms }),
      }),
    },
  });
  ({ stop } = engine);
  const setModel = async (model: string) => {
    // The scripted engine doesn't write the model to the track by itself, so the test patches the
    // row and waits until the mirror has it.
    patch({ table: 'tracks', id: 'voice', op: 'set', field: 'voiceConversion', value: { model } });
    await vi.waitFor(() => expect(project.mirror.getRow('tracks', 'voice')?.voiceConversion).toEqual({ model }));
  };
  startConverting('voice', 'new');
  useConverting.setState({ target: 'same' });
  await applyConversion(project);
  expect(useConverting.getState()).toMatchObject({ phase: 'consent', consent: terms });
  await confirmConversion(project);
  // Still just the call of applyConversion: without the tick, confirming sends nothing.
  expect(asked).toHaveLength(1);
  useConverting.setState({ agreed: true });
  await setModel('new');
  await confirmConversion(project);
  // The confirmation names only the track and the consent, not the model. That is why the track's
  // model has to be compared before it is sent.
  expect(asked.at(-1)?.[1]).toEqual({ trackId: 'voice', consent: true });
  // Both replies carried the issue, yet it is listed once.
  expect(useConverting.getState().result?.issues).toHaveLength(1);

  startConverting('voice', 'new');
  useConverting.setState({ target: 'same' });
  await applyConversion(project);
  useConverting.setState({ agreed: true });
  // The terms on show belong to the model new, so the agreement must not be used for this one.
  await setModel('other');
  await confirmConversion(project);
  expect(useConverting.getState().error).toBe('这条轨上的模型变了，请重新开始');
  // Two conversions and one confirmation; the last confirmation was stopped before it reached the
  // engine.
  expect(asked).toHaveLength(3);
});

const bars = { on: false, start: 1, end: 4 };
/**
 * A range without any limit. Its bars are switched off, so their start and end don't count.
 */
const range: TuneRange = { sections: [], bars, phrase: null, tailNotes: null, minMs: null, maxMs: null };

// Undefined means that there is no limit, null that no such range can exist. Bars count from 1 and
// may start and end in the same one; 2.4 tail notes are rounded to 2, but 0 is refused, as is a
// shortest length above the longest.
it.each([
  [{}, undefined],
  [
    { sections: ['a'], phrase: 'tail' as const, tailNotes: 2.4 },
    { sectionIds: ['a'], phrase: 'tail', tailNotes: 2 },
  ],
  [{ bars: { on: true, start: 2, end: 2 } }, { bars: { startBar: 2, endBar: 2 } }],
  [{ bars: { on: true, start: 0, end: 2 } }, null],
  [{ bars: { on: true, start: 3, end: 2 } }, null],
  [{ tailNotes: 0 }, null],
  [{ minMs: 200, maxMs: 100 }, null],
])('takes a range of notes only if there can be one: %j', (change, scope) => {
  expect(tuneScope({ ...range, ...change })).toEqual(scope);
});

/**
 * Each value has to be corrected: 130 comes down to 100, -5 up to 0, 50.4 is rounded to 50, and
 * 512 comes down to 300.
 */
const settings = { strength: 130, transitionMs: -5, keepVibrato: 50.4, minNoteMs: 512 };
const limited = { trackId: 't', strength: 100, transitionMs: 0, keepVibrato: 50, minNoteMs: 300 };

// The way of choosing decides what is sent. The score track goes along for auto and score only,
// and ignoreBlueprint is dropped when a key is given. A root of 11.6 comes out as 11 and not as
// 12, which would be outside the octave.
it.each([
  ['auto', { ignoreBlueprint: true }, { ignoreBlueprint: true, scoreTrackId: 's' }],
  ['detect', { dryRun: true }, { scale: 'detect', dryRun: true }],
  ['key', { ignoreBlueprint: true }, { scale: { root: 11, scale: 'minor' } }],
  ['score', {}, { scale: 'score', scoreTrackId: 's' }],
] as const)('asks for the pitch of %s', (by, options, sent) => {
  const choice = { by, root: 11.6, scale: 'minor', scoreTrackId: 's' };
  expect(pitchCorrectionArgs('t', null, choice, settings, options)).toEqual({ ...limited, ...sent });
});

const win = { on: false, unit: 'ms' as const, from: null, to: null };
/**
 * Has both delays filled in; delayMode decides which of the two is sent.
 */
const vibrato: VibratoForm = {
  ...{ depthCents: 50, rateHz: 5, delayMode: 'ms', delayMs: 100, delayRatio: 0.5, fadeInRatio: 0, fadeOutRatio: 0 },
  ...{ depthEndCents: null, rateEndHz: null, phaseDeg: 0, layered: true, win },
};

it('leaves out of a vibrato what changes nothing, and draws what is left', () => {
  // The fade-in is sent even at 0, while the zero fade-out, the zero phase and the empty end
  // values are left out.
  const op = { op: 'vibrato', depthCents: 50, rateHz: 5, fadeInRatio: 0 };
  expect(vibratoOp(vibrato)).toEqual({ ...op, delayMs: 100 });
  // Layered is sent only when it is false, and a window with an open end has no to.
  const other = { delayMode: 'ratio' as const, layered: false, win: { ...win, on: true, from: 20 } };
  expect(vibratoOp({ ...vibrato, ...other })).toEqual({
    ...{ ...op, delayRatio: 0.5, layered: false },
    window: { unit: 'ms', from: 20 },
  });
  const points = vibratoPreview(vibrato, 1000);
  // The first 100 ms are the delay, so the curve has to be flat there.
  expect(points.filter(({ cents }) => cents !== 0)[0].ms).toBeGreaterThan(100);
  expect(Math.max(...points.map(({ cents }) => cents))).toBeCloseTo(50, 0);
  // A note without length gives no points at all.
  expect(vibratoPreview(vibrato, 0)).toEqual([]);
});

it('asks for breaths and phonemes only where there are notes', () => {
  const form = { mode: 'breath' as const, strength: 0.5, minRestMs: 200, lengthMs: null };
  // An empty list of notes gives null, so nothing is asked for; the impossible range that starts
  // at bar 0 does the same.
  expect(breathArgs('t', { by: 'notes', noteIds: [] }, form)).toBeNull();
  expect(breathArgs('t', { by: 'range', range: { ...range, bars: { on: true, start: 0, end: 1 } } }, form)).toBeNull();
  expect(breathArgs('t', { by: 'range', range }, form, true)).toEqual({
    ...{ trackId: 't', mode: 'breath', strength: 0.5, minRestMs: 200 },
    dryRun: true,
  });
  // The spaces around the phoneme are trimmed before it is compared with the known ones.
  const rows = [{ ph: ' a ', off: 5 }];
  const note = { trackId: 't', noteId: 'n' };
  expect(phonemeArgs('t', 'n', rows, ['a'])).toEqual({ ...note, offsetsMs: [5] });
  // The known phonemes differ here, so they are sent too; in the call above they were the same and
  // only the offsets went out.
  expect(phonemeArgs('t', 'n', rows, ['b'])).toEqual({ ...note, offsetsMs: [5], phonemes: ['a'] });
  expect(phonemeArgs('t', 'n', [{ ph: ' ', off: 0 }], [])).toBeNull();
  // Resetting sends null for both fields, as leaving them out would not say that they are to be
  // cleared.
  expect(phonemeArgs('t', 'n', [], [], 'all')).toEqual({ ...note, phonemes: null, offsetsMs: null });
});

it('reads the keys that a voice may sing in', () => {
  // Confidences run from -1 to 5. The shares are held between 0 and 1 and only five rows are kept,
  // which gives 0, 0, 1, 1, 1.
  const candidates = Array.from({ length: 7 }, (_, root) => ({ name: `k${root}`, root, confidence: root - 1 }));
  const keySignature = { root: 'C', scale: 'major' };
  const found = readKeyCandidates({ key: { candidates, confident: 1 }, blueprint: { key: { keySignature } } });
  expect(found.rows.map(({ share }) => share)).toEqual([0, 0, 1, 1, 1]);
  expect(found).toMatchObject({ confident: true, doubts: [], blueprint: { key: 'C major', agreement: '' } });
  // A blueprint key without a signature counts as no blueprint.
  expect(readKeyCandidates({ blueprint: { key: {} } }).blueprint).toBeNull();
});

/**
 * A pitch curve in cents with one value for every 10 ms. It drifts up by 0.2 at each step, 40
 * cents over 200 values, so the fit has to tell the drift from the vibrato.
 */
const wave = (depth: number, hz: number, length = 200) =>
  Array.from({ length }, (_, at) => 6000 + at * 0.2 + depth * Math.sin(2 * Math.PI * hz * at * 0.01));

it('measures the vibrato of long notes, and skips silence', () => {
  const fit = fitVibrato(wave(50, 6), 0.01)!;
  expect(fit.rate).toBeCloseTo(6, 1);
  expect(Math.abs(fit.depth - 50)).toBeLessThan(3);
  // 19 values are 0.19 seconds, too short to measure.
  expect(fitVibrato(wave(50, 6, 19), 0.01)).toBeNull();
  // The curve below lasts four seconds, so the silent note lies beyond its end and the short one
  // is no long note. That leaves two.
  const spans = [
    { id: 'good', startSec: 0, endSec: 2, midi: 60 },
    { id: 'flat', startSec: 2, endSec: 4, midi: 58 },
    { id: 'silent', startSec: 4, endSec: 6, midi: 60 },
    { id: 'short', startSec: 0, endSec: 0.2, midi: 60 },
  ];
  // The second half wavers by only 2 cents around 6000, while its note asks for 5800: it is both
  // flat and off its pitch, and one of two notes gives the ratio 0.5.
  const pitchCents = [...wave(50, 6), ...wave(2, 6)];
  const quality = voiceQuality('t', { view: { pitchCents, curveStepSeconds: 0.01, blobs: [] } }, spans);
  expect(quality).toMatchObject({ longNotes: 2, flatNotes: ['flat'], offsetNotes: ['flat'], flatRatio: 0.5 });
  // Without a curve the note's own measured values are used. The sign of the depth is dropped, and
  // a centre of 6100 is 100 cents away from the 6000 of MIDI note 60.
  const blob = { id: 'b', startSeconds: 0, endSeconds: 2, centerCents: 6100, vibrato: { depthCents: -30, rateHz: 5 } };
  expect(voiceQuality('t', { view: { blobs: [blob] } }, spans)).toMatchObject({
    ...{ longNotes: 1, flatNotes: [], offsetNotes: ['good'], vibratoRateMedian: 5, vibratoDepthMedian: 30 },
  });
});

it('reads what the stages say of synthesised voices', () => {
  // Nothing in the reply is about synthesised voices, so there is no report at all, not even an
  // empty one.
  expect(readVocalSynth({ exitCheck: { items: [] } })).toBeNull();
  // Only codes that begin with vocal_synth are kept, so the mix entry drops out. An ok of 1 isn't
  // taken as true and is read as false.
  const items = [{ code: 'vocal_synth.flat', ok: 1 }, { code: 'mix.loud' }];
  const report = readVocalSynth({ vocalSynth: { edits: 2 }, exitCheck: { items } });
  // A count that is missing from the reply becomes 0.
  expect(report).toMatchObject({ diagnoses: 0, edits: 2, conclusion: null, quality: [] });
  expect(report?.items).toEqual([{ code: 'vocal_synth.flat', ok: false, warn: false, message: '' }]);
});
