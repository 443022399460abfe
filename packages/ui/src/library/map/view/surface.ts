/*
 * Builds the working parts of one map canvas around a single stage element and hands them out as
 * one object. Panning, marquee, card drag and presses all listen on that stage and are kept apart
 * by shared tests: which card is under the pointer, whether it is a control, whether it is
 * selected, and whether a pinch is going on. What the user does leaves through the actions, while
 * selection and arrangement are read afresh at each event. The owner must call stop when the stage
 * goes away.
 */
import { useAppStore } from '../../../frame/app/index.ts';
import { swallowNextClick } from '../../../kit/controls/index.ts';
import { Camera, type Point, panAndZoom } from '../../pan-zoom/index.ts';
import { DropMarks } from '../drag/drop-marks.ts';
import { type DragRecord, type DropTarget, dropFinder } from '../drag/drop-target.ts';
import { marquee } from '../drag/marquee.ts';
import { nodeDrag } from '../drag/node-drag.ts';
import { CONTROLS, watchPresses } from '../presses/presses.ts';
import { nodeAtPoint } from '../scene/arrangement.ts';
import { LiveHeights } from '../scene/live-heights.ts';
import { MapScene } from '../scene/scene.ts';

export interface SurfaceElements {
  stage: HTMLDivElement;
  world: HTMLDivElement;
  lines: SVGGElement;
  moving: SVGGElement;
  dropPath: SVGPathElement;
  dropLine: HTMLDivElement;
  frame: HTMLDivElement;
}

export interface SurfaceActions {
  /**
   * A function, since the surface outlives single versions of the map.
   */
  root: () => string | undefined;
  /** A card's height is not what the layout took it for. */
  measured: () => void;
  click: (node: string) => void;
  menu: (node: string | undefined, at: Point) => void;
  drop: (target: DropTarget | null, record: DragRecord, place: Point) => Promise<unknown>;
}

export interface Surface {
  camera: Camera;
  scene: MapScene;
  heights: LiveHeights;
  /**
   * The point is in window coordinates, as pointer events give them.
   */
  nodeOf: (target: EventTarget | null, at: Point) => string | undefined;
  /** Whether the user is moving the canvas or something on it. */
  busy: () => boolean;
  /** Puts dragged cards back; false when none were dragged. */
  cancelDrag: () => boolean;
  stop: () => void;
}

/** Brings the canvas's elements to life: the camera, the drawing, and everything that fingers and pointers do. */
export function openSurface(elements: SurfaceElements, actions: SurfaceActions): Surface {
  const { stage, world } = elements;
  const camera = new Camera(stage, world);
  const scene = new MapScene(camera, elements.lines, elements.moving);
  const heights = new LiveHeights(() => actions.measured());
  // Shared by the pan handler, which sets it, and the card drag, which must not start meanwhile.
  let pinching = false;

  const nodeOf = (target: EventTarget | null, at: Point): string | undefined => {
    const card = target instanceof Element ? target.closest<HTMLElement>('[data-node]') : null;
    // Cards without an element, such as those drawn only as blocks from afar, are found by their
    // place in the layout.
    return card?.dataset.node ?? nodeAtPoint(scene.arrangement, camera.toCanvas(at))?.id;
  };
  const onControl = ({ target }: Event) => target instanceof Element && target.closest(CONTROLS) !== null;
  const placeOf = (event: PointerEvent) => ({ x: event.clientX, y: event.clientY });
  const isSelected = (id: string) => {
    const { node, multi } = useAppStore.getState();
    return node === id || multi.includes(id);
  };

  const finder = dropFinder({
    stage,
    camera,
    // Read on demand, because each new layout replaces the arrangement.
    arrangement: () => scene.arrangement,
    root: actions.root,
    multi: () => useAppStore.getState().multi,
  });
  const drag = nodeDrag({
    stage,
    camera,
    scene,
    finder,
    marks: new DropMarks(scene, elements.dropLine, elements.dropPath),
    nodeAt(event) {
      // Shift is left to the marquee and to selecting.
      if (onControl(event) || pinching || event.shiftKey) return undefined;
      const id = nodeOf(event.target, placeOf(event));
      // The top card is not dragged; pulling at it moves the canvas.
      if (id === undefined || id === actions.root()) return undefined;
      // A finger moves the canvas, unless it takes the card that was chosen before.
      if (event.pointerType === 'touch' && !isSelected(id)) return undefined;
      return scene.arrangement?.byId.get(id);
    },
    onDrop: actions.drop,
  });
  const busy = () => pinching || drag.busy();

  const stops = [
    panAndZoom(stage, camera, {
      // The counterpart of nodeAt: a press that may take a card must not pan as well. A mouse on
      // an unselected card drags it, a finger on the same card pans.
      mayPan(event) {
        // The middle button pans from anywhere, even from a card or a control.
        if (event.button === 1) return true;
        if (event.button !== 0 || event.shiftKey || onControl(event)) return false;
        const id = nodeOf(event.target, placeOf(event));
        return id === undefined || id === actions.root() || (event.pointerType === 'touch' && !isSelected(id));
      },
      onPan: swallowNextClick,
      onPinch(now) {
        pinching = now;
        // A second finger turns a drag into a pinch, so the dragged cards go back first.
        if (now) drag.cancel();
      },
    }),
    marquee(stage, elements.frame, camera, {
      // Starts only on empty canvas with Shift held, where mayPan refuses the main button.
      mayStart: (event) =>
        event.button === 0 && event.shiftKey && !onControl(event) && nodeOf(event.target, placeOf(event)) === undefined,
      arrangement: () => scene.arrangement,
      selected: () => useAppStore.getState().multi,
      onChange: (multi) => useAppStore.getState().patch({ multi }),
    }),
    watchPresses(stage, {
      nodeOf: (target) =>
        target instanceof Element ? target.closest<HTMLElement>('[data-node]')?.dataset.node : undefined,
      busy,
      onTap: actions.click,
      onLongPress: actions.menu,
    }),
    drag.stop,
  ];
  return {
    camera,
    scene,
    heights,
    nodeOf,
    // Counts a moving camera too, unlike the inner check that the presses use.
    busy: () => busy() || camera.moving,
    cancelDrag() {
      // Asked before cancelling, since the answer is about the state until now.
      const dragging = drag.busy();
      drag.cancel();
      return dragging;
    },
    stop() {
      for (const stop of stops) stop();
      scene.stop();
      heights.stop();
      camera.stop();
    },
  };
}
