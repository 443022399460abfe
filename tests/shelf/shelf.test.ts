/*
 * Works the shelf of collections and the inside of a collection through the interface alone, from
 * a newcomer's example to moving, deleting, dropping, renaming and outlining. Every test opens a
 * page with openShelf and makes the collections it needs by clicking and typing. The readers shelf
 * and sources take a snapshot of the names in page order without waiting, so they are polled
 * wherever the page may still be changing. Where a test reloads, it looks for the same state
 * again, which shows that the state was stored and not merely drawn.
 */
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { dragFilesTo, dropFiles, openPage } from '../harness/index.ts';

const openShelf = (locale: string) => openPage('application', { locale, viewport: { width: 1280, height: 800 } });

const shelf = (page: Page) => page.locator('.tile-name').allInnerTexts();
const sources = (page: Page) => page.locator('.source-open > span').allInnerTexts();
/**
 * Types without looking for a field, so it depends on the button having moved the focus there. It
 * waits for the heading before going back and for the tile before returning, which lets calls
 * follow one another.
 */
const newSet = async (page: Page, name: string) => {
  await page.getByRole('button', { name: 'New collection', exact: true }).click();
  await page.keyboard.type(name);
  await page.keyboard.press('Enter');
  await page.getByRole('heading', { name, exact: true }).waitFor();
  await page.locator('.tb-back').click();
  await page.locator('.tile-open', { hasText: name }).waitFor();
};

it.each([
  ['zh-CN', '先看看示例', '从这里开始', '蓝光散得最多'],
  ['en-GB', 'Look at an example', 'Start here', 'Blue light scatters most'],
])('shows a newcomer in %s what to do, and an example to try it on', async (locale, button, name, quote) => {
  const page = await openShelf(locale);
  await page.getByRole('button', { name: button }).click();
  await page.locator('.map-card', { hasText: quote }).waitFor();
  await page.locator('.map-card .katex').first().waitFor();
  // The last button of the switch leads to the outline, where the same quote has to appear.
  await page.locator('.view-switch button').last().click();
  await page.locator('.outline-quote', { hasText: quote }).waitFor();
  await page.locator('.tb-back').click();
  expect(await shelf(page)).toEqual([name]);
});

it('opens a set also by a double click, which presses nothing in it', async () => {
  const page = await openShelf('en-GB');
  await page.getByRole('button', { name: 'Look at an example' }).click();
  const quote = page.locator('.map-card', { hasText: 'Blue light scatters most' });
  // The map moves once its cards have their real sizes.
  let place = await quote.boundingBox();
  // Each call compares the card's place with that of the call before, so true means it has not
  // moved for one interval. It also leaves the latest place behind for the steps below.
  const rests = async () => {
    const former = place;
    place = await quote.boundingBox();
    return place?.x === former?.x && place?.y === former?.y;
  };
  await expect.poll(rests, { interval: 500 }).toBe(true);
  const { x, y, width, height } = place!;
  await page.locator('.tb-back').click();
  const tile = (await page.locator('.tile-open').boundingBox())!;
  // The tile lies where the card will be.
  const [left, top] = [x + width / 2 - tile.x - tile.width / 2, y + height / 2 - tile.y - tile.height / 2];
  // The shift is the distance between the two centres: a card centred at x 600 and a tile centred
  // at x 200 give 400. One pointer position then hits the tile now and the card later.
  await page.addStyleTag({ content: `.shelf-grid { transform: translate(${left}px, ${top}px) }` });
  // Presses and releases with a given click count, so that the two halves of a double click can be
  // sent apart, with the set opening in between.
  const click = async (clickCount: number) => {
    await page.mouse.down({ clickCount });
    await page.mouse.up({ clickCount });
  };
  await page.mouse.move(x + width / 2, y + height / 2);
  await click(1);
  await quote.waitFor();
  // The second half of the double click now falls on the card that has taken the tile's place, and
  // must not select it.
  await click(2);
  expect(await page.locator('.card-bar').count()).toBe(0);
  // A fresh single click at the same spot does bring up the bar. Without this, the count of zero
  // above could also mean that the pointer had missed the card.
  await click(1);
  await page.locator('.card-bar').waitFor();
});

