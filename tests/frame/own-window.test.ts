/*
 * Checks on a real desktop how the application gets windows without a second title bar. The first
 * start has an ordinary bar and installs the application in the browser, noting this in a small
 * file; later starts open it as an installed application. The tests read that file, ask the page
 * whether it reaches the top edge, and use the desktop's mouse and pixels for what the page cannot
 * see of itself. A second test starts with a note that the browser's own data does not bear out.
 */
import { readdirSync, readFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { startDesktop } from '../harness/desktop.ts';
import { createSandbox, startApplication } from '../harness/index.ts';
import { SITE_HOSTS, startSite } from '../harness/site.ts';

const reachesTop = (page: Page) => page.evaluate('navigator.windowControlsOverlay.visible');
const cornerOf = (page: Page) => page.evaluate(() => [screenX, screenY] as const);

/** What the browser says about the applications that are installed in it. */
async function installations(page: Page): Promise<string> {
  // The browser's page is opened as a tab in the same context, and closed again after reading so
  // that it does not count as a window later.
  const inner = await page.context().newPage();
  await inner.goto('chrome://web-app-internals');
  const read = () =>
    inner.evaluate(() => {
      // A document's own textContent is null and that of an element leaves out shadow roots, so
      // the text is gathered by going down into each shadow root in turn. Elements without one
      // give null, which join turns into nothing.
      const within = (root: Document | ShadowRoot): string =>
        root.textContent +
        Array.from(root.querySelectorAll('*'), (one) => one.shadowRoot && within(one.shadowRoot)).join('');
      return within(document);
    });
  await expect.poll(read).toContain('"sources"');
  const text = await read();
  await inner.close();
  return text;
}

/** A place in the bar where nothing can be pressed. */
async function emptyPlace(page: Page): Promise<[number, number]> {
  // Page coordinates can be added straight to the window's corner because in these windows the
  // page begins at the top edge. The point lies 20 pixels in from the right end of the element and
  // halfway down.
  const [left, top] = await cornerOf(page);
  const name = (await page.locator('.tb-place').boundingBox())!;
  return [left + name.x + name.width - 20, top + name.y + name.height / 2];
}

it('has windows without a second bar from the second start on, which no menu of the browser takes away', {
  timeout: 300_000,
}, async (test) => {
  const desktop = await startDesktop(test);
  const site = await startSite({ '/': '<body style="margin:0;background:#f00">' });
  const sandbox = createSandbox();
  // The desktop folder starts with one known file, so that a shortcut put there by the
  // installation would show.
  sandbox.write({ 'home/Desktop/paper.pdf': '' });
  let application = await startApplication({ sandbox, env: { ...SITE_HOSTS, ...desktop.env } });
  expect(await reachesTop(application.page)).toBe(false);
  const state = () => readFileSync(application.sandbox.path('data/browser/installed'), 'utf8');
  // The note is written after the window is up, so the restart has to wait for it.
  await expect.poll(state, { timeout: 90_000 }).toBe('new');
  expect(readdirSync(sandbox.path('home/Desktop'))).toEqual(['paper.pdf']);
  // Whoever has only known a bad end has them as well.
  await application.kill();
  application = await application.restart();
  const { page } = application;
  expect(await reachesTop(page)).toBe(true);
  expect(await installations(page)).toMatch(/"sources": \[\s*"System"/);

  const [, top] = await cornerOf(page);
  const [x, y] = await emptyPlace(page);
  await desktop.drag([x, y], [x, y + 60]);
  // The window follows from the first movement on.
  await expect.poll(async () => (await cornerOf(page))[1] - top).toBeGreaterThan(30);
  const isMaximised = () => page.evaluate(() => window.kq.winCtl('state'));
  desktop.point(...(await emptyPlace(page)));
  // The state is asked before each attempt, since a further double click on a maximised window
  // would restore it. The two seconds between attempts let the desktop carry out the last one.
  const doubleClicked = async () => {
    if (await isMaximised()) return true;
    desktop.click();
    desktop.click();
    return false;
  };
  await expect.poll(doubleClicked, { interval: 2000 }).toBe(true);
  // On a maximised window the same command restores it, hence false.
  expect(await page.evaluate(() => window.kq.winCtl('max'))).toBe(false);

  // Web pages are windows of their own over their place in ours.
  await page.getByRole('button', { name: '浏览器' }).first().click();
  await page.getByLabel('网址', { exact: true }).fill(site.url());
  await page.keyboard.press('Enter');
  const box = (await page.locator('.guest-screen').boundingBox())!;
  const pixel = async (x: number, y: number) => {
    const [left, top] = await cornerOf(page);
    // What the window is wider than its page is split evenly between the two sides, so half of it
    // is the left border.
    const side = await page.evaluate(() => (outerWidth - innerWidth) / 2);
    return [...(await desktop.pixels(left + side + x, top + y)).subarray(0, 3)].join();
  };
  // The desktop's pixels come in the order blue, green, red, so the site's #f00 reads as 0,0,255.
  const red = '0,0,255';
  await expect.poll(() => pixel(box.x + 1, box.y + 1), { timeout: 60_000 }).toBe(red);
  // Two pixels above the web page the application's own surface must show, so the page keeps to
  // its place.
  expect(await pixel(box.x + 1, box.y - 2)).not.toBe(red);

  // "Open in Chromium" in the browser's menu does the same.
  const second = await application.newWindow();
  // A variable lives only as long as the loaded document. That it is still there at the end proves
  // that the tab was moved and not loaded again.
  await second.evaluate(() => Object.assign(window, { words: 'typed' }));
  const [helper] = page.context().serviceWorkers();
  // Creating a window from a tabId moves that tab into it. The closing 0 is there because the
  // result has to be something that can be sent back to the test.
  await helper!.evaluate(`chrome.windows.getLastFocused({ populate: true, windowTypes: ['app'] })
    .then(({ tabs: [tab] }) => chrome.windows.create({ tabId: tab.id })).then(() => 0)`);
  await expect.poll(desktop.windowCount).toBe(2);
  await expect.poll(() => Promise.all([page, second].map(reachesTop))).toEqual([true, true]);
  expect(await second.evaluate('words')).toBe('typed');
});

it('opens its windows with a title bar where the browser has lost the installed application', {
  timeout: 120_000,
}, async (test) => {
  const desktop = await startDesktop(test);
  const sandbox = createSandbox();
  const note = 'data/browser/installed';
  // The note speaks of an installation, but the sandbox is fresh and its browser knows of none.
  sandbox.write({ [note]: 'kept' });
  const { page } = await startApplication({ sandbox, env: desktop.env });
  expect(await reachesTop(page)).toBe(false);
  expect(await desktop.windowCount()).toBe(1);
  // It is installed anew for the next start.
  await expect.poll(() => readFileSync(sandbox.path(note), 'utf8'), { timeout: 60_000 }).toBe('new');
});
