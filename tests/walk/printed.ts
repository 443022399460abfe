import { chromium } from 'playwright-core';
import { findBrowser } from '../../packages/runtime/src/browser/find.ts';

/** PDFs as people have them, one for each list of paragraphs; every paragraph has a page of its own. */
export async function print(documents: string[][]): Promise<Buffer[]> {
  const browser = await chromium.launch({ executablePath: findBrowser() });
  const page = await browser.newPage();
  const printed: Buffer[] = [];
  for (const paragraphs of documents) {
    await page.setContent(
      `<style>p { font: 16pt/1.8 serif; break-after: page }</style>${paragraphs.map((text) => `<p>${text}`).join('')}`,
    );
    printed.push(await page.pdf({ format: 'A4', margin: { top: '30mm', left: '25mm', right: '25mm' } }));
  }
  await browser.close();
  return printed;
}
