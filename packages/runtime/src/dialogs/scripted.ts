import { readFileSync, statSync } from 'node:fs';

let taken = 0;
let written = 0;

/**
 * Tests name a JSON file with a list of answers in `KQ_DIALOG_ANSWERS`: paths, a path or null, or a button's
 * number. Each dialog takes the next one; when none is left, it appears as usual. A list that is written anew begins at
 * its first answer.
 */
export function scriptedAnswer<T>(): { answer: T } | null {
  const file = process.env.KQ_DIALOG_ANSWERS;
  if (!file) return null;
  const { mtimeMs } = statSync(file);
  if (mtimeMs !== written) taken = 0;
  written = mtimeMs;
  const answers: T[] = JSON.parse(readFileSync(file, 'utf8'));
  return taken < answers.length ? { answer: answers[taken++]! } : null;
}
