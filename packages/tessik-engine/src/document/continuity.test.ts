/*
 * Checks that sound and notes keep their distances when tempo, meter or place changes. Songs are
 * built from commands with the small helpers below, and the joints between audio clips are
 * measured in real time, since equal ticks last differently at different tempos. The limits are
 * mostly in milliseconds, about as long as a tick of rounding. Further tests cover joined edits
 * from two devices, warnings about overlaps, takes, and notes carried into another meter.
 */
import { type AudioClipRow, type Command, secondsAt, tempoSegments } from '@lumivane/core/music';
import { expect, test } from 'vitest';
import { randomFrom } from '../signal/index.ts';
import type { OpenSong } from './song.ts';
import { songWith } from './testing.ts';

const RATE = 48_000;
const tempo = (...points: [bar: number, bpm: number][]): Command => ({
  cmd: 'setTempo',
  points: points.map(([bar, bpm]) => ({ position: { bar }, bpm })),
});
/**
 * Six seconds from the second beat on. At 120 beats a minute and 960 ticks a beat, a second is
 * 1920 ticks, so the clip reaches from 960 to 12480.
 */
const sound = (fields: Partial<Extract<Command, { cmd: 'addAudioClip' }>>): Command => ({
  cmd: 'addAudioClip',
  id: 'a',
  trackId: 'tape',
  startTick: 960,
  path: 'a.wav',
  sampleRate: RATE,
  lengthSamples: 6 * RATE,
  ...fields,
});
const tape: Command = { cmd: 'addTrack', track: { id: 'tape', kind: 'audio' } };

const secondsOf = (song: OpenSong, tick: number) =>
  secondsAt(tempoSegments(song.tables.project._.timelineMap, song.bars), tick, 960);

/** The holes and overlaps between clips that follow each other, in milliseconds. */
function breaks(song: OpenSong): number[] {
  // A hole comes out positive and an overlap negative. The end is taken from the plain length in
  // samples, so this fits recordings at their own speed, not loops that follow the tempo.
  const clips = Object.values(song.tables.audioClips).toSorted((a, b) => a.startTick - b.startTick);
  return clips.slice(1).map((clip, index) => {
    const before = clips[index];
    const end = secondsOf(song, before.startTick) + before.lengthSamples / before.source.sampleRate;
    return (secondsOf(song, clip.startTick) - end) * 1000;
  });
}
/**
 * Needs two clips or more: without a joint the maximum is -Infinity, and a limit from above would
 * hold without showing anything.
 */
const worst = (song: OpenSong) => Math.max(...breaks(song).map(Math.abs));

test('the parts of a recording stay together in any tempo and meter, and it is told that they moved', () => {
  const { song } = songWith([tape, sound({})]);
  // The cuts run from late to early, so that each falls into the first part, which is still called
  // a.
  for (const atTick of [5000, 4001, 3003, 1500]) song.transact([{ cmd: 'splitAudioClip', audioClipId: 'a', atTick }]);
  const starts = () => Object.values(song.tables.audioClips).map(({ startTick }) => startTick);
  const before = starts();
  const { commit } = song.transact([tempo([1, 100])]);
  // Four cuts make five parts; the first stays and four follow it.
  expect(commit?.issues).toMatchObject([{ severity: 'warn', message: expect.stringContaining('4 of their parts') }]);
  const changes: Command[] = [
    tempo([1, 150]),
    tempo([1, 61], [2, 173]),
    { cmd: 'setMeters', changes: [{ bar: 1, numerator: 7, denominator: 8 }] },
    { cmd: 'setMeters', changes: [{ bar: 1, numerator: 4, denominator: 4 }] },
  ];
  expect(worst(song)).toBeLessThan(1);
  for (const change of changes) {
    song.transact([change]);
    expect(worst(song)).toBeLessThan(1);
  }
  song.transact([tempo([1, 120])]);
  // Exactly the old ticks, not just close ones: rounding must not add up over the changes.
  expect(starts()).toEqual(before);

  // Together to where the tempo is another, as a copy and as they are.
  song.transact([tempo([1, 120], [5, 90])]);
  // Moved by 15360 ticks, four bars of 4/4, the first part goes from 960 to 16320, into the
  // stretch at 90 beats a minute.
  const clips = Object.values(song.tables.audioClips);
  song.transact(
    clips.map((clip) => ({ cmd: 'updateAudioClip', audioClipId: clip.id, startTick: clip.startTick + 15_360 })),
  );
  expect(worst(song)).toBeLessThan(1);
  song.transact([{ cmd: 'duplicateAudioClips', audioClipIds: clips.map(({ id }) => id), deltaTicks: -15_360 }]);
  // The copies end at 6.5 s and the moved parts start at about 8.67 s. That hole between the two
  // groups is the one break allowed; the joints within both must hold.
  expect(breaks(song).filter((gap) => Math.abs(gap) >= 1)).toHaveLength(1);
});

