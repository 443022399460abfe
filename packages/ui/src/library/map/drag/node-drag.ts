/*
 * Moves cards with the pointer, from press to drop. A press only notes the node; once the pointer
 * has gone far enough, the finder prepares its record, the scene takes hold of the cards and a
 * frame loop starts that pans near the edges. Each paint asks the finder for target and place,
 * then passes them to the scene and the marks. On release the target goes to `onDrop`, and new
 * presses are refused until its promise settles.
 */
import { swallowNextClick } from '../../../kit/controls/index.ts';
import type { Camera, Point, Viewport } from '../../pan-zoom/index.ts';
import type { PlacedNode } from '../scene/arrangement.ts';
import { withBelow } from '../scene/arrangement.ts';
import type { MapScene } from '../scene/scene.ts';
import type { DropMarks } from './drop-marks.ts';
import type { DragRecord, DropFinder, DropTarget } from './drop-target.ts';

const THRESHOLD = 4;
const EDGE = 44;
const FASTEST = 16;

export interface NodeDragOptions {
  stage: HTMLElement;
  camera: Camera;
  scene: MapScene;
  finder: DropFinder;
  marks: DropMarks;
  /** The node that a press here may drag. */
  nodeAt: (event: PointerEvent) => PlacedNode | undefined;
  /** Carries out the drop; the cards stay in hand until it is done. */
  onDrop: (target: DropTarget | null, record: DragRecord, place: Point) => Promise<unknown>;
}

/** Drags cards over the canvas without rendering anything. Gives the functions that cancel a drag and end all this. */
export function nodeDrag({ stage, camera, scene, finder, marks, nodeAt, onDrop }: NodeDragOptions) {
  const listening = new AbortController();
  const { signal } = listening;
  let drag: { id: number; from: Point; node: PlacedNode; last: PointerEvent; moving: boolean } | null = null;
  let frame = 0;
  let dropping = false;
  // The camera view at the last paint. A different view object tells the frame loop that the
  // canvas moved under a resting pointer.
  let seen: Viewport | null = null;

  const paint = () => {
    if (!drag) return;
    seen = camera.view;
    const { node, last } = drag;
    // Comes before `record()` is read, because this call updates the record's target and may begin
    // a new record.
    const target = finder.dropTargetAt(last, node, true);
    const record = finder.record();
    if (!record) return;
    const place = finder.dragPositionAt(last, node, record);
    // The scene gets the distance from the node's original box, not a position.
    scene.carry({ x: place.x - node.box.x, y: place.y - node.box.y });
    const parent = node.parent === null ? undefined : scene.arrangement?.byId.get(node.parent);
    marks.show(target, { ...node.box, ...place }, parent);
  };

  /** Near the edges of the view the canvas moves on under the pointer. */
  const follow = () => {
    if (!drag) return;
    const { left, top, right, bottom } = finder.record()?.rect ?? stage.getBoundingClientRect();
    const { clientX, clientY } = drag.last;
    // Speed grows towards the edge: 11 px from the left gives (1 - 11 / 44) * 16 = 12, 22 px from
    // the right gives -8, and on or beyond an edge it is the full 16.
    const push = (before: number, after: number) =>
      before < EDGE
        ? (1 - Math.max(0, before) / EDGE) * FASTEST
        : after < EDGE
          ? -(1 - Math.max(0, after) / EDGE) * FASTEST
          : 0;
    const [x, y] = [push(clientX - left, right - clientX), push(clientY - top, bottom - clientY)];
    if (x !== 0 || y !== 0) camera.moveBy(x, y);
    if (camera.view !== seen) paint();
    frame = requestAnimationFrame(follow);
  };

  const letGo = (): void => {
    dropping = false;
    stage.classList.remove('dragging');
    scene.drop();
  };

  stage.addEventListener(
    'pointerdown',
    (event) => {
      // One drag at a time, with the main button only, and none while an earlier drop is still
      // being carried out.
      if (drag || dropping || event.button !== 0) return;
      const node = nodeAt(event);
      if (!node) return;
      drag = { id: event.pointerId, from: { x: event.clientX, y: event.clientY }, node, last: event, moving: false };
    },
    { signal },
  );
  stage.addEventListener(
    'pointermove',
    (event) => {
      if (drag?.id !== event.pointerId) return;
      if (!drag.moving) {
        // 3 px across and 2 down make about 3.6 and remain a press; 3 and 3 make about 4.2 and
        // start the drag.
        if (Math.hypot(event.clientX - drag.from.x, event.clientY - drag.from.y) < THRESHOLD) return;
        const { node, last } = drag;
        // `last` is still the press event here, so the grip is measured from where the pointer
        // went down, and the card doesn't lag behind by the threshold.
        finder.dropTargetAt(last, node, false);
        const record = finder.record();
        const on = scene.arrangement;
        if (!record || !on) return;
        drag.moving = true;
        stage.setPointerCapture(event.pointerId);
        stage.classList.add('dragging');
        swallowNextClick();
        const group = new Set(record.group);
        // Nodes below the group that are not dragged in their own right; the two sets never
        // overlap.
        const below = new Set(record.group.flatMap((id) => withBelow(on, id)).filter((id) => !group.has(id)));
        scene.hold(group, below, node.free && group.size === 1);
        frame = requestAnimationFrame(follow);
      }
      drag.last = event;
      paint();
    },
    { signal },
  );
  window.addEventListener(
    'pointerup',
    (event) => {
      if (drag?.id !== event.pointerId) return;
      const { node, moving } = drag;
      const record = finder.record();
      if (!moving || !record) {
        drag = null;
        return;
      }
      // A last paint brings `record.target` up to the place of release before it is handed over.
      drag.last = event;
      paint();
      const place = finder.dragPositionAt(event, node, record);
      // Cleared before the drop starts: from here on `cancel` finds no drag and leaves the cards
      // in hand until `letGo` runs, whether the drop succeeds or fails.
      drag = null;
      dropping = true;
      marks.clear();
      cancelAnimationFrame(frame);
      void onDrop(record.target, record, place).finally(letGo);
    },
    { signal, capture: true },
  );

  // A press that never became a drag has changed nothing on the screen, so forgetting it is
  // enough.
  const cancel = (): void => {
    const moving = drag?.moving;
    drag = null;
    if (!moving) return;
    cancelAnimationFrame(frame);
    marks.clear();
    letGo();
  };
  window.addEventListener('pointercancel', ({ pointerId }) => pointerId === drag?.id && cancel(), {
    signal,
    capture: true,
  });
  // `stop` removes the listeners through the signal, and this ends a drag that is still under way.
  signal.addEventListener('abort', cancel);
  return { cancel, busy: () => drag?.moving === true, stop: () => listening.abort() };
}
