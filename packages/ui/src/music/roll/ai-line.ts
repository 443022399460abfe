/*
 * Words the piano roll's selection as one line of text, naming at most sixteen notes, or gives
 * null if nothing is selected or shown.
 */
import { mt } from '@lumivane/core/i18n';
import { barAt } from '@lumivane/core/music';
import type { PianoRollController } from './controller.ts';

const MOST_NAMED = 16;

/** What the AI conversation is told of the notes that are selected. */
export function aiLine({ cols, sel, trackId, model, isShown }: PianoRollController): string | null {
  const places = sel.indices(cols);
  if (places.length === 0 || !isShown) return null;
  const { barMap } = model;
  const last = places[places.length - 1];
  const firstBar = barAt(barMap, cols.tick[places[0]]).bar;
  // The last tick inside the note, not its end: one that fills bar 1 exactly stays in bar 1.
  // `Math.max` keeps a note without length in its own bar.
  const lastBar = barAt(barMap, Math.max(cols.tick[last], cols.tick[last] + cols.dur[last] - 1)).bar;
  const named = places.slice(0, MOST_NAMED).map((i) => cols.id[i]);
  const ids = named.join(', ') + (places.length > MOST_NAMED ? ' …' : '');
  const n = places.length;
  return mt(
    `钢琴卷帘里选中的音符：${n} 个（轨 ${trackId}，第 ${firstBar}–${lastBar} 小节）：${ids}`,
    `Notes selected in the piano roll: ${n} (track ${trackId}, bars ${firstBar}–${lastBar}): ${ids}`,
  );
}
