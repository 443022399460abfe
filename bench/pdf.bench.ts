import { book } from '../tests/pdf/documents.ts';
import { openPdfBrowser } from '../tests/pdf/open-page.ts';

export default async function* pdfBench() {
  const { read, close } = await openPdfBrowser();
  try {
    const page = await read({ 'book.pdf': await book(500) });
    await page.locator('.pdf-sheet[data-drawn]').first().waitFor();
    const times: Record<'reader' | 'renderer', number[]> = { reader: [], renderer: [] };
    const width = await page
      .locator('.pdf-page')
      .first()
      .evaluate((element) => element.clientWidth);
    for (let round = 0; round < 9; round++) {
      times.reader.push(await page.evaluate(() => window.shown.timeReader('sources/book.pdf')));
      // The other pages are still being measured.
      await page.waitForTimeout(1500);
      times.renderer.push(await page.evaluate((w) => window.shown.timeRenderer('sources/book.pdf', w), width));
    }
    yield {
      name: 'first page of 500',
      // The least disturbed of each, since both wait for a worker to start.
      value: Math.min(...times.reader),
      baseline: Math.min(...times.renderer),
      unit: 'ms',
      aim: 1.3,
    };
  } finally {
    await close();
  }
}
