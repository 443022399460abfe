/*
 * Tests undo and redo across one list of steps that the user, agents and other devices all add to.
 * Most edits go through a song's transact, and what came of them is read from its items, flags and
 * tables; the test of stored steps also drives a bare History and Store. Edits from another device
 * come in through editElsewhere, and copy, where it is used, must end up equal to the song's own
 * tables. Order matters throughout: an undo or redo settles the steps before it, so an agent's
 * later call no longer joins them.
 */
import type { Command } from '@lumivane/core/music';
import { expect, test } from 'vitest';
import { History } from './history.ts';
import { Store } from './store.ts';
import { editElsewhere, songWith } from './testing.ts';

const titled = (title: string): Command[] => [{ cmd: 'setMetadata', title }];
const titleOf = ({ song }: ReturnType<typeof songWith>) => song.tables.project._.metadata.title;

test("calls of one turn are one step, until the user's own edit or undo comes between", () => {
  const open = songWith();
  const { song } = open;
  const agent = (title: string, mark: string) => song.transact(titled(title), { actor: `agent:${mark}`, label: title });
  agent('a1', 'a');
  agent('a2', 'a');
  song.transact(titled('mine'), { label: 'mine' });
  agent('a3', 'a');
  agent('b1', 'b');
  expect(song.items().map((item) => item.label)).toEqual(['a1', 'mine', 'a3', 'b1']);
  song.undo();
  // The undo has left three steps and settled them, so this call starts a step of its own,
  // although the last one, a3, is of the same turn.
  agent('a4', 'a');
  expect(song.items().map((item) => item.label)).toEqual(['a1', 'mine', 'a3', 'a4']);
  // Undoing "mine" shows a2, not a1: the joined step keeps the label of its first call but ends at
  // the title of its second.
  const titles = [1, 2, 3, 4].map(() => {
    song.undo();
    return titleOf(open);
  });
  expect(titles).toEqual(['a3', 'mine', 'a2', 'Song']);
  expect(song.flags).toEqual({ canUndo: false, canRedo: true });
  expect(song.items().every((item) => item.undone)).toBe(true);
});

test("one undo takes a turn's work back and leaves what the user has done meanwhile, unless they belong together", () => {
  const { song } = songWith([{ cmd: 'addTrack', track: { id: 'mine', kind: 'instrument' } }]);
  const agent = (...commands: Command[]) => song.transact(commands, { actor: 'agent:a', label: 'Bass' });
  const track = (id: string): Command => ({ cmd: 'addTrack', track: { id, kind: 'instrument' } });
  const clip = (trackId: string, bar: number): Command => ({
    cmd: 'writeBarClip',
    trackId,
    startBar: bar,
    endBar: bar,
  });
  const held = () => [Object.keys(song.tables.tracks), Object.keys(song.tables.clips).length, song.bars.totalBars];
  agent(track('bass'), clip('bass', 20));
  song.transact([track('pad'), clip('mine', 3), { cmd: 'setMetadata', title: 'Mine' }], { label: 'My edit' });
  song.transact([clip('pad', 12)]);
  // This call first moves the earlier Bass step past both of the user's edits and then joins it.
  // The tracks bass and pad both stand in the trackOrder of the one project row, so the swap has
  // to part edits within a row.
  agent(clip('bass', 2));
  expect(song.items().map(({ label }) => label)).toEqual(['Edit', 'My edit', 'Edit', 'Bass']);
  const whole = structuredClone(song.tables);
  song.undo();
  // The two clips left are the user's, in bars 3 and 12; the agent's, in bars 20 and 2, went
  // together.
  expect(held()).toEqual([['mine', 'pad'], 2, 20]);
  expect(song.tables.project._).toMatchObject({ trackOrder: ['mine', 'pad'], metadata: { title: 'Mine' } });
  song.redo();
  expect(song.tables).toEqual(whole);

  // The redo has settled all four steps, so this begins a new one instead of growing the Bass step
  // above.
  agent(clip('bass', 5));
  song.transact([clip('bass', 7)], { label: 'On their track' });
  agent(clip('bass', 9));
  song.undo();
  expect(
    song
      .items()
      .filter(({ undone }) => !undone)
      .at(-1)?.label,
  ).toBe('On their track');
});

