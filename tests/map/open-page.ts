import { fileURLToPath } from 'node:url';
import { type CDPSession, chromium, type Page } from 'playwright-core';
import { createServer } from 'vite';
import { findBrowser } from '../../packages/runtime/src/browser/find.ts';
import type { MapPage } from './page/page.tsx';

declare global {
  interface Window {
    maps: MapPage;
  }
}

export interface MapBrowser {
  page: Page;
  devtools: CDPSession;
  close(): Promise<void>;
}

/** The application's frame in the real browser, with the mind map of a library that only this page holds. */
export async function openMapPage(viewport = { width: 1480, height: 900 }): Promise<MapBrowser> {
  const server = await createServer({
    root: fileURLToPath(new URL('./page', import.meta.url)),
    configFile: false,
    logLevel: 'error',
    cacheDir: fileURLToPath(new URL('../../node_modules/.vite-map', import.meta.url)),
    server: { port: 0, host: '127.0.0.1', hmr: false, watch: null, fs: { strict: false } },
  });
  await server.listen();
  const browser = await chromium.launch({ executablePath: findBrowser() });
  const context = await browser.newContext({
    viewport,
    locale: 'zh-CN',
    permissions: ['clipboard-read', 'clipboard-write'],
  });
  const page = await context.newPage();
  await page.goto(server.resolvedUrls!.local[0]!);
  await page.waitForFunction(() => 'maps' in window);
  return {
    page,
    devtools: await context.newCDPSession(page),
    async close() {
      await browser.close();
      await server.close();
    },
  };
}
