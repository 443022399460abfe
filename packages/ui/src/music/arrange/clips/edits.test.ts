/*
 * Runs the clip and ruler edits against a real engine, with a ProjectMirror standing where the
 * page has its own. openSong builds the song, puts a small client into the session store and gives
 * back helpers that read the mirror as bar numbers. An edit travels from the tested function
 * through transact to the engine, and its patches come back into the mirror through follow. Many
 * edits return before the engine has answered, so tests wait with vi.waitFor before they read the
 * result. The session, view and app stores are shared by the tests, so openSong has to run first
 * in each of them.
 */
import { type Command, type PatchEvent, type ProjectSnapshot, TessikError } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { ProjectMirror } from '@lumivane/tessik-client/mirror';
import { afterEach, expect, test, vi } from 'vitest';
import { startMusicEngine } from '../../../../../../tests/harness/music-engine.ts';
import { useAppStore } from '../../../frame/app/index.ts';
import { useMusicSession } from '../../session/index.ts';
import { useArrangeView } from '../../state/index.ts';
import { addRulerItem, deleteRulerItem, findTempo, moveSection } from '../ruler/items.ts';
import { deleteClipIds, joinRight, moveSelectedClips, repeatSelection, splitSelectedAt } from './edits.ts';

/**
 * Ticks in one bar of this song. Bar n starts at (n - 1) * BAR, so bar 3 starts at tick 7680.
 */
const BAR = 3840;
const stops: (() => Promise<void>)[] = [];
afterEach(async () => {
  useMusicSession.setState({ project: null });
  // splice(0) empties the list while handing it over, so the next cleanup does not stop the same
  // engine twice.
  for (const stop of stops.splice(0)) await stop();
});

/** A song in the real engine, at 120 beats a minute: notes in bars 3 and 4, and sound of five beats from bar 3 on. */
async function openSong() {
  const { call, edit, events, stop } = await startMusicEngine();
  stops.push(stop);
  // 120 000 samples at 48 000 a second last 2.5 seconds, which is five beats or 4800 ticks at this
  // tempo. From bar 3 the sound therefore ends at tick 12480, a quarter into bar 4.
  const sound = { path: 'voice.wav', sampleRate: 48_000, lengthSamples: 120_000 };
  await edit(
    { cmd: 'removeTrack', trackId: 'flute' },
    { cmd: 'setTempo', points: [{ position: { bar: 1 }, bpm: 120 }] },
    { cmd: 'setTotalBars', totalBars: 16 },
    { cmd: 'addTrack', track: { id: 'keys', kind: 'instrument' } },
    { cmd: 'addTrack', track: { id: 'voice', kind: 'audio' } },
    { cmd: 'writeBarClip', trackId: 'keys', startBar: 3, endBar: 4, clipId: 'notes' },
    { cmd: 'addAudioClip', trackId: 'voice', startTick: 2 * BAR, id: 'sound', ...sound },
  );
  const mirror = new ProjectMirror();
  mirror.load(await call<ProjectSnapshot>('project.snapshot'));
  // Events up to here count as part of the snapshot; applying their patches again would put them
  // in twice.
  let seen = events.length;
  // Applies the patches that came since the last call and moves the mark, so it can be called at
  // any time without repeating one.
  const follow = () => {
    for (const event of events.slice(seen)) if (event.ev === 'patch') mirror.apply(event as PatchEvent);
    seen = events.length;
  };
  const project = {
    mirror,
    get version() {
      return mirror.version;
    },
    async transact(commands: Command[], options: object) {
      // The engine's failures arrive as plain errors with a message like "code: text". The part
      // before the first colon becomes the code of a TessikError, so that a caller can tell
      // failures apart by code.
      const answer = await call('project.transact', { commands, ...options }).catch(({ message }: Error) => {
        const [code] = message.split(': ');
        throw new TessikError(code, message);
      });
      // The mirror catches up before the answer is handed on, so code that awaits an edit already
      // reads the new rows.
      follow();
      return answer;
    },
    whenVersion: async () => follow(),
  };
  useMusicSession.setState({ project: project as unknown as ProjectClient });
  useArrangeView.setState({ selClips: new Set() });
  const showToast = vi.fn();
  useAppStore.setState({ showToast });
  return {
    mirror,
    showToast,
    /** What somebody else does; the page hears of it later. */
    async others(...commands: Command[]) {
      await edit(...commands);
      // For 50 ms the engine is ahead of the mirror. Edits sent in that time are built on old
      // rows.
      setTimeout(follow, 50);
    },
    select: (...ids: string[]) => useArrangeView.setState({ selClips: new Set(ids) }),
    notes: () =>
      mirror
        .list('clips')
        .map(({ startBar, endBar }) => [startBar, endBar])
        .sort(([a], [b]) => a - b),
    // Start positions as bar numbers with fractions: tick 12480 reads as 4.25.
    sounds: () =>
      mirror
        .list('audioClips')
        .map(({ startTick }) => startTick / BAR + 1)
        .sort((a, b) => a - b),
    tempos: () => mirror.getRow('project', '_')?.timelineMap.tempoAutomation.map(({ bpm }) => bpm),
  };
}