test('a history that was written down goes on both ways, and holds no more than 200 steps', () => {
  const { song } = songWith();
  // With the track added below, 206 steps are made and the limit drops the first six. The oldest
  // one kept sets the title 7, so undoing everything ends at 6.
  for (let number = 1; number <= 205; number++) song.transact(titled(`${number}`));
  song.transact([{ cmd: 'addTrack', track: { id: 'a', kind: 'audio' } }]);
  song.undo();
  song.undo();
  // Stored steps are only patches, and read works out the full rows from the tables it is given.
  // These must therefore stand where the song stood at writing, here after two undos.
  const store = new Store(structuredClone(song.tables));
  const history = new History();
  history.read(JSON.parse(`{${song.history.write()}}`), store);
  expect(history.items()).toEqual(song.items());

  // History only moves the step between its lists and hands it out; the caller has to apply the
  // changes to the store.
  for (let step = history.redo(); step; step = history.redo()) store.apply(step.changes, 'redo');
  expect(Object.keys(store.tables.tracks)).toEqual(['a']);
  let steps = 0;
  for (let step = history.undo(); step; step = history.undo()) {
    store.apply(step.changes, 'undo');
    steps++;
  }
  expect(steps).toBe(200);
  expect(store.project.metadata.title).toBe('6');
});

test.each<[string, Command, boolean]>([
  ['another track', { cmd: 'writeBarClip', trackId: 'b', startBar: 1, endBar: 1 }, true],
  ['its track', { cmd: 'writeBarClip', trackId: 'a', startBar: 2, endBar: 2 }, false],
  ['the bus that it sends to', { cmd: 'removeBus', stripId: 'hall' }, false],
  ['where bars begin', { cmd: 'setMeters', changes: [{ bar: 1, numerator: 3, denominator: 4 }] }, false],
])('a step that was taken back outlasts what another device does only if it can: %s', (_, elsewhere, outlasts) => {
  const { song, copy } = songWith([
    { cmd: 'addTrack', track: { id: 'a', kind: 'instrument' } },
    { cmd: 'addTrack', track: { id: 'b', kind: 'instrument' } },
    { cmd: 'addBus', id: 'hall', name: 'Hall', kind: 'reverb' },
  ]);
  song.transact([{ cmd: 'setSend', stripId: 'a', bus: 'hall', levelDb: -6 }]);
  song.undo();
  // An undone step is kept only while it is apart from what comes in, and here it is the send from
  // a to hall: an edit of track b leaves it alone, the others touch its track, its bus or the bar
  // grid.
  editElsewhere(song, elsewhere);
  expect(song.flags.canRedo).toBe(outlasts);
  // Where the step was dropped, this redo finds nothing to do and the strip stays without a send,
  // hence 0 against 1 below.
  song.redo();
  expect(song.tables.strips.a.sends ?? []).toHaveLength(Number(outlasts));
  expect(copy).toEqual(song.tables);
});

test('a deleted note does not outlive the clip that another device has deleted', () => {
  const notes = [{ onsetTickInBar: 0, durationTicks: 960, midiPitch: 60 }];
  const { song } = songWith([
    { cmd: 'addTrack', track: { id: 'a', kind: 'instrument' } },
    { cmd: 'writeBarClip', trackId: 'a', startBar: 1, endBar: 1, clipId: 'c', bars: [{ barNumber: 1, notes }] },
  ]);
  song.transact([{ cmd: 'deleteNotes', noteIds: Object.keys(song.tables.notes) }]);
  song.undo();
  editElsewhere(song, { cmd: 'deleteClips', clipIds: ['c'] });
  // Redoing the deletion and undoing it again would otherwise put back a note whose clip is gone.
  expect(song.flags.canRedo).toBe(false);
});

test('what comes back after another device has made the song shorter still fits into it', () => {
  const { song } = songWith([
    { cmd: 'addTrack', track: { id: 'a', kind: 'instrument' } },
    { cmd: 'writeBarClip', trackId: 'a', startBar: 20, endBar: 20, clipId: 'c' },
  ]);
  song.transact([{ cmd: 'deleteClips', clipIds: ['c'] }]);
  editElsewhere(song, { cmd: 'setTotalBars', totalBars: 10 });
  // The number of undos is left open, because the shortening may lie above or beneath the deletion
  // in the list.
  while (!song.tables.clips.c) song.undo();
  expect(song.bars.totalBars).toBe(20);
});

