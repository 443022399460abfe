/*
 * Turns the notes played during a recording into commands that change the song. The clock times of
 * the notes are first converted to ticks, separately for each pass, because a pass has its own
 * relation between clock and song. The MIDI mode then decides what becomes of older notes and
 * earlier passes: they stay together, move to muted tracks, or give way to the newest pass.
 */
import { randomUUID } from 'node:crypto';
import {
  barStartTick,
  type Command,
  PROJECT_ROW,
  playheadTick,
  type TimeMap,
  tickOfSample,
} from '@lumivane/core/music';
import type { Song } from '../engine/index.ts';
import { type NewNote, writeNotes } from '../keyboard/index.ts';
import type { RecordedNote, Session } from './session.ts';
import { inRange } from './takes.ts';

/** The notes of each pass at their places in the song. */
function notesOfPasses({ passes, notes, range, sampleRate }: Session, time: TimeMap): NewNote[][] {
  return passes.map((pass) => {
    const [from, to] = inRange(pass, range);
    // The clock time at which the song's sample 0 would have been heard is zeroMs. With zeroMs
    // 1000 and 48000 samples per second, a note at 1500 lies at sample 24000.
    const sampleAt = (ms: number) => ((ms - pass.zeroMs) * sampleRate) / 1000;
    return notes.flatMap((note: RecordedNote): NewNote[] => {
      const on = sampleAt(note.on);
      // Who plays a little early means the first beat.
      const early = Math.abs(on - from) < 0.1 * sampleRate && on < from;
      // At 48000 samples per second, early means less than 4800 samples ahead: for a pass from
      // 96000, a note at 92000 is kept and moved to 96000, while one at 90000 is dropped.
      if ((on < from && !early) || on >= to) return [];
      const start = tickOfSample(time, Math.max(on, from));
      // A note still held at the end of the pass is cut there, and even the shortest lasts one
      // tick.
      const end = tickOfSample(time, Math.min(note.off === undefined ? to : sampleAt(note.off), to));
      return [{ tick: start, durationTicks: Math.max(1, end - start), midiPitch: note.pitch, velocity: note.velocity }];
    });
  });
}

/** What puts the notes that were played on a track, together with those that are there or in their place. */
export function noteCommands(song: Song, time: TimeMap, session: Session, trackId: string): Command[] {
  const passes = notesOfPasses(session, time);
  // Without this, a recording in which nothing was played would delete the old notes below.
  if (passes.every((notes) => notes.length === 0)) return [];
  if (session.midiMode === 'overdub') return writeNotes(song, trackId, passes.flat(), true);

  const ranges = session.passes.map((pass) => inRange(pass, session.range).map((sample) => playheadTick(time, sample)));
  // Old notes count by their onset alone: one that begins before a pass and sounds into it stays.
  // Clips with a motifRef are left as they are.
  const old = song
    .rowsOf('clips', trackId)
    .filter(({ motifRef }) => !motifRef)
    .flatMap(({ id }) => song.rowsOf('notes', id))
    .map((note) => ({ ...note, tick: barStartTick(song.bars, note.bar) + note.onsetTickInBar }))
    .filter(({ tick }) => ranges.some(([from, to]) => from <= tick && tick < to));
  // A silent last round doesn't count, so the round before it wins. The check for empty passes
  // above makes sure there is one.
  const newest = passes.findLast((notes) => notes.length > 0)!;
  const commands: Command[] = [];
  if (session.midiMode === 'takes') {
    const before = old.flatMap(({ tick, durationTicks, midiPitch, velocity }) =>
      midiPitch === undefined ? [] : [{ tick, durationTicks, midiPitch, velocity }],
    );
    const others = [before, ...passes].filter((notes) => notes.length > 0 && notes !== newest);
    commands.push(...others.flatMap((notes, index) => asTrack(song, trackId, notes, index + 1)));
  }
  if (old.length > 0) commands.push({ cmd: 'deleteNotes', noteIds: old.map(({ id }) => id) });
  return [...commands, ...writeNotes(song, trackId, newest, true)];
}

/** An earlier take on a muted track of its own, right behind the one it was played on. */
function asTrack(song: Song, trackId: string, notes: NewNote[], number: number): Command[] {
  const { name, instrument } = song.tables.tracks[trackId];
  const { trackOrder } = song.tables.project[PROJECT_ROW];
  // The order is that of the song before these commands run, so several takes name the same
  // neighbour. Behind the last track there is none, and `before` is left out.
  const before = trackOrder[trackOrder.indexOf(trackId) + 1];
  const id = randomUUID();
  return [
    {
      cmd: 'addTrack',
      track: { id, name: `${name} (${number})`, kind: 'instrument', ...(instrument && { instrument }) },
      ...(before && { before }),
    },
    { cmd: 'setStrip', stripId: id, mute: true },
    ...writeNotes(song, id, notes, true),
  ];
}
