/*
 * Finds the notes a request means, and names them for the reply. Bars and sections narrow the
 * notes first; what is left is cut into lines at breaths and rests, from which heads or tails are
 * taken, and the length in milliseconds is checked last.
 */
import Type, { type Static } from 'typebox';
import { oneOf, type Song } from '../../engine/index.ts';
import { isBreath, type ScoreNote, type VocalScore } from './score.ts';

const bar = Type.Integer({ minimum: 1 });

/** Which notes of a voice are meant. */
export const noteSelection = Type.Object({
  sectionIds: Type.Optional(Type.Array(Type.String())),
  bars: Type.Optional(Type.Object({ startBar: bar, endBar: bar })),
  phrase: Type.Optional(oneOf('head', 'tail', 'all')),
  tailNotes: Type.Optional(Type.Integer({ minimum: 1 })),
  minMs: Type.Optional(Type.Number({ minimum: 0 })),
  maxMs: Type.Optional(Type.Number({ minimum: 0 })),
});

type NoteSelection = Static<typeof noteSelection>;

/** Notes between two breaths or rests, without the breaths themselves. */
function linesOf(notes: readonly ScoreNote[]): ScoreNote[][] {
  // Grouped by the placed phrase object itself; phrases keep the order in which their notes come.
  const lines = [...Map.groupBy(notes, ({ placed }) => placed).values()].flatMap((phrase) => {
    const own: ScoreNote[][] = [[]];
    for (const one of phrase) {
      if (!isBreath(one)) own.at(-1)!.push(one);
      // A breath only separates, while a note with `breathAfter` still closes its own line. Both
      // in a row leave an empty line, dropped below.
      if (isBreath(one) || one.note.lyric?.breathAfter) own.push([]);
    }
    return own;
  });
  return lines.filter(({ length }) => length > 0);
}

/** Without a selection all notes are meant; a phrase's head and tail are what is left of it. */
export function chooseNotes(
  song: Song,
  { notes }: VocalScore,
  noteIds: readonly string[] | undefined,
  selection: NoteSelection = {},
): ScoreNote[] {
  // Given ids win over the selection, and may name breaths too.
  if (noteIds) {
    const wanted = new Set(noteIds);
    return notes.filter(({ note }) => wanted.has(note.id));
  }
  const { sectionIds, bars, phrase, tailNotes, minMs = 0, maxMs = Number.POSITIVE_INFINITY } = selection;
  // Sections that are gone drop out; if none remains, no note is chosen.
  const sections = (sectionIds ?? []).flatMap((id) => song.tables.sections[id] ?? []);
  const within = ({ note }: ScoreNote, { startBar, endBar }: { startBar: number; endBar: number }) =>
    note.bar >= startBar && note.bar <= endBar;
  const found = notes.filter(
    (one) => (!bars || within(one, bars)) && (!sectionIds || sections.some((section) => within(one, section))),
  );
  // `tailNotes` alone already means the tail; a head ignores it.
  const isTail = phrase === 'tail' || (tailNotes !== undefined && phrase !== 'head');
  const chosen = linesOf(found).flatMap((own) => {
    if (phrase === 'head') return own.slice(0, 1);
    return isTail ? own.slice(-(tailNotes ?? 1)) : own;
  });
  // A head that is too short is dropped, and the second note does not take its place.
  return chosen.filter(({ from, to }) => (to - from) * 1000 >= minMs && (to - from) * 1000 <= maxMs);
}

/** Notes as people know them: by their words and bars. */
export const namesOf = (notes: readonly ScoreNote[]): string[] =>
  notes.map(({ note }) => `${note.lyric?.text || '♪'}(${note.bar})`);
