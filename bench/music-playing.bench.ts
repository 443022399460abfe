/*
 * Drives the music page like a user and yields two frame times, each next to a baseline taken in a
 * plain browser. The first is the longest frame while one of many automation points is dragged,
 * against the same curve on a bare canvas. The second is a slow frame of wheeling through a large
 * sound folder, against a plain list. The sound files are written before the application starts,
 * but the folder is mounted only after the drags. Every figure depends on the pointer being in the
 * right place, so the steps before a measurement are part of it.
 */
import type { OpenProject } from '@lumivane/core/music';
import type { Page } from 'playwright-core';
import { askEngine, askForPort, closeAll, createSandbox, plainBrowser, startMusic } from '../tests/harness/index.ts';
import { middlePair } from './measuring.ts';
import { longestFrame, middleOfThree } from './pointer-frames.ts';

const POINTS = 2000;
/** By turns with the bare canvas. */
const DRAGS = 15;
const SOUNDS = 3000;
/**
 * Sizes the bare canvas only; the page's own lane is measured in dragPoint.
 */
const LANE = { width: 1240, height: 48 };
/** Of a fader, from the lane's lower edge to its upper one, each so far from the lane's own. */
const LEVELS = { min: -72, max: 12, inset: 6 };

/** Values between two ends, as a hand draws them. */
const wave = (point: number) => 0.5 + 0.4 * Math.sin(point / 9);

/**
 * Presses on the point about 400 pixels from the lane's left edge. In a lane 1,240 wide that is
 * point 645, since 2,000 * 400 / 1,240 = 645.2, and x is then 399.9 pixels from the edge. This
 * holds only while the points fill the whole width of the lane.
 */
async function dragPoint(page: Page): Promise<number> {
  const lane = (await page.locator('.mu-au-band').boundingBox())!;
  const point = Math.round((POINTS * 400) / lane.width);
  const x = lane.x + (lane.width * point) / POINTS;
  // Values grow upwards and y grows downwards, hence 1 - wave. In a lane 48 high, a wave of 0.9
  // lies 6 + 0.1 * 36 = 9.6 pixels below the upper edge.
  const y = lane.y + LEVELS.inset + (1 - wave(point)) * (lane.height - 2 * LEVELS.inset);
  const longest = await longestFrame(page, x, y);
  // Comes while the button is still down. The next drag works out the place from wave again, so
  // the point must not stay where this one took it.
  await page.keyboard.press('Escape');
  await page.mouse.up();
  return longest;
}

/** The same curve on a bare canvas, of which one point follows the pointer. */
async function dragOnCanvas(page: Page): Promise<number> {
  await page.setContent(`<canvas width="${LANE.width}" height="${LANE.height}">`);
  await page.evaluate(
    ([points, { width, height }]) => {
      const context = document.querySelector('canvas')!.getContext('2d')!;
      // Repeats the formula of wave, because this function runs in the page and cannot reach the
      // module's own.
      const values = Array.from({ length: points }, (_, point) => 0.5 + 0.4 * Math.sin(point / 9));
      const draw = () => {
        context.clearRect(0, 0, width, height);
        context.beginPath();
        // After beginPath the first lineTo only sets the starting point, so no moveTo is needed.
        for (const [point, value] of values.entries()) context.lineTo((width * point) / points, height * value);
        context.stroke();
      };
      window.onpointermove = ({ clientY }) => {
        values[points >> 1] = clientY / height;
        requestAnimationFrame(draw);
      };
      draw();
    },
    [POINTS, LANE] as const,
  );
  const longest = await longestFrame(page, 500, 20);
  await page.mouse.up();
  return longest;
}

const STEPS = 120;

