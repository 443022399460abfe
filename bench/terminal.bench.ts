/*
 * Times a terminal tab in two ways: how long a flood of a million lines takes until its end is on
 * the screen, against the same command in a bare pty, and how long a single key takes to its echo.
 * Both go through `timeToScreen`, which first sets up a watch inside the page and only then
 * presses the key, so the clock starts and stops in the page itself.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { spawn } from '@lydell/node-pty';
import type { Page } from 'playwright-core';
import { prompted } from '../tests/coding/steps.ts';
import { closeAll } from '../tests/harness/index.ts';
import { newTab, startInGarden } from '../tests/side-pane/steps.ts';
import { byTurns, median, timed } from './measuring.ts';

const FRAME = 1000 / 60;
const FLOOD = 'seq 1 1000000';

const barePty = () => new Promise((resolve) => spawn('/bin/sh', ['-c', FLOOD], {}).onExit(resolve));

/** From a key until the frame that paints a matching screen; with it, the longest that the window did not answer. */
async function timeToScreen(page: Page, key: string, pattern: string) {
  // The promise is returned inside an object because a bare one would be awaited here, and it
  // cannot resolve before the key below is pressed.
  const watch = await page.evaluateHandle((pattern) => {
    const rows = document.querySelector('.xterm-rows')!;
    const screen = () => [...rows.children].map((row) => row.textContent.trim()).join('\n');
    const result = new Promise<{ time: number; stall: number }>((resolve) => {
      const pressed = () => {
        const start = performance.now();
        let [last, stall] = [start, 0];
        // Ticks every 4 ms and keeps the widest gap between two ticks: a task that blocks the page
        // for 100 ms shows as a gap of at least that.
        const ticking = setInterval(() => {
          stall = Math.max(stall, performance.now() - last);
          last = performance.now();
        }, 4);
        const changes = new MutationObserver(() => {
          if (!new RegExp(pattern, 'm').test(screen())) return;
          changes.disconnect();
          clearInterval(ticking);
          resolve({ time: performance.now() - start, stall });
        });
        changes.observe(rows, { childList: true, subtree: true });
      };
      // Capturing on the window starts the clock before the terminal handles the key; `once` keeps
      // later keys from starting it again.
      addEventListener('keydown', pressed, { capture: true, once: true });
    });
    return { result };
  }, pattern);
  await page.keyboard.press(key);
  return watch.evaluate(({ result }) => result);
}

export default async function* terminalBench() {
  const garden = await startInGarden();
  const { page } = garden;
  try {
    await newTab(page, 'Terminal');
    await prompted(page);
    const [floods, bare, stalls, echoes]: [number[], number[], number[], number[]] = [[], [], [], []];
    for (let round = 0; round < 3; round++) {
      bare.push(await timed(barePty));
      // The round's number is in the last line, so the end of an earlier flood cannot match. Nor
      // can the echoed command, as the pattern wants `end0` at the start of a row, right below
      // 1000000.
      await page.keyboard.insertText(`PS1='> '; ${FLOOD}; echo end${round}`);
      const { time, stall } = await timeToScreen(page, 'Enter', `^1000000\nend${round}`);
      floods.push(time);
      stalls.push(stall);
    }
    // The keys add up on one line, so the third one waits for `xxx`, which the two before it could
    // not have produced.
    for (let keys = 1; keys <= 31; keys++) {
      await sleep(70);
      echoes.push((await timeToScreen(page, 'x', `x{${keys}}`)).time);
    }
    const unit = 'ms';
    yield {
      name: 'a million lines, until the last is painted',
      ...byTurns(floods, bare),
      unit,
      aim: 1.5,
    };
    yield { name: 'the longest stall meanwhile, against 100 ms', value: median(stalls), baseline: 100, unit, aim: 1 };
    yield { name: 'a key to its echo, against one frame', value: median(echoes), baseline: FRAME, unit, aim: 1 };
  } finally {
    await closeAll();
  }
}
