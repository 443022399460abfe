import type { MarkedTexts } from './marked-texts.ts';
import { loadPdfLibrary, type PdfPage } from './open.ts';

/** A glyph as the page draws it, in document units. */
export interface DrawnGlyph {
  /** What it stands for: for a ligature all of its letters, in the order in which they are read. */
  str: string;
  x: number;
  y: number;
  /** Its advance along the baseline. */
  width: number;
  /** The page's own name for its font. */
  font: string;
  /** The glyphs that are read together as this one. */
  parts?: DrawnGlyph[];
}

/** A font of a page, once the renderer has loaded it; it comes with what the page draws. */
export const fontOf = (page: PdfPage, name: string): Promise<{ fontMatrix?: number[]; vertical?: boolean }> =>
  new Promise((done) => page.commonObjs.get(name, done));

type Matrix = readonly number[];
interface Glyph {
  unicode: string;
  width: number;
  isSpace: boolean;
}

const IDENTITY: Matrix = [1, 0, 0, 1, 0, 0];
/** Glyphs are a thousandth of their font's size, but for fonts that say otherwise. */
const USUAL_UNIT = 0.001;

const start = {
  page: IDENTITY,
  text: IDENTITY,
  line: { x: 0, y: 0 },
  x: 0,
  y: 0,
  font: null as Awaited<ReturnType<typeof fontOf>> | null,
  fontName: '',
  size: 0,
  letterSpacing: 0,
  wordSpacing: 0,
  stretch: 1,
  rise: 0,
  leading: 0,
};

/** One glyph for those that are read together; several lines stay as they are. */
function readAs(str: string, glyphs: DrawnGlyph[]): DrawnGlyph[] {
  const [first, ...rest] = glyphs;
  const widest = Math.max(...glyphs.map(({ width }) => width));
  if (!first || rest.some(({ y }) => Math.abs(y - first.y) > widest)) return glyphs;
  const x = Math.min(...glyphs.map((glyph) => glyph.x));
  const right = Math.max(...glyphs.map((glyph) => glyph.x + glyph.width));
  return [{ ...first, str, x, width: right - x, parts: glyphs }];
}

/**
 * The horizontal text of a page, glyph by glyph in the order of its content. The renderer's own text of a page joins
 * them to strings, which no longer tell where a ligature was, nor in which order the letters stand on the page.
 * `textsOf` is asked what marked contents are to be read as, if the page has some that may say it.
 */
export async function drawnGlyphs(page: PdfPage, textsOf?: () => Promise<MarkedTexts>): Promise<DrawnGlyph[]> {
  const { OPS, AnnotationMode, Util } = await loadPdfLibrary();
  const { fnArray, argsArray } = await page.getOperatorList({ annotationMode: AnnotationMode.DISABLE });
  // The renderer also marks layers that the content doesn't.
  const tags = fnArray.flatMap((operation, at) => {
    if (operation === OPS.beginMarkedContent) return '';
    return operation === OPS.beginMarkedContentProps && argsArray[at][0] !== 'OC' ? String(argsArray[at][0]) : [];
  });
  const written = tags.includes('Span') ? await textsOf?.() : undefined;
  const texts = written?.length === tags.length ? written : [];
  const names = new Set(fnArray.flatMap((operation, at) => (operation === OPS.setFont ? [argsArray[at][0]] : [])));
  const fonts = new Map(await Promise.all([...names].map(async (name) => [name, await fontOf(page, name)] as const)));
  const glyphs: DrawnGlyph[] = [];
  const marks: { text?: string | null; from: number }[] = [];
  let marked = 0;
  const saved: (typeof start)[] = [];
  let state = start;
  const set = (changes: Partial<typeof start>) => {
    state = { ...state, ...changes };
  };
  const moveLine = (x: number, y: number) => {
    const line = { x: state.line.x + x, y: state.line.y + y };
    set({ line, ...line });
  };
  const show = (shown: (Glyph | number | null)[]) => {
    const { font, fontName, size, stretch, letterSpacing, wordSpacing, rise, y } = state;
    if (!font || font.vertical) return;
    const toPage = Util.transform(state.page as number[], state.text as number[]);
    const [a = 1, b = 0, c = 0, d = 1, e = 0, f = 0] = toPage;
    const unit = size * (font.fontMatrix?.[0] ?? USUAL_UNIT) * stretch;
    let { x } = state;
    for (const glyph of shown) {
      if (typeof glyph === 'number') x -= (glyph * size * stretch) / 1000;
      if (!glyph || typeof glyph === 'number') continue;
      const advance = glyph.width * unit;
      const place = { x: a * x + c * (y + rise) + e, y: b * x + d * (y + rise) + f };
      glyphs.push({ str: glyph.unicode, ...place, width: Math.abs(advance) * Math.hypot(a, b), font: fontName });
      x += advance + (letterSpacing + (glyph.isSpace ? wordSpacing : 0)) * stretch;
    }
    set({ x });
  };
  const operations: Record<number, (...args: never[]) => void> = {
    [OPS.save]: () => saved.push(state),
    [OPS.restore]: () => set(saved.pop() ?? {}),
    [OPS.transform]: (...matrix: number[]) => set({ page: Util.transform(state.page as number[], matrix) }),
    [OPS.paintFormXObjectBegin]: (matrix: number[] | null) => {
      saved.push(state);
      if (matrix) set({ page: Util.transform(state.page as number[], matrix) });
    },
    [OPS.paintFormXObjectEnd]: () => set(saved.pop() ?? {}),
    [OPS.beginText]: () => set({ text: IDENTITY, line: start.line, ...start.line }),
    [OPS.setFont]: (name: string, size: number) => set({ size, fontName: name, font: fonts.get(name) ?? null }),
    [OPS.setCharSpacing]: (letterSpacing: number) => set({ letterSpacing }),
    [OPS.setWordSpacing]: (wordSpacing: number) => set({ wordSpacing }),
    [OPS.setHScale]: (percent: number) => set({ stretch: percent / 100 }),
    [OPS.setTextRise]: (rise: number) => set({ rise }),
    [OPS.setLeading]: (leading: number) => set({ leading }),
    [OPS.setTextMatrix]: (text: Matrix) => set({ text, line: start.line, ...start.line }),
    [OPS.moveText]: moveLine,
    [OPS.setLeadingMoveText]: (x: number, y: number) => {
      set({ leading: -y });
      moveLine(x, y);
    },
    [OPS.nextLine]: () => moveLine(0, -state.leading),
    [OPS.showText]: show,
    [OPS.beginMarkedContent]: () => marks.push({ text: texts[marked++], from: glyphs.length }),
    [OPS.beginMarkedContentProps]: (tag: string) =>
      marks.push({ text: tag === 'OC' ? null : texts[marked++], from: glyphs.length }),
    [OPS.endMarkedContent]: () => {
      const { text, from } = marks.pop() ?? {};
      if (text) glyphs.push(...readAs(text, glyphs.splice(from!)));
    },
  };
  fnArray.forEach((operation, at) => {
    operations[operation]?.(...((argsArray[at] ?? []) as never[]));
  });
  return glyphs;
}
