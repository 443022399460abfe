import { tx } from '@lumivane/core/i18n';
import { type PointerEvent, type RefObject, useRef } from 'react';
import { resizeNode } from '../edits.ts';

const LEAST_W = 120;
const LEAST_H = 40;
const THRESHOLD = 3;

interface CardGripProps {
  map: string;
  id: string;
  box: RefObject<HTMLDivElement | null>;
}

interface Hold {
  x: number;
  y: number;
  w: number;
  h: number;
  scale: number;
  tall: boolean;
  wide: boolean;
  /** Puts the card's size back. */
  undo: () => void;
}

/** The corner by which one card gets a size of its own; a double click gives it the set's again. */
export function CardGrip({ map, id, box }: CardGripProps) {
  const hold = useRef<Hold | null>(null);

  const sizeAt = ({ clientX, clientY }: PointerEvent) => {
    const from = hold.current!;
    const [dx, dy] = [(clientX - from.x) / from.scale, (clientY - from.y) / from.scale];
    from.wide ||= Math.abs(dx) > THRESHOLD;
    from.tall ||= Math.abs(dy) > THRESHOLD;
    return {
      ...(from.wide && { w: Math.round(Math.max(LEAST_W, from.w + dx)) }),
      ...(from.tall && { h: Math.round(Math.max(LEAST_H, from.h + dy)) }),
    };
  };
  const onPointerDown = (event: PointerEvent<HTMLElement>) => {
    event.stopPropagation();
    if (event.button !== 0 || !box.current) return;
    event.currentTarget.setPointerCapture(event.pointerId);
    const { offsetWidth: w, offsetHeight: h } = box.current;
    const scale = box.current.getBoundingClientRect().width / w;
    const [outer, inner] = [(box.current.parentElement as HTMLElement).style, box.current.style];
    const { width } = outer;
    const { height } = inner;
    const undo = () => {
      outer.width = width;
      inner.height = height;
    };
    hold.current = { x: event.clientX, y: event.clientY, w, h, scale, tall: false, wide: false, undo };
  };
  const onPointerMove = (event: PointerEvent) => {
    if (!hold.current || !box.current) return;
    const { w, h } = sizeAt(event);
    if (w !== undefined) (box.current.parentElement as HTMLElement).style.width = `${w}px`;
    if (h !== undefined) box.current.style.height = `${h}px`;
  };
  const onPointerUp = (event: PointerEvent) => {
    if (!hold.current) return;
    const size = sizeAt(event);
    hold.current = null;
    if (size.w !== undefined || size.h !== undefined) void resizeNode(map, id, size);
  };
  const onPointerCancel = () => {
    hold.current?.undo();
    hold.current = null;
  };
  return (
    // biome-ignore lint/a11y: sizes are a matter of the pointer
    <span
      className="grip nodrag nopan"
      title={tx('拖动调整大小，双击恢复')}
      onPointerDown={onPointerDown}
      onPointerMove={onPointerMove}
      onPointerUp={onPointerUp}
      onPointerCancel={onPointerCancel}
      onClick={(event) => event.stopPropagation()}
      onDoubleClick={(event) => {
        event.stopPropagation();
        void resizeNode(map, id, null);
      }}
    />
  );
}
