/*
 * Carries a finished gesture, or another RollIntent, to the commands that edit the song.
 * gestureIntent drops what would change nothing and returns plain data or a selection;
 * buildRequest reads an intent against the song as it now stands and wraps the commands with a
 * label, giving null when there are none. Notes to be added, whether drawn, pasted or copied out
 * of their clip, travel as FreeNote with ticks counted from the start of the song, and barFormOf
 * splits them by bar for addNotes.
 */
import { tx } from '@lumivane/core/i18n';
import {
  type Bar,
  type BarMap,
  type BarNote,
  barAt,
  barStartTick,
  type Command,
  type Flow,
  type Lyric,
  type NoteProps,
  snapTick,
  type TimelineView,
} from '@lumivane/core/music';
import type { EditRequest } from '../edits/index.ts';
import type { Quantize } from '../state/index.ts';
import { indicesOf, NOTE_FLAGS, type NoteColumns, type Room } from './columns.ts';
import { isUnpitched, type RollGesture, velocityEdits } from './gestures.ts';

/** A note without a place of its own yet. */
export interface FreeNote {
  start: number;
  dur: number;
  /** Absent: unpitched. */
  pitch?: number;
  vel: number;
  /** Spoken, when it has no pitch. */
  rap?: boolean;
  lyric?: Lyric | null;
  flow?: Flow;
}

export type RollIntent =
  | { kind: 'move'; ids: readonly string[]; deltaTicks: number; deltaPitch: number; copy: boolean }
  | { kind: 'resize'; ids: readonly string[]; edge: 'start' | 'end'; deltaTicks: number }
  | {
      kind: 'draw';
      trackId: string;
      clipId: string;
      startTick: number;
      durationTicks: number;
      /** Null for a note without one. */
      pitch: number | null;
      velocity: number;
    }
  | { kind: 'delete'; ids: readonly string[]; cut?: boolean }
  | { kind: 'velocity'; values: ReadonlyMap<string, number>; fromLine: boolean }
  | { kind: 'lyrics'; edits: readonly { id: string; lyric: Lyric | null }[]; fromSplit?: boolean }
  | { kind: 'quantize'; ids: readonly string[]; grid: Quantize; strength: number }
  | { kind: 'paste'; trackId: string; notes: readonly FreeNote[] };

/** What a finished gesture asks of the song, or the selection that it leaves. */
export function gestureIntent(
  gesture: RollGesture,
  cols: NoteColumns,
): { intent: RollIntent | null; sel?: readonly string[] } {
  // Notes may have been deleted since the gesture was last updated, so ids that are gone are
  // dropped before an intent names them.
  const existing = (ids: readonly string[]) => ids.filter((id) => cols.index.has(id));
  switch (gesture.kind) {
    case 'move': {
      const ids = existing(gesture.ids);
      const { dTicks: deltaTicks, dPitch: deltaPitch, copy, moved } = gesture;
      // A drag that came back to where it began has `moved` set but both shifts at 0, and asks for
      // nothing.
      if (!moved || ids.length === 0 || (deltaTicks === 0 && deltaPitch === 0)) return { intent: null };
      return { intent: { kind: 'move', ids, deltaTicks, deltaPitch, copy } };
    }
    case 'resize': {
      const ids = existing(gesture.ids);
      const { edge, dTicks: deltaTicks, moved } = gesture;
      if (!moved || ids.length === 0 || deltaTicks === 0) return { intent: null };
      return { intent: { kind: 'resize', ids, edge, deltaTicks } };
    }
    case 'draw': {
      // There is no check of `moved`: a plain click with the pencil draws a note too.
      const { trackId, clipId, startTick, dur: durationTicks, vel: velocity } = gesture;
      const pitch = isUnpitched(gesture.pitch) ? null : gesture.pitch;
      return { intent: { kind: 'draw', trackId, clipId, startTick, durationTicks, pitch, velocity } };
    }
    case 'marquee': {
      const { add, base, hits } = gesture;
      // The old selection comes first and the Set drops repeats: base c with hits b and c gives c,
      // b.
      return { intent: null, sel: add ? [...new Set([...base, ...hits])] : hits };
    }
    case 'erase': {
      const ids = existing(gesture.ids);
      return { intent: ids.length > 0 ? { kind: 'delete', ids } : null };
    }
    default: {
      const values = velocityEdits(gesture, cols);
      const fromLine = gesture.kind === 'velLine';
      return { intent: values.size > 0 ? { kind: 'velocity', values, fromLine } : null };
    }
  }
}

