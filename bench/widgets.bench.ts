/*
 * Measures two things about widgets in chats: the longest frame while a slider redraws a chart,
 * and how long a page widget takes to report that it is ready, against a bare sandboxed frame.
 * `drag` works on the chart in the chat that is open, so that chat is opened before it.
 * `frameTime` moves between the two chats itself and can be repeated in the same window.
 */
import type { Page } from 'playwright-core';
import { closeAll } from '../tests/harness/index.ts';
import { openChat, startWithWidgets, widget } from '../tests/widgets/steps.ts';
import { longestFrame, middleOfNine, middleOfThree } from './pointer-frames.ts';

/**
 * Every curve depends on `a`, so one step of the slider means 8 times 2,000 points to compute. The
 * index sets them apart: series 3 is shifted by 3 and divides by 160.
 */
const series = Array.from({ length: 8 }, (_, index) => ({
  name: `Wave ${index}`,
  expr: `${index} + exp(-x / 900) * sin(x * a / ${100 + index * 20})`,
  domain: { from: 0, to: 1999, step: 1 },
}));
const children = [
  { type: 'slider', bind: 'a', min: 1, max: 5, step: 0.001 },
  { type: 'chart', series },
];
const waves = { spec: { v: 1, state: { a: 1 }, layout: { type: 'stack', children } } };
const counter = { html: '<ul></ul><script>for (const n of [1, 2, 3]) document.querySelector("ul").append(n)</script>' };

async function drag(page: Page): Promise<number> {
  const curve = () => page.locator('.gw-series path').first().getAttribute('d');
  const slider = widget(page, 'Waves').getByRole('slider');
  // Back to the minimum, so that each repeated drag starts with the handle at the left edge, where
  // the pointer goes down. The curve to compare with is read only after this.
  await slider.fill('1');
  const { x, y } = (await slider.boundingBox())!;
  const before = await curve();
  const longest = await longestFrame(page, x + 8, y + 10);
  await page.mouse.up();
  // Frames are short when nothing is redrawn, so a drag that left the curve as it was must not
  // count.
  if ((await curve()) === before) throw new Error('the chart did not follow');
  return longest;
}

/** From the moment at which `selector` is in the page to a frame's message. */
const timeUntil = (page: Page, selector: string, type: string) =>
  page.evaluateHandle(
    ([awaited, t]) => {
      const { promise, resolve } = Promise.withResolvers<number>();
      let began = 0;
      // Sees every change in the page but stops at the first one after which the element is there,
      // so `began` is set once.
      const changes = new MutationObserver(() => {
        if (!document.querySelector(awaited)) return;
        began = performance.now();
        changes.disconnect();
      });
      changes.observe(document.body, { childList: true, subtree: true });
      window.addEventListener('message', ({ data }) => data?.t === t && resolve(performance.now() - began));
      return { promise };
    },
    [selector, type] as const,
  );

async function frameTime(page: Page, bare: boolean): Promise<number> {
  // Takes away the bare frame of an earlier run, which would otherwise match `body > iframe` at
  // the first change and start the clock too soon. In the first run there is none, and nothing
  // happens.
  await page.evaluate(() => document.querySelector('body > iframe')?.remove());
  // Leaves the chat with the page widget, so that opening it below is a change that the watch can
  // see.
  await openChat(page, 'Charts');
  await page.waitForTimeout(1500);
  // Awaited before the frame is made: the observer and the message listener must both be in place,
  // or the start or the message could be missed.
  const timing = await timeUntil(page, bare ? 'body > iframe' : '.gw-page', bare ? 'hello' : 'ready');
  if (bare) {
    await page.evaluate(() =>
      document.body.insertAdjacentHTML('beforeend', '<iframe sandbox="allow-scripts" src="widget-host.html"></iframe>'),
    );
  } else await openChat(page, 'Pages');
  return timing.evaluate(({ promise }) => promise);
}

export default async function* widgetsBench() {
  try {
    const { page } = await startWithWidgets({ Charts: { Waves: waves }, Pages: { Counter: counter } });
    await openChat(page, 'Charts');
    yield {
      name: 'longest frame of a slider over 8 series of 2,000 points',
      value: await middleOfNine(() => drag(page)),
      unit: 'ms',
      aim: 16,
    };
    yield {
      name: 'a page widget until it is ready, against a bare sandboxed frame',
      value: await middleOfThree(() => frameTime(page, false)),
      baseline: await middleOfThree(() => frameTime(page, true)),
      unit: 'ms',
      aim: 1.5,
    };
  } finally {
    // Runs after a failed measurement too, so that no application stays open.
    await closeAll();
  }
}
