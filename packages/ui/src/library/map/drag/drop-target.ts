import type { Box, Camera, Point } from '../../pan-zoom/index.ts';
import { type Arrangement, touches, withBelow } from '../scene/arrangement.ts';

/** What a drop here would do with the dragged cards. */
export type DropTarget =
  | { mode: 'merge' | 'into'; target: string }
  | { mode: 'reorder'; parent: string; index: number; line: { x: number; y: number; w: number } };

/** One drag, prepared at its start. */
export interface DragRecord {
  node: string;
  /** Everything that is dragged together. */
  group: string[];
  /** The dragged nodes and those below them can't be dropped on. */
  banned: ReadonlySet<string>;
  /** The boxes of the dragged node's parent's children, itself among them: a move counts its index the same way. */
  sibs: Box[];
  /** The canvas element's place on the screen. */
  rect: DOMRect | null;
  /** From the pointer to the node's corner. */
  grab: Point | null;
  target: DropTarget | null;
}

export interface DragSurface {
  stage: HTMLElement;
  camera: Camera;
  arrangement: () => Arrangement | null;
  /** Id of the map's top node, which stays where it is. */
  root: () => string | undefined;
  multi: () => readonly string[];
}

type PointerPlace = { clientX: number; clientY: number } | TouchEvent | null;

const REACH = 260;
const BESIDE = 9;
const UNMEASURED = 60;

function pointerOf(event: PointerPlace): Point | null {
  if (!event) return null;
  const at = 'clientX' in event ? event : (event.touches[0] ?? event.changedTouches[0]);
  return at ? { x: at.clientX, y: at.clientY } : null;
}

/** Tells where dragged cards are and where they would land. */
export function dropFinder({ stage, camera, arrangement, root, multi }: DragSurface) {
  let record: DragRecord | null = null;

  const begin = (node: string, on: Arrangement): DragRecord => {
    const chosen = multi();
    const group = chosen.includes(node) ? chosen.filter((id) => id !== root() && on.byId.has(id)) : [node];
    const parent = on.byId.get(node)?.parent;
    const sibs = typeof parent === 'string' ? (on.childrenOf.get(parent) ?? []) : [];
    return {
      node,
      group,
      banned: new Set(group.flatMap((id) => withBelow(on, id))),
      sibs: sibs.map((id) => on.byId.get(id)!.box),
      rect: stage.getBoundingClientRect(),
      grab: null,
      target: null,
    };
  };

  const toCanvas = (at: Point, { rect }: DragRecord): Point => {
    if (!rect) return camera.toCanvas(at);
    const { x, y, zoom } = camera.view;
    return { x: (at.x - rect.left - x) / zoom, y: (at.y - rect.top - y) / zoom };
  };

  const dragPositionAt = (event: PointerPlace, node: { id: string; box: Box }, drag: DragRecord): Point => {
    const at = pointerOf(event);
    if (!at || !drag.grab) return { x: node.box.x, y: node.box.y };
    const point = toCanvas(at, drag);
    return { x: point.x + drag.grab.x, y: point.y + drag.grab.y };
  };

  const find = (on: Arrangement, node: { id: string; box: Box }, drag: DragRecord, p: Point, at: Point) => {
    const spot = { x: p.x - 1, y: p.y - 1, w: 2, h: 2 };
    const hit = on.nodes.find(({ id, box }) => touches(box, spot) && !drag.banned.has(id));
    const parent = on.byId.get(node.id)!.parent;
    if (hit) {
      const mode = hit.id === parent && drag.group.length === 1 ? 'merge' : 'into';
      return { mode, target: hit.id } as const;
    }
    const [first] = drag.sibs;
    if (parent === null || !first || Math.abs(at.x - first.x) > REACH) return null;
    const middle = at.y + (node.box.h || UNMEASURED) / 2;
    const below = drag.sibs.findIndex(({ y, h }) => y + h / 2 >= middle);
    const index = below < 0 ? drag.sibs.length : below;
    const [before, after] = [drag.sibs[index - 1], drag.sibs[index]];
    const y =
      before && after
        ? (before.y + before.h + after.y) / 2
        : before
          ? before.y + before.h + BESIDE
          : (after as Box).y - BESIDE;
    const line = { x: first.x, y, w: Math.max(...drag.sibs.map(({ w }) => w)) };
    return { mode: 'reorder', parent, index, line } as const;
  };

  /** What a drop would do now. Call it when the drag starts, and with `moving` on every move. */
  const dropTargetAt = (event: PointerPlace, node: { id: string; box: Box }, moving: boolean): DropTarget | null => {
    const on = arrangement();
    if (!on?.byId.has(node.id) || node.id === root()) return null;
    if (record?.node !== node.id || !moving) record = begin(node.id, on);
    const pointer = pointerOf(event);
    if (!pointer) return record.target;
    const p = toCanvas(pointer, record);
    if (!moving) record.grab = { x: node.box.x - p.x, y: node.box.y - p.y };
    const at = moving ? dragPositionAt(event, node, record) : { x: node.box.x, y: node.box.y };
    record.target = find(on, node, record, p, at);
    return record.target;
  };

  return { dropTargetAt, dragPositionAt, record: () => record };
}

export type DropFinder = ReturnType<typeof dropFinder>;
