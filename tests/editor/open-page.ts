/*
 * Serves the page folder with Vite, opens it in an installed browser and hands back the page, a
 * DevTools session and a way to end both browser and server.
 */
import { fileURLToPath } from 'node:url';
import { type CDPSession, chromium, type Page } from 'playwright-core';
import { createServer } from 'vite';
import { findBrowser } from '../../packages/runtime/src/browser/find.ts';
import type { EditorPage } from './page/page.tsx';

declare global {
  interface Window {
    editors: EditorPage;
  }
}

export interface EditorBrowser {
  page: Page;
  devtools: CDPSession;
  close(): Promise<void>;
}

/** A page of the real browser with a note editor, a title field and a text to copy from. */
export async function openEditorPage(): Promise<EditorBrowser> {
  // Port 0 lets the system choose a free port, so the address is known only after listening. The
  // page imports from outside its root, which the loose file access permits.
  const server = await createServer({
    root: fileURLToPath(new URL('./page', import.meta.url)),
    configFile: false,
    logLevel: 'error',
    cacheDir: fileURLToPath(new URL('../../node_modules/.vite-editor', import.meta.url)),
    server: { port: 0, host: '127.0.0.1', hmr: false, watch: null, fs: { strict: false } },
  });
  await server.listen();
  const browser = await chromium.launch({ executablePath: findBrowser() });
  const page = await browser.newPage({ viewport: { width: 900, height: 700 } });
  await page.goto(server.resolvedUrls!.local[0]!);
  // The optional chaining keeps this polling while the global is still undefined.
  await page.waitForFunction(() => window.editors?.ready());
  return {
    page,
    devtools: await page.context().newCDPSession(page),
    async close() {
      await browser.close();
      await server.close();
    },
  };
}
