import {
  type Bar,
  type BarNote,
  barStartTick,
  barTicks,
  type ClipRow,
  type NoteRow,
  REFUSALS,
} from '@lumivane/core/music';
import { refusal } from '../engine/index.ts';
import type { Edit } from './edit.ts';

const DEFAULT_VELOCITY = 100;

export type NewNote = Omit<NoteRow, 'id' | 'clipId'> & { id?: string; tick: number };

const outOfRange = (where: string) =>
  refusal(REFUSALS.outOfRange, '音符超出了片段范围', 'A note reaches outside of its clip', where);

/** The notes of a bar form. Pieces with one `tie` become one note, with the words and the force of the first. */
export function notesOfBars(edit: Edit, bars: readonly Bar[], startBar: number, endBar: number): NewNote[] {
  const notes: NewNote[] = [];
  const tied = new Map<string, NewNote>();
  for (const { barNumber, notes: pieces } of bars.toSorted((a, b) => a.barNumber - b.barNumber)) {
    if (barNumber < startBar || barNumber > endBar) throw outOfRange(`bar:${barNumber}`);
    const start = barStartTick(edit.bars, barNumber);
    for (const { tie, onsetTickInBar, durationTicks, velocity = DEFAULT_VELOCITY, ...piece } of inTime(pieces)) {
      if (onsetTickInBar >= barTicks(edit.bars, barNumber)) throw outOfRange(`bar:${barNumber}`);
      const tick = start + onsetTickInBar;
      const first = tie === undefined ? undefined : tied.get(tie);
      if (first) {
        first.durationTicks = Math.max(first.durationTicks, tick + durationTicks - first.tick);
        continue;
      }
      const note = { ...piece, bar: barNumber, onsetTickInBar, durationTicks, velocity, tick };
      notes.push(note);
      if (tie !== undefined) tied.set(tie, note);
    }
  }
  return notes;
}

const inTime = (pieces: readonly BarNote[]) => pieces.toSorted((a, b) => a.onsetTickInBar - b.onsetTickInBar);

/** Adds a note to a clip, whole within its bars. */
export function addNote(edit: Edit, clip: ClipRow, { tick, id, ...note }: NewNote): void {
  const [start, end] = edit.ticksOfClip(clip);
  if (tick < start || tick + note.durationTicks > end) throw outOfRange(`track:${clip.trackId}/clip:${clip.id}`);
  edit.put('notes', { ...note, id: edit.freeId('notes', id), clipId: clip.id });
}

/** The note and its clip, when its own words and place can be changed. */
export function editableNote(edit: Edit, noteId: string): { note: NoteRow; clip: ClipRow } {
  const note = edit.need('notes', noteId);
  const clip = edit.need('clips', note.clipId);
  if (!clip.motifRef) return { note, clip };
  throw refusal(
    REFUSALS.derivedNote,
    '先把这个片段实体化',
    'This clip follows a motif: make its notes real first',
    `track:${clip.trackId}/note:${noteId}`,
  );
}

/**
 * Gives a note another place or length within its clip. A note that reaches past the end, as after a split, may go on to
 * do so, but no further.
 */
export function placeNote(
  edit: Edit,
  { note, clip }: { note: NoteRow; clip: ClipRow },
  tick: number,
  durationTicks = note.durationTicks,
): NoteRow {
  const [start, end] = edit.ticksOfClip(clip);
  const reach = Math.max(end, edit.tickOfNote(note) + note.durationTicks);
  if (tick < start || tick >= end || durationTicks < 1 || tick + durationTicks > reach)
    throw outOfRange(`track:${clip.trackId}/note:${note.id}`);
  return { ...note, ...edit.placeAt(tick), durationTicks };
}

/**
 * Puts these notes in the place of those that a clip has. Notes that stay as they were keep their ids, and those with the
 * same word the phonemes that were written for it.
 */
export function replaceNotes(edit: Edit, clip: ClipRow, notes: readonly NewNote[]): void {
  const keyOf = (note: Pick<NoteRow, 'bar' | 'onsetTickInBar' | 'midiPitch'>) =>
    `${note.bar}/${note.onsetTickInBar}/${note.midiPitch}`;
  const old = new Map(edit.store.rowsOf('notes', clip.id).map((note) => [keyOf(note), note]));
  const kept = new Set<string>();
  const added: NewNote[] = [];
  for (const note of notes) {
    const same = old.get(keyOf(note));
    if (!same || kept.has(same.id) || (note.id !== undefined && note.id !== same.id)) {
      added.push(note);
      continue;
    }
    kept.add(same.id);
    const [start, end] = edit.ticksOfClip(clip);
    const { tick, ...fields } = note;
    if (tick < start || tick + note.durationTicks > end) throw outOfRange(`track:${clip.trackId}/clip:${clip.id}`);
    const { lyric, phonemes, phonemeOffsets } = same;
    const isSameWord = phonemes !== undefined && lyric?.text === note.lyric?.text;
    const sung = isSameWord ? { phonemes, ...(phonemeOffsets && { phonemeOffsets }) } : {};
    edit.put('notes', { ...sung, ...fields, id: same.id, clipId: clip.id });
  }
  for (const note of edit.store.rowsOf('notes', clip.id)) if (!kept.has(note.id)) edit.store.remove('notes', note.id);
  for (const note of added) addNote(edit, clip, note);
}
