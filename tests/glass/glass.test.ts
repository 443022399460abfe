/*
 * Checks the glass look in the running application: how it bends light, moves, saves work on slow
 * machines and goes away without a trace. Each test starts from a renewed application with entries
 * put into localStorage and a clock that gives every frame a fixed length, so animations do not
 * depend on the machine. The tests then compare screenshots, positions, stored values and the
 * classes and attributes whose names begin with lg. Steps wait for moving parts to appear or
 * vanish first, since measuring during a flight would give chance numbers.
 */
import type { Locator, Page } from 'playwright-core';
import sharp from 'sharp';
import { expect, it } from 'vitest';
import { bookWith, openBook } from '../harness/book.ts';
import { renewedApplication } from '../harness/vitest/shared.ts';

type Point = [number, number];

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });

/**
 * Resolves when no ghost, knob or pressed surface is left in the page, so that the next step does
 * not meet a motion halfway.
 */
async function atRest(page: Page): Promise<void> {
  // What a key has set off begins with the next frame.
  await page.evaluate(() => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done))));
  await page.waitForFunction(() => !document.querySelector('.lg-ghost, .lg-ghost-dim, .lg-knob, .lg-press'));
}

async function middleOf(element: Locator): Promise<Point> {
  // A bounding box is counted from the edge of the window, so the element has to be scrolled into
  // view before it is measured, not after.
  await element.evaluate((target) => target.scrollIntoView({ block: 'center' }));
  const { x, y, width, height } = (await element.boundingBox())!;
  return [x + width / 2, y + height / 2];
}

/**
 * The button is let go only once the part named by whileHeld is there. Otherwise a quick release
 * might pass for a plain click.
 */
async function drag(page: Page, from: Point, to: Point, whileHeld: string): Promise<void> {
  await page.mouse.move(...from);
  await page.mouse.down();
  await page.mouse.move(...to);
  await page.locator(whileHeld).waitFor();
  await page.mouse.up();
}

/** In the page every frame takes as many milliseconds as the test says, however slowly this machine draws it. */
function steadyClock(): void {
  // Read from localStorage because the script runs by itself on each load and is handed no
  // arguments; that way a reload keeps the same speed.
  const frameTime = Number(localStorage.getItem('frame-time'));
  // Each test adds this script to the one window.
  if ('hasSteadyClock' in window) return;
  Object.assign(window, { hasSteadyClock: true });
  // The browser's own function is kept, since the replacement below still needs it to wait for
  // real frames.
  const ask = requestAnimationFrame;
  let [now, lastFrame] = [0, 0];
  performance.now = () => now;
  window.requestAnimationFrame = (callback) =>
    ask((time) => {
      // All callbacks of one frame get the same time from the browser, so the clock moves on only
      // when that time changes. With 25 milliseconds, the first frame reads 25 for every callback
      // and the second 50.
      if (time !== lastFrame) [now, lastFrame] = [now + frameTime, time];
      callback(now);
    });
}

const renewed = renewedApplication(() => ({ language: 'en' }));

async function start(stored: Record<string, string> = {}, frameTime = 25): Promise<Page> {
  const files = bookWith({ 'sources/a.inkcanvas': JSON.stringify({ v: 1, items: [], ink: [] }) });
  const { page } = await renewed({ files });
  await page.setViewportSize({ width: 1000, height: 560 });
  // An added script runs from the next load on, and by then frame-time has to be stored as well.
  // Both are therefore done before the book is opened.
  await page.addInitScript(steadyClock);
  const entries = { ...stored, 'frame-time': String(frameTime) };
  await page.evaluate((all) => void Object.assign(localStorage, all), entries);
  await openBook(page, 'a.inkcanvas');
  return page;
}

