import { plainBrowser } from '../harness/index.ts';

/** PDFs as people have them, one for each list of paragraphs; every paragraph has a page of its own. */
export async function print(documents: string[][]): Promise<Buffer[]> {
  const page = await (await plainBrowser()).newPage();
  const printed: Buffer[] = [];
  for (const paragraphs of documents) {
    await page.setContent(
      `<style>p { font: 16pt/1.8 serif; break-after: page }</style>${paragraphs.map((text) => `<p>${text}`).join('')}`,
    );
    printed.push(await page.pdf({ format: 'A4', margin: { top: '30mm', left: '25mm', right: '25mm' } }));
  }
  await page.close();
  return printed;
}
