/*
 * Follows a vocal track through edits while its phrases are still to be sung. `start` gives the
 * planner a `find` that notes which phrases it was asked for and answers undefined until `sing`
 * declares them done. The tests alternate between `plan` and `sing`, and read from the counts
 * which phrases an edit makes necessary again. File names show whether a sound was reused, and
 * start times where it is heard.
 */
import type { Command } from '@lumivane/core/music';
import { expect, test } from 'vitest';
import { songWith } from '../../document/testing.ts';
import type { MadeSound, MaterialRequest } from '../../material/index.ts';
import { touchedBy } from './owners.ts';
import { Planner } from './planner.ts';

/** Two phrases of two notes, with half a bar between them; 120 beats a minute. */
const score: Command[] = [
  { cmd: 'addTrack', track: { id: 'v', kind: 'vocal', voicing: 'poly' } },
  ...[1, 3].map(
    (bar): Command => ({
      cmd: 'writeBarClip',
      clipId: `clip${bar}`,
      trackId: 'v',
      startBar: bar,
      endBar: bar,
      bars: [
        {
          barNumber: bar,
          notes: [0, 1].map((beat) => ({
            id: `${bar}-${beat}`,
            onsetTickInBar: (beat + 1) * 960,
            durationTicks: 960,
            midiPitch: 60 + beat,
            lyric: { text: '啦' },
          })),
        },
      ],
    }),
  ),
];

function start() {
  const { song, events } = songWith(score);
  const sung = new Set<string>();
  const asked = new Set<string>();
  const find = (request: MaterialRequest | MadeSound) => {
    // Requests that aren't for a made sound are answered with 'missing', so nothing but phrases
    // can become ready.
    if (!('make' in request)) return 'missing' as const;
    asked.add(request.key);
    return sung.has(request.key)
      ? { file: request.key, channels: 1 as const, frames: 100_000, sampleRate: 48_000 }
      : undefined;
  };
  const planner = new Planner(find);
  const rowsOf = song.rowsOf.bind(song);
  const plan = () => {
    // Planning twice after one edit passes the same ids again. That does no harm, since a track
    // that still waits is looked at in any case.
    const touched = events.length > 0 ? touchedBy(events.at(-1)!.patches, song.tables) : undefined;
    const [voice] = planner.plan(song.tables, 0, { rowsOf, touched }).song.tracks;
    const clips = voice.clips.map(({ material, start: at }) => ({ file: material.file, at: at / 48_000 }));
    return { clips, singing: voice.singing };
  };
  /** Everything that was asked for is sung; gives how many phrases that were. */
  const sing = () => {
    // A phrase sung earlier is not counted again, so 0 means that the last plan needed nothing
    // new.
    const fresh = asked.difference(sung);
    for (const key of fresh) sung.add(key);
    return fresh.size;
  };
  return { song, plan, sing };
}

test('an edit sings its phrase anew, and until then the former one sounds on', () => {
  const { song, plan, sing } = start();
  expect(plan()).toEqual({ clips: [], singing: { done: 0, total: 2 } });
  expect(sing()).toBe(2);
  const before = plan();
  // The sound begins 0.6 seconds before its first note. The first note lies at 0.5 seconds, which
  // would give -0.1, so that clip is held at 0; the second phrase starts on beat 2 of bar 3, at
  // 4.5 seconds.
  expect(before.clips.map(({ at }) => at)).toEqual([0, 4.5 - 0.6]);
  expect(before.singing).toEqual({ done: 2, total: 2 });

  song.transact([{ cmd: 'moveNotes', noteIds: ['3-1'], deltaTicks: 0, deltaPitch: 2 }]);
  // The clips are still the former ones, though one phrase now counts as not done.
  expect(plan()).toEqual({ clips: before.clips, singing: { done: 1, total: 2 } });
  expect(sing()).toBe(1);
  const after = plan();
  expect(after.clips[0]).toEqual(before.clips[0]);
  expect(after.clips[1].file).not.toBe(before.clips[1].file);

  // Undone, moved and made quicker it is all known, or goes on at its new place.
  song.undo();
  expect(plan()).toEqual(before);
  song.transact([{ cmd: 'moveClips', clipIds: ['clip3'], deltaBars: 2 }]);
  // Two bars later is 4 seconds later. The file is the same and nothing is sung again, as a
  // phrase's key doesn't depend on its place.
  expect(plan().clips[1]).toEqual({ file: before.clips[1].file, at: 8.5 - 0.6 });
  expect(sing()).toBe(0);
  song.transact([{ cmd: 'setTempo', points: [{ position: { bar: 1 }, bpm: 240 }] }]);
  // At 240 bpm the 17 beats before the moved phrase last 4.25 seconds. Both phrases have other
  // lengths now and are asked for anew, while the former sounds already start at the new places.
  expect(plan().clips.map(({ at }) => at)).toEqual([0, 4.25 - 0.6]);
  expect(sing()).toBe(2);
});

test('notes that sound together are sung by two, and a drawn pitch belongs to its phrase alone', () => {
  const { song, plan, sing } = start();
  // The first call asks for the phrases, `sing` makes them ready, and the second call takes them
  // up.
  plan();
  sing();
  plan();
  const target = { kind: 'expression', trackId: 'v', param: 'pitch' } as const;
  // Bar 3 starts at tick 7680, so 8640 is where the second phrase begins. The first phrase lies
  // outside the bend, hence one phrase to sing.
  const bend = [
    { tick: 8640, value: 50, interp: 'smooth' as const },
    { tick: 9000, value: 0, interp: 'gap' as const },
  ];
  song.transact([{ cmd: 'addPoints', target, points: bend }]);
  plan();
  expect(sing()).toBe(1);
  song.transact([
    {
      cmd: 'addNotes',
      trackId: 'v',
      startBar: 1,
      endBar: 1,
      bars: [{ barNumber: 1, notes: [{ onsetTickInBar: 960, durationTicks: 1920, midiPitch: 67 }] }],
    },
  ]);
  // The long note sounds over both notes of bar 1 and becomes a third phrase for another voice.
  // The two that were sung before still count as done.
  expect(plan().singing).toEqual({ done: 2, total: 3 });
});
