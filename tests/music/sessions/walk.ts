/*
 * Drives the page through its tracks and views, the way a user would with mouse and keys.
 * `walkTracks` goes through the tracks and the editor tabs for each, and pauses after every tab;
 * `walkViews` opens panels, dialogs and zoom steps, and awaits its callback after each, so the
 * caller decides what happens there. Both expect a song to be open already.
 */
import type { Page } from 'playwright-core';

/** Entries of the song's menu that do something at once; all others open a dialog. */
const ACTS = /^(新建工程|打开工程…|关闭工程|录音|停止录音|回溯录音)$/;

/** Until the engine has answered everything. */
export const settle = (page: Page) => page.waitForTimeout(400);

/**
 * Takes the tabs that are there at this moment, without waiting. A closed panel yields an empty
 * list, which is why `walkViews` opens the panels first.
 */
const tabsOf = (page: Page, panel: string) => page.locator(`.mu-panel-${panel} .mu-panel-head .seg button`).all();

/** Shows each track in all editors, with the first of its clips. */
export async function walkTracks(page: Page): Promise<void> {
  for (const track of await page.locator('.mu-heads [role=option]').all()) {
    await track.click({ position: { x: 8, y: 8 } });
    await page.keyboard.press('ArrowRight');
    await page.keyboard.press('Enter');
    for (const tab of await tabsOf(page, 'editors')) {
      await tab.click();
      await settle(page);
    }
  }
}

/** Opens every view of the song, as somebody who looks around. `see` hears the name of each. */
export async function walkViews(page: Page, see: (name: string) => Promise<unknown>): Promise<void> {
  const bar = page.getByRole('toolbar', { name: '播放控制' });
  for (const name of ['资源库', '编辑器', '检查器']) {
    const button = bar.getByRole('button', { name, exact: true });
    // The button is a toggle: clicking one that is pressed would close its panel.
    if ((await button.getAttribute('aria-pressed')) !== 'true') await button.click();
  }
  for (const tab of await tabsOf(page, 'library')) {
    await tab.click();
    await see(`library ${await tab.textContent()}`);
  }
  for (const tab of await tabsOf(page, 'editors')) {
    await tab.click();
    await see(`editor ${await tab.textContent()}`);
    for (const slots of ['插入', '发送']) {
      // Looks for a label followed by a number, such as “插入 2”. Editors that show none are passed
      // over.
      const button = page.getByRole('button', { name: new RegExp(`^${slots} \\d`) }).first();
      if (!(await button.isVisible())) continue;
      await button.click();
      await see(`slots ${slots}`);
      await page.keyboard.press('Escape');
    }
  }

  const menu = page.getByRole('button', { name: '工程菜单' });
  await menu.click();
  // Keeps the names instead of the elements, because the menu is closed and opened anew for each
  // entry.
  const entries = (await page.getByRole('menuitem').allTextContents()).filter((entry) => !ACTS.test(entry));
  await page.keyboard.press('Escape');
  for (const entry of entries) {
    await menu.click();
    await page.getByRole('menuitem', { name: entry, exact: true }).click();
    await see(`dialog ${entry}`);
    const pages = page.locator('[role=dialog] .seg button:enabled');
    // Starts at 1, as the first page shows when the dialog opens. The count is asked again on each
    // turn, since the enabled buttons may change.
    for (let at = 1; at < (await pages.count()); at++) {
      await pages.nth(at).click();
      await see(`dialog ${entry} ${at}`);
    }
    await page.keyboard.press('Escape');
  }

  const lanes = (await page.locator('.mu-lanes').boundingBox())!;
  await page.mouse.move(lanes.x + lanes.width / 2, lanes.y + 40);
  await page.keyboard.down('Control');
  for (const turn of [-240, -240, 480, 480]) {
    await page.mouse.wheel(0, turn);
    await see(`zoom ${turn}`);
  }
  // Must be released, or later keys and clicks would count as pressed with Control.
  await page.keyboard.up('Control');
}
