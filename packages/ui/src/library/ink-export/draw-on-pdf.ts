import { BlendMode, LineCapStyle, LineJoinStyle, type PDFPage, type RGB, rgb, setLineJoin } from '@cantoo/pdf-lib';
import type { Stroke } from '@lumivane/core/ink';
import { inkColor, isDarkPaper, MARKER_OPACITY, pathOf } from '../ink/index.ts';
import { type PageLayout, slicesOf, within } from './page-layout.ts';

const known = new Map<string, RGB>();

/** Any colour that the browser knows, as the PDF writer takes it. */
export function pdfColor(css: string): RGB {
  if (!known.has(css)) {
    const context = new OffscreenCanvas(1, 1).getContext('2d')!;
    context.fillStyle = css;
    context.fillRect(0, 0, 1, 1);
    const [red = 0, green = 0, blue = 0] = context.getImageData(0, 0, 1, 1).data;
    known.set(css, rgb(red / 255, green / 255, blue / 255));
  }
  return known.get(css)!;
}

/** `x` and `y` are the strokes' origin, `scale` is the points of one unit. */
export function drawStrokesPdf(
  page: PDFPage,
  strokes: readonly Stroke[],
  placement: { x: number; y: number; scale: number },
  onDark = false,
): void {
  page.pushOperators(setLineJoin(LineJoinStyle.Round));
  for (const stroke of strokes) {
    const path = pathOf(stroke);
    if (!path) continue;
    const color = pdfColor(inkColor(stroke.color, onDark));
    const marker = {
      borderColor: color,
      borderWidth: Number(stroke.size) || 0,
      borderOpacity: MARKER_OPACITY,
      borderLineCap: LineCapStyle.Round,
      blendMode: onDark ? BlendMode.Normal : BlendMode.Multiply,
    };
    page.drawSvgPath(path, { ...placement, ...(stroke.tool === 'marker' ? marker : { color }) });
  }
}

/** Draws the strokes over a page in its slices, and those of its bands in them. */
export function drawInkOnPdf(page: PDFPage, strokes: readonly Stroke[], layout: PageLayout): void {
  const at = (top: number) => ({ x: 0, y: -top, scale: layout.width });
  for (const slice of strokes.length > 0 ? slicesOf(layout) : [])
    within(page, layout, slice, () => drawStrokesPdf(page, strokes, at(slice.shift)));
  for (const placed of layout.pieces) {
    const { piece, top } = placed;
    if (piece.kind === 'band' && piece.bandKind !== 'text')
      within(page, layout, placed, () => drawStrokesPdf(page, piece.ink ?? [], at(top), isDarkPaper(piece.paper)));
  }
}
