/*
 * Runs the singer's tools against a started engine and checks what they answer, what they leave in
 * the project and how the pitch curve sounds afterwards. Each test calls `start` for an engine of
 * its own with the same bar, so ids and ticks can be written out as numbers. At 60 beats a minute
 * a beat is 960 ticks and lasts one second, and a bar is 3840 ticks; the expected values rest on
 * that.
 */
import type { Command, NoteRow, ProjectSnapshot } from '@lumivane/core/music';
import { expect, onTestFinished, test } from 'vitest';
import { startMusicEngine } from '../../../../../tests/harness/music-engine.ts';

/**
 * Pitches are in semitones, as MIDI counts them. `model` and `sung` run in step, so one index
 * means the same moment in both.
 */
interface Curve {
  segments: { startTick: number; ticks: number[]; model: number[]; sung: number[] }[];
}

/** One bar at 60 beats a minute: a long note, and two short ones after a rest. */
const score: Command[] = [
  { cmd: 'setTempo', points: [{ position: { bar: 1 }, bpm: 60 }] },
  { cmd: 'addTrack', track: { id: 'voice', kind: 'vocal' } },
  {
    cmd: 'writeBarClip',
    trackId: 'voice',
    startBar: 1,
    endBar: 1,
    bars: [
      {
        barNumber: 1,
        notes: [
          { id: 'long', onsetTickInBar: 0, durationTicks: 1440, midiPitch: 60, lyric: { text: '月' } },
          { id: 'short', onsetTickInBar: 1920, durationTicks: 240, midiPitch: 64, lyric: { text: '亮' } },
          { id: 'last', onsetTickInBar: 2160, durationTicks: 240, midiPitch: 67, lyric: { text: '啊' } },
        ],
      },
    ],
  },
];

async function start() {
  const music = await startMusicEngine();
  // Registered before the first edit, so the engine is stopped even if that edit or the test
  // fails.
  onTestFinished(() => music.stop());
  await music.edit(...score);
  // Fills in the prefix and the track; other arguments come last and could replace the track.
  const tool = <T>(name: string, args: object) =>
    music.call<T>('project.tool', { name: `tessik_${name}`, args: { trackId: 'voice', ...args }, actor: 'human' });
  // Covers the whole first bar with a value every 10 ms, so index 70 lies 700 ms into a segment.
  const curve = async () => (await tool<Curve>('pitch_curve', { startTick: 0, endTick: 3840, stepMs: 10 })).segments;
  const rows = async () => (await music.call<ProjectSnapshot>('project.snapshot')).tables;
  // From the lowest to the highest value: a vibrato of 100 cents each way swings by 2.
  const swing = (values: number[]) => Math.max(...values) - Math.min(...values);
  return { music, tool, curve, rows, swing };
}

test('the pitch of a voice is known before it sounds, and can be written down and taken away', async () => {
  const { tool, curve, rows, swing } = await start();
  const [first, second] = await curve();
  // The rest from 1440 to 1920 splits the curve in two; the short notes touch and share a segment.
  expect([first.startTick, first.ticks.at(-1), second.startTick]).toEqual([0, 1440, 1920]);
  // Vibrato on the long note alone; the two short ones are joined by a glide.
  expect(swing(first.model)).toBeCloseTo(0.7, 1);
  expect(second.model[0]).toBe(64);
  expect(second.model.at(-1)).toBe(67);
  // A jump from 64 to 67 would have nothing between 65 and 66, so this shows the glide.
  expect(second.model.some((value) => value > 65 && value < 66)).toBe(true);

  await tool('bake_pitch', { noteIds: ['long'] });
  const fixed = Object.values((await rows()).controlPoints);
  expect(fixed.length).toBeGreaterThan(20);
  const [baked] = await curve();
  // Once written down, the movement is no longer in the model but in the points: the model is
  // flat, and what is sung must match the earlier model to within 0.05 semitones.
  expect(swing(baked.model)).toBe(0);
  const differences = baked.sung.map((value, index) => Math.abs(value - first.model[index]));
  expect(Math.max(...differences)).toBeLessThan(0.05);
  await tool('bake_pitch', { noteIds: ['long'], clear: true });
  // Clearing gives back both segments exactly, not just nearly.
  expect(await curve()).toEqual([first, second]);
});

