import type { Page } from 'playwright-core';
import { median } from './measuring.ts';

/** Runs an action, and tells how long the page worked for each frame from such an event to the paint. */
export async function framesOf(
  page: Page,
  event: 'pointermove' | 'wheel',
  run: () => Promise<void>,
): Promise<number[]> {
  const timing = await page.evaluateHandle((event) => {
    const frames: number[] = [];
    const painted = new MessageChannel();
    let began = 0;
    painted.port1.onmessage = () => {
      frames.push(performance.now() - began);
      began = 0;
    };
    const onEvent = () => {
      if (began > 0) return;
      began = performance.now();
      requestAnimationFrame(() => painted.port2.postMessage(null));
    };
    window.addEventListener(event, onEvent, { capture: true, passive: true });
    return { frames, stop: () => window.removeEventListener(event, onEvent, true) };
  }, event);
  await run();
  return timing.evaluate(({ frames, stop }) => {
    stop();
    return frames;
  });
}

/** The longest time that a page was at work for one frame, while the pressed pointer moves about from a place. */
export async function longestFrame(page: Page, x: number, y: number): Promise<number> {
  await page.mouse.move(x, y);
  await page.mouse.down();
  await page.mouse.move(x + 10, y);
  const frames = await framesOf(page, 'pointermove', async () => {
    for (let step = 0; step < 150; step++) await page.mouse.move(x + 10 + step * 2, y + 160 * Math.sin(step / 12));
  });
  return Math.max(...frames);
}

async function middleOf(count: number, measure: () => Promise<number>): Promise<number> {
  const runs: number[] = [];
  while (runs.length < count) runs.push(await measure());
  return median(runs);
}

export const middleOfThree = (measure: () => Promise<number>): Promise<number> => middleOf(3, measure);

/** For the longest of many frames, which one hiccup of the machine decides. */
export const middleOfNine = (measure: () => Promise<number>): Promise<number> => middleOf(9, measure);
