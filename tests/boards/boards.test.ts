/*
 * Works a whiteboard beside a chat through mouse, keys, touch, drops and the clipboard, and
 * compares what is on screen with the items in the board's file. Places on the board are
 * fractions, where 0.1 is 100 pixels at the initial zoom. Saving happens in the background, so the
 * file is polled until it agrees. Several tests open a second window on the same board, whose
 * edits must merge with those of the first.
 */
import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { expect, it, onTestFinished } from 'vitest';
import { dropFiles } from '../harness/index.ts';
import { handOn, line } from '../ink/hand.ts';
import { mainChat, newTab, row, shown, tab } from '../side-pane/steps.ts';
import { addNote, drag, items, showGarden, stage, startWithResults } from './steps.ts';

const soon = { timeout: 20_000 };
const PUT = 'Put on the whiteboard';
const button = (page: Page, name: string) => shown(page).getByRole('button', { name, exact: true });
const choose = (page: Page, name: string) => page.getByRole('menu').getByText(name, { exact: true }).click();

async function startWithBoard() {
  const run = await startWithResults();
  await newTab(run.page, 'Whiteboard');
  await run.page.getByText('Nothing on the whiteboard yet').waitFor();
  return run;
}

it('lays out the results of a chat, each once, exports them and has them after a restart', async () => {
  const { app, page, exported, stored, storedItems } = await startWithResults();
  const picture = mainChat(page).getByAltText('beds');
  await picture.click({ button: 'right' });
  await choose(page, PUT);
  await items(page, 'image').locator('img').waitFor();
  // With nothing selected any more, the mark found below must come from the second request to put
  // the picture there.
  await stage(page).press('Escape');
  await picture.click();
  await page.locator('.image-viewer').getByRole('button', { name: PUT }).click();
  await page.locator('.image-viewer').waitFor({ state: 'detached' });
  // Putting the same picture again selects the item that exists instead of adding another, so the
  // board still has one image.
  await items(page, 'image').and(page.locator('[data-selected]')).waitFor();

  await page.keyboard.press('Control+Shift+O');
  await row(page, 'page.html').locator('..').getByRole('button', { name: PUT }).click();
  await items(page, 'html').frameLocator('iframe').getByText('Ran').waitFor();
  await button(page, PUT).click();
  await row(shown(page), 'Rain').click();
  await items(page, 'widget').getByText('It rains most in May.').waitFor();
  await row(shown(page), 'seeds.csv').dragTo(stage(page), { targetPosition: { x: 250, y: 640 } });
  await items(page, 'file').waitFor();
  await shown(page).getByRole('searchbox').fill('long');
  await row(shown(page), 'long.html').click();
  // Compares kinds and sizes in the order in which the items were added, leaving out the places.
  const laidOut = () => storedItems().map(({ kind, w, h }) => `${kind} ${w} ${h}`);
  await expect
    .poll(laidOut, soon)
    .toEqual(['image 0.6 0.3', 'html 0.64 0.44', 'widget 0.48 0.3', 'file 0.32 0.12', 'file 0.32 0.12']);
  await button(page, PUT).click();

  await button(page, 'Grid view').click();
  await shown(page).locator('.board-grid').getByRole('button', { name: 'page.html' }).click();
  await items(page, 'html').frameLocator('iframe').getByText('Ran').waitFor();
  // The export and the clicks after it should meet a board that has come to rest.
  await page.locator('.board-world:not(.moving)').waitFor({ state: 'attached' });
  await button(page, 'Export PNG').click();
  await expect.poll(() => existsSync(exported), soon).toBe(true);
  // Without alpha each pixel takes exactly three bytes, which the loop below relies on.
  const { data, info } = await sharp(exported).removeAlpha().raw().toBuffer({ resolveWithObject: true });
  // Measures how much of the picture has a colour, allowing each channel to be off by less than
  // 12. At two pixels for each thousandth, a square of side 1 on the board has 2000 × 2000 pixels,
  // hence the divisor. An area of 0.1 is 400,000 pixels.
  const share = (...color: number[]) => {
    let count = 0;
    for (let at = 0; at < data.length; at += 3)
      if (color.every((value, channel) => Math.abs(data[at + channel]! - value) < 12)) count++;
    return count / (4 * 1e6);
  };
  expect(info.width).toBeGreaterThan(2 * 1290);
  expect(share(0x2e, 0x8b, 0x57)).toBeGreaterThan(0.1);
  expect(share(255, 0, 255)).toBeGreaterThan(0.15);

  await button(page, 'Garden-2026 · Whiteboard').click();
  await choose(page, 'Rename');
  await page.getByRole('dialog').getByRole('textbox').fill('Beds');
  await page.keyboard.press('Enter');
  await expect.poll(() => stored('Chat notes/sources/Beds.inkcanvas')?.board?.title, soon).toBe('Beds');
  const again = await app.restart();
  await showGarden(again.page);
  await tab(again.page, 'Beds').waitFor();
  await items(again.page, 'image').locator('img').waitFor();
  expect(await stage(again.page).locator('.board-item').count()).toBe(5);

  await button(again.page, 'Beds').click();
  await choose(again.page, 'Delete');
  await again.page.getByRole('dialog').getByRole('button', { name: 'Delete' }).click();
  await tab(again.page, 'Beds').waitFor({ state: 'detached' });
  // Deleting must remove the file as well, not just close the tab.
  expect(stored('Chat notes/sources/Beds.inkcanvas')).toBeUndefined();
});

