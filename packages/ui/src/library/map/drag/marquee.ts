/*
 * Turns a pointer drag on the stage into a rectangular selection. A press that `mayStart` accepts
 * goes to `followDrag`; its moves stretch the frame from the starting point to the pointer and
 * report the ids of the touched cards through `onChange`. Frame and cards are compared in canvas
 * coordinates, so zoom needs no separate handling.
 */
import { followDrag } from '../../../kit/drag/index.ts';
import type { Box, Camera } from '../../pan-zoom/index.ts';
import { type Arrangement, touches } from '../scene/arrangement.ts';

const THRESHOLD = 4;

export interface MarqueeOptions {
  mayStart: (event: PointerEvent) => boolean;
  arrangement: () => Arrangement | null;
  /** The cards that are selected when it begins, which they are again when it is cancelled. */
  selected: () => string[];
  onChange: (nodes: string[]) => void;
}

/** Selects the cards that a frame touches, which the pointer pulls open on the canvas. Gives the function that ends it. */
export function marquee(
  stage: HTMLElement,
  frame: HTMLElement,
  camera: Camera,
  { mayStart, arrangement, selected, onChange }: MarqueeOptions,
): () => void {
  // Does nothing until a first press is accepted, so the returned function can run before any drag
  // has begun.
  let cancel = () => {};

  const follow = (press: PointerEvent) => {
    const from = camera.toCanvas({ x: press.clientX, y: press.clientY });
    const before = selected();
    let chosen = before;
    const choose = (nodes: string[]) => {
      // Most moves leave the selection as it was; comparing the joined ids keeps those from
      // calling `onChange`.
      if (nodes.join() === chosen.join()) return;
      chosen = nodes;
      onChange(nodes);
    };
    const hide = () => {
      frame.style.display = 'none';
    };
    cancel = followDrag(press, {
      element: stage,
      threshold: THRESHOLD,
      move({ clientX, clientY }) {
        const to = camera.toCanvas({ x: clientX, y: clientY });
        // The drag may go in any direction: from (30, 10) to (10, 40) gives x 10, y 10, w 20, h
        // 30.
        const box: Box = {
          x: Math.min(from.x, to.x),
          y: Math.min(from.y, to.y),
          w: Math.abs(from.x - to.x),
          h: Math.abs(from.y - to.y),
        };
        const { style } = frame;
        style.display = 'block';
        style.transform = `translate(${box.x}px, ${box.y}px)`;
        style.width = `${box.w}px`;
        style.height = `${box.h}px`;
        choose((arrangement()?.nodes ?? []).filter((node) => touches(node.box, box)).map(({ id }) => id));
      },
      done: hide,
      cancel() {
        hide();
        choose(before);
      },
    });
  };
  const onPress = (press: PointerEvent) => {
    if (!mayStart(press)) return;
    press.preventDefault();
    follow(press);
  };
  stage.addEventListener('pointerdown', onPress);
  return () => {
    stage.removeEventListener('pointerdown', onPress);
    cancel();
  };
}
