/*
 * Works the application's own menu from start to end: editing commands on a title field, zoom,
 * then quitting by keyboard. The field stays open through all the editing commands, which shows
 * that opening the menu does not end the writing.
 */
import { expect, it } from 'vitest';
import { startApplication } from '../harness/index.ts';

it('edits, zooms and quits by its own menu, which takes no field away that is being written in', async () => {
  const { page, ended } = await startApplication({ language: 'en' });
  page.setDefaultTimeout(30_000);
  const choose = async (name: string | RegExp) => {
    await page.getByRole('button', { name: /^Menu/ }).click();
    await page.getByRole('menuitem', { name }).click();
  };
  await page.getByRole('button', { name: 'Look at an example' }).click();
  await page.keyboard.press('Control+3');
  await page.getByRole('treeitem', { name: 'Why evenings are red' }).locator('.map-card').dblclick();
  const title = page.locator('.title-edit');
  await title.fill('Evenings');
  // Each command starts from the text the one before left: Cut empties the field, Undo brings
  // "Evenings" back, Redo empties it again, and Paste fills it from the clipboard.
  for (const [command, text] of [
    ['Select all', 'Evenings'],
    [/^Cut/, ''],
    [/^Undo/, 'Evenings'],
    [/^Redo/, ''],
    [/^Paste Ctrl/, 'Evenings'],
  ] as const) {
    await choose(command);
    await expect.poll(() => title.inputValue()).toBe(text);
  }
  await page.keyboard.press('Enter');

  const width = () => page.evaluate(() => innerWidth);
  const before = await width();
  await choose('Zoom in');
  // Zooming in leaves room for fewer CSS pixels.
  await expect.poll(width).toBeLessThan(before);
  await choose('Actual size');
  await expect.poll(width).toBe(before);

  await page.keyboard.press('F10');
  // End goes to the last item, which quits with code 0.
  await page.keyboard.press('End');
  await page.keyboard.press('Enter');
  expect(await ended()).toBe(0);
});
