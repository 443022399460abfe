// What a phone sends is read with care: it is another device, and shows whatever apps and web pages please.
import { isRecord } from '@lumivane/core/formats';
import type { PhoneActed, PhoneEl, PhoneSnap, PhoneStepResult } from './native.ts';
import { hasFlag } from './screen/index.ts';

const MOST_ELEMENTS = 3000;
const LONGEST_TEXT = 4000;

const textOf = (value: unknown) => (typeof value === 'string' ? value.slice(0, LONGEST_TEXT) : undefined);
const isNumber = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value);

function elementOf(given: unknown): PhoneEl[] {
  if (!isRecord(given) || !isNumber(given.i) || !Array.isArray(given.b)) return [];
  const b = given.b.filter(isNumber);
  if (b.length !== 4) return [];
  const element: PhoneEl = { i: given.i, b: b as PhoneEl['b'] };
  for (const field of ['cls', 'text', 'desc', 'label', 'id', 'f'] as const) {
    const text = textOf(given[field]);
    if (text) element[field] = text;
  }
  // Whatever a phone lets slip there.
  if (hasFlag(element, 'p')) delete element.text;
  return [element];
}

/** A reading with only what one may hold. Everything else in the answer stays. */
export function cleanReading<Answer extends PhoneSnap>(answer: Answer): Answer {
  if (!isRecord(answer) || !isNumber(answer.gen)) throw new Error('no reading');
  const given: unknown[] = Array.isArray(answer.elements) ? answer.elements.slice(0, MOST_ELEMENTS) : [];
  return {
    ...(answer as Answer),
    app: textOf(answer.app) ?? null,
    elements: given.flatMap(elementOf),
    ...(answer.jpeg !== undefined && { jpeg: typeof answer.jpeg === 'string' ? answer.jpeg : undefined }),
  };
}

export function cleanActed(answer: PhoneActed, steps: number): PhoneActed {
  const results: unknown[] = Array.isArray(answer?.steps) ? answer.steps.slice(0, steps) : [];
  return { ...cleanReading(answer), steps: results.filter(isRecord) as unknown as PhoneStepResult[] };
}