test('what an agent has cut off at the end of a song comes back with room for it, whatever the user has done meanwhile', () => {
  const { song } = songWith([
    { cmd: 'addTrack', track: { id: 'lead', kind: 'instrument' } },
    { cmd: 'addTrack', track: { id: 'tape', kind: 'audio' } },
    { cmd: 'writeBarClip', trackId: 'lead', clipId: 'last', startBar: 10, endBar: 10 },
  ]);
  const agent = (...commands: Command[]) => song.transact(commands, { actor: 'agent:a' });
  agent({ cmd: 'deleteClips', clipIds: ['last'] }, { cmd: 'setTotalBars', totalBars: 8 });
  const sound = { path: 'a.wav', sampleRate: 48_000, lengthSamples: 48_000 };
  song.transact([{ cmd: 'addAudioClip', trackId: 'tape', startTick: 0, ...sound }]);
  // This joins the cut made before the user's audio clip, so a single undo removes the clip in bar
  // 2, brings back "last" and restores the ten bars.
  agent({ cmd: 'writeBarClip', trackId: 'lead', startBar: 2, endBar: 2 });
  song.undo();
  expect([Object.keys(song.tables.clips), song.bars.totalBars]).toEqual([['last'], 10]);
  song.redo();
  expect(song.bars.totalBars).toBe(8);
});

test('automation goes along with the clips it lies under, when it is asked to', () => {
  const target = { kind: 'strip', stripId: 'a', param: 'pan' } as const;
  const at = (...ticks: number[]) => ticks.map((tick) => ({ tick, value: tick / 100_000, interp: 'linear' as const }));
  const { song } = songWith([
    { cmd: 'addTrack', track: { id: 'a', kind: 'instrument' } },
    { cmd: 'writeBarClip', trackId: 'a', startBar: 1, endBar: 1, clipId: 'c' },
    { cmd: 'addPoints', target, points: at(100, 3840, 8000) },
    { cmd: 'mixer', op: { op: 'setAutomationFollowsClips', on: true } },
  ]);
  const ticks = () =>
    Object.values(song.tables.controlPoints)
      .map((point) => point.tick)
      .sort((a, b) => a - b);
  song.transact([{ cmd: 'duplicateClips', clipIds: ['c'], deltaBars: 2 }]);
  // A bar has 3840 ticks here, so the copy goes 7680 further: 100 gives 7780, and 8000 gives way
  // because it lies in the range copied to. The point at 3840 is already outside the clip and is
  // not copied.
  expect(ticks()).toEqual([100, 3840, 7780]);
  song.transact([{ cmd: 'moveClips', clipIds: ['c'], deltaBars: 1 }]);
  // The move takes 100 to 3940 and clears the bar it enters, and with it the point at 3840.
  expect(ticks()).toEqual([3940, 7780]);
});

test('undo and redo let no input be heard that is off', () => {
  const { song, copy } = songWith([{ cmd: 'addTrack', track: { id: 'voice', kind: 'audio' } }]);
  const record = (fields: object) => song.transact([{ cmd: 'setTrackRecord', trackId: 'voice', ...fields }]);
  const heard = () => song.tables.tracks.voice.record?.monitor ?? 'off';
  record({ monitor: 'fx' });
  record({ armed: true });
  record({ monitor: 'direct' });
  // The input is on at this moment, so undo may change how it is heard, from direct back to fx.
  song.undo();
  expect(heard()).toBe('fx');
  record({ monitor: 'off' });
  for (const way of ['undo', 'undo', 'undo', 'redo', 'redo', 'redo'] as const) {
    song[way]();
    expect([way, heard()]).toEqual([way, 'off']);
    expect(copy).toEqual(song.tables);
  }
  // Only monitoring is held back; the armed flag returns with the redo.
  expect(song.tables.tracks.voice.record).toMatchObject({ armed: true });
});
