/*
 * Exports handwritten notebooks and canvases as PDF by laying out sheets of HTML and handing them
 * to `pageToPdf`. Both exports read and parse the file, then put the strokes as SVG and the text
 * boxes over a paper background. A notebook has a fixed page size and gives one PDF for each page,
 * joined at the end. A canvas has no size of its own, so its text boxes are measured first and the
 * bounds of all content become a single sheet.
 */
import type { PageRect } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { gapFactor, type InkText, paperSizeFactor, parseInkbook, parseInkCanvas } from '@lumivane/core/ink';
import type { SourceEntry } from '@lumivane/core/library';
import { stemOf } from '@lumivane/core/media';
import { useAppStore } from '../../frame/app/index.ts';
import { joinPdfs, pageToPdf, runExport, withStage } from '../exporting/index.ts';
import {
  isDarkPaper,
  PAGE_BASE,
  paperBackground,
  paperColor,
  paperStyle,
  readInkText,
  SQUARE_STEP,
  strokeRect,
  union,
} from '../ink/index.ts';
import { INK_UNITS } from '../reading/index.ts';
import { inkSvg, inkTextHtml, paperSheet } from './markup.ts';

const PIXELS_PER_MM = 96 / 25.4;
const MARGIN = 0.04;
const LONGEST_SIDE = 4000;

async function textOf(set: string, path: string): Promise<string | null> {
  const text = await readInkText(set, path);
  if (text === null) useAppStore.getState().showToast(tx('找不到原文文件'));
  return text;
}

export function exportInkbookPdf(set: string, { name, path }: SourceEntry): Promise<void> {
  const title = stemOf(name);
  return runExport(`${title}.pdf`, async (job) => {
    const text = await textOf(set, path);
    if (text === null) return null;
    const book = parseInkbook(text);
    const { aspect, gap, pages } = book;
    // The book's width is in millimetres, 210 if it names none: 210 * 96 / 25.4 is 793.7, so 794
    // pixels. The height follows from the rounded width, which keeps the sheet true to `aspect`.
    const width = Math.round((book.size?.w ?? 210) * PIXELS_PER_MM);
    const size = { width, height: Math.round(width * aspect) };
    const [paper, onDark] = [paperColor(book.paper), isDarkPaper(book.paper)];
    const printed: Uint8Array[] = [];
    for (const { bg, ink, texts = [] } of pages) {
      await job.progress(printed.length, pages.length);
      // A unit is the page's width, hence the view box of 1 by `aspect`. Strokes and texts are
      // both absolutely positioned, so the texts, coming later, lie on top.
      const html =
        inkSvg(ink, [0, 0, 1, aspect], width, size.height, onDark) +
        (await inkTextHtml(set, texts, width, PAGE_BASE, [0, 0], onDark));
      const sheet = paperSheet(size, paperStyle({ bg, paper, gap }, width, paperSizeFactor(book)), html);
      printed.push(await pageToPdf(sheet, { title, size }, job));
    }
    return joinPdfs(printed);
  });
}

/** The room that each text box of a canvas takes once it is laid out. */
const measured = (set: string, texts: InkText[]): Promise<PageRect[]> =>
  withStage(async (stage) => {
    // Laid out with the same value for scale and base, so one unit is `INK_UNITS` pixels and
    // dividing the height by it gives units again. Pictures and fonts have to be ready before
    // heights are read, as both change them; a picture that fails to decode doesn't stop the
    // export. The blocks stand in the order of `texts`, so they are matched by index.
    stage.innerHTML = await inkTextHtml(set, texts, INK_UNITS, INK_UNITS);
    await Promise.allSettled([...stage.querySelectorAll('img')].map((image) => image.decode()));
    await document.fonts.ready;
    return texts.map(({ x, y, w }, at) => [x, y, w, (stage.children[at] as HTMLElement).scrollHeight / INK_UNITS]);
  });

export function exportCanvasPdf(set: string, { name, path }: SourceEntry): Promise<void> {
  const title = stemOf(name);
  return runExport(`${title}.pdf`, async (job) => {
    const text = await textOf(set, path);
    if (text === null) return null;
    const { ink, texts = [], bg, paper, gap } = parseInkCanvas(text);
    const bounds = union([...ink.map((stroke) => strokeRect(stroke)), ...(await measured(set, texts))], MARGIN);
    if (!bounds) {
      useAppStore.getState().showToast(tx('画布是空的'));
      return null;
    }
    const [x, y, w, h] = bounds;
    // Keeps the longer side within `LONGEST_SIDE`: a drawing of 10 by 5 units gets at most 400
    // pixels a unit, so 4000 by 2000.
    const scale = Math.min(INK_UNITS, LONGEST_SIDE / Math.max(w, h));
    const size = { width: Math.ceil(w * scale), height: Math.ceil(h * scale) };
    const step = SQUARE_STEP * scale * gapFactor(gap);
    const onDark = isDarkPaper(paper);
    // The pattern is shifted by the corner of the bounds, so that its lines meet the strokes as
    // they do around the canvas's origin.
    const background = {
      ...paperBackground(bg, paperColor(paper), step, step),
      backgroundPosition: `${-x * scale}px ${-y * scale}px`,
    };
    const html =
      inkSvg(ink, bounds, size.width, size.height, onDark) +
      (await inkTextHtml(set, texts, scale, INK_UNITS, [x, y], onDark));
    return pageToPdf(paperSheet(size, background, html), { title, size }, job);
  });
}
