import { onPixelRatioChange } from '../../kit/appearance/index.ts';
import { type Layer, musicFrames } from './frames.ts';
import { readColors } from './palette.ts';

/** More pixels than twice the page's cost frames and show nothing. */
const MAX_DENSITY = 2;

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

/**
 * Shows an empty canvas as large as what it lies in for two frames. The browser then has the memory through which it shows
 * one, which takes longer than the first picture. Gives the function that ends this.
 */
export function prepareCanvas(canvas: HTMLCanvasElement, { clientWidth, clientHeight }: Element): () => void {
  const density = canvasDensity();
  canvas.width = Math.round(clientWidth * density);
  canvas.height = Math.round(clientHeight * density);
  let remaining = 3;
  let frame = 0;
  const show = () => {
    canvas.getContext('2d')?.clearRect(0, 0, 1, 1);
    canvas.style.visibility = remaining > 0 ? 'visible' : '';
    if (remaining-- > 0) frame = requestAnimationFrame(show);
  };
  show();
  return () => {
    cancelAnimationFrame(frame);
    canvas.style.visibility = '';
  };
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
  /** Before anybody else draws on the canvas. */
  wake(): void;
  dispose(): void;
}

/** So long after its last paint a canvas rests. The next frame that paints it costs more than all until then. */
const REST_MS = 1000;

/** Covers a canvas with a picture of itself. The canvas stays there for the pointer and for screen readers. */
class StillPicture {
  readonly #canvas: HTMLCanvasElement;
  readonly #element = Object.assign(document.createElement('canvas'), { className: 'mu-still', ariaHidden: 'true' });
  readonly #shown = this.#element.getContext('bitmaprenderer');

  constructor(canvas: HTMLCanvasElement) {
    this.#canvas = canvas;
    canvas.after(this.#element);
  }

  show(picture: ImageBitmap): void {
    this.#element.width = picture.width;
    this.#element.height = picture.height;
    this.#shown?.transferFromImageBitmap(picture);
    this.#element.style.visibility = '';
    this.#canvas.style.opacity = '0';
  }

  hide(): void {
    if (this.#element.style.visibility) return;
    this.#canvas.style.opacity = '';
    this.#element.style.visibility = 'hidden';
    // Or the canvas would copy itself before it is drawn on, so that the picture stays. An empty one is made as large as this.
    this.#element.width = 1;
    this.#element.height = 1;
    this.#shown?.transferFromImageBitmap(null);
  }

  remove(): void {
    this.hide();
    this.#element.remove();
  }
}

/**
 * A canvas layer that paints in CSS pixels, at most once a frame. The browser copies each canvas that shows in every frame
 * of the page, whatever changes there. It is spared those with nothing to see, as `isBlank` says, and is given a still
 * picture of those that rest.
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
  let resting: ReturnType<typeof setTimeout> | undefined;
  let wokenAt = 0;
  let still: StillPicture | undefined;
  const hide = () => {
    canvas.style.visibility = 'hidden';
  };
  const rest = async () => {
    const remaining = wokenAt + REST_MS - performance.now();
    resting = remaining > 0 ? setTimeout(rest, remaining) : undefined;
    if (resting !== undefined || canvas.width === 0 || canvas.height === 0) return;
    if (!isUsed) return hide();
    const woken = wokenAt;
    const picture = await createImageBitmap(canvas);
    if (wokenAt !== woken) return picture.close();
    still ??= new StillPicture(canvas);
    still.show(picture);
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
      painter.wake();
      canvas.style.visibility = '';
      context.setTransform(canvas.width / painter.width, 0, 0, canvas.height / painter.height, 0, 0);
      paint(painter);
      isUsed = !isBlank();
    },
    invalidate: () => musicFrames.invalidate(painter),
    wake() {
      still?.hide();
      isUsed = true;
      wokenAt = performance.now();
      // One that is painted in every frame needs no new timer for each.
      resting ??= setTimeout(rest, REST_MS);
    },
    dispose: () => {},
  };
  const remove = musicFrames.add(painter);
  const stopFollowing = onPixelRatioChange(() => painter.resize(painter.width, painter.height));
  // Without its graphics process the browser has lost what was painted.
  canvas.addEventListener('contextrestored', painter.invalidate);
  painter.dispose = () => {
    canvas.removeEventListener('contextrestored', painter.invalidate);
    clearTimeout(resting);
    wokenAt = Number.NaN;
    still?.remove();
    stopFollowing();
    remove();
  };
  return painter;
}
