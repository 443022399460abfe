import { fileURLToPath } from 'node:url';
import { type CDPSession, chromium, type Page } from 'playwright-core';
import { createServer } from 'vite';
import { findBrowser } from '../packages/runtime/src/browser/find.ts';

export interface OpenPage {
  page: Page;
  devtools: CDPSession;
  close(): Promise<void>;
}

/**
 * Opens the page in `tests/<name>/page` in the real browser, without the application and its content policy around it.
 * What the page offers to tests is `window.<name>`.
 */
export async function openPage(name: string): Promise<OpenPage> {
  const server = await createServer({
    root: fileURLToPath(new URL(`./${name}/page`, import.meta.url)),
    configFile: false,
    logLevel: 'error',
    cacheDir: fileURLToPath(new URL(`../node_modules/.vite-${name}`, import.meta.url)),
    server: { port: 0, host: '127.0.0.1', hmr: false, watch: null, fs: { strict: false } },
  });
  await server.listen();
  const browser = await chromium.launch({ executablePath: findBrowser() });
  const page = await browser.newPage({ viewport: { width: 900, height: 1000 } });
  // The server translates the sources on the way, which takes a while the first time.
  await page.goto(server.resolvedUrls?.local[0] as string, { waitUntil: 'commit' });
  await page.waitForFunction((global) => global in window, name, { timeout: 55_000 });
  return {
    page,
    devtools: await page.context().newCDPSession(page),
    async close() {
      await browser.close();
      await server.close();
    },
  };
}
