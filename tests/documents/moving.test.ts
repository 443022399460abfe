/*
 * Follows sources and their cards through editing, moving, renaming and undoing, both on the
 * screen and in the sandbox's files. The first test compares the source byte for byte with what
 * the same encoder makes of the expected text. The screen can be ahead of the disk, so files are
 * polled with soon after a change.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import iconv from 'iconv-lite';
import { expect, it } from 'vitest';
import { bookWith, openBook } from '../harness/book.ts';
import { type Files, startApplication } from '../harness/index.ts';
import { excerpt, followCard, press, soon, sourceBytes } from './steps.ts';

const created = '2026-01-02T03:04:05.000Z';
/**
 * A second collection with one topic card, whose id t the root of the map refers to. Its cards
 * folder has to exist, because cardsIn lists it before anything is moved there.
 */
const garden: Files = {
  'data/Library/Garden/.set.json': JSON.stringify({ name: 'Garden', created, opened: created }),
  'data/Library/Garden/cards/t.md': `---\nid: t\nkind: topic\ntitle: Garden\ncreated: ${created}\n---\n\n`,
  'data/Library/Garden/maps/g.map.json': JSON.stringify({
    id: 'g',
    title: 'Garden',
    root: { node: 'r', card: 't', children: [] },
  }),
};
const latin1 = (text: string) => iconv.encode(text, 'latin1');
/**
 * The preamble declares the encoding, and lines end in CRLF, so a comparison of bytes also notices
 * changed line ends.
 */
const tex = (body: string) =>
  latin1(
    `\\documentclass{article}\r\n\\usepackage[latin1]{inputenc}\r\n\\begin{document}\r\n${body}\r\n\\end{document}\r\n`,
  );

it('edits an old TeX source in its own encoding, and moves it with its card to another collection and back', async () => {
  const body = 'Die Größe der Straße ist für Müller täglich ein Rätsel.';
  // The second file declares no encoding, and its è is a single byte that is not valid UTF-8.
  const sources = { 'sources/alt.tex': tex(body), 'sources/unsure.tex': latin1('Il bus 20 è qui.') };
  const application = await startApplication({ files: { ...bookWith(sources), ...garden } });
  const { page, sandbox } = application;
  await openBook(page, 'unsure.tex');
  await press(page, '编辑源文件');
  await page.getByText('不能确定这个文件是什么编码').waitFor();

  await openBook(page, 'alt.tex');
  await excerpt(page, 'p', 'Größe der Straße');
  await press(page, '编辑源文件');
  await page.locator('.cm-line', { hasText: 'Größe' }).click();
  await page.keyboard.press('End');
  await page.keyboard.type(' Maß für é', { delay: 40 });
  await soon(() => sourceBytes(application, 'alt.tex')).toEqual(tex(`${body} Maß für é`));
  // Latin-1 has ß, ü and é but no ř. The message has to stay until the letter is removed.
  await page.keyboard.type('ř');
  await page.getByText('存不了「ř」').waitFor();
  await page.keyboard.press('Backspace');
  await page.getByText('存不了「ř」').waitFor({ state: 'detached' });
  await press(page, '完成');

  // Counts card files by a word of the excerpt. Cards are read as UTF-8, whatever the encoding of
  // their source.
  const cardsIn = (set: string) => {
    const folder = join(sandbox.library, set, 'cards');
    return readdirSync(folder).filter((name) => readFileSync(join(folder, name), 'utf8').includes('Größe')).length;
  };
  await page.getByRole('button', { name: 'alt.tex' }).click({ button: 'right' });
  await page.getByText('移到别的集合…').click();
  await page
    .getByRole('dialog')
    .getByRole('button', { name: /Garden/ })
    .click();
  await page.getByText('「alt.tex」移到了「Garden」').waitFor();
  // Zero and one: the card's file has moved, with no copy left behind.
  await soon(() => [cardsIn('Book'), cardsIn('Garden')]).toEqual([0, 1]);
  await page.locator('.map-card', { hasText: 'Größe' }).getByRole('button', { name: '在原文里查看' }).click();
  await page.getByRole('heading', { name: 'Garden' }).waitFor();
  await page.locator('.doc-view p', { hasText: 'Größe' }).waitFor();

  await page.keyboard.press('Control+z');
  await page.getByText('「alt.tex」移到了「Book」').waitFor();
  await soon(() => [cardsIn('Book'), cardsIn('Garden')]).toEqual([1, 0]);
  // Read from Book again, with the typed words still in it: the undo took back the move, not the
  // edit.
  expect(sourceBytes(application, 'alt.tex')).toEqual(tex(`${body} Maß für é`));
}, 180_000);

it('gives a renamed source its name back, and then the card that was deleted before', async () => {
  const { page } = await startApplication({ files: bookWith({ 'sources/ferry.md': 'The boat leaves at noon.' }) });
  await openBook(page, 'ferry.md');
  await excerpt(page, 'p', 'The boat leaves');
  const card = page.locator('.map-card', { hasText: 'The boat leaves' });
  await card.click();
  await page.keyboard.press('Delete');
  await card.waitFor({ state: 'detached' });
  // Found by being the open source, since its name changes during the test.
  const row = page.locator('.source-open[aria-current]');
  await row.click({ button: 'right' });
  await page.getByRole('menuitem', { name: '重命名…' }).click();
  await page.keyboard.press('ControlOrMeta+a');
  await page.keyboard.type('timetable');
  await page.keyboard.press('Enter');
  await soon(() => row.textContent()).toContain('timetable');
  // The deleted card is gone, so this clicks one that is left, to bring the keys from the source
  // list to the map.
  await page.locator('.map-card').first().click();
  await page.keyboard.press('Control+z');
  await soon(() => row.textContent()).toContain('ferry');
  // Undo runs backwards: the rename came last and goes first, then the deletion.
  await page.keyboard.press('Control+z');
  // A card alone is not enough here. It also has to lead to its sentence in the source that was
  // renamed and named back.
  await followCard(page, 'The boat leaves');
}, 90_000);
