import { cutIntoWords, loadedFonts } from '../document/glyph-places.ts';
import { loadPdfLibrary, type PdfPage } from '../document/open.ts';
import { onPage, type PageText, type TextRun } from '../document/page-text.ts';
import { textWidth } from '../document/text-width.ts';

export interface LaidText {
  span: HTMLElement;
  item: TextRun;
  /** The page's run that the item was cut from. */
  run: TextRun;
  /** Its middle, as a share of the page's height. */
  y: number;
  /** All characters of its font are equally wide; null for Chinese fonts, whose always are. */
  isFixedWidth: boolean | null;
}

const laid = new WeakMap<Element, LaidText[]>();

/** What was laid into a layer, in the order of the page's content. */
export const laidTexts = (container: Element): readonly LaidText[] => laid.get(container) ?? [];

const EAST_ASIAN =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}\u3000-\u303f\uff00-\uffef]/gu;

/** The fonts of a page in which mostly Chinese, Japanese or Korean is written. */
function eastAsianFonts(runs: readonly TextRun[]): Set<string> {
  const balance = new Map<string, number>();
  for (const { str, fontName } of runs) {
    const wide = str.match(EAST_ASIAN)?.length ?? 0;
    const all = str.replace(/\s/g, '').length;
    balance.set(fontName, (balance.get(fontName) ?? 0) + 2 * wide - all);
  }
  return new Set([...balance].filter(([, lead]) => lead > 0).map(([name]) => name));
}

/** Text is measured this large, where no rounding to pixels shows. */
const MEASURED_AT = 8;

/** Lays selectable text over a drawn page. Its size follows the `--total-scale-factor` around it. */
export async function layText(container: HTMLElement, page: PdfPage, text: PageText): Promise<void> {
  const { runs, styles, lang } = text;
  const { TextLayer } = await loadPdfLibrary();
  container.replaceChildren();
  // The renderer measures in this language, and it decides which fonts stand in for the document's.
  container.lang = lang ?? '';
  const viewport = page.getViewport({ scale: MEASURED_AT });
  const own = loadedFonts();
  const cut = runs.flatMap((run) => cutIntoWords(run, styles, own).map((item) => ({ run, item })));
  const items = cut.map(({ item }) => item);
  const layer = new TextLayer({ textContentSource: { items, styles, lang }, container, viewport });
  await layer.render();
  stretchBlanks(layer.textDivs, items, styles);
  centreColumns(layer.textDivs, items, styles, page.view);
  const eastAsian = eastAsianFonts(runs);
  const isFixedWidth = ({ fontName }: TextRun) =>
    eastAsian.has(fontName) ? null : styles[fontName]?.fontFamily === 'monospace';
  const middleOf = ({ transform: [, , upX, upY, x, y] }: TextRun) => onPage(text, x + 0.3 * upX, y + 0.3 * upY).y;
  laid.set(
    container,
    layer.textDivs.map((span, index) => {
      const { run, item } = cut[index]!;
      return { span, run, item, y: middleOf(item), isFixedWidth: isFixedWidth(run) };
    }),
  );
}

/** Down the page, as a turned text layer sees it. */
const DOWNWARD: Record<string, (shift: string) => string> = {
  0: (shift) => `0 ${shift}`,
  90: (shift) => `${shift} 0`,
  180: (shift) => `0 calc(-1 * ${shift})`,
  270: (shift) => `calc(-1 * ${shift}) 0`,
};

/**
 * Moves every run along with the slice that shows it, by that slice's `--shift-N`, and hides what no slice shows. A page
 * has one layer however it is cut, so that its text keeps its order: a selection stays in its column across a band.
 */
export function followSlices(container: HTMLElement, slices: readonly { y0: number; y1: number }[]): void {
  const downward = DOWNWARD[container.dataset.mainRotation ?? 0]!;
  for (const { span, y } of laidTexts(container)) {
    const slice = slices.findIndex(({ y0, y1 }) => (y >= y0 || y0 === 0) && (y < y1 || y1 === 1));
    span.style.display = slice < 0 ? 'none' : '';
    span.style.translate = slice < 0 ? '' : downward(`var(--shift-${slice})`);
  }
}

/** The renderer sets vertical lines beside their middle as if that were the foot of their letters. */
function centreColumns(
  spans: HTMLElement[],
  runs: TextRun[],
  styles: PageText['styles'],
  [left = 0, , right = 1]: readonly number[],
): void {
  runs.forEach(({ transform: [along, slant, , size, x], fontName }, index) => {
    const span = spans[index];
    if (!span || !styles[fontName]?.vertical || slant !== 0 || along <= 0) return;
    span.style.left = `${((100 * (x + size / 2 - left)) / (right - left)).toFixed(2)}%`;
  });
}

/** The renderer fits words to their width; the blanks between them have to reach from one to the next. */
function stretchBlanks(spans: HTMLElement[], runs: TextRun[], styles: PageText['styles']): void {
  const widths = new Map<string, number>();
  runs.forEach(({ str, transform, fontName, dir, width }, index) => {
    const next = runs[index + 1]?.transform;
    const toNext = next && next[5] === transform[5] ? next[4] - transform[4] : 0;
    const room = dir === 'rtl' ? width : toNext;
    if (str !== ' ' || room <= 0) return;
    const blank = widths.get(fontName) ?? textWidth(styles[fontName]?.fontFamily ?? 'serif', ' ');
    widths.set(fontName, blank);
    const natural = blank * Math.hypot(transform[2], transform[3]);
    if (natural > 0) spans[index]?.style.setProperty('--scale-x', String(room / natural));
  });
}
