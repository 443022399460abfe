/*
 * Tests the settings and some window behaviour around them, largely by keyboard. `openWindows`
 * opens windows of one application, so that a change made in one can be watched in the other.
 * `settings` finds the dialog by its Chinese or English name, and `pressByKeys` walks through it
 * with Tab, so a button that can't be reached that way fails the test. Every test starts in
 * Chinese; the last one switches to English.
 */
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { openPage } from '../harness/index.ts';

/** Windows of one application, in the given language. */
async function openWindows(count: number, locale = 'zh-CN'): Promise<Page[]> {
  const pages: Page[] = [];
  for (let index = 0; index < count; index++) {
    // One after the other, because later windows are opened beside the first. For the first,
    // `beside` is undefined.
    const page = await openPage('application', { locale, viewport: { width: 1100, height: 720 }, beside: pages[0] });
    page.setDefaultTimeout(20_000);
    await page.locator('.toolbar').waitFor();
    pages.push(page);
  }
  return pages;
}

const settings = (page: Page) => page.getByRole('dialog', { name: /设置|Settings/ });

/** Reaches a control as somebody without a mouse does, and presses it. */
async function pressByKeys(page: Page, name: string | RegExp): Promise<void> {
  const wanted = settings(page).getByRole('button', { name }).first();
  await wanted.waitFor();
  // Looks before each Tab, so a button that already has the focus needs none. The limit ends the
  // walk when the focus goes in circles past the wanted button.
  for (let stops = 0; stops < 80; stops++) {
    if (await wanted.evaluate((element) => element === document.activeElement)) return page.keyboard.press('Enter');
    await page.keyboard.press('Tab');
  }
  throw new Error(`Tab never reaches ${name}`);
}

it('gives a shortcut new keys in every window at once, but none that another one has', async () => {
  const [page, other] = (await openWindows(2)) as [Page, Page];
  await page.keyboard.press('Control+Comma');
  await pressByKeys(page, '快捷键');
  await pressByKeys(page, /^设置：/);
  await page.keyboard.press('Control+KeyN');
  // Enter opens the same button for new keys again. No Tab comes in between, so the focus has to
  // stay there after each attempt.
  await page.keyboard.press('Enter');
  await page.keyboard.press('Control+Backslash');
  await page.getByText('Ctrl+\\ 已经是「左侧栏」的快捷键，换一个，或者先改掉那一个。').waitFor();
  await page.keyboard.press('Enter');
  await page.keyboard.press('Control+KeyV');
  await page.getByText('编辑文字要用到 Ctrl+V，请换一个。').waitFor();

  // The old keys must be dead in the other window, and Ctrl+N must work there. That it does also
  // shows that the two refused attempts changed nothing.
  await other.keyboard.press('Control+Comma');
  expect(await settings(other).count()).toBe(0);
  await other.keyboard.press('Control+KeyN');
  await settings(other).waitFor();
  await other.keyboard.press('Escape');
  await settings(other).waitFor({ state: 'detached' });
});

it('changes the look of all windows by keyboard, and turns buttons into a list where they do not fit', async () => {
  const [page, other] = (await openWindows(2)) as [Page, Page];
  await page.keyboard.press('Control+Comma');
  await pressByKeys(page, '深色');
  await other.waitForFunction(() => document.documentElement.dataset.mode === 'dark');

  const buttons = settings(page).getByRole('group', { name: '外观' });
  const list = settings(page).getByRole('combobox', { name: '外观' });
  await pressByKeys(page, '通用');
  await page.setViewportSize({ width: 300, height: 720 });
  await list.waitFor();
  // The list takes the place of the buttons; the two never stand side by side.
  expect(await buttons.count()).toBe(0);
  await page.setViewportSize({ width: 1100, height: 720 });
  await buttons.waitFor();
});

it('leaves the focus at a button that is disabled for a moment', async () => {
  const [page] = (await openWindows(1)) as [Page];
  const button = page.locator('.tb-settings');
  await button.focus();
  await button.evaluate(async (element: HTMLButtonElement) => {
    // Listens before the button is disabled, or the event could be missed. The `setTimeout` lets
    // the other handlers of `focusout` finish before the button is enabled again.
    const isLeft = new Promise((done) => element.addEventListener('focusout', () => setTimeout(done), { once: true }));
    element.disabled = true;
    await isLeft;
    element.disabled = false;
  });
  // Nothing here focuses the button a second time; the application has to do it.
  await page.waitForFunction(() => document.activeElement?.matches('.tb-settings'));
});

it('goes back to the shelf, and keeps what is deleted there until the trash is emptied', async () => {
  const [page] = (await openWindows(1)) as [Page];
  await page.getByRole('button', { name: '新建空集合' }).click();
  await page.getByRole('dialog').getByRole('textbox').fill('代数');
  await page.keyboard.press('Enter');
  await page.getByRole('heading', { name: '代数' }).waitFor();
  await page.keyboard.press('Alt+ArrowLeft');
  await page.getByRole('main').getByText('代数').first().click({ button: 'right' });
  await page.getByRole('menuitem', { name: '重命名' }).click();
  await page.getByRole('textbox').last().fill('几何');
  await page.keyboard.press('Enter');
  // A locator looks anew at each use, so it also finds the collection after it was put back.
  const renamed = page.getByRole('main').getByText('几何').first();
  // Needs the shelf in view and ends with the settings open. That is why Escape comes before the
  // second call.
  const remove = async () => {
    await renamed.click({ button: 'right' });
    await page.getByRole('menuitem', { name: '删除…' }).click();
    await page.getByRole('dialog').getByRole('button', { name: '删除' }).click();
    await renamed.waitFor({ state: 'detached' });
    await page.keyboard.press('Control+Comma');
  };

  await remove();
  await pressByKeys(page, '书库');
  const trashed = settings(page).getByRole('listitem').filter({ hasText: '几何' });
  await trashed.getByRole('button', { name: '放回去' }).click();
  await trashed.waitFor({ state: 'detached' });
  await page.keyboard.press('Escape');
  await remove();
  // “书库” isn't chosen again, so the settings have to open on the page shown last.
  await trashed.waitFor();
  await pressByKeys(page, '清空回收库');
  // One item, though the collection was deleted twice: putting it back took the first entry out.
  await page.getByText('永久删除回收库里的 1 项？').waitFor();
  await page.keyboard.press('Enter');
  await page.getByText('回收库是空的。').waitFor();
});

it('speaks English on every page of the settings once that is chosen', async () => {
  const [page] = (await openWindows(1)) as [Page];
  await page.keyboard.press('Control+Comma');
  await settings(page).getByRole('button', { name: 'English' }).click();
  await page.getByRole('heading', { name: 'Start with something' }).waitFor();
  await page.keyboard.press('Control+Comma');
  // Taken from the navigation itself, so a new page is tested without a change here.
  const names = await page.getByRole('navigation', { name: 'Settings' }).getByRole('button').allInnerTexts();
  for (const name of names) {
    await pressByKeys(page, name);
    // Waits for the heading of the page, or the text read next could still be that of the page
    // before.
    await settings(page).getByRole('heading', { level: 2, name }).waitFor();
    const text = await settings(page).innerText();
    // Names of languages and looks, and what the guide has people search for.
    expect(text.replace(/简体中文|日本語|天空 · そら|猫/g, '')).not.toMatch(/\p{Script=Han}/u);
  }
  // With an empty list the loop would check nothing and the test would pass.
  expect(names.length).toBeGreaterThan(4);
});