test('gestures leave alone what is drawn beside their notes, also in a lane that is switched off', async () => {
  const { music, tool, rows } = await start();
  const target = { kind: 'expression', trackId: 'voice', param: 'pitch' } as const;
  const point = (tick: number) => ({ tick, value: 30, interp: 'gap' }) as const;
  // Tick 1700 lies in the rest and 3000 after the last note ends at 2400, so neither belongs to a
  // note.
  await music.edit({ cmd: 'addPoints', target, points: [point(1700), point(3000)] });
  const { lanes, controlPoints } = await rows();
  // These points made the only lane, so the first key is the pitch lane.
  await music.edit({ cmd: 'setLane', laneId: Object.keys(lanes)[0], off: true });
  await tool('sculpt_vocal', { ops: [{ op: 'fall', cents: -200, lengthMs: 100 }] });
  const after = (await rows()).controlPoints;
  // The earlier points must still be there under their ids; added ones are allowed.
  expect(after).toMatchObject(controlPoints);
  // Two points were there before, so more than six are new, for three falls.
  expect(Object.keys(after).length).toBeGreaterThan(8);
});

test('gestures bend their notes and no others', async () => {
  const { tool, curve, swing } = await start();
  const before = await curve();
  // The long note lasts 1.5 s, so with a delay of half the vibrato begins after 750 ms.
  const vibrato = { op: 'vibrato', depthCents: 100, rateHz: 5, delayRatio: 0.5, fadeInRatio: 0 };
  const reply = await tool('sculpt_vocal', { ops: [vibrato], select: { phrase: 'head' } });
  // Two heads, because the rest starts a new phrase; the third note follows without a gap and is
  // no head.
  expect(reply).toMatchObject({ notes: 2, selected: ['月(1)', '亮(1)'], unsupported: [], issues: [] });
  const [long, short] = await curve();
  // The first 700 ms come before the vibrato and must be flat; over the whole note it swings by 2
  // semitones.
  expect(swing(long.sung.slice(0, 70))).toBeLessThan(0.01);
  expect(swing(long.sung)).toBeCloseTo(2, 1);
  // The last 200 ms belong to the third note, which was not chosen.
  expect(short.sung.slice(-20)).toEqual(before[1].sung.slice(-20));

  await tool('sculpt_vocal', { ops: [{ op: 'scoop', cents: -200, lengthMs: 100 }], noteIds: ['last'] });
  const scooped = (await curve())[1].sung;
  // The third note begins 250 ms into the segment, so index 26 is just after its start, where the
  // scoop is deepest.
  expect(scooped[26] - before[1].sung[26]).toBeCloseTo(-2, 0);
  expect(scooped.at(-1)).toBe(67);
});

test('a phrase dies away over its end, once, and the next begins as before', async () => {
  const { tool, curve, rows } = await start();
  const [before] = await curve();
  // Voicing is not named, so only pitch, loudness and tension are changed.
  const tail = { op: 'tail', lengthMs: 300, fallCents: 200, loudness: 0.5, tension: 0.25 };
  const die = () => tool('sculpt_vocal', { ops: [tail], noteIds: ['long'] });
  // Each lane by its name, with its points in order but without their ids, so that two drawings
  // can be compared by shape alone.
  const lanes = async () => {
    const { lanes: all, controlPoints } = await rows();
    const points = Object.values(controlPoints).sort((a, b) => a.tick - b.tick);
    return Object.values(all).map(({ id, target }) => {
      const own = points.filter(({ laneId }) => laneId === id).map(({ tick, value, interp }) => [tick, value, interp]);
      return [target.kind === 'expression' && target.param, own] as const;
    });
  };
  await die();
  const drawn = new Map(await lanes());
  // At a beat a second 300 ms are 288 ticks of a note that ends at 1440.
  expect(drawn.get('loudness')).toEqual([
    [1152, 0, 'smooth'],
    [1439, -0.5, 'gap'],
  ]);
  // The last point lies on 1439, the last tick inside the note.
  expect(drawn.get('tension')?.at(-1)).toEqual([1439, -0.25, 'gap']);
  const [long, next] = await curve();
  // The first 1100 ms come before the tail, which begins at 1200 ms.
  expect(long.sung.slice(0, 110)).toEqual(before.sung.slice(0, 110));
  // 60 less 200 cents is 58; the next phrase must still start on its own 64.
  expect(long.sung.at(-2)).toBeCloseTo(58, 0);
  expect(next.sung[0]).toBe(64);
  // The same tail again replaces the first one; it must not sink twice as deep.
  await die();
  expect(new Map(await lanes())).toEqual(drawn);
});

