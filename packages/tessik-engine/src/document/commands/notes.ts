/*
 * Carries out the commands on notes, from adding and moving them to overriding their phonemes.
 * addNotes starts from written bars; the others look a note up with editableNote, derive a new row
 * from it and put that back, or remove it. Changes of time are worked out in ticks from the start
 * of the song and go through placeNote, which returns the row to store.
 */
import { type NoteCommand, type NoteProps, type NoteRow, REFUSALS } from '@lumivane/core/music';
import Type from 'typebox';
import { refusal } from '../../engine/index.ts';
import { type Commands, type Edit, withFields } from '../edit.ts';
import { addNote, editableNote, notesOfBars, placeNote } from '../notes.ts';
import {
  bar,
  bars,
  deltaTicks,
  erasable,
  flag,
  flow,
  id,
  ids,
  list,
  lyric,
  oneOf,
  optional,
  pitch,
  record,
  text,
  tick,
  ticks,
  velocity,
  vocalMode,
} from '../schemas.ts';

const props = {
  midiPitch: erasable(pitch),
  velocity: optional(velocity),
  durationTicks: optional(ticks),
  lyric: erasable(lyric),
  vocalMode: erasable(vocalMode),
  flow: erasable(flow),
};

/**
 * A repeated id would meet the row its first turn left: a move by 480 ticks would shift the note
 * by 960, and a copy would be made twice.
 */
const unique = (noteIds: readonly string[]) => [...new Set(noteIds)];

/**
 * A note without a pitch stays without one. The sum is checked, not clamped: 120 up by 7 gives 127
 * and passes, up by 8 gives 128 and is refused.
 */
function transposed(note: NoteRow, by: number, where: string): NoteRow {
  if (note.midiPitch === undefined || by === 0) return note;
  const midiPitch = note.midiPitch + by;
  if (midiPitch >= 0 && midiPitch <= 127) return { ...note, midiPitch };
  throw refusal(REFUSALS.outOfRange, '音高超出了范围', 'The pitch lies outside of 0 to 127', where);
}

function setProps(edit: Edit, noteId: string, { durationTicks, ...fields }: NoteProps, at?: number): void {
  const found = editableNote(edit, noteId);
  // With neither place nor length given, placeNote is left out and the timing stays as it is. With
  // a length alone, the present tick of the note serves as its place.
  const moved =
    at === undefined && durationTicks === undefined
      ? found.note
      : placeNote(edit, found, at ?? edit.tickOfNote(found.note), durationTicks);
  // Phonemes that were written for a word are none of the next one's.
  const isOtherWord = fields.lyric !== undefined && fields.lyric?.text !== moved.lyric?.text;
  // A null lyric counts as another word too if the note had one; the same text again keeps the
  // phonemes.
  edit.put('notes', withFields(moved, { ...fields, ...(isOtherWord && { phonemes: null, phonemeOffsets: null }) }));
}

export const noteCommands: Commands<NoteCommand['cmd']> = {
  addNotes: {
    fields: { trackId: id, startBar: bar, endBar: bar, bars },
    run(edit, { trackId, startBar, endBar, bars: written }) {
      edit.need('tracks', trackId);
      const clips = edit.store.rowsOf('clips', trackId);
      for (const note of notesOfBars(edit, written, startBar, endBar)) {
        const clip = clips.find((one) => one.startBar <= note.bar && note.bar <= one.endBar);
        if (!clip)
          throw refusal(REFUSALS.outOfRange, '这一小节没有片段', 'There is no clip in this bar', `bar:${note.bar}`);
        if (clip.motifRef)
          throw refusal(
            REFUSALS.derivedNote,
            '先把这个片段实体化',
            'This clip follows a motif: make its notes real first',
            `track:${trackId}/clip:${clip.id}`,
          );
        addNote(edit, clip, note);
      }
    },
  },

  moveNotes: {
    fields: {
      noteIds: ids,
      deltaTicks,
      deltaPitch: Type.Integer({ minimum: -127, maximum: 127 }),
      copy: optional(flag),
    },
    run(edit, { noteIds, deltaTicks: by, deltaPitch, copy }) {
      for (const noteId of unique(noteIds)) {
        const found = editableNote(edit, noteId);
        const moved = by === 0 ? found.note : placeNote(edit, found, edit.tickOfNote(found.note) + by);
        const note = transposed(moved, deltaPitch, `track:${found.clip.trackId}/note:${noteId}`);
        // A copy takes the fields of the moved row under a new id, so the original row stays.
        edit.put('notes', copy ? { ...note, id: edit.freeId('notes') } : note);
      }
    },
  },

  resizeNotes: {
    fields: { noteIds: ids, edge: oneOf('start', 'end'), deltaTicks },
    run(edit, { noteIds, edge, deltaTicks: by }) {
      for (const noteId of unique(noteIds)) {
        const found = editableNote(edit, noteId);
        const start = edit.tickOfNote(found.note);
        const { durationTicks } = found.note;
        // Moving the start must leave the end alone: a note at 960 that lasts 480, with its start
        // moved by 120, goes to 1080 and lasts 360, so it still ends at 1440.
        const [at, length] = edge === 'start' ? [start + by, durationTicks - by] : [start, durationTicks + by];
        edit.put('notes', placeNote(edit, found, at, length));
      }
    },
  },

  setNoteProps: {
    fields: { noteIds: ids, ...props },
    run(edit, { cmd: _, noteIds, ...fields }) {
      for (const noteId of unique(noteIds)) setProps(edit, noteId, fields);
    },
  },

  setNotes: {
    fields: { edits: list(record({ noteId: id, tick: optional(tick), ...props }), { minItems: 1 }) },
    run(edit, { edits }) {
      for (const { noteId, tick: at, ...fields } of edits) setProps(edit, noteId, fields, at);
    },
  },

  deleteNotes: {
    fields: { noteIds: ids },
    run(edit, { noteIds }) {
      for (const noteId of unique(noteIds)) {
        editableNote(edit, noteId);
        edit.store.remove('notes', noteId);
      }
    },
  },

  setPhonemeOverride: {
    fields: { noteId: id, phonemes: Type.Union([list(text), Type.Null()]), offsets: erasable(list(deltaTicks)) },
    run(edit, { noteId, phonemes, offsets }) {
      const { note } = editableNote(edit, noteId);
      // No phonemes or an empty list clears both fields. New phonemes without offsets drop the old
      // offsets too, since withFields deletes a field whose value is undefined.
      const given = phonemes?.length ? { phonemes, phonemeOffsets: offsets } : { phonemes: null, phonemeOffsets: null };
      edit.put('notes', withFields(note, given));
    },
  },
};
