import { reduceMotion } from '../../../kit/appearance/index.ts';
import type { Box, Camera, Point } from '../../pan-zoom/index.ts';
import { type Arrangement, type PlacedNode, touches } from './arrangement.ts';
import { Drawing, linePath } from './lines.ts';

/** How much of the cards can be read at the present scale: all of them, their names, or only where they stand. */
export type Detail = 'cards' | 'names' | 'blocks';

/** What is drawn: the part of the canvas around the view. */
export interface Sight {
  box: Box;
  detail: Detail;
}

const GLIDE = 220;
const NOWHERE: Point = { x: 0, y: 0 };

/**
 * Puts the cards' elements and the lines between them in their places, outside of React: a card that moves is not
 * rendered again.
 */
export class MapScene {
  arrangement: Arrangement | null = null;
  private sight: Sight | null = null;
  private colorOf: (node: PlacedNode) => string | undefined = () => undefined;
  private readonly elements = new Map<string, HTMLElement>();
  private readonly placed = new WeakMap<HTMLElement, string>();
  private readonly still: Drawing;
  private readonly moving: Drawing;
  private readonly movingLayer: SVGElement;
  private readonly camera: Camera;
  /** How far cards are from where they belong while they glide there, and the part of the way that is left. */
  private offsets = new Map<string, Point>();
  private left = 0;
  private gliding = 0;
  /** Cards in the user's hand, with those below them that stay behind or come along. */
  private held: { ids: ReadonlySet<string>; below: ReadonlySet<string>; along: boolean; by: Point } | null = null;

  constructor(camera: Camera, still: SVGElement, moving: SVGElement) {
    this.camera = camera;
    this.still = new Drawing(still);
    this.moving = new Drawing(moving);
    this.movingLayer = moving;
  }

  attach(id: string, element: HTMLElement | null): void {
    if (element) this.elements.set(id, element);
    else this.elements.delete(id);
  }

  element(id: string): HTMLElement | undefined {
    return this.elements.get(id);
  }

  /**
   * Shows an arrangement. The node `anchor` keeps its place on the screen, the other cards glide to theirs when
   * `glide` is set.
   */
  show(
    arrangement: Arrangement,
    sight: Sight,
    colorOf: (node: PlacedNode) => string | undefined,
    { anchor, glide }: { anchor?: string; glide?: boolean } = {},
  ): void {
    const before = this.arrangement;
    const same = before === arrangement && this.sight === sight && sight.detail !== 'blocks';
    this.colorOf = colorOf;
    this.sight = sight;
    this.arrangement = arrangement;
    if (before && before !== arrangement) this.moveOn(before, arrangement, anchor, glide === true && !reduceMotion());
    this.place();
    if (!same) this.drawLines();
  }

  /** Takes cards in hand. Those below them stay behind, faded, or come along. */
  hold(ids: ReadonlySet<string>, below: ReadonlySet<string>, along: boolean): void {
    this.held = { ids, below, along, by: NOWHERE };
    for (const id of ids) this.elements.get(id)?.classList.add('held');
    for (const id of below) this.elements.get(id)?.classList.add(along ? 'held' : 'left');
    this.drawLines();
  }

  /** Whether a card is in the user's hand, and so perhaps far from its place. */
  isHeld(id: string): boolean {
    return this.held !== null && (this.held.ids.has(id) || (this.held.along && this.held.below.has(id)));
  }

  carry(by: Point): void {
    if (!this.held) return;
    this.held.by = by;
    for (const id of this.held.ids) this.placeOne(id);
    if (!this.held.along) return;
    for (const id of this.held.below) this.placeOne(id);
    this.movingLayer.style.transform = `translate(${by.x}px, ${by.y}px)`;
  }

  /** Lets go; the cards glide from where they were dropped to where they belong. */
  drop(): void {
    const { held } = this;
    if (!held) return;
    this.held = null;
    this.movingLayer.style.transform = '';
    for (const id of [...held.ids, ...held.below]) this.elements.get(id)?.classList.remove('held', 'left');
    const came = held.along ? [...held.ids, ...held.below] : [...held.ids];
    for (const id of came) {
      const offset = this.offsets.get(id) ?? NOWHERE;
      const share = this.left || 1;
      this.offsets.set(id, { x: offset.x + held.by.x / share, y: offset.y + held.by.y / share });
    }
    if (reduceMotion()) this.offsets.clear();
    else if (this.left === 0) this.startGlide();
    this.place();
    this.drawLines();
  }

