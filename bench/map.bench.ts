import type { Page } from 'playwright-core';
import { openMapPage } from '../tests/map/open-page.ts';

const CARDS = 5000;

/** The longest time that the page was at work for one frame, while a card is carried about in the middle of the map. */
async function longestFrame(page: Page): Promise<number> {
  const box = await page.evaluate(() => {
    const boxes = [...document.querySelectorAll('.map-node')].map((node) => node.getBoundingClientRect());
    const near = ({ x, y }: DOMRect) => Math.hypot(x - 500, y - 400);
    const { x, y } = boxes.reduce((best, next) => (near(next) < near(best) ? next : best));
    return { x: x + 40, y: y + 12 };
  });
  await page.mouse.move(box.x, box.y);
  await page.mouse.down();
  await page.mouse.move(box.x + 10, box.y);
  await page.evaluate(() => {
    const frames: number[] = [];
    const painted = new MessageChannel();
    let began = 0;
    painted.port1.onmessage = () => {
      frames.push(performance.now() - began);
      began = 0;
    };
    const onMove = () => {
      if (began > 0) return;
      began = performance.now();
      requestAnimationFrame(() => painted.port2.postMessage(null));
    };
    window.addEventListener('pointermove', onMove, true);
    Object.assign(window, { frames, endFrames: () => window.removeEventListener('pointermove', onMove, true) });
  });
  for (let step = 0; step < 150; step++)
    await page.mouse.move(box.x + 10 + step * 2, box.y + 160 * Math.sin(step / 12));
  const frames = await page.evaluate(() => {
    const page = window as unknown as { frames: number[]; endFrames: () => void };
    page.endFrames();
    return page.frames;
  });
  await page.keyboard.press('Escape');
  await page.mouse.up();
  await page.waitForTimeout(400);
  return Math.max(...frames);
}

export default async function* mapBench() {
  const { page, close } = await openMapPage({ built: true });
  try {
    const [once, more] = await page.evaluate((count) => [count, count * 4].map(window.maps.timeLayout), CARDS);
    yield { name: '5,000 cards laid out', value: once!, unit: 'ms', aim: 50 };
    yield { name: 'four times as many, against 5,000', value: more!, baseline: once, unit: 'ms', aim: 5 };

    await page.evaluate((count) => window.maps.open(count), CARDS);
    await page.waitForSelector('.map-node');
    await page.evaluate(() => window.maps.showDeep());
    await page.waitForTimeout(1500);
    const runs = [await longestFrame(page), await longestFrame(page), await longestFrame(page)];
    const [, middle] = runs.toSorted((one, other) => one - other);
    yield { name: 'longest frame of a drag among 5,000 cards', value: middle!, unit: 'ms', aim: 16 };
  } finally {
    await close();
  }
}
