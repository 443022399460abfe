import type { CanvasPainter } from '../canvas/index.ts';
import type { NoteColumns } from './columns.ts';

/** Pixels of a screen. Memory for more takes longer than the notes. */
const LARGEST = 2 ** 20;

interface Picture {
  canvas: HTMLCanvasElement;
  look: readonly unknown[];
  isDrawn: boolean;
}

const pictures = new WeakMap<object, Picture>();

/**
 * Hundreds of notes that move together take long to draw in every frame, and one picture of them does not. It is kept for as
 * long as `owner`. While its look changes from frame to frame, as when the view scrolls to the side, there is none.
 */
export function movingPicture(
  owner: object,
  look: readonly unknown[],
  { density }: CanvasPainter,
  { width, height }: { width: number; height: number },
  draw: (context: CanvasRenderingContext2D) => void,
): HTMLCanvasElement | null {
  if (width * height * density ** 2 > LARGEST) return null;
  const known = pictures.get(owner);
  const picture = known ?? { canvas: document.createElement('canvas'), look, isDrawn: false };
  pictures.set(owner, picture);
  if (picture.look.some((part, at) => part !== look[at])) {
    picture.look = look;
    picture.isDrawn = false;
    return null;
  }
  if (picture.isDrawn) return picture.canvas;
  const { canvas } = picture;
  canvas.width = Math.ceil(width * density);
  canvas.height = Math.ceil(height * density);
  const context = canvas.getContext('2d');
  if (!context) return null;
  context.scale(density, density);
  draw(context);
  picture.isDrawn = true;
  return canvas;
}

/** Notes are filled at whole pixels, half a pixel below the top of their row; `top` is that of the picture's highest row. */
export function drawPicture({ context, density }: CanvasPainter, picture: HTMLCanvasElement, x: number, top: number) {
  context.drawImage(picture, x, Math.round(top + 0.5) - 1, picture.width / density, picture.height / density);
}

/** The pitches that notes take, and where the last of them ends. */
export function extentOf(
  { pitch, tick, dur }: NoteColumns,
  notes: readonly number[] | { first: number; end: number },
): { highest: number; lowest: number; last: number } {
  const found = { highest: -1, lowest: 127, last: 0 };
  const add = (i: number) => {
    found.highest = Math.max(found.highest, pitch[i]);
    found.lowest = Math.min(found.lowest, pitch[i]);
    found.last = Math.max(found.last, tick[i] + dur[i]);
  };
  if ('first' in notes) for (let i = notes.first; i < notes.end; i++) add(i);
  else for (const i of notes) add(i);
  return found;
}