test('a recording that was cut anywhere stays in one piece, however slow or fast the song becomes', () => {
  // A fixed seed, so a failure comes back on the next run.
  const random = randomFrom(7);
  const from = (low: number, high: number) => low + Math.floor(random() * (high - low));
  for (let song = 0; song < 20; song++) {
    const { song: own } = songWith([tape, tempo([1, from(20, 60)]), sound({ lengthSamples: 60 * RATE })]);
    for (let cut = 0; cut < 8; cut++) {
      const last = Object.values(own.tables.audioClips).toSorted((a, b) => b.startTick - a.startTick)[0];
      // The cuts always fall inside the sound: eight of at most 1499 ticks make 11992, while 60
      // seconds at 20 beats a minute are 19200.
      const atTick = last.startTick + from(100, 1500);
      own.transact([{ cmd: 'splitAudioClip', audioClipId: last.id, atTick }]);
    }
    for (let change = 0; change < 10; change++) {
      own.transact([tempo([1, from(20, 60)], [from(2, 5), from(20, 400)])]);
      // A tick lasts so long at 20 beats a minute.
      expect(worst(own)).toBeLessThan(3.2);
    }
  }
});

test('a recording that one device cuts while another changes the tempo stays in one piece', () => {
  const foreign = { fields: {}, tables: {} };
  const cut = (atTick: number): Command => ({ cmd: 'splitAudioClip', audioClipId: 'a', atTick });
  const slower: Command[] = [tempo([1, 77], [2, 55])];
  // Both ways round, since the side that joins may hold either the cuts or the new tempo.
  for (const [here, there] of [
    [slower, [cut(5000), cut(3000)]],
    [[cut(5000), cut(3000)], slower],
  ]) {
    const { song } = songWith([tape, sound({})]);
    // The common start of both sides is cloned before either changes anything, and the other song
    // gets a clone of its own.
    const base = { tables: structuredClone(song.tables), foreign };
    const other = songWith(there, structuredClone(song.tables)).song;
    song.transact(here);
    expect(song.join(base, { tables: other.tables, foreign }, { foreign, isOwn: true })?.isWhole).toBe(true);
    expect(Object.keys(song.tables.audioClips)).toHaveLength(3);
    // The slowest tempo here is 55, where a tick lasts about 1.14 ms.
    expect(worst(song)).toBeLessThan(1.2);
  }
});

test('what was recorded into a recording stays in it, and another sound stays on its beat', () => {
  // The second of a.wav that b was recorded over, kept as a take of b. It fills the gap between a,
  // which ends 2 s into the file, and c, which goes on at 3 s.
  const taken = {
    id: 't',
    path: 'a.wav',
    sampleRate: RATE,
    offsetSamples: 2 * RATE,
    lengthSamples: RATE,
    startTick: 3840,
  };
  const { song } = songWith([
    tape,
    sound({ startTick: 0, lengthSamples: 2 * RATE }),
    sound({ id: 'b', path: 'new.wav', startTick: 3840, lengthSamples: RATE, takes: [taken] }),
    sound({ id: 'c', startTick: 5760, offsetSamples: 3 * RATE, lengthSamples: RATE }),
    sound({ id: 'hit', path: 'hit.wav', startTick: 7680, lengthSamples: RATE }),
  ]);
  song.transact([tempo([1, 90])]);
  // The first two joints are a to b and b to c; the third leads to hit, which is a sound of its
  // own and keeps its tick.
  expect(
    breaks(song)
      .slice(0, 2)
      .every((gap) => Math.abs(gap) < 1),
  ).toBe(true);
  expect(song.tables.audioClips.hit.startTick).toBe(7680);
});