it('makes, moves, resizes and undoes with mouse and keys', async () => {
  const { page, stored, storedItems } = await startWithBoard();
  // Thousandths are easy to compare with the mouse, as they equal pixels at the initial zoom.
  const places = () =>
    storedItems().map(({ kind, x, y, w, h }) => [kind, ...[x, y, w, h].map((n) => Math.round(n * 1000))].join(' '));
  await addNote(page, [200, 200], 'a fad');
  await page.keyboard.press('f');
  await drag(page, [80, 100], [400, 400]);
  // The note is centred on the click: 200 wide and 160 high about (200, 200) starts at (100, 120).
  // The frame spans the drag from corner to corner.
  await expect.poll(places, soon).toEqual(['sticky 100 120 200 160', 'frame 80 100 320 300']);
  expect(storedItems().map(({ data }) => data.text ?? data.title)).toEqual(['a fad', 'Frame 1']);

  // Two pixels are too few to count as a move, so this must leave the note where it is.
  await drag(page, [200, 200], [202, 200]);
  // The note's lower right corner is at (300, 280), so pulling it by (40, 20) makes 200 × 160 into
  // 240 × 180.
  await drag(page, [300, 280], [340, 300]);
  // The frame is held just above its upper edge at 100, and its move by (20, 50) carries the note
  // inside along.
  await drag(page, [110, 84], [130, 134]);
  await expect.poll(places, soon).toEqual(['sticky 120 170 240 180', 'frame 100 150 320 300']);
  await page.keyboard.press('Control+z');
  // One undo returns the frame and its note together and leaves the earlier resize alone.
  await expect.poll(places, soon).toEqual(['sticky 100 120 240 180', 'frame 80 100 320 300']);

  await items(page, 'sticky').dblclick();
  await page.keyboard.type('!');
  // The drag starts on the empty part of the frame and reaches over the note's corner at (340,
  // 300). It selects the note without the frame, as the copy made next shows.
  await drag(page, [380, 380], [300, 250]);
  // Held for a moment, the key comes again.
  for (const key of ['Control', 'd', 'd', 'd']) await page.keyboard.down(key);
  for (const key of ['d', 'Control']) await page.keyboard.up(key);
  expect(await items(page, 'sticky').count()).toBe(2);
  await expect.poll(() => storedItems().map(({ data }) => data.text), soon).toEqual(['a fad!', undefined, 'a fad!']);
  await page.keyboard.press('Control+a');
  await page.keyboard.press('Delete');
  await page.keyboard.press('p');
  await drag(page, [100, 500], [300, 550]);
  // A pen stroke is stored as ink and not as an item, so the list of places stays empty after the
  // deletion.
  await expect.poll(() => [stored()?.ink.length, places()], soon).toEqual([1, []]);
  await page.keyboard.press('v');
  await page.locator('.ink-tools').waitFor({ state: 'detached' });

  // A text file is no picture and must add nothing, which the check for a single item after the
  // paste confirms.
  await dropFiles(page, '.board-stage', { 'notes.txt': 'no picture' });
  await stage(page).evaluate((surface) => {
    const clipboardData = new DataTransfer();
    // The drawing is 40 by 20 with a square inside, so a ratio of 2 shows that its outer size was
    // used.
    const svg = '<svg xmlns="http://www.w3.org/2000/svg" width="40" height="20"><rect width="9" height="9"/></svg>';
    clipboardData.items.add(new File([svg], 'a.svg', { type: 'image/svg+xml' }));
    surface.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }));
  });
  await expect
    .poll(() => storedItems().map(({ data, w, h }) => [String(data.src).slice(-4), Math.round(w / h)]), soon)
    .toEqual([['.svg', 2]]);
  await items(page, 'image').dblclick();
  await page.getByRole('dialog', { name: 'a.svg' }).getByRole('button', { name: 'Close' }).click();

  await stage(page).dispatchEvent('wheel', { deltaY: 40, ctrlKey: true });
  expect(await page.locator('.zoom-percent').innerText()).toBe('86%');
});

