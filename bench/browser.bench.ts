/*
 * Compares a page in a plain browser window with the same page in a tab of the application, docked
 * or shown as pictures. Clicks and scrolling are judged by the pixels on the desktop, so the whole
 * way to the screen counts. The plain window and the docked tab are open together, so that their
 * requests can take turns; both are closed before the picture tab opens. The application runs with
 * real filter lists, and without these the benchmark is skipped.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import { FiltersEngine } from '@ghostery/adblocker';
import { findBrowser } from '@lumivane/runtime/guests';
import { type Desktop, startDesktop } from '../tests/harness/desktop.ts';
import { closeAll, createSandbox, startApplication } from '../tests/harness/index.ts';
import { inProject } from '../tests/harness/project.ts';
import { SITE_HOSTS, type Site, startSite } from '../tests/harness/site.ts';
import { median, orSkip } from './measuring.ts';

const WORDS = ['reading', '阅读', 'library', 'cards', 'window', '浏览器', 'scroll'];
/**
 * Mixes the words without chance, so each run gets the same page. Paragraph 1 begins with the
 * words at 3, 4 and 0: `cards window reading`.
 */
const paragraph = (n: number) => `<p>${Array.from({ length: 90 }, (_, at) => WORDS[(n * 3 + at * at) % 7]).join(' ')}`;
/**
 * The fixed panel on the left changes colour when the mouse goes down, and the text to its right
 * scrolls. `measure` clicks at x 420, in the panel, and watches for movement at x 1000, in the
 * text.
 */
const PAGE = `<body style="margin:0 40px 0 520px;font:16px/1.5 sans-serif">
<div style="position:fixed;inset:0 auto 0 0;width:500px;background:#00f" onmousedown="this.style.background = (this.on = !this.on) ? '#f00' : '#00f'"></div>
${Array.from({ length: 400 }, (_, n) => paragraph(n)).join('')}`;
/**
 * Sends 200 requests at once and gives the time until the last response. The random number gives
 * them different addresses, so that no cached answer is used.
 */
const REQUESTS = `(async () => { const start = performance.now();
  await Promise.all(Array.from({ length: 200 }, () => fetch('/data?' + Math.random()))); return performance.now() - start; })()`;

/**
 * Parses both lists into one engine and gives it in serialized form, which `openTab` puts among
 * the application's files before the start.
 */
function realFilters(): Uint8Array {
  const folder = '.peers/servers/usr/share/chromium/extensions/ublock-origin/assets/thirdparties/easylist';
  if (!existsSync(inProject(folder))) orSkip.skip('the filter lists are missing; "npm run peers" fetches them');
  const lists = ['easylist', 'easyprivacy'].map((name) => readFileSync(inProject(folder, `${name}.txt`), 'utf8'));
  return FiltersEngine.parse(lists.join('\n')).serialize();
}

/** From a real click to the changed pixel on the screen, and the frames that the screen shows while the page scrolls. */
async function measure(desktop: Desktop, site: Site, path: string) {
  await site.run(path, '0');
  desktop.point(420, 500);
  await sleep(2000);
  const clicks: number[] = [];
  for (let n = 0; n < 15; n++) {
    const [blue] = await desktop.pixels(420, 500);
    const start = performance.now();
    desktop.click();
    // Between `#00f` and `#f00` red and blue both swing by 255, so a difference of 100 shows the
    // change clearly. It is compared with the pixel from before this click, because the colour
    // goes back and forth.
    while (Math.abs((await desktop.pixels(420, 500))[0]! - blue!) < 100) {
      // Ends the wait when a click doesn't arrive, which would otherwise loop for ever.
      if (performance.now() - start > 5000) throw new Error('The click changed nothing.');
      await sleep(1);
    }
    clicks.push(performance.now() - start);
    // Pauses of 150 to 192 ms keep the clicks from falling in step with the screen's refresh.
    await sleep(150 + n * 3);
  }
  await site.run(path, 'going = true; (function step() { scrollBy(0, 7); if (going) requestAnimationFrame(step); })()');
  await sleep(500);
  let frames = 0;
  // Looks at a piece of the text again and again for three seconds and counts a frame whenever it
  // differs from the last look. The empty buffer makes the first look count as well. 150 frames
  // would give 3000 / 150 = 20 ms each.
  for (let end = Date.now() + 3000, last: Buffer = Buffer.alloc(0); Date.now() < end; await sleep(3)) {
    const now = await desktop.pixels(1000, 500, 32);
    if (!now.equals(last)) frames++;
    last = now;
  }
  await site.run(path, 'going = false');
  return { click: median(clicks), frame: 3000 / frames };
}