it('brings a deleted set back to its place, also after a reload', async () => {
  const page = await openShelf('en-GB');
  await page.getByRole('button', { name: 'New empty collection' }).click();
  await page.keyboard.type('Science');
  await page.keyboard.press('Enter');
  await page.locator('.tb-back').click();
  for (const name of ['Optics', 'Music']) await newSet(page, name);

  await page.locator('.tile-open', { hasText: 'Optics' }).click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Move to' }).click();
  await page.locator('.place', { hasText: 'Science' }).click();
  await expect.poll(() => shelf(page)).toEqual(['Music', 'Science']);

  await page.locator('.tile-open', { hasText: 'Science' }).click();
  // The set is deleted while the search narrows the list, so the shelf is empty afterwards and
  // undoing must bring the set back into the folder it was in.
  await page.getByRole('searchbox').fill('Opt');
  await page.locator('.tile-open', { hasText: 'Optics' }).press('Delete');
  await page.keyboard.press('Enter');
  await expect.poll(() => shelf(page)).toEqual([]);
  // The focus is led on from what has gone.
  await page.waitForFunction(() => document.activeElement !== document.body);
  await page.keyboard.press('Control+z');
  await expect.poll(() => shelf(page)).toEqual(['Optics']);
  await page.reload();
  // After the reload the folder has to be opened again; finding the set there shows that undoing
  // also restored its place in what is stored.
  await page.locator('.tile-open', { hasText: 'Science' }).click();
  await expect.poll(() => shelf(page)).toEqual(['Optics']);
});

it('moves no set by its menu button, which a hand may not hold still', async () => {
  const page = await openShelf('en-GB');
  await page.getByRole('button', { name: 'New empty collection' }).click();
  await page.keyboard.type('Optics');
  await page.keyboard.press('Enter');
  await page.locator('.tb-back').click();
  await newSet(page, 'Music');
  const tile = (name: string) => page.locator('.tile', { hasText: name });
  // Presses on the menu button and moves in small steps before letting go. Coordinates of zero
  // count as not given: the pointer then ends 8 pixels right and 6 down from where it was pressed,
  // like an unsteady click.
  const drag = async (x: number, y: number) => {
    await tile('Music').hover();
    const from = (await tile('Music').locator('.tile-more').boundingBox())!;
    await page.mouse.move(from.x + 8, from.y + 8);
    await page.mouse.down();
    await page.mouse.move(from.x + 14, from.y + 12, { steps: 3 });
    await page.mouse.move(x || from.x + 16, y || from.y + 14, { steps: 5 });
    await page.mouse.up();
  };
  const { x, y } = (await tile('Optics').boundingBox())!;
  await drag(x + 50, y + 50);
  // A long drag from the button on to another tile neither puts one set into the other nor opens
  // the menu.
  expect([await shelf(page), await page.getByRole('menu').count()]).toEqual([['Music', 'Optics'], 0]);
  // The short, shaky movement still counts as a click and opens the menu.
  await drag(0, 0);
  await page.getByRole('menuitem', { name: 'Move to' }).waitFor();
});

it('takes dropped files into a new set, whose order is changed by dragging', async () => {
  const page = await openShelf('en-GB');
  await page.locator('.first-start').waitFor();
  // One drop holds both a file that is taken and one that is refused: the refusal is named, yet
  // the other file still makes a set, called after it without its ending.
  await dropFiles(page, '.first-start', { 'One.pdf': '%PDF-', 'x.zip': '' });
  await page.getByText('This format isn’t supported yet: x.zip').waitFor();
  await page.keyboard.press('Enter');
  await page.getByRole('heading', { name: 'One', exact: true }).waitFor();
  // The browser may let go of the first one while the page is still busy with the new set.
  const folderIsRefused = async () => {
    await dragFilesTo(page, 640, 400, [import.meta.dirname]);
    return page.getByText('A folder can’t be dropped here, but the files in it can').isVisible();
  };
  // Asking performs a whole new drag each time, so the long interval leaves the page a second to
  // show its message before the next one.
  await expect.poll(folderIsRefused, { interval: 1000 }).toBe(true);
  await page.keyboard.press('Control+,');
  // With the settings open a drop must be refused. The list of sources checked further down would
  // also show this file if it had been taken in.
  await dropFiles(page, '.settings', { 'Refused.pdf': '%PDF-' });
  await page.getByText('Files can’t be dropped here').waitFor();
  await page.keyboard.press('Escape');
  await dropFiles(page, '.source-list', { 'Two.pdf': '%PDF-', 'Three.pdf': '%PDF-' });
  await expect.poll(() => sources(page)).toEqual(['One.pdf', 'Two.pdf', 'Three.pdf']);

  const box = async (name: string) => (await page.locator('.source-open', { hasText: name }).boundingBox())!;
  // Moves sideways by the given distance first, then, if there is a target, to 4 pixels below its
  // upper edge, which puts the dragged source before it.
  const drag = async (name: string, distance: number, to?: { x: number; y: number }) => {
    const { x, y } = await box(name);
    await page.mouse.move(x + 40, y + 10);
    await page.mouse.down();
    await page.mouse.move(x + 40 + distance, y + 10);
    if (to) await page.mouse.move(to.x + 40, to.y + 4);
    await page.mouse.up();
  };
  const open = () => page.locator('.source-open[aria-current]').innerText();
  // Four pixels are still a click, which opens the source; the five below already start a drag.
  // Dragging Two therefore leaves Three open, both when it is let go in its own row and when it
  // changes place.
  await drag('Three', 4);
  await expect.poll(open).toBe('Three.pdf');
  await drag('Two', 5);
  await drag('Two', 5, await box('One'));
  await expect.poll(() => sources(page)).toEqual(['Two.pdf', 'One.pdf', 'Three.pdf']);
  expect(await open()).toBe('Three.pdf');
  await page.reload();
  await page.locator('.source-open').first().waitFor();
  expect(await sources(page)).toEqual(['Two.pdf', 'One.pdf', 'Three.pdf']);
});

