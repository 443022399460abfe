/*
 * Turns made-up sessions into commands and checks what these do, or would do, to the clips and
 * notes around a recording. No engine or sound file takes part, as the length of a file is simply
 * passed in. The tests spread the shared `session` and put in their own passes, without which
 * audioCommands() gives nothing. Passes and ranges count samples while clips start at ticks, and
 * two tests pick a tempo that makes the two disagree by part of a sample.
 */
import { buildTimeMap, type Rows, sampleOfTick } from '@lumivane/core/music';
import { expect, it } from 'vitest';
import { songWith } from '../document/testing.ts';
import { noteCommands } from './notes.ts';
import type { Session } from './session.ts';
import { audioCommands } from './takes.ts';

const session: Session = {
  id: 's',
  song: 'Song',
  pid: 0,
  sampleRate: 48_000,
  latencyMs: 0,
  midiMode: 'overdub',
  range: [0, null],
  passes: [],
  files: [],
  instruments: [],
  notes: [],
};

it('records into the middle of a clip, and leaves what stands out on both sides as it sounded', () => {
  const rate = 48_000;
  const old = { path: 'old.wav', sampleRate: rate, lengthSamples: 8 * rate, gainDb: -3 };
  const tuning = [{ startSeconds: 6, endSeconds: 7, cents: 100 }];
  const { song } = songWith([
    { cmd: 'addTrack', track: { id: 'voice', kind: 'audio' } },
    { cmd: 'addAudioClip', trackId: 'voice', id: 'old', startTick: 0, ...old, tuning },
  ]);
  const { timelineMap } = song.tables.project._;
  const taken: Session = {
    ...session,
    range: [2 * rate, 4 * rate],
    passes: [{ from: 0, to: 6 * rate, round: 1, zeroMs: 0 }],
  };
  const file = { trackId: 'voice', path: 'new.wav', channels: 1, startMs: 0 };
  song.transact(audioCommands(song, buildTimeMap(timelineMap, song.bars, rate), taken, file, 6 * rate));
  const clips = Object.values(song.tables.audioClips).sort((a, b) => a.startTick - b.startTick);
  const shown = ({ source, offsetSamples, lengthSamples, gainDb, tuning: bent }: Rows['audioClips']) =>
    [source.path, offsetSamples / rate, lengthSamples / rate, gainDb, bent?.length].join(' ');
  // The file starts with the song, so the range of 2 to 4 seconds is also its place in the file.
  // The old clip keeps its first 2 seconds, and its last 4 go on from second 4. The new clip has
  // neither gain nor tuning, hence the two spaces at its end.
  expect(clips.map(shown)).toEqual(['old.wav 0 2 -3 1', 'new.wav 2 2  ', 'old.wav 4 4 -3 1']);
  // What lay beneath can be chosen again.
  expect(clips[1].takes?.map(({ path }) => path)).toEqual(['old.wav', 'new.wav']);
});

it('replaces the notes of the bar that is recorded, and no other, where bar lines fall between two samples', () => {
  const notes = [{ onsetTickInBar: 0, durationTicks: 960, midiPitch: 60 }];
  const { song } = songWith([
    { cmd: 'setTempo', points: [{ position: { bar: 1 }, bpm: 133 }] },
    { cmd: 'addTrack', track: { id: 'keys', kind: 'instrument' } },
    {
      cmd: 'writeBarClip',
      trackId: 'keys',
      startBar: 1,
      endBar: 2,
      bars: [1, 2].map((barNumber) => ({ barNumber, notes })),
    },
  ]);
  const time = buildTimeMap(song.tables.project._.timelineMap, song.bars, 48_000);
  // Four beats at 133 bpm are about 86,616.54 samples, rounded to 86,617. A pass that ends here
  // reaches slightly into bar 2, whose first note must stay.
  const line = Math.round(sampleOfTick(time, 3840));
  const replacedIn = (from: number, to: number) => {
    const passes = [{ from, to, round: 1, zeroMs: 0 }];
    // Notes are timed in milliseconds, 48 samples each: this one sounds half a second into the
    // pass.
    const played = [{ on: from / 48 + 500, off: from / 48 + 600, pitch: 72, velocity: 90 }];
    const commands = noteCommands(song, time, { ...session, midiMode: 'replace', passes, notes: played }, 'keys');
    // The commands are only read, never carried out, so both calls see the same song and the ids
    // can still be looked up.
    const gone = commands.flatMap((command) => (command.cmd === 'deleteNotes' ? command.noteIds : []));
    return gone.map((id) => song.tables.notes[id].bar);
  };
  expect([replacedIn(0, line), replacedIn(line, 2 * line)]).toEqual([[1], [2]]);
});

it('records a bar of sound, and leaves the clips around it, where bar lines fall between two samples', () => {
  const { song } = songWith([
    { cmd: 'setTempo', points: [{ position: { bar: 1 }, bpm: 133 }] },
    { cmd: 'addTrack', track: { id: 'voice', kind: 'audio' } },
  ]);
  const time = buildTimeMap(song.tables.project._.timelineMap, song.bars, 48_000);
  const line = Math.round(sampleOfTick(time, 3840));
  const old = { path: 'old.wav', sampleRate: 48_000, lengthSamples: 48_000 };
  song.transact([{ cmd: 'addAudioClip', trackId: 'voice', id: 'next', startTick: 3840, ...old }]);
  const file = { trackId: 'voice', path: 'new.wav', channels: 1, startMs: 0 };
  const passes = [{ from: 0, to: 3 * line, round: 1, zeroMs: 0 }];
  // The file is longer than the pass, so the range alone decides where the clip ends.
  const record = (from: number, to: number) =>
    song.transact(audioCommands(song, time, { ...session, passes, range: [from, to] }, file, 4 * line));
  const clips = () =>
    Object.values(song.tables.audioClips)
      .sort((a, b) => a.startTick - b.startTick)
      .map(({ startTick, source, takes }) => [startTick, source.path, takes?.length]);
  record(0, line);
  expect(clips()).toEqual([
    [0, 'new.wav', undefined],
    [3840, 'old.wav', undefined],
  ]);
  // The old clip lasts 48,000 samples and lies wholly within this bar, so it leaves no rest and
  // becomes the first of two takes.
  record(line, 2 * line);
  expect(clips()).toEqual([
    [0, 'new.wav', undefined],
    [3840, 'new.wav', 2],
  ]);
});
