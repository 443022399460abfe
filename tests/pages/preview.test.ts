/*
 * Loads the development page in a browser with a given locale and checks the library name, the
 * console and the platform that the page has set. The errors gather in an array that keeps filling
 * after openPreview has returned. Each test therefore waits for the library's name before it
 * expects that array to be empty.
 */
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { openPage } from '../harness/index.ts';

/** Opens the pages as any browser would, without the application; gives what the page complained about. */
async function openPreview(locale: string, script = () => {}): Promise<{ page: Page; complaints: string[] }> {
  const complaints: string[] = [];
  const prepare = (page: Page) => {
    page.on('console', (message) => message.type() === 'error' && complaints.push(message.text()));
    // An init script runs before the page's own scripts, so a flag such as __phoneShell is already
    // set when they start.
    return page.addInitScript(script);
  };
  const page = await openPage('development', { locale, prepare });
  // The first load bundles the libraries.
  page.setDefaultTimeout(55_000);
  return { page, complaints };
}

it('opens a library of its own in a plain browser, under the content policy', async () => {
  const { page, complaints } = await openPreview('zh-CN');
  await page.getByText('浏览器预览书库').first().waitFor();
  expect(complaints).toEqual([]);
  expect(await page.evaluate(() => document.documentElement.dataset.os)).toMatch(/^(mac|win)$/);
});

it('shows the phone interface when asked to', async () => {
  const { page, complaints } = await openPreview('en-GB', () => Object.assign(globalThis, { __phoneShell: true }));
  await page.getByText('Browser preview library').first().waitFor();
  expect(complaints).toEqual([]);
  expect(await page.evaluate(() => document.documentElement.dataset.os)).toBe('linux');
});
