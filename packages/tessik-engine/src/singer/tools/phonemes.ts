/*
 * Tells with which phonemes a note is sung, and can replace them or shift them in time. The note
 * is first found inside its phrase, because the listener spells a whole phrase and is told which
 * of its notes is meant. A request that changes something is spelled before it is written, so the
 * song gets the symbols and places the listener gave back. The reply is built from the last
 * spelling, next to one without stored offsets, to tell how far each sound was moved.
 */
import { REFUSALS, type Texts } from '@lumivane/core/music';
import Type from 'typebox';
import { issueOf, type Remark, refusal, type Song, toolOf } from '../../engine/index.ts';
import { askListener } from '../listener.ts';
import type { SungNote } from '../phrase.ts';
import type { SpelledNote } from '../spelling.ts';
import { vocalScore } from './score.ts';

/** How one note is sung, in its phrase. */
function noteInPhrase(song: Song, trackId: string, noteId: string) {
  const score = vocalScore(song, trackId);
  const found = score.notes.find(({ note }) => note.id === noteId);
  if (!found)
    throw refusal('cmd.note_gone', '这个音已经不在了，或者没有人唱它', 'This note is gone, or nobody sings it');
  const { phrase, startTick, ahead } = found.placed;
  // Seconds from the beginning of the phrase's own clock, which runs `ahead` before its first
  // tick. With a phrase at 2 s, `ahead` 0.5 and the note at 3 s this gives 1.5. The match below
  // allows a millisecond, since both sides are computed fractions.
  const on = found.from - score.secondsOf(startTick) + ahead;
  // A phrase also has breaths that are no notes of the song.
  const index = phrase.notes.findIndex((note) => Math.abs(note.on - on) < 1e-3);
  return {
    /** With other phonemes, or at other places, than the song has now. */
    spell(change: Pick<SungNote, 'phonemes' | 'phonemeOffsets'> = {}): Promise<SpelledNote> {
      // Only a copy of the phrase carries the change; the song stays as it is until `write` is
      // called.
      const notes = phrase.notes.map((note, at) => (at === index ? { ...note, ...change } : note));
      return askListener({ spelled: { ...phrase, notes }, note: index });
    },
    // From seconds after the note's start to ticks after it; a sound that comes before the note
    // gives a negative number.
    ticksAt: (seconds: number) => score.tickAt(found.from + seconds) - found.start,
  };
}

/**
 * Two reasons end here: the note carries several syllables, or the number of offsets is not the
 * number of sounds. The second names the symbols, so that the caller can count them.
 */
function notMoved({ sounds, isShared }: SpelledNote): Remark {
  const symbols = sounds.map(({ symbol }) => symbol).join(' ');
  const rest = { code: 'phonemes.not_moved', severity: 'error' } as const;
  return isShared
    ? {
        ...rest,
        message: { zh: '这个音上有好几个音节，位置没有改', en: 'Several syllables share this note: nothing was moved' },
        fixHint: { zh: '先把音分开', en: 'Split the note first' },
      }
    : {
        ...rest,
        message: {
          zh: `位置没有改：这个音唱的是 ${symbols}`,
          en: `Nothing was moved: this note is sung as ${symbols}`,
        },
        fixHint: { zh: '每个音素一行', en: 'Write one line for each sound' },
      };
}

const milliseconds = (seconds: number) => Math.round(seconds * 1000);

/** The sounds of a note, and when each begins. */
export const setPhonemesTool = (lang: () => keyof Texts) =>
  toolOf({
    name: 'tessik_set_phonemes',
    category: 'edit',
    description: {
      zh: '定一个音用哪些音素来唱。phonemes 换音素；offsetsMs 让每个音素比它自己的位置晚多少毫秒（负数是早）；给 null 就恢复自动。两个都不给，只告诉现在的音素。',
      en: 'Sets the phonemes with which a note is sung. phonemes replaces them; offsetsMs lets each come so many milliseconds later than by itself, or earlier below 0; null gives back what is automatic. With neither it only tells how the note is sung now.',
    },
    fields: {
      trackId: Type.String(),
      noteId: Type.String(),
      phonemes: Type.Optional(Type.Union([Type.Array(Type.String(), { maxItems: 12 }), Type.Null()])),
      offsetsMs: Type.Optional(
        Type.Union([Type.Array(Type.Number({ minimum: -1000, maximum: 1000 }), { maxItems: 12 }), Type.Null()]),
      ),
    },
    async run(song, { trackId, noteId, phonemes, offsetsMs }, { actor, label }) {
      const note = noteInPhrase(song, trackId, noteId);
      const { phonemes: typed, lyric } = song.tables.notes[noteId];
      // The listener is asked between reading the note and writing it, and the word may change
      // meanwhile. Phonemes found for the old word must not land on the new one.
      const write = (found: readonly string[] | undefined, offsets?: number[]) => {
        if (song.tables.notes[noteId]?.lyric?.text !== lyric?.text)
          throw refusal(REFUSALS.versionConflict, '这个音的词刚刚变了', 'The word of this note has just changed');
        const override = { phonemes: found ? [...found] : null, ...(offsets && { offsets }) };
        song.transact([{ cmd: 'setPhonemeOverride', noteId, ...override }], { actor, label });
      };
      // Left out means keep what is typed; null means back to automatic, which is passed on as
      // undefined.
      const wanted = phonemes === undefined ? typed : (phonemes ?? undefined);
      // Stored offsets are taken off before a change, so offsetsMs counts from each sound's own
      // place and repeated calls do not add up.
      let sung = await (phonemes === undefined && offsetsMs === undefined
        ? note.spell()
        : note.spell({ phonemes: wanted, phonemeOffsets: undefined }));
      // Null, an empty list and nothing but zeros all ask for no shift, and so clear the stored
      // one.
      const moves = offsetsMs?.some((ms) => ms !== 0) ? offsetsMs : undefined;
      const canMove = !sung.isShared && moves?.length === sung.sounds.length;
      // Symbols are written along with the places, because an offset belongs to a sound by its
      // index. The listener takes places in seconds, the song in ticks. If the offsets do not fit,
      // new phonemes are still written; without them the note is only spelled again as it stands.
      if (moves && canMove) {
        const places = sung.sounds.map(({ start }, index) => start + moves[index] / 1000);
        const symbols = sung.sounds.map(({ symbol }) => symbol);
        sung = await note.spell({ phonemes: symbols, phonemeOffsets: places });
        write(symbols, places.map(note.ticksAt));
      } else if (phonemes !== undefined || (offsetsMs !== undefined && !moves)) write(wanted);
      else if (moves) sung = await note.spell();
      // Read after the write, so this compares with what the song holds now.
      const free = song.tables.notes[noteId]?.phonemeOffsets ? await note.spell({ phonemeOffsets: undefined }) : sung;
      return {
        ok: true,
        /** By how much each is moved against its own place. */
        offsetsMs: sung.sounds.map(({ start }, index) => {
          const own = free.sounds[index]?.start ?? start;
          // Places are stored in whole ticks. A difference that vanishes in ticks is therefore
          // told as 0 and not as a stray millisecond.
          return note.ticksAt(start) === note.ticksAt(own) ? 0 : milliseconds(start - own);
        }),
        phonemes: sung.sounds.map(({ symbol }) => symbol),
        boundaries: sung.sounds.map(({ symbol, start, end }) => ({
          symbol,
          startMs: milliseconds(start),
          endMs: milliseconds(end),
        })),
        issues: moves && !canMove ? [issueOf(notMoved(sung), lang())] : [],
      };
    },
  });
