import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';
import { origins } from '@lumivane/runtime';
import { chromium, type Page } from 'playwright-core';
import { openBrowserLine } from '../tests/harness/browser-line.ts';
import type { Environment } from '../tests/harness/environment.ts';
import type { FakeModel } from '../tests/harness/fake-model.ts';
import { type Application, freePort, launch, type Sandbox } from '../tests/harness/index.ts';

/** Where a program that only some machines have is missing, the file's rows are skipped, and the run says why. */
export const orSkip = {
  skip(why?: unknown): never {
    throw Object.assign(new Error(String(why)), { name: 'Skipped' });
  },
};

export const median = (values: number[]): number => values.toSorted((a, b) => a - b)[values.length >> 1] ?? 0;

/** The round in the middle by its ratio: the machine's speed drifts from round to round, less within one. */
export function middlePair(pairs: [value: number, baseline: number][]) {
  const [value, baseline] = pairs.toSorted(([a, b], [c, d]) => a / b - c / d)[pairs.length >> 1]!;
  return { value, baseline };
}

/** The same for times that were taken by turns. */
export const byTurns = (values: number[], baselines: number[]) =>
  middlePair(values.map((value, turn) => [value, baselines[turn]!]));

/** The mean of the middle half: of many short times it tells more than their median, since a page's clock only knows tenths of a millisecond. */
export function middleHalf(values: number[]): number {
  const middle = values.toSorted((a, b) => a - b).slice(values.length >> 2, (values.length * 3) >> 2);
  return middle.reduce((sum, value) => sum + value, 0) / middle.length;
}

/** Of this process, in MB. What `process.resourceUsage` tells begins with the size of the process that started this one. */
export const peakMemory = (): number =>
  Number(/VmHWM:\s*(\d+)/.exec(readFileSync('/proc/self/status', 'utf8'))![1]) / 1024;

export async function timed(work: () => unknown): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

/** What `probed-main` tells: the longest stall since the last call by the clock, in processor time, and the memory. */
export async function probe(app: Application): Promise<{ stall: number; work: number; memory: number }> {
  const from = app.output().length;
  app.process.kill('SIGUSR2');
  for (;;) {
    const [, figures] = /^probe (.*)\n/m.exec(app.output().slice(from)) ?? [];
    if (figures) return JSON.parse(figures);
    await sleep(20);
  }
}

/** Milliseconds from the click or key press that `act` makes until the last such element is painted with the text. */
export async function timeToText(
  page: Page,
  act: () => Promise<void>,
  selector: string,
  text: string,
): Promise<number> {
  const watch = await page.evaluateHandle(
    ([place, wanted]) => ({
      time: new Promise<number>((done) => {
        let began = 0;
        const begin = ({ timeStamp }: Event) => {
          began ||= timeStamp;
        };
        for (const type of ['click', 'keydown']) addEventListener(type, begin, { capture: true, once: true });
        requestAnimationFrame(function look() {
          const shown = [...document.querySelectorAll(place)].at(-1)?.textContent.includes(wanted);
          if (began && shown) setTimeout(() => done(performance.now() - began));
          else requestAnimationFrame(look);
        });
      }),
    }),
    [selector, text] as const,
  );
  await act();
  return watch.evaluate(({ time }) => time);
}

/** Milliseconds from the click on a plain text in the list of sources to the frame that shows it: none is there sooner. */
export const timeToPlainText = (page: Page, name: string, words: string): Promise<number> =>
  page
    .locator('.sidebar')
    .getByText(name)
    .evaluate(async (row: HTMLElement, wanted) => {
      const start = performance.now();
      row.click();
      while (!document.querySelector('main')!.textContent.includes(wanted)) await new Promise(requestAnimationFrame);
      return performance.now() - start;
    }, words);

/** Milliseconds after which the debugger has gone. */
const GONE = 50;

/**
 * Gives what a script finds in a window to which nobody listens: a debugger is told every byte that the window reads, and
 * holds up its workers until it has taken them in. The result passes through a file in the set's folder.
 */
