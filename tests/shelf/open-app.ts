import { fileURLToPath } from 'node:url';
import { type Browser, chromium, type Page } from 'playwright-core';
import { createServer } from 'vite';
import { findBrowser } from '../../packages/runtime/src/browser/find.ts';

const at = (path: string) => fileURLToPath(new URL(path, import.meta.url));

export interface OpenedApp {
  browser: Browser;
  /** Opens the interface with an empty library of its own. */
  open(locale: string): Promise<Page>;
  close(): Promise<void>;
}

/** The interface in a plain browser, where a reload finds the library again. */
export async function serveApp(): Promise<OpenedApp> {
  const server = await createServer({
    configFile: at('../../vite.config.ts'),
    cacheDir: at('../../node_modules/.vite-shelf-tests'),
    logLevel: 'error',
    server: { port: 0, hmr: false, watch: null },
  });
  await server.listen();
  const browser = await chromium.launch({ executablePath: findBrowser() });
  return {
    browser,
    async open(locale) {
      const page = await browser.newPage({ locale, viewport: { width: 1280, height: 800 } });
      await page.goto(server.resolvedUrls?.local[0] as string);
      return page;
    },
    async close() {
      await browser.close();
      await server.close();
    },
  };
}

/** Drops files onto an element, as from the computer's own windows. */
export async function dropFiles(page: Page, selector: string, files: Record<string, string>): Promise<void> {
  const dataTransfer = await page.evaluateHandle((given) => {
    const data = new DataTransfer();
    for (const [name, text] of Object.entries(given)) data.items.add(new File([text], name));
    return data;
  }, files);
  const target = page.locator(selector).first();
  for (const type of ['dragover', 'drop']) await target.dispatchEvent(type, { dataTransfer });
}
