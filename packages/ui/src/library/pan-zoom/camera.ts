import { reduceMotion } from '../../kit/appearance/index.ts';

export interface Point {
  x: number;
  y: number;
}

export interface Box extends Point {
  w: number;
  h: number;
}

/** A canvas's translation in screen pixels, and its scale. */
export interface Viewport extends Point {
  zoom: number;
}

/** Small enough to see a map of thousands of cards as a whole. */
export const MIN_ZOOM = 0.005;
const MAX_ZOOM = 2.5;
const GLIDE = 260;
const REST = 160;

const clampZoom = (zoom: number, most = MAX_ZOOM): number => Math.min(most, Math.max(MIN_ZOOM, zoom));

/** The part of the canvas that a view of this size on the screen shows. */
export const sightIn = ({ x, y, zoom }: Viewport, { w, h }: { w: number; h: number }): Box => ({
  x: -x / zoom,
  y: -y / zoom,
  w: w / zoom,
  h: h / zoom,
});

/** Looks at a canvas that lies in `stage`: moves and scales the element `world` without redrawing what is on it. */
export class Camera {
  view: Viewport = { x: 0, y: 0, zoom: 1 };
  readonly stage: HTMLElement;
  private readonly world: HTMLElement;
  private readonly listeners = new Set<(view: Viewport) => void>();
  private readonly maxZoom: number;
  private gliding = 0;
  private from: Viewport = { ...this.view };
  private target: Viewport = { ...this.view };
  private resting: ReturnType<typeof setTimeout> | undefined;

  constructor(stage: HTMLElement, world: HTMLElement, maxZoom = MAX_ZOOM) {
    this.maxZoom = maxZoom;
    this.stage = stage;
    this.world = world;
  }

  /** Calls back after every movement; gives the function that ends it. */
  listen(listener: (view: Viewport) => void): () => void {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  }

  /** Whether it moved a moment ago. */
  get moving(): boolean {
    return this.resting !== undefined;
  }

  get size(): { w: number; h: number } {
    return { w: this.stage.clientWidth, h: this.stage.clientHeight };
  }

  /** The part of the canvas that is in view. */
  get sight(): Box {
    return sightIn(this.view, this.size);
  }

  /** The part that will be in view when a movement under way has come to its end. */
  get destination(): Box {
    return sightIn(this.target, this.size);
  }

  set(view: Viewport): void {
    cancelAnimationFrame(this.gliding);
    this.target = { ...view };
    this.apply(view);
  }

  moveBy(x: number, y: number): void {
    this.set({ ...this.view, x: this.view.x + x, y: this.view.y + y });
  }

  /** Follows the canvas when everything on it has moved; a movement under way goes on. */
  shift(x: number, y: number): void {
    for (const view of [this.from, this.target]) {
      view.x += x;
      view.y += y;
    }
    this.apply({ ...this.view, x: this.view.x + x, y: this.view.y + y });
  }

  /** Scales by a factor; the canvas point under the screen point stays there. */
  zoomAt({ x, y }: Point, factor: number): void {
    this.set(this.zoomed({ x, y }, this.view.zoom * factor));
  }

  /** `zoomAt` about the middle of the view, or a given point, in one smooth step. */
  glideZoom(zoom: number): void {
    const { left, top } = this.stage.getBoundingClientRect();
    const { w, h } = this.size;
    this.glideTo(this.zoomed({ x: left + w / 2, y: top + h / 2 }, zoom));
  }

  glideTo(target: Viewport): void {
    cancelAnimationFrame(this.gliding);
    this.from = { ...this.view };
    this.target = { ...target };
    const began = performance.now();
    const step = (now: number) => {
      const t = reduceMotion() ? 1 : Math.min(1, Math.max(0, (now - began) / GLIDE));
      const eased = 1 - (1 - t) ** 3;
      const { from, target: to } = this;
      // The scale changes by ratio, and the place with it, so that the way on the screen is straight.
      const zoom = from.zoom * (to.zoom / from.zoom) ** eased;
      const share = to.zoom === from.zoom ? eased : (zoom - from.zoom) / (to.zoom - from.zoom);
      const between = (a: number, b: number) => a + (b - a) * share;
      this.apply(t === 1 ? { ...to } : { x: between(from.x, to.x), y: between(from.y, to.y), zoom });
      if (t < 1) this.gliding = requestAnimationFrame(step);
    };
    step(began);
  }

  /** Where a point of the screen lies on the canvas. */
  toCanvas({ x, y }: Point): Point {
    const { left, top } = this.stage.getBoundingClientRect();
    const { x: dx, y: dy, zoom } = this.view;
    return { x: (x - left - dx) / zoom, y: (y - top - dy) / zoom };
  }

  toScreen({ x, y }: Point): Point {
    const { left, top } = this.stage.getBoundingClientRect();
    const { x: dx, y: dy, zoom } = this.view;
    return { x: x * zoom + left + dx, y: y * zoom + top + dy };
  }

  /** The view that shows a part of the canvas whole and in the middle. */
  viewOf(box: Box, most = 1, least = MIN_ZOOM, margin = 48): Viewport {
    const { w, h } = this.size;
    const fitting = Math.min((w - 2 * margin) / Math.max(1, box.w), (h - 2 * margin) / Math.max(1, box.h));
    const zoom = clampZoom(Math.min(most, Math.max(least, fitting)), this.maxZoom);
    return { x: w / 2 - (box.x + box.w / 2) * zoom, y: h / 2 - (box.y + box.h / 2) * zoom, zoom };
  }

  stop(): void {
    cancelAnimationFrame(this.gliding);
    clearTimeout(this.resting);
    this.listeners.clear();
  }

  private zoomed({ x, y }: Point, wanted: number): Viewport {
    const zoom = clampZoom(wanted, this.maxZoom);
    const at = this.toCanvas({ x, y });
    const { left, top } = this.stage.getBoundingClientRect();
    return { x: x - left - at.x * zoom, y: y - top - at.y * zoom, zoom };
  }

  private apply(view: Viewport): void {
    this.view = view;
    this.world.style.transform = `translate(${view.x}px, ${view.y}px) scale(${view.zoom})`;
    // While it moves, the canvas is a picture that the graphics card shifts; at rest it is drawn sharply again.
    this.world.classList.add('moving');
    clearTimeout(this.resting);
    this.resting = setTimeout(() => this.settle(), REST);
    for (const listener of [...this.listeners]) listener(view);
  }

  private settle(): void {
    this.resting = undefined;
    const { x, y, zoom } = this.view;
    this.world.style.transform = `translate(${Math.round(x)}px, ${Math.round(y)}px) scale(${zoom})`;
    this.world.classList.remove('moving');
  }
}
