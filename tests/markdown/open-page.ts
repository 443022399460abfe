/*
 * Serves the page folder from an in-process Vite server, opens it in Chromium and hands back the
 * browser and the page together. The caller owns both until it calls close, which ends the browser
 * before the server that feeds it.
 */
import { fileURLToPath } from 'node:url';
import { type Browser, chromium, type Page } from 'playwright-core';
import { createServer } from 'vite';
import { findBrowser } from '../../packages/runtime/src/browser/find.ts';
import type { MarkdownPage } from './page/page.tsx';

declare global {
  interface Window {
    page: MarkdownPage;
  }
}

export interface MarkdownBrowser {
  browser: Browser;
  page: Page;
  close(): Promise<void>;
}

/** A page of the real browser with the markdown views on it, and without the application's content policy. */
export async function openMarkdownPage(): Promise<MarkdownBrowser> {
  const here = fileURLToPath(new URL('./page', import.meta.url));
  const server = await createServer({
    root: here,
    configFile: false,
    logLevel: 'error',
    cacheDir: fileURLToPath(new URL('../../node_modules/.vite-markdown', import.meta.url)),
    server: { port: 0, host: '127.0.0.1', hmr: false, watch: null, fs: { strict: false } },
  });
  // Port 0 lets the system pick a free port, so the address is known only once the server listens.
  // That is why goto takes it from resolvedUrls afterwards.
  await server.listen();
  const browser = await chromium.launch({ executablePath: findBrowser() });
  const page = await browser.newPage({ viewport: { width: 900, height: 1000 } });
  await page.goto(server.resolvedUrls?.local[0] as string);
  await page.waitForFunction(() => 'page' in window);
  return {
    browser,
    page,
    async close() {
      await browser.close();
      await server.close();
    },
  };
}