test('rapped words rise by so many semitones a beat, each from its own pitch', async () => {
  const { tool, curve } = await start();
  // Only notes that are rapped when the score is read can be slanted, so the mode is set in a call
  // of its own.
  await tool('sculpt_vocal', { noteIds: ['short', 'last'], mode: 'rap' });
  const [, level] = await curve();
  // No notes are named, so all are tried; the long one is not rapped and stays out of the count.
  expect(await tool('sculpt_vocal', { rapSlope: 8 })).toMatchObject({ notes: 2, selected: ['亮(1)', '啊(1)'] });
  const [, rising] = await curve();
  // Only the difference to the level curve counts, because the two words have different pitches.
  const rise = rising.sung.map((value, index) => value - level.sung[index]);
  // A quarter of a beat each.
  expect([rise[0], rise[24], rise.at(-2)].map((value) => Math.round(value!))).toEqual([0, 2, 2]);
  // A slope of 0 takes the points away, and the curve is again the level one.
  await tool('sculpt_vocal', { rapSlope: 0 });
  expect((await curve())[1]).toEqual(level);
});

test('rapped notes give their pitch away, and want one back', async () => {
  const { tool, rows } = await start();
  const note = async (id: string): Promise<NoteRow> => (await rows()).notes[id];
  const noteIds = ['long', 'short'];
  const { rap } = await tool<{ rap: object }>('sculpt_vocal', { noteIds, mode: 'rap' });
  expect(rap).toEqual({ droppedPitch: { long: 60, short: 64 } });
  expect(await note('long')).toMatchObject({ vocalMode: 'rap' });
  expect((await note('long')).midiPitch).toBeUndefined();
  // Neither note has a pitch now and none is given, so the whole change is refused.
  await expect(tool('sculpt_vocal', { noteIds, mode: 'growl' })).rejects.toThrow('rap.need_pitch');
  await tool('sculpt_vocal', { noteIds, mode: 'normal', droppedPitch: { long: 60 }, pitch: { midiPitch: 62 } });
  // `long` takes the pitch kept for it, while `short`, which has none kept, takes the common one.
  expect([(await note('long')).midiPitch, (await note('short')).midiPitch]).toEqual([60, 62]);
  // The normal way of singing is stored as no mode at all.
  expect((await note('long')).vocalMode).toBeUndefined();
});

interface Flow {
  notes: number;
  micro: { count: number; max: number };
  planned?: { bar: number; slot: number; text?: string }[];
  issues: { code: string }[];
}

