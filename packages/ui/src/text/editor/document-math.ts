import type { Text } from '@codemirror/state';
import { type Formula, findFormulas, propertiesLength } from '../markdown/index.ts';

export interface DocumentMath {
  /** Where the text begins, after the properties at its head. */
  start: number;
  formulas: Formula[];
  /** Whether a "$$" stands anywhere that belongs to none of them. */
  unpaired: boolean;
}

let recent: { doc: Text; text: string }[] = [];

/** A document as one string. Several ask for it after each key, so the latest are kept. */
export function documentText(doc: Text): string {
  const kept = recent.find((each) => each.doc === doc);
  if (kept) return kept.text;
  const text = doc.toString();
  recent = [{ doc, text }, ...recent.slice(0, 3)];
  return text;
}

const known = new WeakMap<Text, DocumentMath>();

/** The formulas of a document, found once for each state of its text. */
export function documentMath(doc: Text): DocumentMath {
  let math = known.get(doc);
  if (!math) {
    const text = documentText(doc);
    const start = propertiesLength(text);
    const formulas = findFormulas(text).filter(({ from }) => from >= start);
    math = { start, formulas, unpaired: hasUnpaired(text, formulas) };
    known.set(doc, math);
  }
  return math;
}

function hasUnpaired(text: string, formulas: Formula[]): boolean {
  let sign = text.indexOf('$$');
  for (const { from, to } of formulas) {
    if (sign < 0 || sign < from) break;
    if (sign < to) sign = text.indexOf('$$', to);
  }
  return sign >= 0;
}