/** By turns, so that both meet the same load. */
async function timeRequests(site: Site) {
  const [plain, docked]: number[][] = [[], []];
  for (let round = 0; round < 25; round++) {
    plain!.push(await site.run<number>('/plain', REQUESTS));
    docked!.push(await site.run<number>('/docked', REQUESTS));
  }
  return { plain: median(plain!), docked: median(docked!) };
}

/**
 * Opens the page without the application, with a fresh profile. The window reaches from x 10 to
 * 1490 and from y 20 to 940, so the measured points lie inside it.
 */
function openPlainWindow(desktop: Desktop, site: Site): AsyncDisposable {
  const sandbox = createSandbox();
  const flags = [`--user-data-dir=${sandbox.path('plain')}`, '--no-first-run', '--no-sandbox', '--test-type'];
  const window = ['--window-position=10,20', '--window-size=1480,920', `--app=${site.url('/plain', '127.0.0.1')}`];
  const browser = spawn(findBrowser(), [...flags, '--disable-background-networking', ...window], {
    env: { ...sandbox.env, ...desktop.env },
    stdio: 'ignore',
  });
  // Waits for the exit after the kill, so that the process is gone when the disposal ends.
  return { [Symbol.asyncDispose]: async () => void (browser.kill() && (await once(browser, 'exit'))) };
}

async function openTab(desktop: Desktop, site: Site, way: 'docked' | 'picture'): Promise<AsyncDisposable> {
  // A desktop that also names Wayland gets pictures.
  const env = {
    ...SITE_HOSTS,
    ...desktop.env,
    ...(way === 'picture' && { WAYLAND_DISPLAY: 'none', XDG_SESSION_TYPE: 'x11' }),
  };
  const application = await startApplication({ env, files: { 'data/adblock-engine.bin': realFilters() } });
  const { page } = application;
  await page.getByRole('button', { name: '浏览器' }).first().click();
  await page.getByLabel('网址', { exact: true }).fill(site.url(`/${way}`, '127.0.0.1'));
  await page.keyboard.press('Enter');
  // A debugger that listens is told every byte of every picture.
  await page.context().browser()!.close();
  return application;
}

/**
 * The plain window is measured before the tab opens, since the tab may cover it. Both stay open
 * for the requests and are closed in reverse order on return.
 */
async function inBothWindows(desktop: Desktop, site: Site) {
  await using _window = openPlainWindow(desktop, site);
  const plain = await measure(desktop, site, '/plain');
  await using _tab = await openTab(desktop, site, 'docked');
  const docked = await measure(desktop, site, '/docked');
  return [plain, docked, await timeRequests(site)] as const;
}

export default async function* browserBench() {
  try {
    const desktop = await startDesktop(orSkip);
    const site = await startSite({
      '/plain': PAGE,
      '/docked': PAGE,
      '/picture': PAGE,
      '/data': (_, reply) => reply.end('x'),
    });
    const [plain, docked, requests] = await inBothWindows(desktop, site);
    yield { name: 'click to pixel, docked', value: docked.click, baseline: plain.click, unit: 'ms', aim: 2 };
    yield { name: 'a frame of scrolling in a plain window', value: plain.frame, unit: 'ms' };
    // The aim is 1000 / 55, rounded to 18.2 ms; for pictures below it is 1000 / 30, a little under
    // 33.4 ms.
    yield { name: 'the same docked (55 a second)', value: docked.frame, unit: 'ms', aim: 18.2 };
    yield {
      name: '200 requests with real filter lists',
      value: requests.docked,
      baseline: requests.plain,
      unit: 'ms',
      // The browser alone takes 1.6 times as long when each request waits for a word, and 2 when an extension hears of them
      // too: with lists or without, they cost the same.
      aim: 2.2,
    };
    // By now `inBothWindows` has closed its windows, so the pictures don't share the machine with
    // them.
    await using _tab = await openTab(desktop, site, 'picture');
    const picture = await measure(desktop, site, '/picture');
    yield { name: 'click to pixel, as a picture', value: picture.click, unit: 'ms', aim: 100 };
    yield { name: 'a frame of scrolling as a picture (30 a second)', value: picture.frame, unit: 'ms', aim: 33.4 };
  } finally {
    await closeAll();
  }
}
