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
export async function select(page: Page, from: string, to: string): Promise<string> {
  const [start, end] = [await boxOf(page, from), await boxOf(page, to)];
  const devtools = await page.context().newCDPSession(page);
  const mouse = (type: 'mousePressed' | 'mouseMoved' | 'mouseReleased', x: number, y: number) =>
    devtools.send('Input.dispatchMouseEvent', { type, x, y, button: 'left', buttons: 1, clickCount: 1 });
  const [x, y] = [start.x + 40, start.y + start.height + 2];
  const [endX, endY] = [end.x + end.width - 1, end.y + end.height + 1];
  await page.mouse.move(start.x + 1, start.y + start.height / 2);
  // One right after the other: a mouse that is held still for a moment draws an area.
  await Promise.all([mouse('mousePressed', start.x + 1, start.y + start.height / 2), mouse('mouseMoved', x, y)]);
  for (let step = 1; step <= 8; step++)
    await mouse('mouseMoved', x + ((endX - x) * step) / 8, y + ((endY - y) * step) / 8);
  await mouse('mouseReleased', endX, endY);
  await devtools.detach();
  return page.evaluate(() => getSelection()?.toString() ?? '');
}