/** Chooses the glass in the settings, and leaves them open. */
async function startInGlass(governorSaid = '0,0'): Promise<Page> {
  const page = await start({ 'kq:glass-lite': governorSaid });
  await page.keyboard.press('Control+Comma');
  await button(page, 'Glass').waitFor();
  // Until the glass is chosen, no style sheet in the page may hold its rules.
  const rules = await page.evaluate(() =>
    [...document.styleSheets].flatMap(({ cssRules }) => [...cssRules].map(({ cssText }) => cssText)),
  );
  expect(rules.join()).not.toContain('lg-ghost');
  await button(page, 'Glass').click();
  await page.locator('.lg-pill[data-lg]').first().waitFor();
  return page;
}

it('bends at the rim only, follows the clarity, rests, and leaves nothing behind', async () => {
  const page = await startInGlass();
  const capsule = page.locator('.lg-pill').last();
  // Called for its scrolling alone; the point it returns is not needed.
  await middleOf(capsule);
  const pixels = async () =>
    sharp(await capsule.screenshot())
      .greyscale()
      .raw()
      .toBuffer({ resolveWithObject: true });
  const clarity = page.getByRole('slider', { name: 'Clarity' });
  await clarity.press('Home');
  const bent = await pixels();
  // With reduced motion the displacement scales go to 0.00, which gives a picture of the same
  // capsule without bending to compare with.
  await page.emulateMedia({ reducedMotion: 'reduce' });
  await page.waitForFunction(() => !document.querySelector('[id*=pill] > feDisplacementMap:not([scale="0.00"])'));
  const straight = await pixels();
  const { width } = bent.info;
  // The picture has one byte for each pixel, so row y begins at y * width; 20 pixels are cut off
  // at each end to leave out the round caps. With a width of 100, row 3 is bytes 320 to 379.
  const row = ({ data }: typeof bent, y: number) => [...data.subarray(y * width + 20, (y + 1) * width - 20)];
  const change = (y: number) => Math.max(...row(bent, y).map((level, x) => Math.abs(level - row(straight, y)[x]!)));
  // Row 3 lies at the rim and must differ by more than 8 levels somewhere. Row 18 lies further in
  // and must stay within 3 everywhere.
  expect([change(3) > 8, change(18) < 3]).toEqual([true, true]);

  await clarity.press('End');
  // Reduced motion is still on, so both pictures are unbent and differ by clarity alone. The
  // darkest pixel of the row has to be over 20 levels lighter than at the slider's low end.
  expect(Math.min(...row(await pixels(), 5))).toBeGreaterThan(Math.min(...row(straight, 5)) + 20);
  await page.emulateMedia({ reducedMotion: 'no-preference' });

  // Counts running animations and the frames asked for within 600 milliseconds. Zero means that
  // the glass does no work while nothing happens. The page's function is put back afterwards, so
  // repeated polls do not stack.
  const framesAsked = () =>
    page.evaluate(async () => {
      const ask = requestAnimationFrame;
      let asked = document.getAnimations().filter(({ playState }) => playState === 'running').length;
      window.requestAnimationFrame = (callback) => {
        asked++;
        return ask(callback);
      };
      await new Promise((waited) => setTimeout(waited, 600));
      window.requestAnimationFrame = ask;
      return asked;
    });
  await expect.poll(framesAsked).toBe(0);

  // After the change back, a menu is opened as well, so that newly made elements are searched too.
  // The pattern takes in some characters on both sides, so a failed poll shows where the leftover
  // stands.
  await button(page, 'Light').click();
  await page.keyboard.press('Escape');
  await page.locator('.map-bar button').first().click();
  await expect
    .poll(() => page.evaluate(() => document.documentElement.outerHTML.match(/.{20}(?:data-lg|[" -]lg-).{30}/g)))
    .toBeNull();
  await expect.poll(framesAsked).toBe(0);
});

it('moves nothing that is open, and lets nothing shine through a view that covers others', async () => {
  const page = await start();
  await page.locator('.ink-reader .zoom-bar').waitFor();
  await page.locator('.map-bar button').first().click();
  await page.getByRole('menu').waitFor();
  // The place of every button, and the number of CSS animations. Comparing both at once catches a
  // menu that shifts as well as one that plays its entrance again.
  const layout = () =>
    page.evaluate(() => ({
      places: [...document.querySelectorAll('button')].map((one) => JSON.stringify(one.getBoundingClientRect())),
      entrances: document.getAnimations().filter((animation) => animation instanceof CSSAnimation).length,
    }));
  await expect.poll(layout).toMatchObject({ entrances: 0 });
  const plain = await layout();
  // Glass comes twice, so that both the first change to it and the return after another look are
  // covered, all with the menu open.
  for (const appearance of ['glass', 'light', 'glass']) {
    await page.evaluate((id) => {
      // Browsers send storage events to other documents only, so the page is told by hand, as if
      // another window had changed the look.
      localStorage.setItem('kq:appearance', JSON.stringify(id));
      dispatchEvent(new StorageEvent('storage', { key: 'kq:appearance' }));
    }, appearance);
    await page.locator(appearance === 'glass' ? '.menu[data-lg]' : '.menu:not([data-lg])').waitFor();
    expect(await layout()).toEqual(plain);
  }
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'Ranked' }).click();
  // A computed colour is written as rgb( when it is opaque and as rgba( when something shows
  // through.
  expect(await page.locator('.practice').evaluate((view) => getComputedStyle(view).backgroundColor)).toMatch(/^rgb\(/);
});

it('steps down at two frames a second, and starts lighter after that', async () => {
  const page = await start({ 'kq:appearance': '"glass"' }, 500);
  await page.locator('.map-bar[data-lg]').waitFor();
  // Marks are gathered in a set over 20 frames, because one that is replaced by the next step
  // would be missed by a single look at the end.
  const marks = await page.evaluate(async () => {
    const seen = new Set<string>();
    for (let frame = 0; frame < 20; frame++) {
      dispatchEvent(new WheelEvent('wheel'));
      await new Promise(requestAnimationFrame);
      for (const mark of document.documentElement.classList) seen.add(mark);
    }
    return [...seen];
  });
  expect(marks).toEqual(expect.arrayContaining(['lg-lite', 'lg-low']));
  // The reload empties the page but not localStorage, so a start with lg-lite shows that the step
  // down was remembered.
  await page.reload();
  await page.locator('.lg-lite .map-bar[data-lg]').waitFor();
});

it('lets segments and switches be dragged, and changes each value once', async () => {
  const page = await startInGlass('0,1');
  // With 0,1 stored, the glass starts in its lighter form, so the dragging below is tested there.
  expect(await page.locator('.lg-lite [data-lite]').count()).toBeGreaterThan(0);
  await page.getByRole('navigation', { name: 'Settings' }).getByRole('button', { name: 'Corvash' }).click();
  const toggle = page.getByRole('switch', { name: /Block on match/ });
  const stored = () => page.evaluate(async () => (await window.kq.agent.corvash.privacyGet()).block);
  // The rows above it come with their shells' states.
  await page.getByText('Not found').first().waitFor();
  // Each pair is a distance and the value expected after it. The first pull to the right turns the
  // switch on and the second leaves it on. A distance of 0 is a plain press and turns it off, and
  // a pull to the left leaves it off. A change made twice would show as the opposite value.
  for (const [distance, isOn] of [
    [40, true],
    [40, true],
    [0, false],
    [-40, false],
  ] as const) {
    const [x, y] = await middleOf(toggle);
    await drag(page, [x, y], [x + distance, y], '.lg-knob');
    await atRest(page);
    // The stored value and the switch are read together, so that one cannot run ahead of the
    // other.
    expect([await stored(), await toggle.isChecked()]).toEqual([isOn, isOn]);
  }
  await toggle.press('Space');
  await expect.poll(stored).toBe(true);
  await page.keyboard.press('Escape');
  await atRest(page);

  const views = page.locator('.view-switch > button');
  const chosen = () => views.evaluateAll((all) => all.findIndex((one) => one.matches('.on')));
  // Both points are measured before any drag, since the moving thumb must not change where the
  // buttons are.
  const [second, third] = [await middleOf(views.nth(1)), await middleOf(views.nth(2))];
  // Released 200 pixels below the row, the drag counts for nothing and the second view, index 1,
  // stays chosen.
  await drag(page, second, [third[0], third[1] + 200], '.lg-hand');
  await page.locator('.lg-up').waitFor({ state: 'detached' });
  expect(await chosen()).toBe(1);
  // Released 4 pixels left of the third button's middle, the drag still chooses index 2: the
  // nearest segment counts, not an exact hit.
  await drag(page, second, [third[0] - 4, third[1]], '.lg-hand');
  await expect.poll(chosen).toBe(2);
  // After a plain click the thumb has to follow too, until its middle is within a pixel of the
  // button's.
  await views.nth(0).click();
  await expect.poll(chosen).toBe(0);
  await expect
    .poll(async () =>
      Math.abs((await middleOf(page.locator('.view-switch .lg-thumb')))[0] - (await middleOf(views.nth(0)))[0]),
    )
    .toBeLessThan(1);
});

it('grows a menu out of its button, which takes keys at once and returns into it', async () => {
  const page = await start({ 'kq:appearance': '"glass"' });
  await page.locator('.map-bar[data-lg]').waitFor();
  const opener = page.locator('.map-bar button').first();
  // The handle refers to the live array in the page, which goes on growing with each frame; every
  // jsonValue call takes a copy of what is there by then.
  const flown = await page.evaluateHandle(() => {
    const heights: number[][] = [];
    const ghosts = new Map<Element, number[]>();
    requestAnimationFrame(function look() {
      for (const ghost of document.querySelectorAll('.lg-ghost')) {
        // The new list goes into the map and into heights at once. push returns the new length, so
        // the index is one less: for the first ghost 1 - 1 = 0.
        if (!ghosts.has(ghost)) ghosts.set(ghost, heights[heights.push([]) - 1]!);
        ghosts.get(ghost)!.push(ghost.getBoundingClientRect().height);
      }
      requestAnimationFrame(look);
    });
    return heights;
  });
  await opener.click();
  await page.getByRole('menu').waitFor();
  await atRest(page);
  await page.keyboard.press('Escape');
  await expect.poll(async () => (await flown.jsonValue()).length).toBe(2);
  await atRest(page);
  // One ghost flies for each direction. The first grows from the button's height, under 60, to the
  // menu's, over 100, and the second shrinks the same way back.
  const [opening, closing] = (await flown.jsonValue()) as [number[], number[]];
  expect([opening[0]! < 60, opening.at(-1)! > 100, closing[0]! > 100, closing.at(-1)! < 60]).toEqual([
    true,
    true,
    true,
    true,
  ]);

  // Sent without waiting, so the menu is opened again while the first is still flying back. The
  // focus has to be on an item of the new menu, not on the one that is leaving.
  for (const key of ['Enter', 'Escape', 'Enter', 'ArrowDown', 'ArrowDown']) await page.keyboard.press(key);
  expect(await page.evaluate(() => document.activeElement!.matches('.menu:not(.lg-gone) .menu-item'))).toBe(true);
  await page.keyboard.press('Escape');
  await atRest(page);
  expect(await opener.evaluate((element) => element === document.activeElement)).toBe(true);

  // With reduced motion the menu has to appear without a flight, so the number of ghosts seen
  // stays as it was.
  await page.emulateMedia({ reducedMotion: 'reduce' });
  const before = (await flown.jsonValue()).length;
  await opener.click();
  await page.locator('.menu[data-lg]').waitFor();
  expect(await flown.jsonValue()).toHaveLength(before);
});
