import { beforeAll, expect, it } from 'vitest';
import { bookWith, openBook } from '../harness/book.ts';
import { startApplication } from '../harness/index.ts';
import { handOn, line } from '../ink/hand.ts';

let page: Awaited<ReturnType<typeof startApplication>>['page'];
beforeAll(async () => {
  const cards = ['Book', 'First', 'Second'].map((title) => ({ title }));
  ({ page } = await startApplication({ files: bookWith({ 'sources/a.md': 'Some words' }, cards) }));
  await openBook(page, 'a.md');
});

const node = (title: string) => page.locator('.map-node', { hasText: title });
const places = () => Promise.all(['Book', 'First', 'Second'].map((title) => node(title).boundingBox()));

async function openPopup(): Promise<void> {
  const words = page.locator('.doc-view p');
  await words.selectText();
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
  await page.locator('.map-world:not(.moving)').waitFor({ state: 'attached' });
  const [root, moved] = [before[0]!, (await places())[0]!];
  expect([moved.width, moved.x]).toEqual([root.width, root.x].map((n) => expect.closeTo(n, 0)));
  expect(moved.y).toBeLessThan(root.y - 30);
});

it('gives a card its size back when the system takes the finger away', async () => {
  await node('First').click();
  const before = await node('First').boundingBox();
  const grip = (await page.locator('.grip').boundingBox())!;
  const session = await page.context().newCDPSession(page);
  const touch = (type: 'touchStart' | 'touchMove' | 'touchCancel', by?: number) =>
    session.send('Input.dispatchTouchEvent', {
      type,
      touchPoints: by === undefined ? [] : [{ x: grip.x + 5 + by, y: grip.y + 5 + by }],
    });
  await touch('touchStart', 0);
  for (const by of [30, 60]) await touch('touchMove', by);
  await expect.poll(async () => (await node('First').boundingBox())!.width).toBeGreaterThan(before!.width + 30);
  await touch('touchCancel');
  await expect.poll(() => node('First').boundingBox()).toEqual(before);
});
