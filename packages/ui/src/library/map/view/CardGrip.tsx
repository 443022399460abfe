/*
 * Lets the user drag a card's corner to a new size, showing it directly in the elements' styles
 * and saving it through resizeNode when the drag ends.
 */
import { tx } from '@lumivane/core/i18n';
import type { PointerEvent, RefObject } from 'react';
import { followDrag } from '../../../kit/drag/index.ts';
import { resizeNode } from '../edits.ts';

const LEAST_W = 120;
const LEAST_H = 40;
const THRESHOLD = 3;

interface CardGripProps {
  map: string;
  id: string;
  box: RefObject<HTMLDivElement | null>;
}

/** The corner by which one card gets a size of its own; a double click gives it the set's again. */
export function CardGrip({ map, id, box }: CardGripProps) {
  const resize = (press: PointerEvent<HTMLElement>) => {
    press.stopPropagation();
    if (press.button !== 0 || !box.current) return;
    const card = box.current;
    const { offsetWidth, offsetHeight } = card;
    // Drawn width over layout width is the zoom: 300 px drawn as 150 gives 0.5, so 40 px of
    // pointer travel make 80 px of card.
    const scale = card.getBoundingClientRect().width / offsetWidth;
    // The width is set on the outer element, the height on the box within it.
    const [outer, inner] = [(card.parentElement as HTMLElement).style, card.style];
    const { width } = outer;
    const { height } = inner;
    const size: { w?: number; h?: number } = {};
    followDrag(press, {
      element: press.currentTarget,
      move({ clientX, clientY }) {
        const [dx, dy] = [(clientX - press.clientX) / scale, (clientY - press.clientY) / scale];
        // Each side starts for itself, so a level drag leaves the height alone; once started, it
        // follows even back within the threshold.
        if (size.w !== undefined || Math.abs(dx) > THRESHOLD) size.w = Math.round(Math.max(LEAST_W, offsetWidth + dx));
        if (size.h !== undefined || Math.abs(dy) > THRESHOLD) size.h = Math.round(Math.max(LEAST_H, offsetHeight + dy));
        if (size.w !== undefined) outer.width = `${size.w}px`;
        if (size.h !== undefined) inner.height = `${size.h}px`;
      },
      done() {
        if (size.w !== undefined || size.h !== undefined) void resizeNode(map, id, size);
      },
      cancel() {
        // Nothing was saved yet, so the earlier inline styles are enough to undo the drag.
        outer.width = width;
        inner.height = height;
      },
    });
  };
  return (
    // biome-ignore lint/a11y: sizes are a matter of the pointer
    <span
      className="grip nodrag nopan"
      title={tx('拖动调整大小，双击恢复')}
      onPointerDown={resize}
      onClick={(event) => event.stopPropagation()}
      onDoubleClick={(event) => {
        event.stopPropagation();
        void resizeNode(map, id, null);
      }}
    />
  );
}