export async function inWindowAlone<Result>(
  { page, sandbox }: Pick<Application, 'page' | 'sandbox'>,
  set: string,
  script: string,
): Promise<Result> {
  const file = `${set}/.measured.json`;
  const place = sandbox.path('data/Library', file);
  rmSync(place, { force: true });
  const measured = `${script}.then(JSON.stringify, String).then((text) => kq.fs.writeText('${file}', text))`;
  await page.evaluate(`void setTimeout(() => ${measured}, ${GONE})`);
  await page.context().browser()!.close();
  for (let tries = 0; tries < 1200 && !existsSync(place); tries++) await sleep(100);
  return JSON.parse(readFileSync(place, 'utf8'));
}

/** The first window, to which a debugger listens again, but not to what it reads: each byte of that would pass through here. */
export async function watchAgain({ output }: Application): Promise<Page> {
  const [, port] = /on port (\d+)/.exec(output()) ?? [];
  const line = (await openBrowserLine(Number(port)))!;
  const send = line.send;
  line.send = (message) => {
    const { id, sessionId, method } = message as { id: number; sessionId?: string; method: string };
    if (method !== 'Network.enable') send(message);
    else setImmediate(() => line.onmessage?.({ id, sessionId, result: {} }));
  };
  const browser = await chromium.connectOverCDP(line);
  return browser
    .contexts()[0]!
    .pages()
    .find((page) => page.url().startsWith(origins.app))!;
}

/** What a message costs at least: the first words of an answer, asked for without an application. */
export async function bareRequest(model: FakeModel): Promise<void> {
  model.reply('Bare');
  const body = JSON.stringify({ model: 'any', stream: true, messages: [{ role: 'user', content: 'Hello' }] });
  const response = await fetch(`${model.url}/chat/completions`, { method: 'POST', body });
  for await (const piece of response.body!) if (Buffer.from(piece).includes('Bare')) return;
}

/** Milliseconds in which a start is left alone: a debugger that listens would slow it down. */
const UNDISTURBED = 3000;

/** Starts the application as `npm start` does, and gives the time from that command until the shelf was painted. */
export async function timeToShelf(sandbox: Sandbox, shownText: string, env: Environment = {}): Promise<number> {
  const port = await freePort();
  const start = Date.now();
  const program = launch(sandbox, { main: starter, env: { KQ_DEBUG_PORT: String(port), ...env } });
  try {
    await sleep(UNDISTURBED);
    const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
    const context = browser.contexts()[0]!;
    const page = context.pages()[0] ?? (await context.waitForEvent('page'));
    await page.locator('main').getByText(shownText, { exact: true }).first().waitFor();
    const painted = await page.waitForFunction(() => {
      const [mark] = performance.getEntriesByName('shelf painted');
      return mark && performance.timeOrigin + mark.startTime;
    });
    return ((await painted.jsonValue()) as number) - start;
  } finally {
    await program.quit();
  }
}

export const starter = new URL('../scripts/start.mjs', import.meta.url).pathname;

/** Opens an address in a window of the same browser, to which no debugger listens: on a desktop if `env` names one. */
export function openPlainWindow(sandbox: Sandbox, url: string, env: Environment = {}) {
  const args = [
    ...(env.DISPLAY ? [] : ['--headless=new']),
    `--user-data-dir=${sandbox.path('plain-window')}`,
    '--no-first-run',
    '--disable-background-networking',
    '--disable-component-update',
    '--remote-debugging-pipe',
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    `--app=${url}`,
  ];
  const browser = spawn(sandbox.env.KQ_CHROMIUM!, args, {
    env: { ...sandbox.env, ...env },
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
  });
  return {
    pid: browser.pid!,
    async close() {
      browser.kill();
      await once(browser, 'exit');
    },
  };
}

/** Opens an empty window, and gives the time from the command to its first painted frame. */
export async function openEmptyWindow(sandbox: Sandbox, env?: Environment) {
  const body = '<h1>Empty</h1><script>requestAnimationFrame(() => setTimeout(() => fetch("/painted")))</script>';
  const painted = Promise.withResolvers<number>();
  const server = createServer((request, response) => {
    if (request.url === '/painted') painted.resolve(performance.now());
    response.writeHead(200, { 'Content-Type': 'text/html' }).end(body);
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const start = performance.now();
  const window = openPlainWindow(sandbox, `http://127.0.0.1:${(server.address() as AddressInfo).port}`, env);
  return {
    time: (await painted.promise) - start,
    pid: window.pid,
    async close() {
      await window.close();
      server.close().closeAllConnections();
    },
  };
}
