/*
 * Sends touches to notebooks, canvases and PDFs and checks when a finger scrolls, moves a text box
 * or writes. The first test uses the touch of handOn, where all fingers land together. The second
 * dispatches its events itself, because there one finger has to land while another is already
 * writing.
 */
import type { InkText } from '@lumivane/core/ink';
import { expect, it } from 'vitest';
import { handOn, line, type Point, strokesOn } from './hand.ts';
import { letFingersWrite, patient, press, SLOW, start, turnedPages } from './steps.ts';

/**
 * A notebook keeps its texts in a page and a canvas at the top level, so `boxes` below looks in
 * both places.
 */
const texts = [{ id: 't', x: 0.2, y: 0.3, w: 0.4, fs: 0.02, text: 'A box of words' }];
const canvas = { ink: [], texts };
const notebook = { v: 1, aspect: 2, pages: [{ id: 'p', bg: 'blank', ink: [], texts }] };

it.each([
  ['n.inkbook', notebook],
  ['c.inkcanvas', canvas],
])('scrolls %s by a finger on a text box, which only its own tool moves', { timeout: SLOW }, async (name, document) => {
  const { page, stored } = await start({ [name]: JSON.stringify(document) });
  const box = page.locator('.ink-text');
  const top = async () => (await box.boundingBox())!.y;
  const resting = async () => {
    // NaN equals nothing, so the loop waits at least once and ends when two readings 200 ms apart
    // agree, that is, when the scrolling has run out.
    let [before, now] = [Number.NaN, await top()];
    while (before !== now) {
      await page.waitForTimeout(200);
      [before, now] = [now, await top()];
    }
    return now;
  };
  const drag = async (by: number) => {
    // Measured anew for each drag, since scrolling has moved the box.
    const hand = await handOn(box);
    await hand.touch(line([0.3, 0.03], [0.3, 0.03 + by]));
  };
  const boxes = (): InkText[] => {
    const { pages, texts } = JSON.parse(stored(name));
    return texts ?? pages[0].texts;
  };
  await press(page, '浏览（不书写）');
  const before = await resting();
  await drag(-0.4);
  expect(await resting()).toBeLessThan(before - 50);
  // The box moved on the screen only: its stored place is unchanged, and no editor opened.
  expect([boxes(), await page.getByRole('textbox', { name: '文本框' }).count()]).toEqual([texts, 0]);

  const tap: Point = [0.3, 0.03];
  // A way of one point is a tap, and unlike the drag it opens the editor.
  await (await handOn(box)).touch([tap]);
  await page.getByRole('textbox', { name: '文本框' }).waitFor();
  await page.keyboard.press('Escape');
  await press(page, '文本框');
  await drag(0.4);
  // The drag covers 0.4 of the box's width, which is itself 0.4 of the page: 0.16, well past the
  // 0.05 asked for here.
  await expect.poll(() => boxes()[0]!.y, patient).toBeGreaterThan(0.35);
});

it.each(['n.inkbook', 'c.inkcanvas', 'p.pdf'])(
  'keeps what a finger writes on %s while the hand comes to rest, and scrolls by two',
  { timeout: SLOW },
  async (name) => {
    const blank = { v: 1, aspect: 2, pages: [{ id: 'p', bg: 'blank', ink: [] }] };
    const { page } = await start({ [name]: name === 'p.pdf' ? await turnedPages(0, 0) : JSON.stringify(blank) });
    await letFingersWrite(page, name !== 'p.pdf');
    if (name === 'p.pdf') await press(page, '手写');
    await page.locator('.ink-layer[data-finger]').first().waitFor({ state: 'attached' });
    const paper = page.locator('.ink-paper, .ink-stage, .pdf-sheet').first();
    const { x, y, width } = (await paper.boundingBox())!;
    const session = await page.context().newCDPSession(page);
    const at = (id: number, across: number, down: number) => ({ id, x: x + across * width, y: y + down * width });
    const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', ...touchPoints: ReturnType<typeof at>[]) =>
      session.send('Input.dispatchTouchEvent', { type, touchPoints });
    await touch('touchStart', at(0, 0.2, 0.2));
    for (const step of [3, 4]) await touch('touchMove', at(0, step / 10, 0.2));
    // A second finger lands in the middle of the stroke, as a hand does when it comes to rest. It
    // must neither end the stroke nor turn it into scrolling.
    await touch('touchStart', at(0, 0.4, 0.2), at(1, 0.6, 0.5));
    for (const step of [5, 6]) await touch('touchMove', at(0, step / 10, 0.2), at(1, 0.6, 0.5 + step / 100));
    await touch('touchEnd');
    await expect.poll(() => strokesOn(page), patient).toBe(1);
    const stroke = page.locator('.ink-svg:not(.ink-trace) > path');
    const written = (await stroke.boundingBox())!;
    // The first finger's whole way, from 0.2 to 0.6.
    expect([written.x, written.width]).toEqual([x + 0.2 * width, 0.4 * width].map((n) => expect.closeTo(n, -1)));

    // This time the second finger lands before the first has moved, so the pair scrolls. They go
    // up by 0.15 widths, and the written stroke has to follow by more than 0.1.
    await touch('touchStart', at(0, 0.4, 0.5));
    await touch('touchStart', at(0, 0.4, 0.5), at(1, 0.6, 0.5));
    for (const step of [1, 2, 3]) await touch('touchMove', at(0, 0.4, 0.5 - step / 20), at(1, 0.6, 0.5 - step / 20));
    await touch('touchEnd');
    await expect.poll(async () => (await stroke.boundingBox())!.y, patient).toBeLessThan(written.y - 0.1 * width);
    expect(await strokesOn(page)).toBe(1);
  },
);
