/*
 * Builds the files of a small collection named Book, opens it in the application and reads its
 * cards back from the disk. The builders return plain text and a map from path to content, which a
 * test hands to the application before it starts. The ids given to book become both file names and
 * node ids, so tests can find a card in either place.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import type { Files } from '../harness/index.ts';

const created = '2026-01-02T03:04:05.000Z';

/**
 * The further fields go in among the properties at the top, so they must end with a line break or
 * they would run into the next property.
 */
export const cardFile = (id: string, title: string, body = '', more = ''): string =>
  `---\nid: ${id}\nkind: topic\ntitle: ${title}\n${more}created: ${created}\n---\n\n${body}`;

/** A collection whose map has these cards, by their ids, below its top. Each card's node is its id with an `n` before. */
export function book(cards: Record<string, string>, others: Files = {}): Files {
  const children = Object.keys(cards).map((card) => ({ node: `n${card}`, card, children: [] }));
  const files = {
    '.set.json': JSON.stringify({ name: 'Book', created, opened: created }),
    'cards/top.md': cardFile('top', 'Book'),
    'maps/m.map.json': JSON.stringify({ id: 'm', title: 'Overview', root: { node: 'r', card: 'top', children } }),
    ...Object.fromEntries(Object.entries(cards).map(([id, text]) => [`cards/${id}.md`, text])),
    ...others,
  };
  return Object.fromEntries(Object.entries(files).map(([name, content]) => [`data/Library/Book/${name}`, content]));
}

export async function openBook(page: Page, source: string | null = null): Promise<void> {
  page.setDefaultTimeout(20_000);
  // A source opens beside the map in the split view; without one the map stands alone. The
  // application reads this place when it loads, so it has to be stored before the reload.
  const place = { screen: 'set', set: 'Book', source, map: 'Book/m', view: source ? 'split' : 'map' };
  await page.evaluate((text) => localStorage.setItem('kq:last-screen', text), JSON.stringify(place));
  await page.reload();
  await page.locator('.map-bar').first().waitFor();
}

/** The texts of the collection's card files. */
export function savedCards(library: string): string[] {
  const folder = join(library, 'Book/cards');
  return readdirSync(folder)
    .filter((name) => !name.startsWith('.'))
    .map((name) => readFileSync(join(folder, name), 'utf8'));
}