  stop(): void {
    cancelAnimationFrame(this.gliding);
  }

  /** Where a card is at this moment. */
  boxNow(node: PlacedNode): Box {
    const offset = this.left > 0 ? this.offsets.get(node.id) : undefined;
    const { x, y, w, h } = node.box;
    return offset ? { x: x + offset.x * this.left, y: y + offset.y * this.left, w, h } : node.box;
  }

  private moveOn(before: Arrangement, after: Arrangement, anchor: string | undefined, glide: boolean): void {
    const [from, to] = [before, after].map(({ byId }) => (anchor === undefined ? undefined : byId.get(anchor)?.box));
    const shift = from && to ? { x: to.x - from.x, y: to.y - from.y } : NOWHERE;
    const { zoom } = this.camera.view;
    if (shift.x !== 0 || shift.y !== 0) this.camera.shift(-shift.x * zoom, -shift.y * zoom);
    const offsets = new Map<string, Point>();
    for (const id of glide || this.left > 0 ? this.elements.keys() : []) {
      const [old, now] = [before.byId.get(id), after.byId.get(id)];
      if (!old || !now) continue;
      const was = this.boxNow(old);
      const offset = { x: was.x + shift.x - now.box.x, y: was.y + shift.y - now.box.y };
      if (Math.abs(offset.x) > 0.5 || Math.abs(offset.y) > 0.5) offsets.set(id, offset);
    }
    this.offsets = offsets;
    cancelAnimationFrame(this.gliding);
    this.left = 0;
    if (offsets.size > 0) this.startGlide();
  }

  private startGlide(): void {
    const began = performance.now();
    this.left = 1;
    const step = (now: number) => {
      const t = Math.min(1, Math.max(0, (now - began) / GLIDE));
      this.left = (1 - t) ** 3;
      if (t === 1) this.offsets.clear();
      else this.gliding = requestAnimationFrame(step);
      this.place();
      this.drawLines();
    };
    this.gliding = requestAnimationFrame(step);
  }

  private place(): void {
    for (const id of this.elements.keys()) this.placeOne(id);
  }

  private placeOne(id: string): void {
    const element = this.elements.get(id);
    const node = this.arrangement?.byId.get(id);
    if (!element || !node) return;
    let { x, y } = this.boxNow(node);
    if (this.held && this.isHeld(id)) {
      x += this.held.by.x;
      y += this.held.by.y;
    }
    const place = `translate(${Math.round(x * 2) / 2}px, ${Math.round(y * 2) / 2}px)`;
    if (this.placed.get(element) === place) return;
    this.placed.set(element, place);
    element.style.transform = place;
  }

  private drawLines(): void {
    const { arrangement, sight, held } = this;
    if (!arrangement || !sight) return;
    const still = new Map<string, string[]>();
    const moving = new Map<string, string[]>();
    const add = (drawing: Map<string, string[]>, kind: string, piece: string) => {
      const pieces = drawing.get(kind);
      if (pieces) pieces.push(piece);
      else drawing.set(kind, [piece]);
    };
    for (const node of arrangement.nodes) {
      const box = this.boxNow(node);
      if (sight.detail === 'blocks' && touches(box, sight.box) && !held?.ids.has(node.id))
        add(still, `block/${this.colorOf(node) ?? ''}`, `M${box.x} ${box.y}h${box.w}v${box.h}h${-box.w}z`);
      const parent = node.parent === null ? undefined : arrangement.byId.get(node.parent);
      if (!parent || held?.ids.has(node.id)) continue;
      const from = this.boxNow(parent);
      if (!lineInSight(from, box, sight.box)) continue;
      const hidden = held?.below.has(node.id);
      if (hidden && !held?.along) continue;
      add(hidden ? moving : still, parent.parent === null ? 'line first' : 'line', linePath(from, box));
    }
    this.still.draw(still);
    this.moving.draw(moving);
  }
}

function lineInSight(from: Box, to: Box, sight: Box): boolean {
  const [top, bottom] = [
    Math.min(from.y + from.h / 2, to.y + to.h / 2),
    Math.max(from.y + from.h / 2, to.y + to.h / 2),
  ];
  const [left, right] = [Math.min(from.x + from.w, to.x), Math.max(from.x + from.w, to.x)];
  return left < sight.x + sight.w && right > sight.x && top < sight.y + sight.h && bottom > sight.y;
}