test('notes and sound that are repeated together keep their distance', async () => {
  const { select, notes, sounds } = await openSong();
  select('notes', 'sound');
  repeatSelection();
  // Called while the first repeat is still under way. It has to wait and then start from the first
  // copies, or both would land on bars 5 and 6.
  repeatSelection();
  await vi.waitFor(() =>
    expect(notes()).toEqual([
      [3, 4],
      [5, 6],
      [7, 8],
    ]),
  );
  // The sound moves by two whole bars like the notes, not by its own length of 1.25 bars.
  expect(sounds()).toEqual([3, 5, 7]);

  select('sound');
  repeatSelection();
  // Without notes the sound follows itself directly, five beats on, in the middle of a bar.
  await vi.waitFor(() => expect(sounds()).toEqual([3, 3 + 5 / 4, 5, 7]));
});

test('repeats nothing onto other clips', async () => {
  const { select, notes, showToast } = await openSong();
  select('notes');
  // The copy takes bars 6 and 7 while the original stays selected. Repeating bars 3 and 4 would
  // need bars 5 and 6, and bar 6 is taken.
  await moveSelectedClips(['notes'], { deltaBars: 3, dTicks: 0, copy: true });
  expect(repeatSelection()).toBe(false);
  expect(showToast).toHaveBeenCalledWith('后面放不下，会压到别的片段');
  expect(notes()).toEqual([
    [3, 4],
    [6, 7],
  ]);
});

test('sounds that are moved past the start stop together', async () => {
  const { sounds } = await openSong();
  await moveSelectedClips(['sound'], { deltaBars: 0, dTicks: BAR, copy: true });
  const ids = useMusicSession.getState().project!.mirror.ids('audioClips');
  // The two sounds start at ticks 7680 and 11520. A shift of -34560 is cut to -7680 for both, so
  // they keep their distance of one bar.
  await moveSelectedClips(ids, { deltaBars: 0, dTicks: -9 * BAR, copy: false });
  expect(sounds()).toEqual([1, 2]);
});

test('cuts what lies under the playhead at bar lines, sound anywhere, and joins it again', async () => {
  const { select, notes, sounds, showToast } = await openSong();
  select('notes', 'sound');
  // Tick 9984 is 2304 from the line of bar 3 and 1536 from that of bar 4, so the notes are cut at
  // bar 4. The sound is cut at the tick itself, which reads as 3.6.
  expect(splitSelectedAt(2.6 * BAR)).toBe(true);
  await vi.waitFor(() =>
    expect(notes()).toEqual([
      [3, 3],
      [4, 4],
    ]),
  );
  expect(sounds()).toEqual([3, 3.6]);
  // The left part has kept the id and covers bar 3 alone. The tick is its left edge, where a cut
  // would leave nothing on one side.
  select('notes');
  expect(splitSelectedAt(2 * BAR)).toBe(false);
  expect(showToast).toHaveBeenLastCalledWith('切不了：最近的小节线在片段边上');

  expect([joinRight('notes'), joinRight('sound')]).toEqual([true, true]);
  await vi.waitFor(() => expect([notes(), sounds()]).toEqual([[[3, 4]], [3]]));
  // The sound is whole again, so no clip carries on where it ends.
  expect(joinRight('sound')).toBe(false);
  // An id without a row is passed over and does not hold up the others.
  expect(deleteClipIds(['notes', 'sound', 'gone'])).toBe(true);
  await vi.waitFor(() => expect([notes(), sounds()]).toEqual([[], []]));
});

test('a tempo point that is deleted while somebody else adds one before it is the right one', async () => {
  const { tempos, others, showToast } = await openSong();
  await addRulerItem('tempo', 8 * BAR);
  const first = { position: { bar: 1, tickInBar: 0 }, bpm: 120 };
  const late = { position: { bar: 9, tickInBar: 0 }, bpm: 90 };
  // The id '9.0' means bar 9, tick 0 in the bar, which is where the point at 8 * BAR lies.
  await others({ cmd: 'setTempo', points: [first, { position: { bar: 5, tickInBar: 0 }, bpm: 140 }, late] });
  // The page still has the old list: sent as it is, it would take away the other's point.
  expect(await deleteRulerItem({ kind: 'tempo', id: '9.0' })).toBe(false);
  expect(showToast).toHaveBeenCalledWith('AI 刚改了这里');
  expect(tempos()).toEqual([120, 140, 90]);
  // The refused attempt has brought the mirror up to date, so the same call now works on the list
  // of three.
  expect(await deleteRulerItem({ kind: 'tempo', id: '9.0' })).toBe(true);
  expect(tempos()).toEqual([120, 140]);
  expect(await deleteRulerItem({ kind: 'tempo', id: '1.0' })).toBe(false);
  expect(findTempo('5.0')?.bpm).toBe(140);
});

test('a section takes its chords along, and leaves out what no longer fits', async () => {
  const { mirror } = await openSong();
  await addRulerItem('section', 0);
  await addRulerItem('chord', 0);
  await addRulerItem('chord', BAR);
  const [section] = mirror.list('sections');
  expect(section).toMatchObject({ startBar: 1, endBar: 8, type: 'verse' });
  // With true as the last argument the chords shift with the section, from bars 1 and 2 to 3 and
  // 4.
  await moveSection(section, 3, 10, true);
  const chords = () => mirror.list('sections')[0].chordProgression?.map(({ bar }) => bar);
  expect(chords()).toEqual([3, 4]);
  // With false the chords stay where they are, and the one in bar 3 now lies before the section
  // and is dropped.
  await moveSection(mirror.list('sections')[0], 4, 10, false);
  expect(chords()).toEqual([4]);
});
