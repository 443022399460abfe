/*
 * Builds the PDF test page once, serves it locally and opens windows on it in one shared browser.
 * A caller gets a PdfBrowser, calls read for each set of files and finally close, which also
 * removes the built output.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { type Browser, chromium, type Page } from 'playwright-core';
import { build, type InlineConfig, preview } from 'vite';
import { findBrowser } from '../../packages/runtime/src/browser/find.ts';
import { pdfAssets } from '../../scripts/pages/pdf-assets.ts';
import type { PdfPage } from './page/page.tsx';

/**
 * Only types what the page itself puts on its window, so that the code passed to evaluate is
 * checked.
 */
declare global {
  interface Window {
    shown: PdfPage;
  }
}

export interface PdfBrowser {
  browser: Browser;
  /** A window with a library of its own, in which these PDFs are the sources of one set and the first one is open. */
  read(files: Record<string, Uint8Array>): Promise<Page>;
  close(): Promise<void>;
}

/** Serves the page as the application's are: built, so that nothing is translated while something is measured. */
async function servePage(): Promise<{ address: string; stop: () => Promise<void> }> {
  // A fresh directory for each call keeps test runs side by side from overwriting each other's
  // build.
  const outDir = mkdtempSync(join(tmpdir(), 'pdf-page-'));
  const config: InlineConfig = {
    root: fileURLToPath(new URL('./page', import.meta.url)),
    base: './',
    configFile: false,
    logLevel: 'error',
    build: { outDir, target: 'chrome140', chunkSizeWarningLimit: 4000 },
    preview: { port: 0, host: '127.0.0.1' },
  };
  await build({ ...config, plugins: [pdfAssets()] });
  // Serves the directory just built, so the build must have finished. Port 0 lets the system
  // choose a free one, which is why the address is read from the server.
  const server = await preview(config);
  return {
    address: server.resolvedUrls?.local[0] as string,
    async stop() {
      await server.close();
      rmSync(outDir, { recursive: true, force: true });
    },
  };
}

export async function openPdfBrowser(): Promise<PdfBrowser> {
  const { address, stop } = await servePage();
  const browser = await chromium.launch({ executablePath: findBrowser() });
  return {
    browser,
    async read(files) {
      // A new context shares no storage with earlier ones, so each window starts empty.
      const context = await browser.newContext({ viewport: { width: 1100, height: 800 }, locale: 'zh-CN' });
      const page = await context.newPage();
      page.setDefaultTimeout(40_000);
      await page.goto(address);
      await page.locator('.toolbar').waitFor();
      // Arguments of evaluate are serialized on their way to the page, so the bytes travel as
      // base64 text.
      const encoded = Object.entries(files).map(([name, bytes]) => [name, Buffer.from(bytes).toString('base64')]);
      await page.evaluate((sources) => window.shown.addSources(sources as [string, string][]), encoded);
      return page;
    },
    async close() {
      // The browser goes first, so that no window is left using the server when it stops.
      await browser.close();
      await stop();
    },
  };
}
