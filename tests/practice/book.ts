/*
 * Supplies the practice tests with a small collection on optics, questions that fit it, a way into
 * a practice mode and a reader for the logs. Ids tie these together: cards a, b and c are cited by
 * the questions as Book/a, Book/b and Book/c.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { book, openBook } from '../assistant/book.ts';
import type { Files } from '../harness/index.ts';

const excerpt = (id: string, title: string, text: string) =>
  `---\nid: ${id}\nkind: excerpt\ntitle: ${title}\ncreated: 2026-01-02T03:04:05.000Z\n---\n\n> ${text}`;

export const optics = (others: Files = {}): Files =>
  book(
    {
      a: excerpt('a', 'Refraction', 'Light bends where two media meet: $n_1\\sin\\theta_1 = n_2\\sin\\theta_2$.'),
      b: excerpt('b', 'Reflection', 'The angle of reflection equals the angle of incidence.'),
      c: excerpt('c', 'Dispersion', 'Glass slows blue light more than red, so a prism spreads the colours.'),
    },
    others,
  );

/**
 * The answer depends on the type: a zero-based index for a choice, so 1 is "Towards the normal", a
 * boolean for a judge question, and a text for a short one. The judge question names no tier; the
 * match test expects P in its log.
 */
export const QUESTIONS = [
  {
    type: 'choice',
    tier: 'Q',
    topic: 'Refraction',
    cards: ['Book/a'],
    prompt: 'Light enters glass with $n = 1.5$ from air. Which way does it bend?',
    options: ['Away from the normal', 'Towards the normal', 'Not at all', 'Back by $\\frac{\\pi}{2}$'],
    answer: 1,
    hints: ['Compare the two indices.', 'Glass has the larger one.', 'Think of a wheel.'],
    explain: 'A larger $n$ means a smaller $\\sin\\theta$.',
  },
  { type: 'judge', topic: 'Reflection', cards: ['Book/b'], prompt: 'A mirror doubles the angle.', answer: false },
  {
    type: 'short',
    tier: 'Z',
    topic: 'Dispersion',
    cards: ['Book/c'],
    prompt: 'Why does a prism spread the colours?',
    answer: 'The index depends on the wavelength.',
  },
];

export async function openPractice(page: Page, mode: string): Promise<void> {
  await openBook(page);
  await page.locator('.practice-entry', { hasText: mode }).click();
  await page.locator('.match, .feed').waitFor();
}

/** The events in all of the collection's logs. */
export function logged(library: string, kind: string): Record<string, unknown>[] {
  const folder = join(library, 'Book/practice');
  // Without a practice folder the list is empty. Events come log by log, so their order needn't be
  // the order in time.
  return (existsSync(folder) ? readdirSync(folder) : [])
    .filter((name) => name.startsWith('log-'))
    .flatMap((name) => readFileSync(join(folder, name), 'utf8').trim().split('\n'))
    .map((line) => JSON.parse(line))
    .filter(({ e }) => e === kind);
}
