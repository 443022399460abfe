/*
 * Starts a browser on the map page and hands a test the page, a DevTools session and one `close`
 * for everything. The page comes either from a Vite server that compiles the sources on request,
 * or from a build in a temporary folder that is served and later deleted. Both ways give an
 * address and a `close`, so the steps after them are the same.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { type CDPSession, chromium, type Page } from 'playwright-core';
import { build, createServer, type InlineConfig, preview } from 'vite';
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

interface Served {
  address: string;
  close(): Promise<void>;
}

const config: InlineConfig = {
  root: fileURLToPath(new URL('./page', import.meta.url)),
  configFile: false,
  logLevel: 'error',
};

async function serveSources(): Promise<Served> {
  // Strict file access is off because the page imports files from outside its root folder. Port 0
  // lets the system pick a free port.
  const server = await createServer({
    ...config,
    cacheDir: fileURLToPath(new URL('../../node_modules/.vite-map', import.meta.url)),
    server: { port: 0, host: '127.0.0.1', hmr: false, watch: null, fs: { strict: false } },
  });
  await server.listen();
  return { address: server.resolvedUrls!.local[0]!, close: () => server.close() };
}

/** The page as users get it: built, with React's production code. */
async function serveBuilt(): Promise<Served> {
  const outDir = mkdtempSync(join(tmpdir(), 'map-page-'));
  // Vite empties a folder outside the root only when told to, hence `emptyOutDir`.
  await build({ ...config, build: { outDir, emptyOutDir: true, target: 'chrome140', chunkSizeWarningLimit: 9999 } });
  const server = await preview({ ...config, build: { outDir }, preview: { port: 0, host: '127.0.0.1' } });
  return {
    address: server.resolvedUrls!.local[0]!,
    async close() {
      await server.close();
      // The folder goes last, when the server no longer reads from it.
      rmSync(outDir, { recursive: true, force: true });
    },
  };
}

/** The application's frame in the real browser, with the mind map of a library that only this page holds. */
export async function openMapPage({ built = false, width = 1480, height = 900 } = {}): Promise<MapBrowser> {
  const served = await (built ? serveBuilt() : serveSources());
  const browser = await chromium.launch({ executablePath: findBrowser() });
  const context = await browser.newContext({
    viewport: { width, height },
    locale: 'zh-CN',
    // Cards are where they belong at once, so that a test can take them there.
    reducedMotion: 'reduce',
    permissions: ['clipboard-read', 'clipboard-write'],
  });
  const page = await context.newPage();
  await page.goto(served.address);
  // `maps` is set in a start step of the page, so a test that came earlier could find it
  // undefined.
  await page.waitForFunction(() => 'maps' in window);
  return {
    page,
    devtools: await context.newCDPSession(page),
    async close() {
      await browser.close();
      await served.close();
    },
  };
}
