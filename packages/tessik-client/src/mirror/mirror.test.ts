/*
 * Checks the mirror from outside, through `load`, `apply`, the previews and the subscriptions.
 * Each test begins with a new mirror that has loaded the same small song at version 4, and changes
 * it with patches built to follow the mirror's version at that moment. Most expectations compare
 * who was told, or whether a row or list is still the same object, since views depend on both.
 */
import type { PatchEvent, ProjectSnapshot, RowPatch, Rows, TableName } from '@lumivane/core/music';
import { beforeEach, expect, it, vi } from 'vitest';
import { ProjectMirror } from './index.ts';

const note = (id: string, bar: number, clipId = 'c1') => ({
  id,
  clipId,
  bar,
  onsetTickInBar: 0,
  durationTicks: 240,
  velocity: 0.8,
});
const clip = (id: string, startBar: number, endBar: number, trackId = 'bass') => ({ id, trackId, startBar, endBar });
const byId = <Row extends { id: string }>(...rows: Row[]) => Object.fromEntries(rows.map((row) => [row.id, row]));

/**
 * Two tracks and three clips: `c1` and `c2` share the bass, `c3` is on the drums. Rows are out of
 * order on purpose of the sorting test. With 960 ticks to a quarter, bars 1 to 4 have 3,840 ticks
 * each and those from bar 5 on 2,880.
 */
const song = {
  version: 4,
  canUndo: false,
  canRedo: false,
  tables: {
    project: {
      _: {
        metadata: { title: 'Song', ppq: 960, sampleRate: 48_000 },
        timelineMap: {
          totalBars: 12,
          tempoAutomation: [],
          meterChanges: [
            { bar: 1, numerator: 4, denominator: 4 },
            { bar: 5, numerator: 3, denominator: 4 },
          ],
        },
        trackOrder: ['bass', 'drums'],
      },
    },
    tracks: byId({ id: 'drums', name: 'Drums', kind: 'instrument' }, { id: 'bass', name: 'Bass', kind: 'instrument' }),
    clips: byId(clip('c2', 9, 12), clip('c1', 1, 8), clip('c3', 1, 2, 'drums')),
    notes: byId(note('n3', 12, 'c2'), note('n1', 1), note('n2', 8)),
    lanes: byId({ id: 'l', target: { kind: 'strip', stripId: 'bass', param: 'pan' } }),
  },
} as unknown as ProjectSnapshot;

let mirror: ProjectMirror;
beforeEach(() => {
  mirror = new ProjectMirror();
  mirror.load(song);
});

/**
 * Reads the version when called, so a patch must be built right before it is applied. `more` can
 * override it to make one that does not fit.
 */
const patch = (patches: RowPatch[], more: Partial<PatchEvent> = {}): PatchEvent => ({
  ev: 'patch',
  project: 'p',
  version: mirror.version + 1,
  baseVersion: mirror.version,
  patches,
  kind: 'edit',
  actor: { kind: 'human', user: null },
  canUndo: true,
  canRedo: false,
  ...more,
});
const set = (table: TableName, id: string, field: string, value: unknown): RowPatch => ({
  table,
  id,
  op: 'set',
  field,
  value,
});
const insert = (table: TableName, row: { id: string }): RowPatch => ({ table, id: row.id, op: 'insert', row });

it('takes patches in their order and asks for a snapshot where one is missing', () => {
  expect(new ProjectMirror().apply(patch([]))).toBe('resync');
  expect(mirror.apply(patch([], { resync: true }))).toBe('resync');
  expect(mirror.apply(patch([], { version: 4 }))).toBe('ignored');
  // The mirror is at 4, so the step from 4 to 5 is missing.
  expect(mirror.apply(patch([], { version: 6, baseVersion: 5 }))).toBe('resync');
  // A value of null takes the field out of the row, which is why `name` is gone below.
  expect(mirror.apply(patch([set('tracks', 'bass', 'role', 'low'), set('tracks', 'bass', 'name', null)]))).toBe(
    'applied',
  );
  expect(mirror.getRow('tracks', 'bass')).toEqual({ id: 'bass', kind: 'instrument', role: 'low' });
  expect(mirror.version).toBe(5);
});