it.runIf(process.platform === 'linux')('loses nothing of two windows, nor on a full disk', async () => {
  const { app, page, storedItems } = await startWithBoard();
  onTestFinished(app.kill);
  const texts = () =>
    storedItems()
      .map(({ data }) => data.text)
      .sort();
  await addNote(page, [200, 100], 'both');
  const other = await app.newWindow();
  await showGarden(other);
  await items(other, 'sticky').waitFor();

  const windows = Object.entries({ a: page, b: other });
  for (const [, window] of windows) await items(window, 'sticky').dblclick();
  await Promise.all(
    windows.map(async ([name, window]) => {
      // Both windows edit the same note at once, one before the word and one behind it, and
      // neither text may overwrite the other: both becomes we both wrote.
      await window.keyboard.press(name === 'a' ? 'Home' : 'End');
      await window.keyboard.type(name === 'a' ? 'we ' : ' wrote');
    }),
  );
  await Promise.all(
    windows.map(async ([name, window]) => {
      await window.keyboard.press('Escape');
      // Steps of 170 keep the notes of one window, each 160 high, from covering one another.
      for (const count of [1, 2, 3]) await addNote(window, [200, 100 + 170 * count], name + count);
    }),
  );
  const all = ['a1', 'a2', 'a3', 'b1', 'b2', 'b3', 'we both wrote'];
  await expect.poll(texts, soon).toEqual(all);
  // The file alone is not enough: each window must also show the notes of the other.
  for (const [, window] of windows)
    await expect.poll(async () => (await items(window, 'sticky').allInnerTexts()).sort(), soon).toEqual(all);

  const limitFiles = (size: string) => execFileSync('prlimit', [`--pid=${app.process.pid}`, `--fsize=${size}:`]);
  limitFiles('10');
  await Promise.all(windows.map(([name, window]) => addNote(window, [400, 100], `x${name}`)));
  for (const [, window] of windows) await window.locator('.unsaved-notice').waitFor();
  // The failed writes must leave the old file whole, with neither new note in it.
  expect(texts()).toEqual(all);
  // The tab is closed while its note is still unsaved, and the note must reach the disk all the
  // same once there is room.
  await tab(page, 'Garden-2026 · Whiteboard').press('Delete');
  limitFiles('unlimited');
  await expect.poll(texts, soon).toEqual([...all, 'xa', 'xb']);

  await stage(other).press('t');
  await drag(other, [300, 30]);
  await other.locator('.board-editor:focus').waitFor();
  await other.keyboard.type('zz, as the window closes');
  // The void drops the result, so the call does not wait for an answer from a window that is going
  // away. The text is still being edited at this moment and must be saved on the way out.
  await other.evaluate(() => void window.kq.closeWindow());
  // The texts are sorted, and zz puts this one at the end.
  await expect.poll(() => texts().at(-1), soon).toBe('zz, as the window closes');
});

