import { clamp } from '../../state/index.ts';

export interface PhonemeSpan {
  ph: string;
  t0: number;
  t1: number;
  /** Nobody has set where it starts. */
  auto: boolean;
}

/** Consonants are short, however long the note is. */
const LONGEST_STEP = 60;

/** Where the phonemes of a note lie in time. */
export function layoutPhonemes(
  start: number,
  length: number,
  phonemes: readonly string[],
  offsets?: readonly (number | null)[] | null,
): PhonemeSpan[] {
  if (phonemes.length === 0 || length <= 0) return [];
  const step = clamp(Math.floor(length / (phonemes.length + 1)), 1, LONGEST_STEP);
  const stored = offsets?.length === phonemes.length ? offsets : [];
  const spans = phonemes.map((ph, place): PhonemeSpan => {
    const offset = stored[place];
    const isStored = typeof offset === 'number' && Number.isFinite(offset);
    return { ph, t0: start + (isStored ? offset : place * step), t1: 0, auto: !isStored };
  });
  for (let place = 1; place < spans.length; place++)
    spans[place].t0 = Math.max(spans[place].t0, spans[place - 1].t0 + 1);
  for (const [place, span] of spans.entries()) span.t1 = spans[place + 1]?.t0 ?? Math.max(start + length, span.t0 + 1);
  return spans;
}