it.each<[string, RowPatch]>([
  ['a row that is there', insert('notes', note('n1', 3))],
  ['a row that is gone', { table: 'notes', id: 'n9', op: 'delete' }],
  ['a field of a row that is gone', set('notes', 'n9', 'bar', 2)],
  ['an unknown table', set('constructor' as TableName, 'x', 'y', 1)],
])('loads anew after a patch of %s', (_, wrong) => {
  const heard = vi.fn();
  mirror.subscribeRow('notes', 'n2', heard);
  // The first patch is good and stays in although the second fails. Its listener is told, but the
  // version does not move on.
  expect(mirror.apply(patch([set('notes', 'n2', 'velocity', 1), wrong]))).toBe('resync');
  expect(heard).toHaveBeenCalledOnce();
  expect(mirror.version).toBe(4);
});

it('keeps lists and rows the same until they change', () => {
  const tracks = mirror.list('tracks');
  const notes = mirror.list('notes');
  expect(notes.map(({ id }) => id)).toEqual(['n1', 'n2', 'n3']);
  mirror.apply(
    patch([
      insert('notes', note('n20', 3)),
      { table: 'notes', id: 'n1', op: 'delete' },
      insert('notes', note('a', 2)),
      set('notes', 'n3', 'velocity', 0.1),
      insert('notes', note('z', 2)),
      { table: 'notes', id: 'z', op: 'delete' },
    ]),
  );
  expect(mirror.list('tracks')).toBe(tracks);
  // Ids are compared as text, so `n20` comes before `n3`. `z` came and went within one patch and
  // leaves no trace.
  expect(mirror.list('notes').map(({ id }) => id)).toEqual(['a', 'n2', 'n20', 'n3']);
  // `n2` was not touched and is still the same object, although its neighbours changed.
  expect(mirror.list('notes')[1]).toBe(notes[1]);
  expect(mirror.list('notes')).toBe(mirror.list('notes'));
  expect(mirror.list('notes')[3].velocity).toBe(0.1);
});

it('finds notes by their bars, also after clips and notes have moved', () => {
  const ids = (track: string, first: number, last: number) =>
    mirror.notesInBars(track, first, last).map(({ id }) => id);
  expect([ids('bass', 8, 9), ids('bass', 12, 99), ids('bass', 2, 7)]).toEqual([['n2'], ['n3'], []]);
  // Moves one note along with its clip and another into a clip of the other track, so both indexes
  // have to follow.
  mirror.apply(
    patch([set('clips', 'c2', 'trackId', 'drums'), set('notes', 'n2', 'clipId', 'c3'), set('notes', 'n2', 'bar', 2)]),
  );
  expect([ids('bass', 1, 12), ids('drums', 1, 12)]).toEqual([['n1'], ['n2', 'n3']]);
  expect(mirror.clipIdsOfTrack('bass')).toEqual(['c1']);
  expect(mirror.noteIdsOfClip('c3')).toEqual(['n2']);
});

// Bar 5 begins at 4 × 3,840 = 15,360 and bar 6 at 15,360 + 2,880 = 18,240. Ticks before the start
// count as bar 1.
it.each([
  [-5, 1],
  [15_359, 4],
  [15_360, 5],
  [18_240, 6],
])('tick %i lies in bar %i', (tick, bar) => expect(mirror.barOfTick(tick)).toBe(bar));

