import { type Layer, musicFrames } from './frames.ts';
import { readColors } from './palette.ts';

/** More pixels than twice the page's cost frames and show nothing. */
export const MAX_DENSITY = 2;

export const canvasDensity = (): number => Math.min(MAX_DENSITY, window.devicePixelRatio || 1);

/**
 * The page's first canvas, its first text and its colours take their time, which is best spent before there is a song to
 * draw. `root` holds the colours' probes.
 */
export function warmCanvas(root: HTMLElement): void {
  const canvas = document.createElement('canvas');
  canvas.width = 8;
  canvas.height = 8;
  const context = canvas.getContext('2d');
  if (!context) return;
  context.font = `11px ${readColors(root).font}`;
  context.fillText('0', 0, 8);
}

/** Has the browser make a canvas as large as what it lies in, which takes it longer than the first picture. */
export function prepareCanvas(canvas: HTMLCanvasElement, { clientWidth, clientHeight }: Element): void {
  const density = canvasDensity();
  canvas.width = Math.round(clientWidth * density);
  canvas.height = Math.round(clientHeight * density);
  canvas.getContext('2d')?.clearRect(0, 0, 1, 1);
}

export interface CanvasPainter extends Layer {
  canvas: HTMLCanvasElement;
  context: CanvasRenderingContext2D;
  /** CSS pixels. */
  width: number;
  height: number;
  density: number;
  /** Also takes the exact device size, where a resize observer gave it. */
  resize(width: number, height: number, device?: { width: number; height: number }): void;
  invalidate(): void;
  dispose(): void;
}

/** So long an empty canvas stays in its place: the next frame with something on it would cost more than all until then. */
const LINGER_MS = 1000;

/**
 * A canvas layer that paints in CSS pixels, at most once a frame. While `isBlank` says that there is nothing to see, the
 * browser is spared the canvas: each that shows costs every frame of the page, whatever changes there.
 */
export function createPainter(
  canvas: HTMLCanvasElement,
  group: string,
  paint: (painter: CanvasPainter) => void,
  isBlank = () => false,
): CanvasPainter {
  const context = canvas.getContext('2d');
  if (!context) throw new Error('no canvas context');
  let isUsed = false;
  let leaving: ReturnType<typeof setTimeout> | undefined;
  const hide = () => {
    canvas.style.visibility = 'hidden';
  };
  if (isBlank()) hide();
  const painter: CanvasPainter = {
    group,
    canvas,
    context,
    width: 0,
    height: 0,
    density: 1,
    resize(width, height, device) {
      const density = canvasDensity();
      const size = device ?? { width: Math.round(width * density), height: Math.round(height * density) };
      if (canvas.width !== size.width) canvas.width = size.width;
      if (canvas.height !== size.height) canvas.height = size.height;
      painter.width = width;
      painter.height = height;
      painter.density = density;
      musicFrames.invalidate(painter);
    },
    paint() {
      if (canvas.width === 0 || canvas.height === 0 || (!isUsed && isBlank())) return;
      context.setTransform(canvas.width / painter.width, 0, 0, canvas.height / painter.height, 0, 0);
      paint(painter);
      isUsed = !isBlank();
      clearTimeout(leaving);
      if (isUsed) canvas.style.visibility = '';
      else leaving = setTimeout(hide, LINGER_MS);
    },
    invalidate: () => musicFrames.invalidate(painter),
    dispose: () => {},
  };
  const remove = musicFrames.add(painter);
  painter.dispose = () => {
    clearTimeout(leaving);
    remove();
  };
  return painter;
}
