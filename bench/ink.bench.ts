import type { Page } from 'playwright-core';
import { bookWith, openBook } from '../tests/harness/book.ts';
import { closeAll, startApplication } from '../tests/harness/index.ts';
import { handOn, type Point, strokesOn } from '../tests/ink/hand.ts';
import { median, middlePair } from './measuring.ts';

const STROKES = 5000;
const ROUNDS = 3;

/** A page of small loops, as close as handwriting. */
function notebook(strokes: number): string {
  const ink = Array.from({ length: strokes }, (_, n) => {
    const [x, y] = [0.05 + (n % 70) * 0.013, 0.05 + Math.floor(n / 70) * 0.018];
    const pts = Array.from({ length: 20 }, (_, at) => [
      x + at / 2500 + Math.cos(at) / 300,
      y + Math.sin(at + n) / 150,
      0.7,
    ]);
    return {
      id: `s${n}`,
      tool: 'pen',
      color: 'c:black',
      size: 0.002,
      pts: pts.flat().map((value) => Number(value.toFixed(5))),
    };
  });
  return JSON.stringify({ v: 1, aspect: Math.SQRT2, pages: [{ id: 'p', bg: 'lines', ink }] });
}

/** Notes how long the page is at work from an event of the pen until its frame is painted. */
const timeFrames = (page: Page) =>
  page.evaluate(() => {
    const frames: Record<string, number[]> = { pointermove: [], pointerup: [] };
    for (const [type, times] of Object.entries(frames)) {
      const onEvent = () => {
        const began = performance.now();
        const handled = new MessageChannel();
        handled.port1.onmessage = () => times.push(performance.now() - began);
        // Moves come at the start of a frame; the time until the next one begins is no work.
        if (type === 'pointermove') requestAnimationFrame(() => handled.port2.postMessage(null));
        else handled.port2.postMessage(null);
      };
      window.addEventListener(type, onEvent, true);
    }
    Object.assign(window, { penFrames: frames });
  });

async function draw(page: Page, source: string, strokes: number) {
  await openBook(page, source);
  await page.locator('.ink-layer[data-tool]').waitFor();
  if ((await strokesOn(page)) < strokes) throw new Error('the strokes do not show');
  const hand = await handOn(page.locator('.ink-paper'));
  await timeFrames(page);
  for (let row = 1; row <= 6; row++)
    await hand.write(
      Array.from({ length: 50 }, (_, at): Point => [0.1 + at / 70, row / 10 + Math.sin(at / 3) / 30, 0.3 + at / 100]),
    );
  await page.waitForTimeout(1500);
  return page.evaluate<Record<'pointermove' | 'pointerup', number[]>>('penFrames');
}

export default async function* measure() {
  try {
    const files = bookWith({ 'sources/empty.inkbook': notebook(0), 'sources/full.inkbook': notebook(STROKES) });
    const { page } = await startApplication({ files });
    const rounds: Record<'empty' | 'full', Awaited<ReturnType<typeof draw>>>[] = [];
    for (let round = 0; round < ROUNDS; round++)
      rounds.push({ empty: await draw(page, 'empty.inkbook', 0), full: await draw(page, 'full.inkbook', STROKES) });
    const full = rounds.flatMap((round) => round.full.pointermove).sort((a, b) => a - b);
    yield {
      name: 'frame while drawing on 5,000 strokes',
      ...middlePair(rounds.map(({ full, empty }) => [median(full.pointermove), median(empty.pointermove)])),
      unit: 'ms',
      aim: 1.2,
    };
    yield {
      name: 'the slowest of 99 frames in 100',
      value: full[Math.floor(full.length * 0.99)]!,
      unit: 'ms',
      aim: 16,
    };
    yield {
      name: 'lifting the pen there',
      value: median(rounds.flatMap((round) => round.full.pointerup)),
      unit: 'ms',
      aim: 16,
    };
  } finally {
    await closeAll();
  }
}
