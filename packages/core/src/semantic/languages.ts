import { type DetectedLang, detectLang } from '../text/index.ts';
import type { IndexItem } from './items.ts';
import { MODEL_KEY } from './model.ts';

/** How many items are written in each language. */
export type LangCounts = Map<DetectedLang, number>;

const SAMPLES = 24;

/** Estimated from an even sample. */
export function countLanguages(items: readonly IndexItem[]): LangCounts {
  const counts: LangCounts = new Map();
  const step = Math.max(1, items.length / SAMPLES);
  for (let at = 0; at < items.length; at += step) {
    const guess = detectLang(items[Math.floor(at)]!.text.slice(0, 300));
    if (guess?.sure) counts.set(guess.lang, (counts.get(guess.lang) ?? 0) + step);
  }
  return counts;
}

/** The mean difference between the vectors of translations. `v` is Base64 of one signed byte per component. */
export interface OffsetEntry {
  model: string;
  from: string;
  to: string;
  scale: number;
  v: string;
}

/** None has been measured for the running model yet. */
const OFFSETS: OffsetEntry[] = [];

/** What to add to a vector of one language so that it lands near the other; undefined where that is not known. */
export function offsetBetween(from: string, to: string, table = OFFSETS): Float32Array | undefined {
  const toEnglish = (lang: string): Float32Array | undefined => {
    if (lang === 'en') return new Float32Array();
    const entry = table.find((one) => one.model === MODEL_KEY && one.from === lang && one.to === 'en');
    return entry && Float32Array.from(atob(entry.v), (byte) => ((byte.charCodeAt(0) << 24) >> 24) * entry.scale);
  };
  const [a, b] = [toEnglish(from), toEnglish(to)];
  if (from === to || !a || !b) return undefined;
  return Float32Array.from({ length: Math.max(a.length, b.length) }, (_, at) => (a[at] ?? 0) - (b[at] ?? 0));
}

const LEAST_GROUP = 20;
const LEAST_SPREAD = 0.02;

/** Standard scores, with the flagged and the others centred apart: pictures lie further from any query than texts. */
export function calibrate(scores: ArrayLike<number>, flags: readonly boolean[]): Float64Array {
  const count = scores.length;
  let sum = 0;
  let flaggedSum = 0;
  let flagged = 0;
  for (let at = 0; at < count; at++) {
    sum += scores[at]!;
    if (!flags[at]) continue;
    flaggedSum += scores[at]!;
    flagged++;
  }
  const meanOf = (part: number, size: number) => (size >= LEAST_GROUP ? part / size : sum / count);
  const [ofFlagged, ofOthers] = [meanOf(flaggedSum, flagged), meanOf(sum - flaggedSum, count - flagged)];
  const mean = (sum - ofFlagged * flagged - ofOthers * (count - flagged)) / Math.max(1, count);
  const centred = new Float64Array(count);
  let squares = 0;
  for (let at = 0; at < count; at++) {
    centred[at] = scores[at]! - (flags[at] ? ofFlagged : ofOthers) - mean;
    squares += centred[at]! ** 2;
  }
  const spread = Math.max(LEAST_SPREAD, Math.sqrt(squares / Math.max(1, count)));
  for (let at = 0; at < count; at++) centred[at]! /= spread;
  return centred;
}
