/*
 * Checks that a planner fed one edit after another arrives at the same song as a planner starting
 * from nothing. One `Planner` lives through the whole test and is told which ids the last event
 * touched, while a fresh one reads the full tables for comparison. The edits are then undone one
 * by one under the same check. Last, object identity shows that an untouched track's plan was
 * reused and not merely rebuilt alike.
 */
import type { Command } from '@lumivane/core/music';
import { expect, test } from 'vitest';
import { songWith } from '../../document/testing.ts';
import { touchedBy } from './owners.ts';
import { Planner } from './planner.ts';

const notes = (...pitches: number[]) =>
  pitches.map((midiPitch, beat) => ({
    id: `n${midiPitch}`,
    onsetTickInBar: beat * 960,
    durationTicks: 960,
    midiPitch,
  }));
const addTrack = (id: string): Command => ({ cmd: 'addTrack', track: { id, kind: 'instrument' } });
const write = (trackId: string, startBar: number, ...pitches: number[]): Command => ({
  cmd: 'writeBarClip',
  clipId: `${trackId}${startBar}`,
  trackId,
  startBar,
  endBar: startBar,
  bars: [{ barNumber: startBar, notes: notes(...pitches) }],
});
const fader = { kind: 'strip', stripId: 'a', param: 'fader_db' } as const;

/**
 * The order matters, as later steps use what earlier ones left: the send to `hall` needs its bus,
 * and `a` is removed last because the steps before it still edit its notes and fader.
 */
const steps: Command[][] = [
  [{ cmd: 'moveNotes', noteIds: ['n60'], deltaTicks: 240, deltaPitch: 2 }],
  [{ cmd: 'setNoteProps', noteIds: ['n70', 'n61'], velocity: 20 }],
  [{ cmd: 'moveClips', clipIds: ['a1'], deltaBars: 3, toTrackId: 'b' }],
  [{ cmd: 'addPoints', target: fader, points: [{ tick: 0, value: -6, interp: 'linear' }] }],
  [
    {
      cmd: 'replaceLaneRange',
      target: fader,
      startTick: 0,
      endTick: 10,
      points: [{ tick: 5, value: 1, interp: 'step' }],
    },
  ],
  [{ cmd: 'setStrip', stripId: 'b', mute: true }],
  [
    { cmd: 'addBus', id: 'hall', name: 'Hall', kind: 'reverb' },
    { cmd: 'setSend', stripId: 'b', bus: 'hall', levelDb: -3 },
  ],
  [{ cmd: 'deleteNotes', noteIds: ['n70'] }],
  [{ cmd: 'setTempo', points: [{ position: { bar: 1 }, bpm: 90 }] }],
  [addTrack('c'), write('c', 1, 40)],
  [{ cmd: 'removeTrack', trackId: 'a' }],
];

test('a plan that follows each edit is the one that is made anew, and keeps what was not touched', () => {
  const { song, events } = songWith([addTrack('a'), addTrack('b'), write('a', 1, 60, 61), write('b', 1, 70, 72)]);
  const following = new Planner();
  const rowsOf = song.rowsOf.bind(song);
  following.plan(song.tables, 0, { rowsOf });
  const agrees = () => {
    // Reads the last event alone, so this has to run after each single transaction or undo; two
    // edits in a row would leave the first one's ids unreported.
    const touched = touchedBy(events.at(-1)!.patches, song.tables);
    const { song: plan } = following.plan(song.tables, 0, { rowsOf, touched });
    expect(plan).toEqual(new Planner().plan(song.tables).song);
    return plan;
  };
  for (const commands of steps) {
    song.transact(commands);
    agrees();
  }
  for (const _ of steps) {
    song.undo();
    agrees();
  }
  const before = agrees();
  song.transact([{ cmd: 'setNoteProps', noteIds: ['n60'], velocity: 9 }]);
  const after = agrees();
  // `toBe` compares identity: `toEqual` would also pass for a track that was needlessly made
  // again.
  expect(after.tracks[0]).not.toBe(before.tracks[0]);
  expect(after.tracks[1]).toBe(before.tracks[1]);
  expect(after.time).toBe(before.time);
});
