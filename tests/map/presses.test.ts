/*
 * Checks what mouse, finger and Escape do to the map and the source list when a press is
 * interrupted or has already served to close a popover. All tests share one application, started
 * once with two sources and three cards, so the selection and positions that one test leaves are
 * what the next one finds. Most checks compare the boxes of cards before and after a gesture.
 */
import { beforeAll, expect, it } from 'vitest';
import { bookWith, openBook } from '../harness/book.ts';
import { startApplication } from '../harness/index.ts';
import { handOn, line } from '../ink/hand.ts';

let page: Awaited<ReturnType<typeof startApplication>>['page'];
beforeAll(async () => {
  const cards = ['Book', 'First', 'Second'].map((title) => ({ title }));
  ({ page } = await startApplication({
    files: bookWith({ 'sources/a.md': 'Some words', 'sources/b.md': 'More' }, cards),
  }));
  await openBook(page, 'a.md');
});

const node = (title: string) => page.locator('.map-node', { hasText: title });
/**
 * The order is fixed: index 0 is Book, 1 is First, 2 is Second.
 */
const places = () => Promise.all(['Book', 'First', 'Second'].map((title) => node(title).boundingBox()));

async function openPopup(): Promise<void> {
  const words = page.locator('.doc-view p');
  await words.selectText();
  // Selecting text this way involves no mouse press, so the click that follows a real selection is
  // sent by hand.
  await words.dispatchEvent('click');
  await page.locator('.excerpt-popup').waitFor();
}

it.each(['a card', 'the canvas'])('holds nothing after a click on %s that has closed a popover', async (place) => {
  await openPopup();
  const before = await places();
  const { x, y, width, height } = before[1]!;
  const at = place === 'a card' ? { x: x + width / 2, y: y + height / 2 } : { x: x + width / 2, y: y + 200 };
  await page.mouse.click(at.x, at.y);
  await page.locator('.excerpt-popup').waitFor({ state: 'detached' });
  // No button is down here. If the click had left a press behind, the card or the canvas would
  // follow the pointer and the boxes would differ.
  await page.mouse.move(at.x + 40, at.y + 60, { steps: 5 });
  expect(await places()).toEqual(before);
});

it('moves under one finger after a tap that has closed a popover', async () => {
  const hand = await handOn(page.locator('.map-stage'));
  await openPopup();
  const before = await places();
  await hand.touch([[0.5, 0.9]]);
  await page.locator('.excerpt-popup').waitFor({ state: 'detached' });
  await hand.touch(line([0.5, 0.9], [0.5, 0.8]));
  // The boxes are measured only once the map has come to rest.
  await page.locator('.map-world:not(.moving)').waitFor({ state: 'attached' });
  const [root, moved] = [before[0]!, (await places())[0]!];
  // With 0 digits `closeTo` allows a difference below 0.5 pixels. The same width means that
  // nothing was zoomed, the same x that the map moved straight up.
  expect([moved.width, moved.x]).toEqual([root.width, root.x].map((n) => expect.closeTo(n, 0)));
  expect(moved.y).toBeLessThan(root.y - 30);
});

it('gives a card its size back when the system takes the finger away', async () => {
  await node('First').click();
  const before = await node('First').boundingBox();
  const grip = (await page.locator('.grip').boundingBox())!;
  const session = await page.context().newCDPSession(page);
  // Without `by` the list of touch points is empty, as the protocol demands for a cancelled touch.
  const touch = (type: 'touchStart' | 'touchMove' | 'touchCancel', by?: number) =>
    session.send('Input.dispatchTouchEvent', {
      type,
      touchPoints: by === undefined ? [] : [{ x: grip.x + 5 + by, y: grip.y + 5 + by }],
    });
  await touch('touchStart', 0);
  for (const by of [30, 60]) await touch('touchMove', by);
  // The finger went 60 pixels out, so more than 30 proves that the card did grow before the touch
  // is cancelled.
  await expect.poll(async () => (await node('First').boundingBox())!.width).toBeGreaterThan(before!.width + 30);
  await touch('touchCancel');
  await expect.poll(() => node('First').boundingBox()).toEqual(before);
});

it('selects with a frame until Escape puts back what was selected', async () => {
  const selected = () => page.locator('.map-node.selected').allInnerTexts();
  const [first, second] = (await places()).slice(1);
  // Clears the selection that an earlier test may have left.
  await page.keyboard.press('Escape');
  // Leaves the mouse button down, so that the caller decides whether the frame ends by release or
  // by Escape. Shift is needed only to begin it and is let go before the end.
  const pull = async (from: { x: number; y: number }, to: { x: number; y: number }) => {
    await page.keyboard.down('Shift');
    await page.mouse.move(from.x, from.y);
    await page.mouse.down();
    await page.mouse.move(to.x, to.y, { steps: 4 });
    await page.keyboard.up('Shift');
  };
  // Starts 60 pixels under Second, on empty canvas. A pull up to Second's top edge touches that
  // card alone; one up to First's top edge takes in both.
  const below = { x: second!.x + 20, y: second!.y + second!.height + 60 };
  await pull(below, { x: below.x + 40, y: second!.y + 5 });
  await page.mouse.up();
  await expect.poll(selected).toEqual(['Second']);
  await pull(below, { x: below.x + 40, y: first!.y + 5 });
  await expect.poll(selected).toEqual(['First', 'Second']);
  await page.keyboard.press('Escape');
  await expect.poll(selected).toEqual(['Second']);
  // The button is still down after Escape, so moving on must not bring the frame back.
  await page.mouse.move(below.x + 60, first!.y);
  await page.mouse.up();
  expect([await selected(), await page.locator('.map-frame').isVisible()]).toEqual([['Second'], false]);
});

it('moves a source in the list unless Escape ends the drag, and opens none by it', async () => {
  const row = (name: string) => page.locator('.source-row', { hasText: name });
  const names = () => page.locator('.source-open').allInnerTexts();
  // Ends with the button still down and the ghost showing, so each caller finishes the drag its
  // own way. The rows are measured anew each time, since a drag can change their order.
  const dragToTop = async () => {
    const [a, b] = await Promise.all(['a.md', 'b.md'].map((name) => row(name).boundingBox()));
    await page.mouse.move(b!.x + 40, b!.y + 10);
    await page.mouse.down();
    await page.mouse.move(a!.x + 40, a!.y + 4, { steps: 5 });
    await page.locator('.source-ghost').waitFor();
  };
  await dragToTop();
  await page.keyboard.press('Escape');
  await page.locator('.source-ghost').waitFor({ state: 'detached' });
  await page.mouse.up();
  expect(await names()).toEqual(['a.md', 'b.md']);
  await dragToTop();
  await page.mouse.up();
  await expect.poll(names).toEqual(['b.md', 'a.md']);
  // The drag began on b.md, yet a.md is still the open one.
  expect(await row('a.md').getAttribute('class')).toContain('on');
});
