import { readFileSync } from 'node:fs';

let taken = 0;

/**
 * Tests name a JSON file with a list of answers in `KQ_DIALOG_ANSWERS`: paths, a path or null, or a button's
 * number. Each dialog takes the next one; when none is left, it appears as usual.
 */
export function scriptedAnswer<T>(): { answer: T } | null {
  const file = process.env.KQ_DIALOG_ANSWERS;
  if (!file) return null;
  const answers: T[] = JSON.parse(readFileSync(file, 'utf8'));
  return taken < answers.length ? { answer: answers[taken++]! } : null;
}
