/*
 * Measures the longest frame while a whiteboard is panned: empty, with 500 items, and again after
 * a press of 0. The empty board comes first, since the items are then written into the board's
 * file and stay there. The measurements share one page and run one after another, and the
 * application is closed even when one of them throws.
 */
import { type BoardItem, inkText } from '@lumivane/core/ink';
import type { Page } from 'playwright-core';
import { BOARD, stage, startWithResults } from '../tests/boards/steps.ts';
import { closeAll } from '../tests/harness/index.ts';
import { newTab } from '../tests/side-pane/steps.ts';
import { longestFrame, middleOfThree } from './pointer-frames.ts';

const ITEMS = 500;
const KINDS = ['sticky', 'sticky', 'text', 'shape', 'file', 'frame', 'widget'] as const;

const items = Array.from({ length: ITEMS }, (_, index): BoardItem => {
  const text = `Note ${index}: roses want water at dawn, 玫瑰要在清晨浇水`;
  const data = { text, title: text, name: text, fallback: text, shape: 'ellipse', color: 'blue' };
  // Twenty items to a row make 25 rows. Item 43 lies in column 3 of row 2, at x 0.75 and y 0.44;
  // the steps exceed the width and height, so nothing overlaps.
  const place = { x: (index % 20) * 0.25, y: Math.floor(index / 20) * 0.22, w: 0.2, h: 0.16, z: index };
  return { id: `i${index}`, kind: KINDS[index % KINDS.length]!, ...place, updatedAt: 1, data };
});

async function pan(page: Page): Promise<number> {
  const placed = () => page.locator('.board-world').evaluate(({ style }) => style.transform);
  await stage(page).press('h');
  await page.waitForTimeout(700);
  const { x, y } = (await stage(page).boundingBox())!;
  const before = await placed();
  const longest = await longestFrame(page, x + 100, y + 300);
  // A board that stands still would give a fine time that says nothing.
  if ((await placed()) === before) throw new Error('the board did not move');
  // Back to the starting point before the button is let go, so that a board that follows the
  // pointer ends where it began.
  await page.mouse.move(x + 100, y + 300);
  await page.mouse.up();
  return longest;
}

export default async function* boardsBench() {
  try {
    const { app, page } = await startWithResults();
    await newTab(page, 'Whiteboard');
    await stage(page).waitFor();
    const empty = await middleOfThree(() => pan(page));
    app.sandbox.write({ [`data/Library/${BOARD}`]: inkText({ ink: [], items }) });
    // Counted from 0, this is the last item. It need only be attached, as it may lie out of view.
    await stage(page)
      .locator('.board-item')
      .nth(ITEMS - 1)
      .waitFor({ state: 'attached' });
    yield {
      name: 'longest frame of panning 500 items',
      value: await middleOfThree(() => pan(page)),
      unit: 'ms',
      aim: 16,
    };
    await stage(page).press('0');
    yield {
      name: 'the same with all of them in view',
      value: await middleOfThree(() => pan(page)),
      unit: 'ms',
      aim: 16,
    };
    yield { name: 'the same on an empty board', value: empty, unit: 'ms' };
  } finally {
    await closeAll();
  }
}
