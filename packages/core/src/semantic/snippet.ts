import { FORMULA } from '../text/index.ts';
import type { IndexItem, ItemPlace } from './items.ts';

const LENGTH = 240;
const BEFORE = 30;
const MOST_MATCHES = 60;

/** Where most of the query stands close together in one line. */
function bestMatch(text: string, words: RegExp): { at: number; weight: number } | undefined {
  const matches = text.matchAll(words).take(MOST_MATCHES).toArray();
  let best: { at: number; weight: number } | undefined;
  for (const [first, { index }] of matches.entries()) {
    const near = new Set<string>();
    const [line = ''] = text.slice(index, index + 2 * BEFORE).split('\n');
    for (let at = first; at < matches.length && matches[at]!.index < index + line.length; at++)
      near.add(matches[at]![0].toLowerCase());
    const weight = [...near].join('').length;
    if (!best || weight > best.weight) best = { at: index, weight };
  }
  return best;
}

/** The place itself, or one end of the formula that it lies in: a part of its source can't be read. */
function outsideFormula(text: string, place: number, found: number): number {
  for (const { index, 0: formula } of text.matchAll(FORMULA)) {
    if (index >= place) break;
    const end = index + formula.length;
    if (end > place) return found < end ? index : end;
  }
  return place;
}

/** The beginning of an item's text, or the passage with the words, begun within their line. */
export function snippet({ text, extra = '' }: IndexItem, words?: RegExp | null): string {
  const whole = extra ? `${text}\n${extra}` : text;
  const found = words && bestMatch(whole, words);
  if (!found) return text.slice(0, LENGTH).toWellFormed();
  const line = whole.lastIndexOf('\n', found.at) + 1;
  const near = found.at - BEFORE;
  const isAtStart = near <= line;
  const begin = isAtStart ? line : near + whole.slice(near, found.at).search(/[\s，。；、]/) + 1;
  const from = outsideFormula(whole, begin, found.at);
  // What was found in the text itself needs nothing of what is only searched with it.
  const end = Math.min(from + LENGTH, found.at < text.length ? text.length : whole.length);
  const passage = whole.slice(from, end).toWellFormed();
  return isAtStart && from === line ? passage : `…${passage}`;
}

export const placeOf = ({ set, kind, modality, card, source, page, section, title }: ItemPlace): ItemPlace => ({
  set,
  kind,
  ...(modality && { modality }),
  ...(card && { card }),
  ...(source && { source }),
  ...(page && { page }),
  ...(section && { section }),
  title,
});
