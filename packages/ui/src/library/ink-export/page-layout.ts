import {
  clip,
  concatTransformationMatrix,
  drawObject,
  endPath,
  PDFArray,
  PDFDict,
  PDFName,
  PDFNumber,
  type PDFPage,
  type PDFRawStream,
  popGraphicsState,
  pushGraphicsState,
  rectangle,
} from '@cantoo/pdf-lib';
import { type PagePiece, pieceHeight } from '../pdf/index.ts';
import { type Matrix, withTextOf } from './cut-text.ts';

/**
 * A page as it is shown, in points. It is drawn on upright, however it is turned in the file: the origin is its top
 * left corner, and y falls below zero.
 */
export interface PageLayout {
  /** Of the source's page. */
  width: number;
  height: number;
  /** With its folds and bands. */
  total: number;
  pieces: { piece: PagePiece; top: number; height: number }[];
  /** From upright to the file's own coordinates. */
  matrix: Matrix;
}

function shownBox(page: PDFPage) {
  const [media, crop] = [page.getMediaBox(), page.getCropBox()].map(({ x, y, width, height }) => ({
    left: Math.min(x, x + width),
    bottom: Math.min(y, y + height),
    right: Math.max(x, x + width),
    top: Math.max(y, y + height),
  }));
  return {
    left: Math.max(media!.left, crop!.left),
    bottom: Math.max(media!.bottom, crop!.bottom),
    right: Math.min(media!.right, crop!.right),
    top: Math.min(media!.top, crop!.top),
  };
}

export function layOut(page: PDFPage, pieces: PagePiece[]): PageLayout {
  const { left, bottom, right, top } = shownBox(page);
  const turns = ((Math.round(page.getRotation().angle / 90) % 4) + 4) % 4;
  const matrices: Matrix[] = [
    [1, 0, 0, 1, left, top],
    [0, 1, -1, 0, left, bottom],
    [-1, 0, 0, -1, right, bottom],
    [0, -1, 1, 0, right, top],
  ];
  const [width, height] = turns % 2 ? [top - bottom, right - left] : [right - left, top - bottom];
  let total = 0;
  const placed = pieces.map((piece) => {
    const tall = pieceHeight(piece, height);
    total += tall;
    return { piece, top: total - tall, height: tall };
  });
  return { width, height, total, pieces: placed, matrix: matrices[turns]! };
}

/** The stretches of the source's page that show, each with how far down it has moved. */
export const slicesOf = ({ pieces, height: whole }: PageLayout) =>
  pieces.flatMap(({ piece, top, height }) =>
    piece.kind === 'content' ? [{ ...piece, top, height, shift: top - piece.y0 * whole }] : [],
  );

/** Draws upright, and only within a stretch of the laid-out page. */
export function within(
  page: PDFPage,
  layout: PageLayout,
  { top, height }: { top: number; height: number },
  draw: () => void,
) {
  page.pushOperators(
    pushGraphicsState(),
    concatTransformationMatrix(...layout.matrix),
    rectangle(0, -top - height, layout.width, height),
    clip(),
    endPath(),
  );
  draw();
  page.pushOperators(popGraphicsState());
}

/** Links and comments that the file brought along move with their slice; those in a fold go. */
function moveAnnotations(page: PDFPage, layout: PageLayout): void {
  const [, , c, d, e, f] = layout.matrix;
  const all = page.node.Annots();
  const slices = slicesOf(layout);
  const numbers = (list: unknown) => (list instanceof PDFArray ? list.asArray().map((one) => Number(String(one))) : []);
  for (let at = (all?.size() ?? 0) - 1; all && at >= 0; at--) {
    const annotation = all.lookup(at);
    if (!(annotation instanceof PDFDict)) continue;
    const [x0 = e, y0 = f, x1 = e, y1 = f] = numbers(annotation.lookup(PDFName.of('Rect')));
    const depth = -(c * ((x0 + x1) / 2 - e) + d * ((y0 + y1) / 2 - f));
    const slice = slices.find(({ top, height, shift }) => depth + shift >= top && depth + shift <= top + height);
    if (!slice) all.remove(at);
    for (const name of slice ? ['Rect', 'QuadPoints'] : []) {
      const list = annotation.lookup(PDFName.of(name));
      for (const [index, value] of numbers(list).entries())
        if (Number.isFinite(value))
          (list as PDFArray).set(index, PDFNumber.of(value - slice!.shift * (index % 2 ? d : c)));
    }
  }
}

/**
 * Cuts a page into its slices and moves them apart, each with only the text that it shows. It stays the same page, so
 * contents and links still lead to it.
 */
export async function cutPage(page: PDFPage, layout: PageLayout): Promise<void> {
  const [a, b, c, d, e, f] = layout.matrix;
  const whole = page.node.Contents() && (await page.doc.embedPage(page, shownBox(page), [1, 0, 0, 1, 0, 0]));
  await whole?.embed();
  const [dx, dy] = [a * layout.width - c * layout.total, b * layout.width - d * layout.total];
  page.setMediaBox(Math.min(e, e + dx), Math.min(f, f + dy), Math.abs(dx), Math.abs(dy));
  for (const name of ['CropBox', 'BleedBox', 'TrimBox', 'ArtBox'])
    page.node.set(PDFName.of(name), page.node.MediaBox());
  moveAnnotations(page, layout);
  if (!whole) return;
  page.node.set(PDFName.Contents, page.doc.context.obj([]));
  page.node.set(PDFName.Resources, page.doc.context.obj({ Font: {}, XObject: {}, ExtGState: {} }));
  const drawn = page.doc.context.lookup(whole.ref) as PDFRawStream;
  const fromFile: Matrix = [a, c, b, d, -(a * e + b * f), -(c * e + d * f)];
  for (const slice of slicesOf(layout)) {
    const [from, to] = [slice.y0, slice.y1].map((y) => y * layout.height) as [number, number];
    const shows = (top: number, bottom: number) => (bottom >= from || slice.y0 === 0) && (top < to || slice.y1 === 1);
    const name = page.node.newXObject('Page', withTextOf(drawn, fromFile, shows));
    within(page, layout, slice, () =>
      page.pushOperators(
        concatTransformationMatrix(1, 0, 0, 1, 0, -slice.shift),
        concatTransformationMatrix(...fromFile),
        drawObject(name),
      ),
    );
  }
}
