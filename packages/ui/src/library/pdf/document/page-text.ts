import type { PageRect } from '@lumivane/core/formats';
import { asTypedHan } from '@lumivane/core/text';
import { joinAccents } from './accents.ts';
import { readComplexScripts } from './complex-scripts.ts';
import { FIELD_FONT, FIELD_STYLE, fieldRuns } from './fields.ts';
import { withoutHiddenLayers } from './layers.ts';
import { restoreLigatures } from './lost-ligatures.ts';
import type { PdfDocument, PdfPage } from './open.ts';
import { readTexSigns } from './tex-signs.ts';

type TextContent = Awaited<ReturnType<Awaited<ReturnType<PdfDocument['getPage']>>['getTextContent']>>;
/** A piece of text that the PDF draws in one go: often a line, sometimes a word or a sign. */
export type TextRun = Extract<TextContent['items'][number], { str: string }>;
type Matrix = readonly number[];

export interface PageText {
  /** In the order of the page's content. An empty run can still end a line. */
  runs: TextRun[];
  styles: TextContent['styles'];
  lang: string | null;
  /** The page's size at scale 1. */
  width: number;
  height: number;
  /** From document units to the page with y downward. */
  toPage: Matrix;
}

/** A point in document units as fractions of the page. */
export function onPage(
  { toPage, width, height }: Pick<PageText, 'toPage' | 'width' | 'height'>,
  x: number,
  y: number,
): { x: number; y: number } {
  const [a = 1, b = 0, c = 0, d = -1, e = 0, f = 0] = toPage;
  return { x: (a * x + c * y + e) / width, y: (b * x + d * y + f) / height };
}

/** Where a run's baseline starts. */
export const startOf = (text: PageText, { transform }: TextRun): { x: number; y: number } =>
  onPage(text, transform[4], transform[5]);

const UNREADABLE: PageText = { runs: [], styles: {}, lang: null, width: 1, height: 1, toPage: [1, 0, 0, 1, 0, 0] };

type ReadPage = (opened: PdfDocument, number: number) => Promise<PageText>;

/** Reads each page only once for each open document. */
function readOnce(readPage: ReadPage): ReadPage {
  const texts = new WeakMap<PdfDocument, Map<number, Promise<PageText>>>();
  return (opened, number) => {
    const pages = texts.get(opened) ?? new Map<number, Promise<PageText>>();
    texts.set(opened, pages);
    const known = pages.get(number);
    if (known) return known;
    const reading = readPage(opened, number);
    reading.catch(() => pages.delete(number));
    pages.set(number, reading);
    return reading;
  };
}

/** The text of a page. A damaged page has none, so that what goes through them all gets to the others. */
export const pageText = readOnce((opened, number) =>
  read(opened, number).catch((error) => {
    if (opened.loadingTask.destroyed) throw error;
    return UNREADABLE;
  }),
);

/**
 * What a page shows as text: with what is filled into its forms, without layers that are switched off, and as it reads
 * unless `isRead` is false.
 */
export async function shownText(
  opened: PdfDocument,
  page: PdfPage,
  isRead = true,
): Promise<Pick<PageText, 'runs' | 'styles' | 'lang'>> {
  const { items, styles, lang } = await page.getTextContent();
  const runs = items.filter((item) => 'str' in item);
  if (isRead) await restoreLigatures(opened, page.pageNumber, runs, styles).catch(() => {});
  joinAccents(runs);
  if (isRead) readTexSigns(runs, styles);
  // Either is worth less than the page's own text.
  const visible = await withoutHiddenLayers(opened, page, runs).catch(() => runs);
  const shown = isRead ? await readComplexScripts(opened, page.pageNumber, visible).catch(() => visible) : visible;
  const fields = await fieldRuns(opened, page).catch(() => []);
  if (fields.length === 0) return { runs: shown, styles, lang };
  return { runs: [...shown, ...fields], styles: { ...styles, [FIELD_FONT]: FIELD_STYLE }, lang };
}

async function read(opened: PdfDocument, number: number, isRead?: boolean): Promise<PageText> {
  const page = await opened.getPage(number);
  const text = await shownText(opened, page, isRead);
  const { width, height, transform } = page.getViewport({ scale: 1 });
  for (const run of text.runs) run.str = asTypedHan(run.str);
  return { ...text, width, height, toPage: transform };
}

/** The text with its signs as they are drawn, and in that order. Older excerpts quote it so. */
export const drawnText = readOnce((opened, number) => read(opened, number, false));

const WIDE = '[\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}\\u3000-\\u303f\\uff00-\\uffef]';
/** A line of such characters that was spread over the column's width, or one that runs down the page. */
const SPREAD = new RegExp(`(?:${WIDE} ){5,}${WIDE}|(?:${WIDE}\\n){5,}${WIDE}`, 'gu');

/** The words of a page in its lines, as its reader sees them. */
export const wordsOf = (items: readonly (TextRun | object)[]): string =>
  asTypedHan(items.map((run) => ('str' in run ? run.str + (run.hasEOL ? '\n' : '') : '')).join('')).replace(
    SPREAD,
    (line) => line.replace(/[ \n]/g, ''),
  );

/** How far left of a rectangle and below it a run may start and still belong to it. */
const LEFT = 0.01;
const BELOW = 0.02;

/** The text whose runs start inside a rectangle of the page. */
export async function textInRect(opened: PdfDocument, number: number, [x, y, w, h]: PageRect): Promise<string> {
  const text = await pageText(opened, number);
  return text.runs
    .filter((run) => {
      const start = startOf(text, run);
      return run.str.trim() && start.x >= x - LEFT && start.x <= x + w && start.y >= y && start.y <= y + h + BELOW;
    })
    .map(({ str, hasEOL }) => str + (hasEOL ? '\n' : ' '))
    .join('')
    .trim();
}
