/*
 * Checks the requests made from the form, the reading of the engine's answers and the course of a
 * job, with a fake project in the session store. The request and registry functions get tables of
 * cases, while the asynchronous ones run against a stubbed `tool` or `separate` and are judged by
 * the store or the rendered text. The stores are shared by the whole module, so they are reset
 * after each test.
 */
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, it, vi } from 'vitest';
import { useMusicSession } from '../session/index.ts';
import { type SeparationForm, type SeparationTarget, useAudioTools } from '../state/index.ts';
import { listSepModels, normalizeSepRegistry, refillSepPicks, registryFault, stemIssues } from './registry.ts';
import { backendSummary, separationRequest } from './request.ts';
import { cancelSeparation, startSeparation } from './run.ts';
import { SeparationOutcome } from './SeparationOutcome.tsx';

/**
 * Taken at import, before a test has changed anything, and put back after each one.
 */
const fresh = useAudioTools.getState();
const { sepForm } = fresh;
const file: SeparationTarget = { kind: 'file', path: '/a.wav' };
/**
 * The letters serve as hashes; a request needs them to be there, not to belong to a listed model.
 */
const pick = { ...sepForm.pick, model: 'M', main: 'V', splitter: 'K', deverber: 'R' };
const common = { audioPath: '/a.wav', options: { outputFormat: 'wav', backend: 'auto' }, source: { kind: 'own' } };

afterEach(() => {
  // `true` replaces the state instead of merging, so keys that a test has added go as well.
  useAudioTools.setState(fresh, true);
  useMusicSession.setState({ project: null });
});

// Cases without a mode rely on the default, `stems`. The range cases have a valid `pick`, so their
// null can come only from the range.
it.each<[string, Partial<SeparationForm>, object | null]>([
  ['a chain without a model', { mode: 'chain' }, null],
  [
    'a chain',
    { mode: 'chain', chain: [{ model: 'C', keep: ' vocals ' }] },
    { ...common, chain: [{ modelRef: { sha256: 'C' }, keep: 'vocals' }] },
  ],
  [
    'vocals without reverb',
    { mode: 'deverb', pick },
    {
      ...common,
      preset: 'deverb_vocals',
      presetArgs: { main: { model: { sha256: 'V' } }, deverber: { sha256: 'R' } },
    },
  ],
  ['an empty range', { pick, range: { on: true, start: 3, end: 3 } }, null],
  ['a range before the start', { pick, range: { on: true, start: -1, end: 3 } }, null],
  [
    'stems on tracks',
    { pick, place: true, placeStems: 'vocals，drums  bass', outExact: true },
    {
      ...common,
      preset: 'single',
      presetArgs: { model: { sha256: 'M' } },
      place: { asNewTracks: true, stems: ['vocals', 'drums', 'bass'] },
    },
  ],
])('asks for %s', (_, form, request) => {
  // The case is spread last, so it can turn `place` on again. `toEqual` also catches additional
  // fields, such as `outputDirExact` when `outExact` is set without a folder.
  expect(separationRequest({ ...sepForm, place: false, ...form }, file)).toEqual(request);
});

it('places nothing in a trial', () => {
  // The form asks for placing on purpose, to show that the trial overrides it.
  const request = separationRequest({ ...sepForm, pick, place: true }, file, { dryRun: true });
  expect(request).toMatchObject({ dryRun: true });
  expect(request).not.toHaveProperty('place');
});

const tool = vi.fn();
const open = (fields: object = {}) =>
  useMusicSession.setState({ project: { tool, ...fields } as unknown as ProjectClient, conn: 'ready' });

/**
 * The first model gives vocals too but is not converted, so a choice of `a` shows that it was
 * passed over.
 */
const models = [
  { sha256: 'b', name: 'Old', path: '/m/old.pth', stems: ['vocals', 'other'], converted: false },
  { sha256: 'a', name: 'Voice', path: '/m/voice.onnx', stems: ['Vocals', 'Instrumental'], converted: true },
];

