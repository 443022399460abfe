/*
 * Compares a bot's screen that its owner watches and takes over with a browser tab shown as
 * pictures. Both show the same page, which scrolls by script and changes the colour of its left
 * panel at a key. A script in the application's window wraps the canvas drawing methods, counts
 * the pictures that arrive and notes when the panel's colour flips. `measure` reads these counts
 * first for the tab, then for the screen, to which a scripted model leads the bot.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { startFakeModel } from '../tests/harness/fake-model.ts';
import { closeAll, startApplication } from '../tests/harness/index.ts';
import { SITE_HOSTS, type Site, startSite } from '../tests/harness/site.ts';
import { median } from './measuring.ts';

const WORDS = 'reading 阅读 library cards window 浏览器 scroll '.repeat(12);
const PAGE = `<title>Moving</title><body style="margin:0 40px 0 520px;font:16px/1.5 sans-serif">
<div id=box style="position:fixed;inset:0 auto 0 0;width:500px;background:#00f"></div>${`<p>${WORDS}`.repeat(400)}
<script>let on = false; addEventListener('keydown', () => { on = !on; box.style.background = on ? '#f00' : '#00f' })</script>`;
/**
 * Scrolls 7 pixels with each animation frame until a later script sets `going` to false, so the
 * page keeps giving new pictures.
 */
const MOVE = 'going = true; (function step() { scrollBy(0, 7); if (going) requestAnimationFrame(step); })()';

/** Counts the pictures of a page in its large view, and sees when their left part has changed its colour. */
const WATCH = `(() => {
  const pictures = (globalThis.pictures = { count: 0, changed: undefined });
  const pixel = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true });
  let isRed = false;
  function note(image) {
    pictures.count++;
    if (!pictures.changed) return;
    pixel.drawImage(image, 200, 300, 1, 1, 0, 0, 1, 1);
    const wasRed = isRed;
    isRed = pixel.getImageData(0, 0, 1, 1).data[0] > 127;
    if (isRed !== wasRed) pictures.changed(performance.now());
  }
  for (const [{ prototype }, name] of [[CanvasRenderingContext2D, 'drawImage'], [ImageBitmapRenderingContext, 'transferFromImageBitmap']]) {
    const draw = prototype[name];
    prototype[name] = function (image, ...rest) { if (image && !this.canvas.closest('.screen-thumb')) note(image); return draw.call(this, image, ...rest); };
  }
  addEventListener('keydown', () => (pictures.pressed = performance.now()), true);
})()`;

/** A watched screen sends no more pictures a second, a tab up to twice as many. */
const MOST_FRAMES = 30;

/**
 * Gives the pictures a second while the page scrolls and the median time from a key to the changed
 * colour. It reads the `pictures` object that `WATCH` leaves in the window, so that script must
 * have run before.
 */
async function measure(page: Page, site: Site, path: string) {
  const count = () => page.evaluate<number>('pictures.count');
  await site.run(path, MOVE);
  await sleep(1000);
  // Counting starts after a second of scrolling, so the start-up stays out. 120 more pictures
  // after four seconds make 30 a second.
  const before = await count();
  await sleep(4000);
  const frames = ((await count()) - before) / 4;
  await site.run(path, 'going = false');
  await sleep(1000);
  const keys: number[] = [];
  for (let n = 0; n < 21; n++) {
    // Not awaited yet: the listener must be in place before the key is pressed, or a quick picture
    // could slip by. The press time comes from the window's own keydown listener, so both times
    // are read from one clock.
    const changed = page.evaluate<number>(
      'new Promise((done) => (pictures.changed = done)).then((at) => at - pictures.pressed)',
    );
    await page.keyboard.press('x');
    keys.push(await changed);
    // The pause grows from 120 to 180 ms, so that the presses don't fall in step with a regular
    // rhythm of pictures.
    await sleep(120 + n * 3);
  }
  // The first one only finds out which colour there was.
  return { frames, key: median(keys.slice(1)) };
}

export default async function* botScreensBench() {
  try {
    const site = await startSite({ '/tab': PAGE, '/screen': PAGE });
    // Requests without tools get a fixed decision. Otherwise the model first opens the page, and
    // once the last message holds the page's title, `Moving`, it asks the owner to take over.
    const model = await startFakeModel(({ last, tools }) => {
      if (tools.length === 0) return '{"decision":"ask"}';
      const [name, args] = last.includes('Moving')
        ? ['request_owner', { why: 'login', task: 'Try the keys' }]
        : ['open', { url: site.url('/screen') }];
      return { tools: [{ name: `browser_${name}`, args }] };
    });
    await using application = await startApplication({ language: 'en', env: { ...model.env, ...SITE_HOSTS } });
    const { page } = application;
    // Must come before the tab and the screen are shown, since pictures drawn earlier by the
    // unwrapped methods aren't counted.
    await page.evaluate(WATCH);
    const mode = (name: string) => page.getByRole('button', { name, exact: true }).first().click();

    await mode('Browser');
    await page.getByLabel('Address', { exact: true }).fill(site.url('/tab'));
    await page.keyboard.press('Enter');
    await site.run('/tab', '0');
    await page.locator('.guest-screen').click();
    const tab = await measure(page, site, '/tab');

    await page.evaluate(() => window.kq.bots.rpc('bots.create', { name: 'Ada' }));
    await mode('Bot');
    await page.getByText('Ada').first().click();
    await page.getByRole('textbox', { name: 'Message' }).fill('Open it');
    await page.keyboard.press('Enter');
    await page.getByRole('button', { name: 'Take over', exact: true }).last().click();
    await page.locator('.screen-hands').click();
    const screen = await measure(page, site, '/screen');
    await model.close();

    // Rates become times between pictures. A screen with 28 a second gives 35.7 ms; a tab with 50
    // counts as 30 and gives 33.3 ms, a ratio of 1.07.
    yield {
      name: 'from one picture of a watched screen to the next, against a tab shown as pictures',
      value: 1000 / screen.frames,
      baseline: 1000 / Math.min(tab.frames, MOST_FRAMES),
      unit: 'ms',
      aim: 1.11,
    };
    yield {
      name: 'a key on a screen taken over, to its picture',
      value: screen.key,
      baseline: tab.key,
      unit: 'ms',
      aim: 1.3,
    };
  } finally {
    await closeAll();
  }
}
