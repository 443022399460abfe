import type { Page } from 'playwright-core';
import { closeAll, openPage } from '../tests/harness/index.ts';
import { median } from './measuring.ts';
import { longestFrame, middleOfThree } from './pointer-frames.ts';

const CARDS = 5000;

/**
 * Lays out maps of 5,000 cards and of 20,000. The page's clock knows only tenths of a millisecond, so four small ones are
 * also timed as one. Of these the fastest tenth counts: code that isn't compiled yet, or a garbage collection, costs more
 * than the layout itself.
 */
async function timeLayouts(page: Page) {
  const times = await page.evaluate((count) => {
    const { timeLayout } = window.maps;
    const round = () => [timeLayout(count), timeLayout(count, count, count, count) / 4, timeLayout(count * 4)] as const;
    return Array.from({ length: 100 }, round);
  }, CARDS);
  const fastest = (kind: 1 | 2) => {
    const sorted = times.map((round) => round[kind]).toSorted((one, other) => one - other);
    return sorted.slice(0, 10).reduce((sum, time) => sum + time / 10, 0);
  };
  return { usual: median(times.slice(0, 21).map(([one]) => one)), small: fastest(1), large: fastest(2) };
}

/** Carries the card nearest to the middle about, and puts it back. */
async function dragCard(page: Page): Promise<number> {
  const [x, y] = await page.evaluate(() => {
    const boxes = [...document.querySelectorAll('.map-node')].map((node) => node.getBoundingClientRect());
    const away = ({ x, y }: DOMRect) => Math.hypot(x - 500, y - 400);
    const nearest = boxes.reduce((best, next) => (away(next) < away(best) ? next : best));
    return [nearest.x + 40, nearest.y + 12] as const;
  });
  const longest = await longestFrame(page, x, y);
  if ((await page.locator('.map-node.held').count()) === 0) throw new Error('no card was dragged');
  await page.keyboard.press('Escape');
  await page.mouse.up();
  await page.waitForTimeout(500);
  return longest;
}

/** The same with nothing but one box that follows the pointer: what the machine itself costs at the moment. */
async function dragBox(page: Page): Promise<number> {
  await page.setContent('<p style="position:absolute;width:300px;background:silver">Box');
  await page.evaluate(() => {
    const box = document.querySelector('p')!;
    window.onpointermove = ({ clientX, clientY }) => {
      box.style.transform = `translate(${clientX}px, ${clientY}px)`;
    };
  });
  const longest = await longestFrame(page, 500, 400);
  await page.mouse.up();
  return longest;
}

export default async function* mapBench() {
  const page = await openPage('map', {
    offers: 'maps',
    viewport: { width: 1480, height: 900 },
    reducedMotion: 'reduce',
  });
  try {
    const { usual, small, large } = await timeLayouts(page);
    yield { name: '5,000 cards laid out', value: usual, unit: 'ms', aim: 50 };
    yield { name: 'four times as many, against 5,000', value: large, baseline: small, unit: 'ms', aim: 4.5 };

    await page.evaluate((count) => window.maps.open(count), CARDS);
    await page.waitForSelector('.map-node');
    await page.evaluate(() => window.maps.showDeep());
    await page.waitForTimeout(2000);
    const drag = await middleOfThree(() => dragCard(page));
    yield { name: 'longest frame of a drag among 5,000 cards', value: drag, unit: 'ms', aim: 16 };
    const bare = await page.context().newPage();
    yield {
      name: 'the same with one box on an empty page',
      value: await middleOfThree(() => dragBox(bare)),
      unit: 'ms',
    };
  } finally {
    await closeAll();
  }
}
