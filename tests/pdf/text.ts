import type { Page } from 'playwright-core';

export interface Box {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** Where a text stands in the window; it has to lie in one line. */
export async function boxOf(page: Page, text: string): Promise<Box> {
  const box = await page.waitForFunction((wanted) => {
    const column = document.querySelector('.pdf-column') ?? document.body;
    const walker = document.createTreeWalker(column, NodeFilter.SHOW_TEXT);
    const nodes: { node: Text; start: number }[] = [];
    let all = '';
    for (let node = walker.nextNode() as Text | null; node; node = walker.nextNode() as Text | null) {
      nodes.push({ node, start: all.length });
      all += node.data;
    }
    const at = all.indexOf(wanted);
    if (at < 0) return null;
    const range = document.createRange();
    const [first, last] = [at, at + wanted.length - 1].map((place) => nodes.findLast(({ start }) => start <= place)!);
    range.setStart(first!.node, at - first!.start);
    range.setEnd(last!.node, at + wanted.length - last!.start);
    const { x, y, width, height } = range.getBoundingClientRect();
    return { x, y, width, height };
  }, text);
  return (await box.jsonValue()) as Box;
}

/** Drags from the start of one text to the end of another, on the way over the blank between lines and columns. */
export async function select(page: Page, from: string, to: string, rest = 0): Promise<string> {
  const [start, end] = [await boxOf(page, from), await boxOf(page, to)];
  await page.mouse.move(start.x + 1, start.y + start.height / 2);
  await page.mouse.down();
  await page.waitForTimeout(rest);
  await page.mouse.move(start.x + 40, start.y + start.height + 2);
  await page.mouse.move(end.x + end.width - 1, end.y + end.height + 1, { steps: 8 });
  await page.mouse.up();
  return page.evaluate(() => getSelection()?.toString() ?? '');
}