it('tells only those whose bars a change reaches', () => {
  const heard: string[] = [];
  const follow = (name: string, first: number, last: number, track = 'bass') =>
    mirror.subscribeBars(track, first, last, () => heard.push(name));
  follow('5 to 8', 5, 8);
  follow('9 to 12', 9, 12);
  follow('drums', 1, 12, 'drums');
  mirror.subscribeTrack('bass', () => heard.push('track'));
  const stop = mirror.subscribeTable('notes', () => heard.push('notes'));
  const audio = { id: 'a', trackId: 'bass', startTick: 0 } as Rows['audioClips'];
  const point = { id: 'p', laneId: 'l', tick: 15_360, value: 0 } as Rows['controlPoints'];
  // Applies a patch and gives the names of those told, sorted, so that the order of telling does
  // not matter.
  const heardOf = (patches: RowPatch[], more?: Partial<PatchEvent>) => {
    heard.length = 0;
    expect(mirror.apply(patch(patches, more))).toBe('applied');
    return heard.toSorted();
  };

  expect(heardOf([set('notes', 'n2', 'velocity', 1)])).toEqual(['5 to 8', 'notes', 'track']);
  // The note leaves bar 8 and arrives in bar 9, so followers of both places must hear.
  expect(heardOf([set('notes', 'n2', 'bar', 9)])).toEqual(['5 to 8', '9 to 12', 'notes', 'track']);
  stop();
  expect(heardOf([set('clips', 'c2', 'endBar', 13)])).toEqual(['9 to 12', 'track']);
  // Tick 15,360 is the first of bar 5, and the lane leads to the bass.
  expect(heardOf([insert('controlPoints', point)])).toEqual(['5 to 8', 'track']);
  // Without a tick the point has no bar any more, so the change counts for the whole track.
  expect(heardOf([set('controlPoints', 'p', 'tick', null)])).toEqual(['5 to 8', '9 to 12', 'track']);
  const revision = mirror.trackRevision('bass');
  expect(heardOf([set('tracks', 'drums', 'name', 'D')])).toEqual(['drums']);
  expect(mirror.trackRevision('bass')).toBe(revision);
  // An audio clip's bars come with the patch in `barsOf`, as its row has only a start tick here.
  heardOf([insert('audioClips', audio)], { barsOf: { 'audioClips/a': [10, 11] } });
  expect(heardOf([set('audioClips', 'a', 'gainDb', 1)], { barsOf: { 'audioClips/a': [11, 11] } })).toEqual([
    '9 to 12',
    'track',
  ]);
  heard.length = 0;
  mirror.load(song);
  // A load tells all who are still listening; the follower of the notes table has stopped.
  expect(heard).toHaveLength(4);
  expect(mirror.trackRevision('bass')).toBeGreaterThan(revision);
});

it('goes on with the others when a listener fails', () => {
  const error = vi.spyOn(console, 'error').mockImplementation(() => {});
  const heard = vi.fn();
  mirror.subscribe(() => {
    throw new Error('Mine');
  });
  mirror.subscribe(heard);
  mirror.apply(patch([]));
  expect(heard).toHaveBeenCalledOnce();
  expect(error).toHaveBeenCalledOnce();
  error.mockRestore();
});

it('lays a drag over the rows until it is cleared', () => {
  const heard = vi.fn();
  mirror.subscribeRow('notes', 'n1', heard);
  // Nothing is laid over anything yet, so this tells nobody.
  mirror.clearPreview();
  mirror.setPreview('notes', 'n1', { velocity: 0.2 });
  mirror.setPreview('notes', 'n1', { bar: 3 });
  // A row that is not there can have a preview, but shows nothing. It is still counted by
  // `hasPreview` further down.
  mirror.setPreview('notes', 'gone', { bar: 3 });
  expect(heard).toHaveBeenCalledTimes(2);
  expect(mirror.getRow('notes', 'gone')).toBeUndefined();
  expect(mirror.getRow('notes', 'n1')).toMatchObject({ bar: 3, velocity: 0.2 });
  expect(mirror.getRow('notes', 'n1')).toBe(mirror.list('notes')[0]);

  // The preview hides the new velocity, while the pitch, which it does not cover, shows through.
  mirror.apply(patch([set('notes', 'n1', 'velocity', 1), set('notes', 'n1', 'midiPitch', 60)]));
  expect(mirror.getRow('notes', 'n1')).toMatchObject({ bar: 3, velocity: 0.2, midiPitch: 60 });
  expect(mirror.getBaseRow('notes', 'n1')).toMatchObject({ bar: 1, velocity: 1 });
  mirror.clearPreview([{ table: 'notes', id: 'n1' }]);
  expect(mirror.getRow('notes', 'n1')).toMatchObject({ bar: 1, velocity: 1 });
  // The preview of the missing row is left.
  expect(mirror.hasPreview()).toBe(true);
  mirror.clearPreview();
  expect(mirror.hasPreview()).toBe(false);
});