test('it is told when loops cover each other in shorter bars, and only then', () => {
  // Four seconds at 120 are eight beats or 7680 ticks, so the two loops meet exactly at the start
  // of bar 3 in 4/4.
  const loop = { startTick: 0, lengthSamples: 4 * RATE, loopMode: { followTempo: true, sourceBpm: 120 } };
  const { song } = songWith([tape, sound(loop), sound({ ...loop, id: 'b', startTick: 7680 })]);
  const issues = (command: Command) => song.transact([command]).commit?.issues.map(({ where }) => where);
  const meter = (numerator: number): Command => ({
    cmd: 'setMeters',
    changes: [{ bar: 1, numerator, denominator: 4 }],
  });
  expect(issues(tempo([1, 90]))).toEqual([]);
  // In 3/4, bar 3 starts at 5760 while the first loop still lasts until 7680. In 2/4 they overlap
  // even more, but they did so before, so nothing new is told.
  expect(issues(meter(3))).toEqual(['track:tape/clip:b']);
  expect(issues(meter(2))).toEqual([]);
});

test('takes change at the same place of their sound in another tempo and at another place', () => {
  const take = (id: string, startTick: number) => ({
    id,
    path: `${id}.wav`,
    sampleRate: RATE,
    offsetSamples: 4800,
    lengthSamples: 5 * RATE,
    startTick,
  });
  const { song } = songWith([
    tape,
    sound({
      takes: [take('x', 960), take('y', 1440)],
      comp: [
        { tick: 960, takeId: 'x' },
        { tick: 2880, takeId: 'y' },
      ],
    }),
  ]);
  // Where the second take comes in, measured from the start of the clip and of that take: 1920
  // ticks or 1 s, and 1440 ticks or 0.75 s at 120.
  const turns = ({ comp, takes, startTick }: AudioClipRow) => [
    secondsOf(song, comp![1].tick) - secondsOf(song, startTick),
    secondsOf(song, comp![1].tick) - secondsOf(song, takes![1].startTick),
  ];
  const changes: Command[][] = [
    [tempo([1, 77])],
    [tempo([1, 120], [4, 200])],
    [{ cmd: 'updateAudioClip', audioClipId: 'a', startTick: 11_520 }],
  ];
  for (const commands of changes) {
    song.transact(commands);
    const [inClip, inTake] = turns(song.tables.audioClips.a);
    expect(inClip).toBeCloseTo(1, 2);
    expect(inTake).toBeCloseTo(0.75, 2);
  }
});

test('notes keep their distances in a clip that is moved or copied to another meter', () => {
  const notes = [0, 960, 2880, 3360].map((onsetTickInBar, index) => ({
    onsetTickInBar,
    durationTicks: 480,
    midiPitch: 60 + index,
  }));
  for (const cmd of ['moveClips', 'duplicateClips'] as const) {
    const { song } = songWith([
      { cmd: 'addTrack', track: { id: 'lead', kind: 'instrument' } },
      {
        cmd: 'setMeters',
        changes: [
          { bar: 1, numerator: 4, denominator: 4 },
          { bar: 5, numerator: 3, denominator: 4 },
        ],
      },
      { cmd: 'writeBarClip', trackId: 'lead', clipId: 'c', startBar: 1, endBar: 1, bars: [{ barNumber: 1, notes }] },
    ]);
    const { commit } = song.transact([{ cmd, clipIds: ['c'], deltaBars: 5 }]);
    expect(commit?.issues).toMatchObject([{ where: 'bar:6' }]);
    const clip = Object.values(song.tables.clips).find(({ startBar }) => startBar === 6)!;
    // Bars from 5 on have 2880 ticks, so the notes at 2880 and 3360 land in bar 7 at 0 and 480,
    // and the clip needs a second bar.
    expect(clip.endBar).toBe(7);
    const own = song.rowsOf('notes', clip.id).map((note) => (note.bar - 6) * 2880 + note.onsetTickInBar);
    expect(own.sort((a, b) => a - b)).toEqual([0, 960, 2880, 3360]);
    // There is no room for a second bar.
    song.transact([{ cmd: 'writeBarClip', trackId: 'lead', startBar: 10, endBar: 10 }]);
    // The clip to move on must be the one in bars 6 and 7: three bars further it would take 9 and
    // 10, and 10 is filled. After a copy, c itself is still in bar 1.
    const source = cmd === 'moveClips' ? 'c' : clip.id;
    expect(() => song.transact([{ cmd, clipIds: [source], deltaBars: 3 }])).toThrow('There is already a clip');
  }
});
