import { type Browser, chromium, type Page } from 'playwright-core';
import { createServer, type ViteDevServer } from 'vite';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { findBrowser } from '../../packages/runtime/src/browser/find.ts';

let server: ViteDevServer;
let browser: Browser;

beforeAll(async () => {
  server = await createServer({ logLevel: 'error', server: { port: 0, watch: null } });
  await server.listen();
  browser = await chromium.launch({ executablePath: findBrowser() });
});
afterAll(async () => {
  await browser.close();
  await server.close();
});

/** Opens the pages as any browser would, without the application; gives what the page complained about. */
async function openPreview(locale: string, prepare = () => {}): Promise<{ page: Page; complaints: string[] }> {
  const page = await browser.newPage({ locale });
  const complaints: string[] = [];
  page.on('pageerror', (error) => complaints.push(error.message));
  page.on('console', (message) => message.type() === 'error' && complaints.push(message.text()));
  await page.addInitScript(prepare);
  // The first load bundles the libraries.
  page.setDefaultTimeout(55_000);
  await page.goto(server.resolvedUrls?.local[0] as string);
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
