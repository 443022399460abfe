import type { Page } from 'playwright-core';
import { openPage } from '../harness/index.ts';
import type { PdfPage } from './page/page.tsx';

declare global {
  interface Window {
    shown: PdfPage;
  }
}

/** A window with a library of its own, in which these PDFs are the sources of one set and the first one is open. */
export async function read(files: Record<string, Uint8Array>): Promise<Page> {
  const page = await openPage('pdf', { viewport: { width: 1100, height: 800 } });
  page.setDefaultTimeout(40_000);
  await page.locator('.toolbar').waitFor();
  const encoded = Object.entries(files).map(([name, bytes]) => [name, Buffer.from(bytes).toString('base64')]);
  await page.evaluate((sources) => window.shown.addSources(sources as [string, string][]), encoded);
  return page;
}
