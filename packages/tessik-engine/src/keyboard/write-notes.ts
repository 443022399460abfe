import { randomUUID } from 'node:crypto';
import { type Bar, barAt, barStartTick, type Command } from '@lumivane/core/music';
import type { Song } from '../engine/index.ts';

/** A note at its place in the song. */
export interface NewNote {
  tick: number;
  durationTicks: number;
  midiPitch: number;
  /** 1 to 127 */
  velocity: number;
}

export interface Span {
  tick: number;
  durationTicks: number;
}

interface Room {
  id: string;
  startBar: number;
  endBar: number;
}

/**
 * Clips for all that is to lie on a track: bars without one get one, and it joins the clip before when something reaches
 * over from there. `endFor` tells how far from a tick on a note may reach.
 */
function makeRoom(
  song: Song,
  trackId: string,
  spans: readonly Span[],
): { commands: Command[]; endFor(tick: number): number } {
  const { bars } = song;
  const barOf = (tick: number) => barAt(bars, Math.max(0, tick)).bar;
  const commands: Command[] = [];
  const wanted = spans.map(({ tick, durationTicks }) => [barOf(tick), barOf(tick + durationTicks - 1)]);
  const clips = song.rowsOf('clips', trackId);
  const rooms: Room[] = clips.map(({ id, startBar, endBar }) => ({ id, startBar, endBar }));
  const following = clips.filter(
    ({ startBar, endBar, motifRef }) => motifRef && wanted.some(([first, last]) => first <= endBar && last >= startBar),
  );
  if (following.length > 0) commands.push({ cmd: 'realizeClips', clipIds: following.map(({ id }) => id) });

  const roomAt = (bar: number) => rooms.find(({ startBar, endBar }) => startBar <= bar && bar <= endBar);
  const missing = (bar: number) => !roomAt(bar) && wanted.some(([first, last]) => first <= bar && bar <= last);
  const starts = [
    ...new Set(wanted.flatMap(([first, last]) => Array.from({ length: last - first + 1 }, (_, i) => first + i))),
  ];
  for (const startBar of starts.sort((a, b) => a - b)) {
    if (!missing(startBar)) continue;
    let endBar = startBar;
    while (missing(endBar + 1)) endBar++;
    const id = randomUUID();
    commands.push({ cmd: 'writeBarClip', trackId, startBar, endBar, clipId: id });
    const before = roomAt(startBar - 1);
    const reachesOver = before && wanted.some(([first, last]) => first < startBar && last >= startBar);
    if (before && reachesOver) {
      commands.push({ cmd: 'mergeClips', clipIds: [before.id, id] });
      before.endBar = endBar;
    } else rooms.push({ id, startBar, endBar });
  }
  return {
    commands,
    endFor: (tick) => barStartTick(bars, (roomAt(barOf(tick))?.endBar ?? barOf(tick)) + 1),
  };
}

/** What puts notes on a track, with the clips that they need. `whole` gives all of them one clip. */
export function writeNotes(song: Song, trackId: string, given: readonly NewNote[], whole = false): Command[] {
  const notes = given
    .map((note) => ({ ...note, tick: Math.max(0, Math.round(note.tick)) }))
    .map((note) => ({ ...note, durationTicks: Math.max(1, Math.round(note.durationTicks)) }));
  if (notes.length === 0) return [];
  const start = Math.min(...notes.map(({ tick }) => tick));
  const end = Math.max(...notes.map(({ tick, durationTicks }) => tick + durationTicks));
  const { commands, endFor } = makeRoom(song, trackId, whole ? [{ tick: start, durationTicks: end - start }] : notes);
  const bars = new Map<number, Bar>();
  for (const { tick, durationTicks, ...note } of notes) {
    const { bar, tickInBar } = barAt(song.bars, tick);
    const written = bars.get(bar) ?? { barNumber: bar, notes: [] };
    bars.set(bar, written);
    written.notes.push({
      ...note,
      onsetTickInBar: tickInBar,
      durationTicks: Math.min(durationTicks, endFor(tick) - tick),
    });
  }
  const numbers = [...bars.keys()];
  const range = { startBar: Math.min(...numbers), endBar: Math.max(...numbers) };
  const track = song.tables.tracks[trackId];
  // Keys overlap under a hand, which a track of one voice would refuse.
  const isMono = track?.kind === 'instrument' && track.voicing === 'mono';
  const voices: Command[] = isMono ? [{ cmd: 'updateTrack', trackId, voicing: 'poly' }] : [];
  return [...voices, ...commands, { cmd: 'addNotes', trackId, ...range, bars: [...bars.values()] }];
}
