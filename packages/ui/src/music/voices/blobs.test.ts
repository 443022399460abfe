/*
 * Checks how sung notes are loaded, targeted, edited, read and drawn. The tests of the first kinds
 * run against a scripted engine, whose two tools answer with whatever functions the test hands to
 * `song`. That helper also resets the shared stores, because they would otherwise carry a
 * selection or loaded notes from one test into the next. The last two tests call plain functions
 * and need no engine.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { type BlobView, useArrangeView, useVocalEditor } from '../state/index.ts';
import { applySurgery, blobTarget, cancelBlobs, loadBlobs, readBlobView, shiftBlobs } from './blobs.ts';
import { type BlobScene, blobAt, blobsWithin, fitBlobs, soundClock, traceCurve } from './geometry.ts';
import { scriptedEngine } from './testing.ts';

/**
 * Replaced by `song` and not set back, so the tests without an engine call the last one once more;
 * stopping twice has to be harmless.
 */
let stop = async () => {};
afterEach(() => stop());

/**
 * Echoes the track and clip it was asked about, as an answer to that very request. All notes get
 * the same time and pitch, since only their ids matter.
 */
const heard = (args: Record<string, unknown>, ...ids: string[]) => ({
  ok: true,
  trackId: args.trackId,
  audioClipId: args.audioClipId,
  view: { blobs: ids.map((id) => ({ id, startSeconds: 0, endSeconds: 1, centerCents: 6000 })) },
});

const clips = [
  { id: 'one', trackId: 'voice' },
  { id: 'two', trackId: 'voice', startTick: 9600 },
];

/**
 * What `list` and `surgery` return is the tool's answer: an object is a result, a string a refusal
 * with that message, and a promise holds the answer back.
 */
async function song(list: (args: Record<string, unknown>) => unknown, surgery: () => unknown = () => ({ issues: [] })) {
  const engine = await scriptedEngine({
    tracks: [
      { id: 'voice', kind: 'audio' },
      { id: 'choir', kind: 'vocal' },
      { id: 'keys', kind: 'instrument' },
    ],
    audioClips: clips,
    tools: { tessik_list_blobs: list, tessik_surgery_vocal: surgery },
  });
  stop = engine.stop;
  // An empty key with null blobs means that nothing has been loaded yet.
  useVocalEditor.setState({ blobs: null, blobsKey: '', blobClip: null, blobSel: new Set() });
  useArrangeView.setState({ selTrack: 'voice', selClips: new Set() });
  return engine;
}

it('never shows or edits the notes of one clip as those of another', async () => {
  // Replaced once the request for the second clip arrives, which lets the test choose the moment
  // of the answer.
  let answer = (_: unknown) => {};
  const { project, asked, patch, toasts } = await song((args) =>
    args.audioClipId === 'two'
      ? new Promise((resolve) => {
          answer = resolve;
        })
      : heard(args, 'b1'),
  );
  await loadBlobs(project);
  useVocalEditor.setState({ blobSel: new Set(['b1']) });
  // Names the first clip in the state in which its notes were heard; the edits below are bound to
  // it.
  const former = useVocalEditor.getState().blobsKey;

  useVocalEditor.setState({ blobClip: 'two' });
  const second = loadBlobs(project);
  // The former notes and their selection go as soon as loading starts, not when the answer is in.
  // In between, an edit could otherwise hit the wrong clip.
  expect(useVocalEditor.getState()).toMatchObject({ blobs: null, blobSel: new Set(), loading: true });
  // A second call while one is running joins it and gets the same promise.
  expect(loadBlobs(project)).toBe(second);
  // A key pressed before the change is still meant for the first clip.
  await applySurgery(project, [{ id: 'b1', shiftCents: 100 }], {}, former);
  expect(asked.at(-1)).toEqual([
    'tessik_surgery_vocal',
    { trackId: 'voice', audioClipId: 'one', blobEdits: [{ id: 'b1', shiftCents: 100 }] },
  ]);
  answer(heard({ trackId: 'voice', audioClipId: 'two' }, 'b9'));
  expect((await second)?.blobs.map(({ id }) => id)).toEqual(['b9']);

  // The same clip with another file or stretch has other notes.
  patch({ table: 'audioClips', id: 'one', op: 'set', field: 'offsetSamples', value: 4800 });
  // The patch reaches the mirror only after a while. Without this wait the old key could still
  // match and the edit would go through.
  await vi.waitFor(() => expect(project.mirror.getRow('audioClips', 'one')?.offsetSamples).toBe(4800));
  // The key no longer fits the clip, so the edit is refused with a toast instead of reaching notes
  // that were heard in other sound.
  expect(await applySurgery(project, [{ id: 'b1', shiftCents: 100 }], {}, former)).toBe(false);
  expect(toasts).toEqual(['这段录音刚刚变了，没有改']);
});

