/*
 * Checks the three-way merge of song texts by changing one small song in two ways and joining the
 * results over a common base. `song` applies each edit to fresh tables, so no edit reaches another
 * text, and the `with...` helpers build on it. The tests cover joins with their conflict counts,
 * pairs that must give undefined, and recordings whose place and notes were changed on different
 * sides.
 */
import { expect, it } from 'vitest';
import { mergeSongTexts } from './merge-songs.ts';

type Rows = Record<string, Record<string, unknown>>;
type Song = Record<'project' | 'tracks' | 'strips' | 'clips' | 'notes' | 'lanes' | 'motifs', Rows>;

/** A song of one track with one clip, after one side's edits. */
function song(edit: (song: Song) => void = () => {}): string {
  // The motif is named `constructor` to catch lookups without `Object.hasOwn`: where it was
  // deleted, a plain read would find the inherited function instead of nothing.
  const tables: Song = {
    project: { _: { metadata: { title: 'Song' }, timelineMap: { totalBars: 8 }, trackOrder: ['bass'] } },
    tracks: { bass: { id: 'bass', name: 'Bass', colorSlot: 1 } },
    strips: { bass: { id: 'bass', kind: 'track', faderDb: 0 } },
    clips: { c: { id: 'c', trackId: 'bass', startBar: 1, endBar: 2 } },
    notes: { n: { id: 'n', clipId: 'c', bar: 1, onsetTickInBar: 0 } },
    lanes: {},
    motifs: { constructor: { id: 'constructor' } },
  };
  edit(tables);
  return JSON.stringify({ format: 'tessik-project', version: 1, tables });
}

const withTrack = (id: string, totalBars: number) =>
  song(({ project, tracks, strips }) => {
    tracks[id] = { id };
    strips[id] = { id, kind: 'track', faderDb: 0 };
    // Without a strip and a place in `trackOrder`, `faultsIn` reports the track. Merging ['bass',
    // 'own'] with ['bass', 'other'] starts from the second list and puts 'own' in after 'bass':
    // ['bass', 'own', 'other'].
    project._ = { ...project._, timelineMap: { totalBars }, trackOrder: ['bass', id] };
  });
const withNote = (id: string, fields: object) =>
  song(({ notes }) => Object.assign(notes, { [id]: { ...notes.n, id, ...fields } }));
const withClip = (startBar: number) =>
  song(({ clips }) => {
    const id = `c${startBar}`;
    clips[id] = { ...clips.c, id, startBar, endBar: startBar + 2 };
  });

// Rows hold mine, theirs, the conflict count and the tables expected. Tracks merge by field, but a
// note is taken whole: moved by both, it keeps bar 2 and tick 0 from mine, with one conflict.
it.each([
  [
    'tracks of both, and the longer song',
    withTrack('own', 12),
    withTrack('other', 9),
    0,
    {
      project: { _: { timelineMap: { totalBars: 12 }, trackOrder: ['bass', 'own', 'other'] } },
      tracks: { own: {}, other: {} },
    },
  ],
  [
    'two fields of one track',
    song(({ tracks }) => Object.assign(tracks.bass!, { name: 'Low' })),
    song(({ tracks }) => Object.assign(tracks.bass!, { colorSlot: 5 })),
    0,
    { tracks: { bass: { name: 'Low', colorSlot: 5 } } },
  ],
  [
    'a note that both moved, where it was moved to here',
    withNote('n', { bar: 2 }),
    withNote('n', { onsetTickInBar: 480 }),
    1,
    { notes: { n: { bar: 2, onsetTickInBar: 0 } } },
  ],
  [
    'no note in a clip that is gone',
    song((tables) => Object.assign(tables, { clips: {}, notes: {} })),
    withNote('new', { bar: 2 }),
    1,
    { clips: {}, notes: {} },
  ],
  [
    'what one has deleted, whatever its name',
    song((tables) => Object.assign(tables, { motifs: {} })),
    withTrack('other', 9),
    0,
    { motifs: {}, tracks: { other: {} } },
  ],
])('joins %s', (_, mine, theirs, conflicts, tables) => {
  const merged = mergeSongTexts(song(), mine, theirs);
  expect(merged?.conflicts).toBe(conflicts);
  const joined = JSON.parse(merged!.text).tables;
  expect(joined).toMatchObject(tables);
  if ('motifs' in tables) expect(Object.keys(joined.motifs)).toEqual([]);
  // Once both have it, nothing is left to join.
  expect(mergeSongTexts(theirs, merged!.text, merged!.text)).toEqual({ text: merged!.text, conflicts: 0 });
});