test('a pattern of rap lays the words that are there on its beats, and none are lost', async () => {
  const { tool, rows } = await start();
  const flow = <T = Flow>(args: object) => tool<T>('flow_pattern', args);
  // Text, place and stress of each note that has words, in the order of the song; notes without
  // words are left out.
  const words = async () =>
    Object.values((await rows()).notes)
      .filter(({ lyric }) => lyric)
      .sort((a, b) => a.bar - b.bar || a.onsetTickInBar - b.onsetTickInBar)
      .map(({ lyric, onsetTickInBar, flow: placed }) => [lyric?.text, onsetTickInBar, placed?.stress]);
  const { patterns } = await flow<{ patterns: { id: string; slots: { slot: number }[][]; slotsPerBar: number }[] }>({
    action: 'list',
  });
  // Checks each pattern that is offered; the id is the message, so a failure tells which one is
  // wrong.
  for (const { slots, slotsPerBar, id } of patterns)
    expect(slots.flat().every(({ slot }) => slot < slotsPerBar) && [12, 16].includes(slotsPerBar), id).toBe(true);

  const range = { startBar: 1, endBar: 1, patternId: 'eighths' };
  const before = await words();
  // Without `replace` the melody in the bar stays, and the reply says so as an issue.
  const kept = await flow({ action: 'apply', ...range, dryRun: true });
  expect(kept.issues).toMatchObject([{ code: 'flow.melody_kept' }]);
  const plan = await flow({ action: 'apply', ...range, replace: true, dryRun: true });
  // A sixteenth is 240 ticks, so the slots 0, 2 and 4 are the ticks 0, 480 and 960 checked further
  // down.
  expect(plan.planned).toMatchObject([
    { slot: 0, text: '月' },
    { slot: 2, text: '亮' },
    { slot: 4, text: '啊' },
  ]);
  // Two dry runs so far, and the notes are still where they were.
  expect(await words()).toEqual(before);
  await flow({ action: 'apply', ...range, replace: true, swing: 1 });
  expect(await words()).toEqual([
    ['月', 0, 2],
    ['亮', 480, 0],
    ['啊', 960, 1],
  ]);
  // Into a bar that has no clip yet; all of a pattern's syllables, since there are no words.
  await flow({ action: 'apply', startBar: 2, endBar: 2, patternId: 'sixteenths', pocket: 30 });
  const analysis = await flow<Record<string, object>>({ action: 'analyze', startBar: 1, endBar: 2 });
  // Three words in the first bar and fifteen new syllables in the second make 18; those fifteen
  // have no words.
  expect(analysis).toMatchObject({ rapNotes: 18, density: { syllables: 18 }, issueCounts: { 'rap.no_words': 15 } });
  await expect(flow({ action: 'apply', startBar: 2, endBar: 2, patternId: 'answer' })).rejects.toThrow('flow.no_room');
});

test('a rhythm that reaches over clips takes the words along as they are sung, and cuts no note in two', async () => {
  const { music, tool, rows } = await start();
  // Eight notes half a beat apart fill bar 3, from tick 0 to the last one at 3360.
  const notes = Array.from({ length: 8 }, (_, index) => ({
    id: `w${index}`,
    onsetTickInBar: 480 * index,
    durationTicks: 240,
    midiPitch: 60,
    lyric: { text: '啦' },
  }));
  // The last note gets phonemes and offsets of its own, to see whether they travel with it. The
  // clip in bar 7 holds no notes and is there to be run into.
  await music.edit(
    { cmd: 'writeBarClip', trackId: 'voice', startBar: 3, endBar: 3, bars: [{ barNumber: 3, notes }] },
    { cmd: 'setPhonemeOverride', noteId: 'w7', phonemes: ['r', 'a'], offsets: [0, 40] },
    { cmd: 'writeBarClip', trackId: 'voice', startBar: 7, endBar: 7 },
  );
  // Kept from before the change, to compare the phonemes afterwards.
  const { w7 } = (await rows()).notes;
  await tool('flow_pattern', { action: 'apply', startBar: 3, endBar: 5, patternId: 'answer', replace: true });
  const { notes: placed, clips } = await rows();
  // The note has moved on to bar 4 but keeps its id, word, phonemes and offsets.
  expect(placed.w7).toMatchObject({ bar: 4, lyric: { text: '啦' }, phonemes: w7.phonemes, phonemeOffsets: [0, 40] });
  // Bar 4 had no clip before, so one was made that covers just this bar.
  expect(clips[placed.w7.clipId]).toMatchObject({ startBar: 4, endBar: 4 });
  // Its last syllable would sound on into the next clip.
  await tool('flow_pattern', { action: 'apply', startBar: 6, endBar: 7, patternId: 'push' });
  // It is enough that bar 6 got notes: the call was not refused.
  expect(Object.values((await rows()).notes).filter(({ bar }) => bar === 6)).not.toEqual([]);
});