/** What a slow frame takes while the wheel turns: the middle of the slowest tenth. */
async function slowFrame(page: Page): Promise<number> {
  await page.evaluate(() => {
    const scrolled = { frames: [] as number[], runs: true };
    Object.assign(window, { scrolled });
    let last = performance.now();
    // The first gap runs from performance.now() to a frame's own timestamp and may be too short.
    // Sorted by length, it ends up far from the slow frames.
    requestAnimationFrame(function note(now) {
      scrolled.frames.push(now - last);
      last = now;
      if (scrolled.runs) requestAnimationFrame(note);
    });
  });
  // As far up as down, 3,600 pixels each way, so that the next run starts at the top again.
  for (let step = 0; step < STEPS; step++) await page.mouse.wheel(0, step < STEPS / 2 ? 60 : -60);
  const frames = await page.evaluate(() => {
    const { scrolled } = window as unknown as { scrolled: { frames: number[]; runs: boolean } };
    scrolled.runs = false;
    return scrolled.frames;
  });
  const sorted = frames.toSorted((one, other) => other - one);
  // With 120 frames this is index 6 of the slowest twelve, so a single outlier does not decide the
  // figure.
  return sorted[Math.floor(sorted.length / 20)]!;
}

/** Thirty rows that the browser scrolls by itself. */
async function openList(): Promise<Page> {
  const page = await (await plainBrowser()).newPage({ viewport: { width: 1480, height: 900 } });
  const rows = Array.from({ length: 30 }, (_, row) => `<li style="height:28px">Sound ${row}</li>`).join('');
  await page.setContent(`<ul style="height:400px;width:240px;overflow:auto;margin:0">${rows}</ul>`);
  // The wheel acts on what lies under the pointer, so it has to be over the list.
  await page.mouse.move(100, 200);
  return page;
}

export default async function* musicPlayingBench() {
  try {
    const sandbox = createSandbox();
    const region = '<region> sample=none.wav\n';
    // Four digits keep each name from being the beginning of another: "Sound 0000" finds one
    // option, while "Sound 1" would also find "Sound 10".
    const names = Array.from({ length: SOUNDS }, (_, sound) => `many/Sound ${String(sound).padStart(4, '0')}.sfz`);
    sandbox.write(Object.fromEntries(names.map((name) => [name, region])));
    const { page } = await startMusic({ sandbox });
    await askForPort(page);
    await page.waitForFunction(() => window.enginePorts.length > 0);
    const [{ path }] = await page.evaluate(() => window.kq.music.list());
    const { project } = await askEngine<OpenProject>(page, 'project.open', { path });
    // Spreads the points over 8 * 3,840 ticks, about 15.4 apart, so that rounding leaves no two on
    // the same tick. A wave of 0.9 becomes -72 + 0.9 * 84 = 3.6 dB.
    const points = Array.from({ length: POINTS }, (_, point) => ({
      tick: Math.round((point * 8 * 3840) / POINTS),
      value: LEVELS.min + wave(point) * (LEVELS.max - LEVELS.min),
      interp: 'linear',
    }));
    const target = { kind: 'strip', stripId: 'many', param: 'fader_db' };
    const commands = [
      { cmd: 'addTrack', track: { id: 'many', name: 'Many', kind: 'instrument' } },
      { cmd: 'addPoints', target, points },
    ];
    await askEngine(page, 'project.transact', { project, commands });
    await page.getByRole('button', { name: '自动化', exact: true }).click();
    await page.locator('.mu-au-band').waitFor();
    await page.waitForTimeout(1000);
    const bare = await (await plainBrowser()).newPage();
    const drags: [number, number][] = [];
    // The elements are awaited from left to right, so the two drags of a pair never overlap.
    while (drags.length < DRAGS) drags.push([await dragPoint(page), await dragOnCanvas(bare)]);
    await bare.close();
    const name = 'longest frame while one of 2,000 automation points is dragged';
    yield { name, ...middlePair(drags), unit: 'ms', aim: 1.5 };

    await askEngine(page, 'library.mount', { args: { path: sandbox.path('many') } });
    await page.getByRole('button', { name: '资源库' }).click();
    await page.getByRole('button', { name: '我的', exact: true }).click();
    await page.getByRole('option', { name: 'many', exact: true }).click();
    await page.getByRole('option', { name: 'Sound 0000' }).waitFor();
    // Leaves the pointer over the list for the wheel in slowFrame.
    await page.getByRole('option', { name: 'Sound 0000' }).hover();
    await page.waitForTimeout(1000);
    const ours = await middleOfThree(() => slowFrame(page));
    const list = await openList();
    const plain = await middleOfThree(() => slowFrame(list));
    yield { name: 'a slow frame of scrolling 3,000 sounds', value: ours, baseline: plain, unit: 'ms', aim: 1.2 };
  } finally {
    await closeAll();
  }
}