it('leaves apart what makes no song together', () => {
  // Bars 4 to 6 and 5 to 7 overlap on one track, a fault that neither side has alone.
  expect(mergeSongTexts(song(), withClip(4), withClip(5))).toBeUndefined();
  expect(mergeSongTexts(song(), withClip(4), '{"format":')).toBeUndefined();
  // Whole on its own, since all that hangs on the track goes with it. The fault arises only when
  // the other side's change keeps a row that needs the track or its strip.
  const withoutTrack = song((tables) => {
    Object.assign(tables, { tracks: {}, strips: {}, clips: {}, notes: {} });
    tables.project._ = { ...tables.project._, trackOrder: [] };
  });
  const louder = song(({ strips }) => Object.assign(strips.bass!, { faderDb: 3 }));
  const automated = song(({ lanes }) => Object.assign(lanes, { l: { id: 'l', target: { stripId: 'bass' } } }));
  const renamed = song(({ tracks }) => Object.assign(tracks.bass!, { name: 'Low' }));
  for (const changed of [louder, automated, renamed])
    expect(mergeSongTexts(song(), changed, withoutTrack)).toBeUndefined();
  // Somebody else's nonsense must not end a sync.
  const nonsense = song(({ clips }) => Object.assign(clips.c!, { trackId: { toString: 1, valueOf: 1 } }));
  // `String()` throws on an object whose `toString` and `valueOf` are not functions;
  // `mergeSongTexts` turns such an error into undefined.
  expect(mergeSongTexts(song(), withNote('new', {}), nonsense)).toBeUndefined();
});

it('keeps what both did to the notes of one recording, and where one has laid it', () => {
  const note = (startSeconds: number, endSeconds: number, cents: number) => ({ startSeconds, endSeconds, cents });
  const recorded = (clip: object) =>
    song((tables) => {
      const source = { path: 'a.wav', sampleRate: 48_000 };
      const row = { id: 'r', trackId: 'bass', startTick: 0, offsetSamples: 0, lengthSamples: 480_000, source };
      Object.assign(tables, { audioClips: { r: { ...row, tuning: [note(0, 1, -30)], ...clip } } });
    });
  // The cut at 2 splits the note that theirs has from 1 to 3, and its second part becomes legato.
  // The join at 7, where theirs has a note beginning, is not kept.
  const mine = recorded({
    startTick: 960,
    tuning: [note(0, 1, 50)],
    noteMarks: { cuts: [2], joins: [5, 7], later: true },
  });
  const theirs = recorded({
    tuning: [note(0, 1, -30), note(1, 3, 100), note(7, 8, 20)],
    noteMarks: { resynth: [1], newer: 1 },
  });
  const merged = mergeSongTexts(recorded({}), mine, theirs);
  expect(merged?.conflicts).toBe(0);
  expect(JSON.parse(merged!.text).tables.audioClips.r).toMatchObject({
    startTick: 960,
    tuning: [note(0, 1, 50), note(1, 2, 100), { ...note(2, 3, 100), legato: true }, note(7, 8, 20)],
    noteMarks: { cuts: [2], joins: [5], resynth: [1], later: true, newer: 1 },
  });

  // One has cut the clip, the other has changed notes on both sides of the cut.
  const timing = [[1, 1.1]];
  const changed = recorded({ tuning: [note(0, 1, 50), note(7, 8, 20)], timing });
  const cut = JSON.parse(recorded({ lengthSamples: 240_000 }));
  // At 48,000 samples a second the cut lies at 5 seconds of 10. `rest` has no base row, so
  // `cutFrom` finds `r` by its source and sample range, and the changed notes are merged from
  // there.
  const rest = { ...cut.tables.audioClips.r, id: 'rest', startTick: 9600, offsetSamples: 240_000 };
  cut.tables.audioClips.rest = rest;
  // Either side may be the one that cut; both parts get the whole tuning, even notes outside their
  // samples.
  for (const sides of [
    [JSON.stringify(cut), changed],
    [changed, JSON.stringify(cut)],
  ] as const) {
    const joined = mergeSongTexts(recorded({}), ...sides);
    expect(joined?.conflicts).toBe(0);
    const both = { timing, tuning: [note(0, 1, 50), note(7, 8, 20)] };
    expect(JSON.parse(joined!.text).tables.audioClips).toMatchObject({
      r: { ...both, lengthSamples: 240_000 },
      rest: { ...rest, ...both },
    });
  }
});