it('looks through every folder, and keeps what it has found when one fails', async () => {
  open();
  useAudioTools.setState({
    sepDirs: { uvrDir: '', conversionsDir: '', tableFiles: ['t'], modelsDirs: ['1', '2', '3'] },
  });
  // Folder 1 gives an empty list, 2 fails and 3 gives the models, so the failure lies between two
  // good answers.
  tool.mockImplementation(async (_, { modelsDir }) => {
    if (modelsDir === '2') throw new Error('unreadable');
    return { models: modelsDir === '3' ? models : [] };
  });
  expect(await listSepModels({ remembered: true })).toBe(false);
  expect(tool.mock.calls.map(([, args]) => args)).toEqual(
    ['1', '2', '3'].map((modelsDir) => ({ tableFiles: ['t'], modelsDir })),
  );
  expect(useAudioTools.getState().regError).toContain('unreadable');
  refillSepPicks();
  const { sepForm: form, registry } = useAudioTools.getState();
  // No model fits `denoiser`, so that choice stays empty, while the chain's step falls back to the
  // model for vocals.
  expect([form.pick.main, form.pick.denoiser, form.chain[0]!.model]).toEqual(['a', '', 'a']);
  const chain = [
    { model: 'a', keep: 'vocals' },
    { model: 'a', keep: 'drums' },
    { model: 'gone', keep: 'x' },
  ];
  // Only `drums` is reported: `vocals` matches `Vocals` in spite of the capital, and `gone` is not
  // in the list.
  expect(stemIssues({ ...form, mode: 'chain', chain }, registry!.models).map(({ where }) => where)).toEqual(['chain1']);
});

it('names what is no model', () => {
  const { rejected, issues } = normalizeSepRegistry({
    models,
    unrecognized: [
      { path: '/x', sha256: 'a' },
      { path: '/y', why: 'unknown' },
    ],
    attached: [{ dir: '/gone', error: 'missing' }, { dir: '/m' }],
    issues: [{ code: 'x' }, { code: 'tables', message: 'no tables', params: { models: ['A', 1] } }],
  });
  // `/x` has the hash of a listed model and `/m` has no error, so neither is a rejection.
  expect(rejected).toEqual([
    { path: '/y', why: 'unknown' },
    { path: '/gone', why: 'missing' },
  ]);
  // The issue without a message is gone, and so is the number among the model names.
  expect(issues).toEqual([{ code: 'tables', message: 'no tables', models: ['A'] }]);
  expect(backendSummary({ backend: { effective: 1 } })).toBeNull();
});

// In the second case a model was found but is not converted, and `param` in the code makes it a
// matter of tables. The last case has found nothing, so there is nothing to explain.
it.each([
  [{ models }, null],
  [{ models: [models[0]], issues: [{ code: 'models.no_parameters', message: 'unknown' }] }, '登记失败：没找到参数表'],
  [{ unrecognized: [{ path: '/y', why: 'broken' }] }, '登记失败，原因见下方'],
  [{}, null],
])('says why %j holds no model that can run', (reply, fault) => {
  expect(registryFault(normalizeSepRegistry(reply))).toBe(fault);
});

function shown(): string {
  const place = document.createElement('div');
  const { sepResult, sepEstimate } = useAudioTools.getState();
  // `flushSync` makes React draw at once, so the text is there for the next line.
  flushSync(() => createRoot(place).render(<SeparationOutcome result={sepResult} estimate={sepEstimate} />));
  return place.textContent;
}

it.each([
  [{ ok: true, result: { stems: [{ name: 'Vocals', path: '/out/v.wav' }], placed: [{ trackId: 't' }] } }, '/out/v.wav'],
  [{ ok: true, result: { stems: [], issues: [{ code: 'quiet', message: 'Almost silent' }] } }, 'Almost silent'],
  [{ ok: false, error: { code: 'refused', message: 'No licence' } }, 'No licence'],
] as const)('shows %j', async (answer, text) => {
  open({ separate: () => ({ jobId: 'j', result: Promise.resolve(answer), cancel() {} }) });
  useAudioTools.setState({ sepInput: file, sepForm: { ...sepForm, pick } });
  await startSeparation();
  expect(shown()).toContain(text);
});

it('follows a job, runs one at a time, and says that it was cancelled', async () => {
  const separate = vi.fn((args: { jobId: string }, { onEvent }) => {
    // Sent before `separate` has returned, so it counts only if the job is already in the store.
    onEvent({ event: 'separate.progress', jobId: args.jobId, fraction: 0.4, stage: [1, 3], etaS: 9 });
    const { promise: result, resolve } = Promise.withResolvers();
    return { result, cancel: () => resolve({ ok: false, error: { code: 'cancelled', message: 'aborted' } }) };
  });
  open({ separate });
  useAudioTools.setState({ sepInput: file, sepForm: { ...sepForm, pick } });
  // Not awaited: the function runs up to its own `await` at once, so the job is stored when the
  // second start comes and is turned away.
  const done = startSeparation();
  await startSeparation();
  expect(separate).toHaveBeenCalledOnce();
  expect(useAudioTools.getState().sepJob).toMatchObject({ fraction: 0.4, stage: [1, 3], eta: 9 });
  cancelSeparation();
  // The outcome is stored only after the promise has been settled by the cancelling.
  await done;
  expect(shown()).toBe('已取消');
});