/** Notes as the bars hold them: one that crosses bar lines becomes a piece in each, tied together. */
export function barFormOf(
  notes: readonly FreeNote[],
  map: BarMap,
): { startBar: number; endBar: number; bars: Bar[] } | null {
  // Without notes, Math.min and Math.max below would give Infinity and -Infinity as bar numbers.
  if (notes.length === 0) return null;
  const byBar = new Map<number, BarNote[]>();
  let ties = 0;
  for (const { start, dur, pitch, vel, rap, lyric, flow } of notes) {
    const end = start + dur;
    const first = barAt(map, start).bar;
    // The last tick that a note covers is `end - 1`: one from 3360 to 3840, in bars of 3840, stays
    // in bar 1 and gets no empty piece in bar 2. Math.max keeps a note of length 0 in the bar
    // where it starts.
    const last = barAt(map, Math.max(start, end - 1)).bar;
    // Numbered afresh in each call, so a name such as t1 is unique only within one result.
    const tie = last > first ? `t${++ties}` : undefined;
    for (let bar = first; bar <= last; bar++) {
      const barStart = barStartTick(map, bar);
      const from = Math.max(start, barStart);
      // In bars of 3840, a note from 3600 to 8400 becomes 240 ticks at onset 3600, then 3840 and
      // 720 at onset 0. Lyric and flow go to the first piece alone, so the tied ones don't repeat
      // them.
      const piece: BarNote = {
        onsetTickInBar: from - barStart,
        durationTicks: Math.min(end, barStartTick(map, bar + 1)) - from,
        velocity: vel,
        ...(pitch !== undefined && { midiPitch: pitch }),
        ...(pitch === undefined && rap && { vocalMode: 'rap' as const }),
        ...(bar === first && lyric && { lyric }),
        ...(bar === first && pitch === undefined && rap && flow && { flow }),
        ...(tie !== undefined && { tie }),
      };
      byBar.set(bar, [...(byBar.get(bar) ?? []), piece]);
    }
  }
  const startBar = Math.min(...byBar.keys());
  const endBar = Math.max(...byBar.keys());
  // Bars without a note between the first and the last are still listed, with an empty array, so
  // the bar numbers run without gaps.
  const bars = Array.from({ length: endBar - startBar + 1 }, (_, at) => ({
    barNumber: startBar + at,
    notes: byBar.get(startBar + at) ?? [],
  }));
  return { startBar, endBar, bars };
}

export const freeNote = (cols: NoteColumns, i: number): FreeNote => ({
  start: cols.tick[i],
  dur: cols.dur[i],
  ...(!isUnpitched(cols.pitch[i]) && { pitch: cols.pitch[i] }),
  vel: cols.vel[i],
  ...(cols.flags[i] & NOTE_FLAGS.spoken && { rap: true }),
  lyric: cols.lyric[i],
  flow: cols.flow[i],
});

export interface SongNow {
  cols: NoteColumns;
  rooms: readonly Room[];
  map: BarMap;
  view: TimelineView;
  version: number;
  isVocal: boolean;
}

/**
 * Four quarters divided by `div`; a triplet takes two thirds of that. At a ppq of 960 a `div` of 8
 * gives 480, as a triplet 320.
 */
const gridTicks = ({ div, triplet }: Quantize, ppq: number) => ((4 * ppq) / div) * (triplet ? 2 / 3 : 1);

