import type { Page } from 'playwright-core';

interface Timed {
  frames: number[];
  stopTiming: () => void;
}

/** The longest time that a page was at work for one frame, while the pressed pointer moves about from a place. */
export async function longestFrame(page: Page, x: number, y: number): Promise<number> {
  await page.mouse.move(x, y);
  await page.mouse.down();
  await page.mouse.move(x + 10, y);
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
    const stopTiming = () => window.removeEventListener('pointermove', onMove, true);
    Object.assign(window, { frames, stopTiming } satisfies Timed);
  });
  for (let step = 0; step < 150; step++) await page.mouse.move(x + 10 + step * 2, y + 160 * Math.sin(step / 12));
  return page.evaluate(() => {
    const { frames, stopTiming } = window as unknown as Timed;
    stopTiming();
    return Math.max(...frames);
  });
}

export async function middleOfThree(measure: () => Promise<number>): Promise<number> {
  const runs = [await measure(), await measure(), await measure()];
  return runs.toSorted((one, other) => one - other)[1]!;
}