it('finds the recording to edit', async () => {
  const { project } = await song((args) => heard(args));
  // Gives the clip where there is one and otherwise the track, as a vocal track is edited without
  // a clip.
  const target = () => blobTarget(project)?.clip?.id ?? blobTarget(project)?.track.id;
  expect(target()).toBe('one');
  useArrangeView.setState({ selClips: new Set(['two']) });
  // A selected clip goes before the first one of the track, and a clip set in the vocal editor
  // goes before both.
  expect(target()).toBe('two');
  useVocalEditor.setState({ blobClip: 'one' });
  expect(target()).toBe('one');
  useArrangeView.setState({ selTrack: 'choir' });
  // The clip `one` is still set in the editor at this point, but it belongs to another track and
  // mustn't be taken.
  expect(target()).toBe('choir');
  useArrangeView.setState({ selTrack: 'keys' });
  expect(target()).toBeUndefined();
  expect(await loadBlobs(project)).toBeNull();
});

it('says why nothing was heard, and can be told to stop', async () => {
  // The second clip never gets an answer, so only cancelling can end that load.
  const { project, cancelled } = await song(({ audioClipId }) =>
    audioClipId === 'two' ? new Promise(() => {}) : 'Made of takes',
  );
  await loadBlobs(project);
  expect(useVocalEditor.getState()).toMatchObject({ loading: false, blobs: null, blobsError: 'Made of takes' });
  useVocalEditor.setState({ blobClip: 'two' });
  const second = loadBlobs(project);
  cancelBlobs();
  expect(await second).toBeNull();
  expect(useVocalEditor.getState()).toMatchObject({ loading: false, blobsError: '已取消' });
  // The local state changes at once, while the engine hears of the cancellation later.
  await vi.waitFor(() => expect(cancelled).toHaveLength(1));
});

it('loses no step of a held key, tells what was left out, and moves nothing after a refusal', async () => {
  // The second issue has no message, so it also covers one that has nothing to tell.
  let answer: unknown = { issues: [{ code: 'surgery.unknown_blobs', message: 'Some are gone' }, { code: 'other' }] };
  const { project, asked, toasts } = await song(
    (args) => heard(args, 'b1', 'b2'),
    () => answer,
  );
  await loadBlobs(project);
  // Ten steps of 10 cents without a pause between them have to arrive as a single edit of 100
  // cents.
  const steps = Array.from({ length: 10 }, () => shiftBlobs(project, ['b1'], 10));
  await Promise.all(steps);
  const sent = () => asked.flatMap(([name, args]) => (name === 'tessik_surgery_vocal' ? [args.blobEdits] : []));
  expect(sent()).toEqual([[{ id: 'b1', shiftCents: 100 }]]);
  expect(toasts).toContain('Some are gone');
  answer = 'The disk is full';
  // A preview stands for an edit that is on its way, so a refusal has to clear it; otherwise the
  // note would seem to have moved.
  useVocalEditor.setState({ preview: { ids: new Set(['b2']), cents: 100 } });
  expect(await applySurgery(project, [{ id: 'b2', centerCents: 6100 }])).toBe(false);
  expect(toasts.at(-1)).toBe('The disk is full');
  expect(useVocalEditor.getState().preview).toBeNull();
  // An edit without notes isn't a success either.
  expect(await applySurgery(project, [])).toBe(false);
});