function quantized(
  { ids, grid, strength }: Extract<RollIntent, { kind: 'quantize' }>,
  { cols, rooms, map, view }: SongNow,
): Command[] {
  const ticks = gridTicks(grid, map.ppq);
  const edits = indicesOf(cols, ids).flatMap((i) => {
    const start = cols.tick[i];
    const room = rooms[cols.clip[i]];
    const target = snapTick(start, map, view, { ticks });
    // The latest start that keeps the note's end within its clip. A note that already reaches past
    // the end starts later than that, so its own start becomes the limit and the limit doesn't
    // pull it back.
    const latest = Math.max(room.last - cols.dur[i], start);
    // At strength 0.5 a note at 100 with its target at 0 goes to 50.
    const tick = Math.min(Math.round(start + (target - start) * strength), latest);
    return tick === start ? [] : [{ noteId: cols.id[i], tick }];
  });
  return edits.length > 0 ? [{ cmd: 'setNotes', edits }] : [];
}

function added(notes: readonly FreeNote[], trackId: string, map: BarMap): Command[] {
  const form = barFormOf(notes, map);
  return form ? [{ cmd: 'addNotes', trackId, ...form }] : [];
}

function moved(intent: Extract<RollIntent, { kind: 'move' }>, { cols, rooms, map }: SongNow): Command[] {
  const { ids, deltaTicks, deltaPitch, copy } = intent;
  const places = indicesOf(cols, ids);
  const stays = places.every((i) => {
    const start = cols.tick[i] + deltaTicks;
    const { first, last } = rooms[cols.clip[i]];
    return start >= first && start + cols.dur[i] <= last;
  });
  // A move, or a copy that stays within its clips, is one moveNotes. If even one copy would leave
  // its clip, all are written as new notes through addNotes, which needs a track; without one,
  // moveNotes is sent after all.
  if (!copy || stays || cols.trackId === null)
    return [{ cmd: 'moveNotes', noteIds: [...ids], deltaTicks, deltaPitch, ...(copy && { copy }) }];
  const copies = places.map((i) => {
    const note = freeNote(cols, i);
    // The pitch shift applies to pitched notes; one without a pitch stays without.
    const pitch = note.pitch === undefined ? {} : { pitch: note.pitch + deltaPitch };
    return { ...note, ...pitch, start: note.start + deltaTicks };
  });
  return added(copies, cols.trackId, map);
}

/** One labelled edit of the song as it is now; null when nothing would change. */
export function buildRequest(intent: RollIntent, song: SongNow): EditRequest | null {
  const { map, cols, version, isVocal } = song;
  const request = (commands: Command[], label: string): EditRequest | null =>
    commands.length > 0 ? { commands, label } : null;
  switch (intent.kind) {
    case 'move':
      return request(moved(intent, song), tx('移动音符'));
    case 'resize': {
      const { ids, edge, deltaTicks } = intent;
      return request([{ cmd: 'resizeNotes', noteIds: [...ids], edge, deltaTicks }], tx('改时值'));
    }
    case 'draw': {
      const { trackId, startTick: start, durationTicks: dur, pitch, velocity: vel } = intent;
      const note = { start, dur, vel, ...(pitch === null ? { rap: isVocal } : { pitch }) };
      return request(added([note], trackId, map), tx('画音符'));
    }
    case 'delete':
      return request([{ cmd: 'deleteNotes', noteIds: [...intent.ids] }], intent.cut ? tx('剪切音符') : tx('删除音符'));
    case 'velocity': {
      const edits = [...intent.values].map(([noteId, velocity]) => ({ noteId, velocity }));
      return request([{ cmd: 'setNotes', edits }], tx('力度'));
    }
    case 'lyrics': {
      const edits = intent.edits.map(({ id: noteId, lyric }): { noteId: string } & NoteProps => ({ noteId, lyric }));
      return request([{ cmd: 'setNotes', edits }], tx('歌词'));
    }
    case 'quantize': {
      // Its places are reckoned from the notes as they are: a later version needs others.
      const built = request(quantized(intent, song), tx('量化'));
      // A quantise that shifts nothing is null here and stays null, with no version put on it.
      return built && { ...built, expectedVersion: version };
    }
    case 'paste':
      return request(added(intent.notes, intent.trackId || (cols.trackId ?? ''), map), tx('粘贴音符'));
  }
}