it('leaves the keyboard on a source or folder that gets another name or place', async () => {
  const page = await openShelf('en-GB');
  await page.getByRole('button', { name: 'New empty collection' }).click();
  await page.keyboard.type('Plan');
  await page.keyboard.press('Enter');
  await page.locator('.source-list').waitFor();
  await dropFiles(page, '.source-list', { 'b.md': '', 'd.md': '', 'f.md': '' });
  await expect.poll(() => sources(page)).toEqual(['b.md', 'd.md', 'f.md']);
  const choose = (name: string) => page.getByRole('menu').getByText(name, { exact: true }).click();
  await page.getByRole('button', { name: 'Sort' }).click();
  await choose('By name');
  for (const folder of ['one', 'two']) {
    await page.getByRole('button', { name: 'New', exact: true }).click();
    await choose('New folder');
    await page.locator('.inline-name').waitFor();
    await page.keyboard.type(folder);
    await page.keyboard.press('Enter');
    await page.locator('.source-open', { hasText: folder }).waitFor();
  }

  const focused = () => page.evaluate(() => document.activeElement?.querySelector('span')?.textContent);
  // The ending is left out of what is typed, since renaming keeps it: typing "a" over f.md has to
  // give a.md. A folder's name has no ending and is typed whole.
  const rename = async (from: string, to: string) => {
    await page.locator('.source-open', { hasText: from }).focus();
    await page.keyboard.press('F2');
    await page.keyboard.type(to.replace('.md', ''));
    await page.keyboard.press('Enter');
    await expect.poll(() => sources(page)).toContain(to);
    // The new name may move the row in the sorted list, and the focus has to go along with it.
    await expect.poll(focused).toBe(to);
  };
  await rename('f.md', 'a.md');
  await rename('one', 'zero');
  await page.locator('.source-open', { hasText: 'd.md' }).click({ button: 'right' });
  await choose('two');
  // Folders come before files, each group by name, and d.md now stands directly under the folder
  // that holds it.
  await expect.poll(() => sources(page)).toEqual(['two', 'd.md', 'zero', 'a.md', 'b.md']);
  await expect.poll(focused).toBe('d.md');
});

it('writes cards as an outline', async () => {
  const page = await openShelf('en-GB');
  await page.getByRole('button', { name: 'New empty collection' }).click();
  await page.keyboard.type('Plan');
  await page.keyboard.press('Enter');
  await page.locator('.view-switch button').last().click();
  await page.locator('.outline-title', { hasText: 'Plan' }).click();
  // What is typed before the new card is there belongs to it all the same.
  const write = async (title: string) => {
    for (const key of ['End', 'Enter']) await page.keyboard.press(key);
    await page.keyboard.type(title);
    await expect.poll(() => page.locator('textarea.outline-title').inputValue()).toBe(title);
  };
  await write('First');
  await write('Second');
  // Tab puts Second one level below First, and Third starts on that same level until Shift+Tab
  // takes it back to level 1.
  await page.keyboard.press('Tab');
  await write('Third');
  await page.keyboard.press('Shift+Tab');
  await page.keyboard.press('Escape');
  // Reads level and title of every line. Escape has to come before it, because the text content of
  // a field doesn't follow what is typed into it.
  const lines = () =>
    page
      .locator('.outline-line')
      .evaluateAll((all) =>
        all.map((line) => `${line.getAttribute('data-level')} ${line.querySelector('.outline-title')?.textContent}`),
      );
  await expect.poll(lines).toEqual(['0 Plan', '1 First', '2 Second', '1 Third']);
  await page.locator('.outline-note.missing').click();
  await page.keyboard.type('so **that**');
  await page.keyboard.press('Escape');
  await page.locator('.outline-note strong', { hasText: 'that' }).waitFor();
  await page.reload();
  await page.locator('.outline-note strong', { hasText: 'that' }).waitFor();
});
