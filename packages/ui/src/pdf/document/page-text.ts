import type { PageRect } from '@lumivane/core/formats';
import type { PdfDocument } from './open.ts';

type Matrix = readonly [a: number, b: number, c: number, d: number, e: number, f: number];

/** A piece of text that the PDF draws in one go: often a line, sometimes a word or a sign. */
export interface TextRun {
  str: string;
  /** Text matrix in document units; e and f are the start of the baseline. */
  transform: Matrix;
  /** Advance along the baseline. */
  width: number;
  height: number;
  /** The font family that stands in for the run's font. */
  family: string;
  /** A line ends behind it. */
  endsLine: boolean;
}

export interface PageText {
  /** In the order of the page's content; none is empty. */
  runs: TextRun[];
  /** The page's size at scale 1. */
  width: number;
  height: number;
  /** From document units to the page with y downward. */
  toPage: Matrix;
}

/** A point in document units as fractions of the page. */
export function onPage({ toPage: [a, b, c, d, e, f], width, height }: PageText, x: number, y: number) {
  return { x: (a * x + c * y + e) / width, y: (b * x + d * y + f) / height };
}

const texts = new WeakMap<PdfDocument, Map<number, Promise<PageText>>>();

/** The text of a page, read once for each open document. */
export function pageText(opened: PdfDocument, number: number): Promise<PageText> {
  const pages = texts.get(opened) ?? new Map<number, Promise<PageText>>();
  texts.set(opened, pages);
  const known = pages.get(number);
  if (known) return known;
  const reading = read(opened, number);
  reading.catch(() => pages.delete(number));
  pages.set(number, reading);
  return reading;
}

async function read(opened: PdfDocument, number: number): Promise<PageText> {
  const page = await opened.getPage(number);
  const { items, styles } = await page.getTextContent();
  const { width, height, transform } = page.getViewport({ scale: 1 });
  const runs: TextRun[] = [];
  for (const item of items) {
    if (!('str' in item)) continue;
    const last = runs.at(-1);
    if (item.str === '') {
      if (last && item.hasEOL) last.endsLine = true;
      continue;
    }
    runs.push({
      str: item.str,
      transform: item.transform as unknown as Matrix,
      width: item.width,
      height: item.height,
      family: styles[item.fontName]?.fontFamily || 'serif',
      endsLine: item.hasEOL,
    });
  }
  return { runs, width, height, toPage: transform as unknown as Matrix };
}

/** How far left of a rectangle and below it a run may start and still belong to it. */
const LEFT = 0.01;
const BELOW = 0.02;

/** The text whose lines start inside a rectangle of the page. */
export async function textInRect(opened: PdfDocument, number: number, [x, y, w, h]: PageRect): Promise<string> {
  const text = await pageText(opened, number);
  return text.runs
    .filter(({ str, transform }) => {
      const start = onPage(text, transform[4], transform[5]);
      return str.trim() && start.x >= x - LEFT && start.x <= x + w && start.y >= y && start.y <= y + h + BELOW;
    })
    .map(({ str, endsLine }) => str + (endsLine ? '\n' : ' '))
    .join('')
    .trim();
}
