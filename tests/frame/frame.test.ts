/*
 * Drives the page from page/page.tsx in a real browser and checks the frame around its views:
 * stored state, keyboard, layers, menus, failing panels and narrow windows. Each test opens a
 * window of its own through openWindow and then works it by role, label and key, as a user would.
 * Where the screen does not tell enough, a test reads the store or the focused element inside the
 * page through window.frame. Most waits are for something to appear or to be detached, so the
 * steps within a test build on each other and cannot be reordered.
 */
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { openPage } from '../harness/index.ts';
import type { FramePage } from './page/page.tsx';

declare global {
  interface Window {
    frame: FramePage;
  }
}

/**
 * Passing beside opens the new window next to an existing page, so that a look set in one can
 * reach the other. Waiting for the toolbar means that callers get a page whose frame is already
 * drawn.
 */
async function openWindow(beside?: Page): Promise<Page> {
  const page = await openPage('frame', { viewport: { width: 900, height: 600 }, beside });
  page.setDefaultTimeout(15_000);
  await page.locator('.toolbar').waitFor();
  return page;
}
const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name });

it('comes back to the open set after a restart, and takes up the look that another window was given', async () => {
  const page = await openWindow();
  await page.evaluate(async () => {
    const { vault, openSet, patch } = window.frame.app.getState();
    await vault?.createSet('高等代数');
    openSet('高等代数');
    patch({ view: 'map' });
  });
  // A reload drops all that the page held in memory, so the heading and the map view below can
  // only come from what was stored.
  await page.reload();
  await page.getByRole('heading', { name: '高等代数' }).waitFor();
  expect(await page.evaluate(() => window.frame.app.getState().view)).toBe('map');

  const other = await openWindow(page);
  const color = () => page.evaluate(() => getComputedStyle(document.body).backgroundColor);
  const before = await color();
  await other.evaluate(() => window.frame.setAppearance('dark'));
  await page.waitForFunction(() => document.documentElement.dataset.mode === 'dark');
  expect(await color()).not.toBe(before);
});

it('leaves the keys of an input method alone', async () => {
  const page = await openWindow();
  await button(page, 'prompt').click();
  const keyboard = await page.context().newCDPSession(page);
  // The composition is six letters long with the cursor at 6, its end. While it is open, Escape
  // and Enter belong to the input method, so neither may close the dialog.
  await keyboard.send('Input.imeSetComposition', { text: 'daishu', selectionStart: 6, selectionEnd: 6 });
  await page.keyboard.press('Escape');
  await page.keyboard.press('Enter');
  expect(await page.getByRole('dialog').count()).toBe(1);
  // This commits the composition. The next Enter is the dialog's again and sends the text to the
  // output.
  await keyboard.send('Input.insertText', { text: '代数' });
  await page.keyboard.press('Enter');
  await page.getByText('代数', { exact: true }).waitFor();
});

it('closes one layer at a time, and gives the focus back to where it was', async () => {
  const page = await openWindow();
  await button(page, 'draft').press('Enter');
  await page.getByRole('textbox').fill('写了一半');
  await button(page, '清空').press('Enter');
  await page.getByRole('dialog', { name: '清空？' }).waitFor();
  // Five steps would carry the focus out of the small dialog if nothing held it there, and closest
  // would then find the draft or nothing.
  for (let presses = 0; presses < 5; presses++) await page.keyboard.press('Tab');
  expect(await page.evaluate(() => document.activeElement?.closest('[role=dialog]')?.textContent)).toContain('清空？');

  // The first Escape may take the question alone. The half-written text lives in the textarea
  // itself, so it would be lost if the draft were mounted anew.
  await page.keyboard.press('Escape');
  expect(await page.getByRole('textbox').inputValue()).toBe('写了一半');
  expect(await page.evaluate(() => document.activeElement?.textContent)).toBe('清空');
  await page.keyboard.press('Escape');
  expect(await page.getByRole('dialog').count()).toBe(0);
  expect(await page.evaluate(() => document.activeElement?.textContent)).toBe('draft');
});

it('keeps menus inside the window, and works them by keyboard', async () => {
  const page = await openWindow();
  await page.mouse.click(890, 590, { button: 'right' });
  const box = await page.getByRole('menu').boundingBox();
  if (!box) throw new Error('no menu');
  // The menu keeps 8 pixels from the edges: 900 - 8 = 892 and 600 - 8 = 592. The click at 890, 590
  // leaves it only 10 pixels each way, so it has to be moved.
  expect(box.x + box.width).toBeLessThanOrEqual(892);
  expect(box.y + box.height).toBeLessThanOrEqual(592);
  expect(box.y).toBeGreaterThanOrEqual(8);
  // Items count from 0, so one step down from the first reaches the item that answers "1".
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  expect(await page.locator('output').textContent()).toBe('1');
  expect(await page.getByRole('menu').count()).toBe(0);
});

it('goes on when a panel fails', async () => {
  const page = await openWindow();
  await button(page, '检查器').click();
  await button(page, '弄坏').click();
  await page.getByText('纸卡住了').waitFor();
  // A dialog is opened and closed while the panel is down, which shows that the failure stays
  // within it.
  await button(page, 'prompt').click();
  await page.keyboard.press('Escape');
  await button(page, '重试').click();
  await button(page, '弄坏').waitFor();
});

it('lays panels over a narrow window only when asked', async () => {
  const page = await openWindow();
  await page.getByText('目录项').waitFor();
  await page.setViewportSize({ width: 420, height: 600 });
  await page.getByText('目录项').waitFor({ state: 'detached' });
  await button(page, 'prompt').focus();
  await page.keyboard.press('Control+Backslash');
  await page.getByText('目录项').waitFor();
  for (let presses = 0; presses < 3; presses++) {
    // Checked once on opening and again after each of two Tabs: the focus has to enter the panel
    // by itself and then stay in it.
    expect(await page.locator('.sidebar').evaluate((panel) => panel.contains(document.activeElement))).toBe(true);
    await page.keyboard.press('Tab');
  }
  await page.keyboard.press('Escape');
  await page.getByText('目录项').waitFor({ state: 'detached' });
  expect(await page.evaluate(() => document.activeElement?.textContent)).toBe('prompt');
  await page.keyboard.press('Control+Backslash');
  // At x = 410 of 420 the click lands beside the panel, which closes it just as Escape did.
  await page.mouse.click(410, 300);
  await page.getByText('目录项').waitFor({ state: 'detached' });
  await page.keyboard.press('Control+Comma');
  await page.getByRole('navigation', { name: '设置' }).getByText('通用').click();
  await page.getByText('开关').waitFor();
  // A scroll width equal to the window's 420 pixels means that nothing sticks out sideways.
  expect(await page.evaluate(() => document.documentElement.scrollWidth)).toBe(420);
});
