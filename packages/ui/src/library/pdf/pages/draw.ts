import type { PdfPage } from '../document/open.ts';

/** Larger pictures of a page cost more memory than they show. */
const MOST_PIXELS = 2 ** 24;

/** Draws a page at `scale` device pixels for each document unit, or as large as a picture may be. */
async function drawPage(page: PdfPage, scale: number, canvas: HTMLCanvasElement, signal: AbortSignal): Promise<void> {
  const { width, height } = page.getViewport({ scale: 1 });
  const viewport = page.getViewport({ scale: Math.min(scale, Math.sqrt(MOST_PIXELS / (width * height))) });
  canvas.width = Math.max(1, Math.round(viewport.width));
  canvas.height = Math.max(1, Math.round(viewport.height));
  const fit = [canvas.width / viewport.width, 0, 0, canvas.height / viewport.height, 0, 0];
  const task = page.render({ canvas, viewport, transform: fit });
  const cancel = () => task.cancel();
  signal.addEventListener('abort', cancel);
  try {
    await task.promise;
  } catch (error) {
    if (!signal.aborted) throw error;
  } finally {
    signal.removeEventListener('abort', cancel);
  }
}

interface Picture {
  canvas: HTMLCanvasElement;
  drawn: Promise<void>;
}

const begun = new WeakMap<PdfPage, Picture & { scale: number; end: () => void }>();

/** Begins a page's picture while the window still makes room for it; `pictureOf` goes on with it. */
export function beginPicture(page: PdfPage, scale: number): void {
  const leaving = new AbortController();
  const picture = pictureOf(page, scale, leaving.signal);
  // The view may move on before anybody waits for it.
  picture.drawn.catch(() => {});
  begun.set(page, { ...picture, scale, end: () => leaving.abort() });
}

export function pictureOf(page: PdfPage, scale: number, signal: AbortSignal): Picture {
  const early = begun.get(page);
  begun.delete(page);
  if (early?.scale === scale) {
    signal.addEventListener('abort', early.end);
    return early;
  }
  early?.end();
  const canvas = document.createElement('canvas');
  return { canvas, drawn: drawPage(page, scale, canvas, signal) };
}

/** Gives a canvas's memory back at once. */
export function freeCanvas(canvas: HTMLCanvasElement): void {
  canvas.width = 0;
  canvas.height = 0;
}

/** Puts a drawn page into its slices, in place of what was drawn before. */
export function showDrawing(canvas: HTMLCanvasElement, sheets: HTMLElement[], slices: { y0: number; y1: number }[]) {
  const pictures = sheets.map((_, index) => {
    const { y0, y1 } = slices[index] ?? { y0: 0, y1: 1 };
    return sheets.length === 1 ? canvas : cutOut(canvas, y0, y1);
  });
  if (sheets.length > 1) freeCanvas(canvas);
  sheets.forEach((sheet, index) => {
    const picture = pictures[index]!;
    for (const old of sheet.querySelectorAll('canvas')) {
      if (old === picture) continue;
      old.remove();
      freeCanvas(old);
    }
    if (!picture.isConnected) sheet.prepend(picture);
    sheet.dataset.drawn = '';
  });
}

export function removeDrawings(page: Element): void {
  for (const sheet of page.querySelectorAll<HTMLElement>('.pdf-sheet')) {
    delete sheet.dataset.drawn;
    for (const canvas of sheet.querySelectorAll('canvas')) {
      canvas.remove();
      freeCanvas(canvas);
    }
  }
}

function cutOut(canvas: HTMLCanvasElement, y0: number, y1: number): HTMLCanvasElement {
  const slice = document.createElement('canvas');
  const from = Math.floor(y0 * canvas.height);
  slice.width = canvas.width;
  slice.height = Math.max(1, Math.ceil(y1 * canvas.height) - from);
  slice.getContext('2d')?.drawImage(canvas, 0, -from);
  slice.style.top = `${(from / canvas.height) * 100}%`;
  slice.style.height = `${(slice.height / canvas.height) * 100}%`;
  return slice;
}
