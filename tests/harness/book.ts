import type { Page } from 'playwright-core';
import type { Files } from './sandbox.ts';

const created = '2026-01-02T03:04:05.000Z';

export interface BookCard {
  title: string;
  /** Further lines of its front matter. */
  fields?: string;
  note?: string;
}

/** The set "Book" with these files, and a map whose cards `c0`, `c1`, … hang in a tree of `branches` below each. */
export function bookWith(files: Files, cards: BookCard[] = [{ title: 'Book' }], branches = 4): Files {
  const tree = (at: number): object => ({
    node: `n${at}`,
    card: `c${at}`,
    children: Array.from({ length: branches }, (_, child) => at * branches + child + 1)
      .filter((child) => child < cards.length)
      .map(tree),
  });
  const all = [
    ['.set.json', JSON.stringify({ name: 'Book', created, opened: created })],
    ['maps/m.map.json', JSON.stringify({ id: 'm', title: 'Overview', root: tree(0) })],
    ...cards.map(({ title, fields, note = '' }, at) => [
      `cards/c${at}.md`,
      `---\nid: c${at}\nkind: topic\ntitle: ${title}\ncreated: ${created}\n${fields ? `${fields}\n` : ''}---\n\n${note}`,
    ]),
    ...Object.entries(files),
  ];
  return Object.fromEntries(all.map(([name, content]) => [`data/Library/Book/${name}`, content]));
}

/** Shows that set's map beside one of its sources. */
export async function openBook(page: Page, source: string): Promise<void> {
  page.setDefaultTimeout(20_000);
  await page.evaluate((path) => {
    const place = { screen: 'set', set: 'Book', source: path, map: 'Book/m', view: 'split' };
    localStorage.setItem('kq:last-screen', JSON.stringify(place));
  }, `sources/${source}`);
  await page.reload();
  await page.locator('.map-bar').first().waitFor();
}