test('breaths lie in the rests before the next words', async () => {
  const { tool, rows } = await start();
  const breathe = (args: object) => tool<{ placed: object[]; skipped: { reason: string }[] }>('insert_breaths', args);
  // The one rest with words after it follows the long note.
  expect(await breathe({ dryRun: true })).toMatchObject({ placed: [{ afterNoteId: 'long' }], skipped: [] });
  // After `short` the next note begins at once, and after `last` nothing follows, so both are
  // skipped.
  const { skipped } = await breathe({ afterNoteIds: ['long', 'short', 'last'], lengthMs: 300 });
  expect(skipped).toHaveLength(2);
  const breath = Object.values((await rows()).notes).find(({ lyric }) => lyric?.text === 'AP');
  // At a beat a second 300 ms are 288 ticks, right before the next word.
  expect(breath).toMatchObject({ onsetTickInBar: 1920 - 288, durationTicks: 288 });
  // The rest now holds a breath, so a second run finds no place.
  expect((await breathe({ dryRun: true })).placed).toEqual([]);
  // Whoever breathes has ended a phrase, though no rest is left.
  const tail = { op: 'tail', lengthMs: 100, loudness: 0.5 };
  const { selected } = await tool<{ selected: string[] }>('sculpt_vocal', { ops: [tail], select: { phrase: 'tail' } });
  // The second note is missing here because it is followed without a breath; the breath itself is
  // never named as a tail.
  expect(selected).toEqual(['月(1)', '啊(1)']);
});

test('the sounds of a note can be told, moved against their own place, and given back', async () => {
  const { music, tool, rows } = await start();
  interface Spelled {
    phonemes: string[];
    offsetsMs: number[];
    boundaries: { startMs: number }[];
    issues: { code: string }[];
  }
  const spell = (args: object = {}) => tool<Spelled>('set_phonemes', { noteId: 'short', ...args });
  const own = await spell();
  expect(own.phonemes).toEqual(['l', 'i', 'a', 'ng']);
  // The first consonant begins before the note does, so its time is negative.
  expect(own.boundaries[0].startMs).toBeLessThan(0);
  // Asking alone must write nothing into the song.
  expect((await rows()).notes.short.phonemes).toBeUndefined();
  const moved = await spell({ offsetsMs: [0, 0, 40, 0] });
  // Asked again without arguments, the stored shift is told against the sounds' own places.
  expect((await spell()).offsetsMs).toEqual([0, 0, 40, 0]);
  const shifts = moved.boundaries.map(({ startMs }, index) => startMs - own.boundaries[index].startMs);
  // Each boundary is rounded to a whole millisecond by itself, so the differences are compared in
  // steps of 5.
  expect(shifts.map((ms) => Math.round(ms / 5) * 5)).toEqual([0, 0, 40, 0]);
  expect((await spell()).boundaries).toEqual(moved.boundaries);
  // One offset for four sounds does not fit: the call still answers, with an issue, and the
  // earlier shift stays.
  expect((await spell({ offsetsMs: [10] })).issues).toMatchObject([{ code: 'phonemes.not_moved' }]);
  expect((await spell()).boundaries).toEqual(moved.boundaries);
  // New phonemes come without the old offsets.
  expect((await spell({ phonemes: ['m', 'a'] })).phonemes).toEqual(['m', 'a']);
  // Null for both gives back the automatic phonemes and places, equal to the very first answer.
  expect(await spell({ phonemes: null, offsetsMs: null })).toEqual(own);
  // Not awaited on purpose: the word is changed while the listener is still at work, and the write
  // that follows must be refused.
  const late = spell({ phonemes: ['m', 'a'] });
  await music.edit({ cmd: 'setNoteProps', noteIds: ['short'], lyric: { text: '好' } });
  await expect(late).rejects.toThrow('has just changed');
  // The refused call has left no phonemes behind on the new word.
  expect((await rows()).notes.short.phonemes).toBeUndefined();
});