it('keeps what is being written when the application is killed', async () => {
  const { app, page, storedItems } = await startWithBoard();
  await stage(page).press('n');
  await drag(page, [200, 200]);
  await page.locator('.board-editor:focus').waitFor();
  await page.keyboard.type('water');
  const texts = () => storedItems().map(({ data }) => data.text);
  // Two saves within one edit show that the text is stored as it grows, not just when the editor
  // closes. A killed process gets no chance to save anything more.
  await expect.poll(texts, soon).toEqual(['water']);
  await page.keyboard.type(' the lilies');
  await expect.poll(texts, soon).toEqual(['water the lilies']);
  await app.kill();
  const again = await app.restart();
  await showGarden(again.page);
  await items(again.page, 'sticky').getByText('water the lilies').waitFor();
});

it('takes another window along when a board is renamed', async () => {
  const { app, page, stored, storedItems } = await startWithBoard();
  await addNote(page, [200, 100], 'mine');
  const other = await app.newWindow();
  await showGarden(other);
  await items(other, 'sticky').waitFor();
  await addNote(other, [200, 400], 'theirs');
  await expect.poll(() => storedItems().length, soon).toBe(2);

  await button(page, 'Garden-2026 · Whiteboard').click();
  await choose(page, 'Rename');
  await page.getByRole('dialog').getByRole('textbox').fill('Beds');
  await page.keyboard.press('Enter');
  await tab(other, 'Beds').waitFor();
  await addNote(other, [500, 100], 'later');
  const texts = () => stored('Chat notes/sources/Beds.inkcanvas')?.items?.map(({ data }) => data.text);
  await expect.poll(texts, soon).toEqual(['mine', 'theirs', 'later']);
  // Every poll presses the keys again, so the undo goes on until the note of the first window is
  // all that remains. The window takes back its own two notes, even the one from before the
  // renaming, but never the other's.
  const afterUndo = () => other.keyboard.press('Control+z').then(texts);
  await expect.poll(afterUndo, soon).toEqual(['mine']);
  // Neither the late note nor the undo may bring the file of the old name back.
  expect(stored()).toBeUndefined();
});

it('takes pictures that are dragged from the chat or from outside, and zooms about two fingers', async () => {
  const { app, page, storedItems } = await startWithBoard();
  // Middles in hundredths are the same whatever the size of a picture: a drop at (300, 200) gives
  // 30 and 20.
  const middles = () => storedItems().map(({ x, y, w, h }) => [x + w / 2, y + h / 2].map((n) => Math.round(n * 100)));
  await mainChat(page)
    .getByAltText('beds')
    .dragTo(stage(page), { targetPosition: { x: 300, y: 200 } });
  await expect.poll(middles, soon).toEqual([[30, 20]]);
  await page.locator('.board-world:not(.moving)').waitFor({ state: 'attached' });

  const { x, y } = (await items(page, 'image').boundingBox())!;
  const session = await page.context().newCDPSession(page);
  // The table between the two pictures must be passed over, so three files add two items.
  const files = ['beds.png', 'seeds.csv', 'beds.png'].map((name) => app.sandbox.path(`home/garden/${name}`));
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
    await session.send('Input.dispatchDragEvent', {
      type,
      ...{ x: x + 60, y: y + 60 },
      data: { items: [], files, dragOperationsMask: 1 },
    });
  await expect.poll(() => middles().length, soon).toBe(3);
  const [, first, second] = middles();
  // Pictures dropped together are set off by 0.04 in both directions, so that none hides another.
  expect(second).toEqual(first!.map((place) => place + 4));

  const zoom = async () => Number.parseInt(await page.locator('.zoom-percent').innerText(), 10);
  const [before, placed] = [await zoom(), middles()];
  // The fingers go from 0.2 to 0.4 of the stage's width apart, which doubles the zoom.
  await (await handOn(stage(page))).touch(line([0.4, 0.6], [0.3, 0.6]), line([0.6, 0.6], [0.7, 0.6]));
  // A precision of -1 allows a difference of less than 5 points.
  await expect.poll(zoom, soon).toBeCloseTo(2 * before, -1);
  // Zooming changes the view alone and must not move the stored items.
  expect(middles()).toEqual(placed);
});
