import { type BarMap, barTicks, beatTicks, type NoteRow } from '@lumivane/core/music';

/** By how much of a beat a note may miss it and still be on it. */
const NEAR = 1 / 12;
const DOWNBEAT = 3;
/** The third beat of four, the fourth eighth of six. */
const MIDDLE = 2;

/** How strong the beat is on which a note sounds, 0 between beats. One that comes early counts for the beat it reaches. */
function strengthOf(bars: BarMap, { bar, onsetTickInBar, durationTicks }: NoteRow): number {
  const beat = beatTicks(bars, bar);
  const count = Math.round(barTicks(bars, bar) / beat);
  const next = Math.ceil(onsetTickInBar / beat - NEAR);
  if (next >= onsetTickInBar / beat + Math.min(durationTicks / beat, 1) - NEAR) return 0;
  const place = next % count;
  if (place === 0) return DOWNBEAT;
  return count > 2 && place * 2 === count ? MIDDLE : 1;
}

/**
 * On which beat a syllable without stress takes it from its word's stressed one, if it does. A longer note keeps its
 * accent by itself.
 */
export function wrongAccent(bars: BarMap, unstressed: NoteRow, stressed: NoteRow): 'downbeat' | 'beat' | undefined {
  const strength = strengthOf(bars, unstressed);
  if (strength < MIDDLE || strength <= strengthOf(bars, stressed)) return undefined;
  if (stressed.durationTicks > unstressed.durationTicks) return undefined;
  return strength === DOWNBEAT ? 'downbeat' : 'beat';
}
