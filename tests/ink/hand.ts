import { execFileSync } from 'node:child_process';
import type { Locator, Page } from 'playwright-core';
import sharp from 'sharp';

/** In widths of the paper, and the pressure from 0 to 1. */
export type Point = [x: number, y: number, pressure?: number];

export const line = ([x, y, from = 0.6]: Point, [toX, toY, to = from]: Point, steps = 16): Point[] =>
  Array.from({ length: steps + 1 }, (_, at) => {
    const between = (start: number, end: number) => start + ((end - start) * at) / steps;
    return [between(x, toX), between(y, toY), between(from, to)];
  });

/** A pen and a finger over an element, as the system reports them to the browser. */
export async function handOn(paper: Locator) {
  const page = paper.page();
  const session = await page.context().newCDPSession(page);
  const box = (await paper.boundingBox())!;
  const at = ([x, y]: Point) => ({ x: box.x + x * box.width, y: box.y + y * box.width });
  const pen = (type: 'mousePressed' | 'mouseMoved' | 'mouseReleased', point: Point) =>
    session.send('Input.dispatchMouseEvent', {
      ...at(point),
      type,
      pointerType: 'pen',
      button: 'left',
      clickCount: 1,
      ...(type === 'mouseReleased' ? { buttons: 0 } : { buttons: 1, force: point[2] ?? 0.6 }),
    });
  return {
    /** `meanwhile` happens halfway, with the pen down. */
    async write(points: Point[], meanwhile?: () => Promise<unknown>): Promise<void> {
      for (const [index, point] of points.entries()) {
        await pen(index === 0 ? 'mousePressed' : 'mouseMoved', point);
        if (index === points.length >> 1) await meanwhile?.();
      }
      await pen('mouseReleased', points.at(-1)!);
    },
    /** The way of each finger. */
    async touch(...ways: Point[][]): Promise<void> {
      for (const index of ways[0]!.keys())
        await session.send('Input.dispatchTouchEvent', {
          type: index ? 'touchMove' : 'touchStart',
          touchPoints: ways.map((way, id) => ({ ...at(way[index]!), id })),
        });
      await session.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] });
    },
  };
}

export const strokesOn = (page: Page): Promise<number> => page.locator('.ink-svg:not(.ink-trace) > path').count();

/** A picture whose pixels are asked for in its widths. */
export async function pictureOf(png: Buffer) {
  const { data, info } = await sharp(png).removeAlpha().raw().toBuffer({ resolveWithObject: true });
  const { width, height } = info;
  const pixel = (x: number, y: number) => [...data.subarray((y * width + x) * 3, (y * width + x) * 3 + 3)];
  return {
    width,
    height,
    colorAt: (x: number, y: number) => pixel(Math.round(x * width), Math.round(y * width)),
    /** How many pixels' worth of black lies in a column between two heights, and where its middle is. */
    inkAt(x: number, top: number, bottom: number) {
      let [amount, moment] = [0, 0];
      for (let y = Math.round(top * width); y < bottom * width; y++) {
        const darkness = 1 - Math.max(...pixel(Math.round(x * width), y)) / 255;
        amount += darkness;
        moment += darkness * y;
      }
      return { amount, middle: moment / amount };
    },
  };
}

export const printed = (file: string, page: number, resolution = 144) =>
  pictureOf(
    execFileSync('pdftoppm', ['-png', '-cropbox', '-f', `${page}`, '-l', `${page}`, '-r', `${resolution}`, file], {
      maxBuffer: 2 ** 26,
    }),
  );

export const wordsOf = (file: string): string => execFileSync('pdftotext', [file, '-'], { encoding: 'utf8' });
