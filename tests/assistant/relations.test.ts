/*
 * Draws relations between three cards with mouse and keyboard and follows each step into the card
 * files, from the first link to the last undo. Each change is awaited on disk or on the page
 * before the next one starts, since the later steps build on it.
 */
import { expect, it, vi } from 'vitest';
import { startApplication } from '../harness/index.ts';
import { book, cardFile, openBook, savedCards } from './book.ts';

it('links cards in the relation view, names and edits the relations, and undoes it', async () => {
  const files = book({ a: cardFile('a', 'Anna'), b: cardFile('b', 'Ben'), c: cardFile('c', 'Cleo') });
  const application = await startApplication({ files, language: 'en' });
  const { page } = application;
  const node = (name: string) => page.locator('.relation-node', { hasText: name });
  const editor = page.getByRole('dialog');
  const press = (name: string) => editor.getByRole('button', { name, exact: true }).click();
  // Boils each card that has links down to a short line: its id, then the values of its links. Ids
  // of cards made during the test are unpredictable but longer than three characters, so they all
  // become the word card. The link from a to b thus reads a b F, and one named by a new card c a
  // card.
  const links = () =>
    savedCards(application.sandbox.library)
      .filter((text) => text.includes('links:'))
      .map((text) =>
        [...text.matchAll(/\b(?:id|to|v|st): "?(\w+)/g)]
          .map(([, value]) => (value!.length > 3 ? 'card' : value))
          .join(' '),
      );
  const saved = (...wanted: string[]) => vi.waitFor(() => expect(links()).toEqual(wanted), 20_000);
  await openBook(page);
  await page.getByRole('button', { name: 'Relation view' }).click();

  await node('Anna').locator('.link-handle').dragTo(node('Ben'));
  await press('parent');
  await editor.getByText('“Ben” is the parent of “Anna”').waitFor();
  await press('Save');
  await saved('a b F');
  await page.locator('.relation-label', { hasText: 'parent' }).waitFor();
  // A smaller y is higher up, so the parent must be drawn above its child.
  expect((await node('Ben').boundingBox())!.y).toBeLessThan((await node('Anna').boundingBox())!.y);

  await page.locator('.relation-label', { hasText: 'child' }).click();
  await press('Swap the two cards');
  await editor.getByLabel('Stage').fill('2');
  await press('Save');
  // Swapping moves the link itself from Anna's file to Ben's, and the stage follows as the last
  // value.
  await saved('b a F 2');

  await node('Cleo').click();
  await page.getByRole('button', { name: 'Link to…' }).click();
  await node('Anna').click();
  await page.keyboard.type('admires');
  await page.keyboard.press('Enter');
  await node('admires').click();
  await editor.getByLabel(/^Name/).fill('envies');
  await press('Save');
  await node('envies').click();
  await saved('b a F 2', 'c a card');
  await press('Delete relation');
  await saved('b a F 2');

  // Each press takes back one step, newest first: the deletion, then the new name, then the
  // relation itself.
  const undo = () => page.getByRole('button', { name: /^Undo/ }).click();
  await undo();
  await node('envies').waitFor();
  await undo();
  await node('admires').waitFor();
  await undo();
  await saved('b a F 2');
  // Four files are the top card and the three people; the card made for the relation's name has to
  // go with the relation.
  await vi.waitFor(() => expect(savedCards(application.sandbox.library)).toHaveLength(4), 20_000);
  await page.reload();
  // The button is already pressed after the reload, so the chosen view was remembered, and this
  // click leads back to the map.
  await page.getByRole('button', { name: 'Relation view', pressed: true }).click();
  await page.locator('#map-node-na').waitFor();
});
