/*
 * Draws pages of an open PDF, or a rectangle of one, into picture bytes, and joins several such
 * pictures into one. Each function draws on canvases of its own, and the one that holds the result
 * goes through `encode`, which empties it, so nothing may draw on or read from that canvas
 * afterwards. Regions and stitched crops come out as PNG, whole pages as JPEG.
 */
import type { PageRect } from '@lumivane/core/formats';
import type { PdfDocument } from './open.ts';

async function encode(canvas: HTMLCanvasElement, type: string, quality?: number): Promise<Blob> {
  const blob = await new Promise<Blob | null>((done) => canvas.toBlob(done, type, quality));
  // A canvas of no size gives up its pixels at once instead of when it is collected. This comes
  // before the check so that a failed encoding frees them too.
  canvas.width = 0;
  canvas.height = 0;
  if (!blob) throw new Error(`no ${type} of this size`);
  return blob;
}

const png = async (canvas: HTMLCanvasElement): Promise<Uint8Array> =>
  new Uint8Array(await (await encode(canvas, 'image/png')).arrayBuffer());

function newCanvas(width: number, height: number): HTMLCanvasElement {
  const canvas = document.createElement('canvas');
  canvas.width = width;
  canvas.height = height;
  return canvas;
}

/** A rectangle of a page as a PNG. Only that rectangle is drawn. */
export async function renderPageRegion(
  opened: PdfDocument,
  number: number,
  [x, y, w, h]: PageRect,
  scale = 3,
): Promise<Uint8Array> {
  const page = await opened.getPage(number);
  const viewport = page.getViewport({ scale });
  const [width, height] = [Math.ceil(viewport.width), Math.ceil(viewport.height)];
  // The rectangle is in shares of the page, so w = 0.5 of a page 1001 pixels wide is 500.5, which
  // becomes 501 whole pixels. A tiny rectangle still gets one pixel, since a canvas without a side
  // cannot be encoded.
  const canvas = newCanvas(Math.max(1, Math.round(w * width)), Math.max(1, Math.round(h * height)));
  // Makes up for the rounding: 501 / 500.5 stretches the drawing by a thousandth, so the region
  // fills its canvas to the edge. The `|| 1` avoids a division by zero for an empty rectangle.
  const [zoomX, zoomY] = [canvas.width / (w * width || 1), canvas.height / (h * height || 1)];
  // Moves the region's corner to the canvas's origin; the offset is stretched as well, because it
  // is applied after the zoom.
  const transform = [zoomX, 0, 0, zoomY, -x * width * zoomX, -y * height * zoomY];
  await page.render({ canvas, viewport, transform }).promise;
  return png(canvas);
}

/** A whole page as a JPEG of the given width in pixels. */
export async function pageJpegBlob(opened: PdfDocument, number: number, width = 1100, quality = 0.82): Promise<Blob> {
  const page = await opened.getPage(number);
  // A page 550 units wide at scale 1 gets scale 2 for a width of 1100.
  const viewport = page.getViewport({ scale: width / page.getViewport({ scale: 1 }).width });
  const canvas = newCanvas(Math.ceil(viewport.width), Math.ceil(viewport.height));
  await page.render({ canvas, viewport }).promise;
  return encode(canvas, 'image/jpeg', quality);
}

const BLANK = 235;

/**
 * Alpha is not looked at, so a fully transparent pixel, which reads as 0, 0, 0, counts as ink.
 */
function isBlankRow({ data, width }: ImageData, row: number): boolean {
  for (let at = row * width * 4, end = at + width * 4; at < end; at += 4)
    if (data[at]! < BLANK || data[at + 1]! < BLANK || data[at + 2]! < BLANK) return false;
  return true;
}

/** The rows of a picture that are not blank margin; at least one. */
function inkedRows(pixels: ImageData): { top: number; bottom: number } {
  let top = 0;
  // Stops at the last row, so a blank picture of 10 rows gives top 9 and bottom 10, never an empty
  // range.
  while (top < pixels.height - 1 && isBlankRow(pixels, top)) top++;
  let bottom = pixels.height;
  while (bottom > top + 1 && isBlankRow(pixels, bottom - 1)) bottom--;
  return { top, bottom };
}

/** Puts crops below one another, without the white rows where they meet. */
export async function stitchCrops(crops: Uint8Array[], gap = 24): Promise<Uint8Array> {
  const pictures = await Promise.all(crops.map((crop) => createImageBitmap(new Blob([crop as BlobPart]))));
  const pieces = pictures.map((picture, index) => {
    const canvas = newCanvas(picture.width, picture.height);
    const context = canvas.getContext('2d', { willReadFrequently: true })!;
    context.drawImage(picture, 0, 0);
    picture.close();
    const { top, bottom } = inkedRows(context.getImageData(0, 0, canvas.width, canvas.height));
    // Only edges that meet another crop are trimmed; the first keeps its top margin and the last
    // its bottom one.
    const from = index === 0 ? 0 : top;
    return { canvas, from, height: (index === pictures.length - 1 ? canvas.height : bottom) - from };
  });
  // Starting at -gap leaves one gap fewer than pieces: heights 100 and 50 with a gap of 24 make
  // 174.
  const height = pieces.reduce((sum, piece) => sum + piece.height + gap, -gap);
  const result = newCanvas(Math.max(...pieces.map(({ canvas }) => canvas.width)), height);
  const context = result.getContext('2d')!;
  context.fillStyle = '#fff';
  context.fillRect(0, 0, result.width, result.height);
  let y = 0;
  for (const { canvas, from, height } of pieces) {
    context.drawImage(canvas, 0, from, canvas.width, height, 0, y, canvas.width, height);
    y += height + gap;
    canvas.width = 0;
  }
  return png(result);
}
