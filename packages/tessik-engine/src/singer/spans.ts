import type { SungPhrase } from './phrase.ts';
import type { Reading, Syllable } from './syllable.ts';

/** One syllable, on one note or on several. */
export interface Span {
  notes: number[];
  syllable: Syllable;
  on: number;
  off: number;
  /** Seconds of silence before it. */
  rest: number;
}

/** Shorter rests than this are sung over. */
export const REST = 0.08;

/** Seconds at the end of a breath. */
const YIELDED = 0.12;

const LA: Syllable = { onset: ['l'], vowels: ['a'], main: 0, coda: [] };
const withoutOnset = ({ vowels, main, coda }: Syllable): Syllable => ({ onset: [], vowels, main, coda });

/** Which notes are sung together. What is nobody's to sing ends the syllable before. */
export function spansOf({ notes, room }: SungPhrase, readings: readonly Reading[]): Span[] {
  const spans: Span[] = [];
  let silentFrom = -room;
  notes.forEach(({ on, off }, index) => {
    const reading = readings[index] ?? { kind: 'sung', syllable: LA };
    const before = spans.at(-1);
    const rest = Math.max(0, on - silentFrom);
    if (reading.kind === 'rest') return;
    // A breath gives way to the consonant behind it.
    silentFrom = Math.max(silentFrom, reading.kind === 'breath' ? off - Math.min(YIELDED, (off - on) / 2) : off);
    if (reading.kind === 'breath') return;
    const end = Math.max(on, off);
    if (reading.kind === 'sung') spans.push({ notes: [index], syllable: reading.syllable, on, off: end, rest });
    else if (before && on - before.off < REST) {
      before.notes.push(index);
      before.off = end;
    } else spans.push({ notes: [index], syllable: withoutOnset(before?.syllable ?? LA), on, off: end, rest });
  });
  return spans;
}
