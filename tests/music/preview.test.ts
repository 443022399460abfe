/*
 * Opens recorded sessions in a plain browser page and checks that they can be looked at and played
 * but not changed. The clock moves only when the test advances it, so playback can be checked
 * without waiting in real time. Each session is walked through all the views first, then played,
 * and then an edit is tried on it.
 */
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { openPage } from '../harness/index.ts';
import { walkViews } from './sessions/walk.ts';

declare global {
  interface Window {
    __musicReplay: { advance(ms: number): void; unanswered: ReadonlySet<string> };
  }
}

/** A recorded session in a plain browser, in which time stands still. */
async function openSession(name: string): Promise<Page> {
  // An init script runs before the page's own scripts, so the setting is there when the
  // application first reads it.
  const prepare = (page: Page) => page.addInitScript(() => localStorage.setItem('kq:music-on', 'true'));
  const query = `?music-fixture=${name}&music-replay=manual`;
  const page = await openPage('application', { prepare, query, viewport: { width: 1480, height: 900 } });
  await page.getByText('音乐', { exact: true }).click();
  await page.getByText('示例', { exact: true }).click();
  await page.locator('.mu-lanes[data-painted]').waitFor();
  return page;
}

it.each(['basic', 'vocal', 'rec', 'deliver'])(
  'shows the recorded session "%s" in every view, plays it, and says that it can’t be changed',
  async (name) => {
    const page = await openSession(name);
    await walkViews(page, async (view) => {
      await page.waitForTimeout(50);
      expect(await page.getByText('录这个示例时没有做过这一步').count(), view).toBe(0);
    });
    // Spread into an array because a Set doesn't survive the way out of the page. Read after the
    // walk, it covers what all the views asked for.
    const unanswered = await page.evaluate(() => [...window.__musicReplay.unanswered]);
    expect(unanswered, 'views ask for more than was recorded: run "npm run sessions"').toEqual([]);

    const place = page.locator('.mu-place output');
    await page.getByRole('button', { name: '回到开头' }).click();
    await page.getByRole('button', { name: /^播放/ }).click();
    await page.getByRole('button', { name: /^停止/ }).waitFor();
    await page.evaluate(() => window.__musicReplay.advance(5000));
    await expect.poll(() => place.textContent()).toMatch(/^3\./);

    const clips = page.getByRole('option', { name: /个片段/ });
    // The clips' texts are kept to show that neither the arrow key nor Delete changed anything.
    const before = await clips.allTextContents();
    await clips.last().click({ position: { x: 8, y: 8 } });
    await page.keyboard.press('ArrowRight');
    await page.keyboard.press('Delete');
    await page.getByText('这是录好的示例，能播放和查看，不能修改').waitFor();
    expect(await clips.allTextContents()).toEqual(before);
  },
  120_000,
);