it('reads what engines answer', () => {
  // Deliberately ragged: a pitch that is text, a blob that is a number, an unknown kind, and no
  // rate or step.
  const view = readBlobView({
    trackId: 't',
    view: {
      pitchCents: [6000, null, 'x'],
      blobs: [{ id: 'a', kind: 'hum', centerCents: 6010 }, 7, { id: 'b', kind: 'sibilant', sibilant: 1 }],
    },
    issues: [{ code: 'surgery.no_sound' }],
  });
  expect(view).toMatchObject({
    clipId: null,
    sampleRate: 48_000,
    step: 0.01,
    edited: null,
    codes: ['surgery.no_sound'],
  });
  // Unusable pitches turn into NaN and aren't removed, since the place in the list stands for the
  // time.
  expect(view.pitch).toEqual([6000, Number.NaN, Number.NaN]);
  // The 7 is dropped, and the unknown kind `hum` is read as a note.
  expect(view.blobs.map(({ kind, center }) => [kind, center])).toEqual([
    ['note', 6010],
    ['sibilant', undefined],
  ]);
});

/**
 * Each blob lasts half a second. Without a center it stands for a sound that has no pitch.
 */
const blob = (id: string, t0: number, center?: number) =>
  ({ id, kind: 'note', t0, t1: t0 + 0.5, center, sibilant: false, levelDb: 0 }) as BlobView['blobs'][number];

it('fits, finds and traces what is sung', () => {
  const clock = soundClock(undefined, null);
  const size = { width: 1000, height: 320 };
  const zoom = { min: 0.001, max: 10 };
  const none = fitBlobs({ blobs: [], lengthSeconds: 0 }, clock, size, zoom);
  // With nothing to fit, 480 ticks still take nine tenths of the 1000 pixels, so the zoom stays
  // finite.
  expect(none.pxPerTick).toBeCloseTo(900 / 480);
  const blobs = [blob('a', 0, 6000), blob('b', 1, 6700), blob('hiss', 2)];
  const { keyH, scrollY, ...view } = fitBlobs({ blobs, lengthSeconds: 3 }, clock, size, zoom);
  const centers = new Map([
    ['a', 6000],
    ['b', 6700],
  ]);
  const rows = { keyH, scrollY };
  const scene: BlobScene = { view: { ...view, width: 1000 }, rows, height: 320, clock, blobs, centers, moved: null };
  expect(blobsWithin(scene, 0, 0, 1000, 320)).toEqual(['a', 'b', 'hiss']);
  // A sound without a pitch has no row of its own, yet it can be hit near the bottom edge, here at
  // 310 of 320.
  expect(blobAt(scene, 990 * 0.9, 310)?.id).toBe('hiss');
  // A gap where nothing is sung; a note that is moved takes its curve along.
  const drawn: [string, number][] = [];
  // Keeps only the kind of stroke and its y, as the test makes no claim about x.
  const pen = {
    moveTo: (_: number, y: number) => void drawn.push(['move', y]),
    lineTo: (_: number, y: number) => void drawn.push(['line', y]),
  };
  // At 0.4 seconds apart the last two points lie at 1.2 and 1.6. The blob `b` runs from 1 to 1.5,
  // so it takes only the first of them along when it moves.
  const series = [6000, 6000, Number.NaN, 6700, 6700];
  traceCurve(pen, series, 0.4, { ...scene, moved: { ids: new Set(['b']), cents: 100 } });
  expect(drawn.map(([kind]) => kind)).toEqual(['move', 'line', 'move', 'line']);
  // That point is 100 cents higher than its unmoved neighbour, which is the height of one key; y
  // grows downwards, so the difference is positive.
  expect(drawn[3][1] - drawn[2][1]).toBeCloseTo(keyH);
});
