import { tx } from '@lumivane/core/i18n';
import { type KeyboardEvent, type PointerEvent, useEffect, useState } from 'react';
import { type Preference, preference } from '../preferences/index.ts';

const widths = new Map<string, Preference<number>>();

/** The remembered width of a panel, in pixels. */
export function panelWidth(name: string, initial: number): Preference<number> {
  const known = widths.get(name) ?? preference(`width:${name}`, initial);
  widths.set(name, known);
  return known;
}

interface ResizableEdgeProps {
  /** Under which the width is remembered. */
  name: string;
  /** The side of the panel on which the edge lies. */
  side: 'left' | 'right';
  initial: number;
  min: number;
  max: number;
}

const KEY_STEP = 16;

/** The edge by which a panel is drawn wider or narrower. The panel takes its width from `panelWidth` of the same name. */
export function ResizableEdge({ name, side, initial, min, max }: ResizableEdgeProps) {
  const width = panelWidth(name, initial);
  const now = width.use();
  const [drag, setDrag] = useState<{ x: number; width: number } | null>(null);
  const dragging = drag !== null;
  useEffect(() => {
    if (!dragging) return;
    const { dataset } = document.documentElement;
    dataset.resizing = '';
    return () => void delete dataset.resizing;
  }, [dragging]);
  const outwards = side === 'right' ? 1 : -1;
  const set = (value: number) => width.set(Math.round(Math.min(max, Math.max(min, value))));

  const onPointerDown = (event: PointerEvent<HTMLElement>) => {
    if (event.button !== 0) return;
    event.preventDefault();
    event.currentTarget.setPointerCapture(event.pointerId);
    setDrag({ x: event.clientX, width: now });
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const step = { ArrowLeft: -KEY_STEP, ArrowRight: KEY_STEP }[event.key];
    if (step === undefined) return;
    event.preventDefault();
    set(now + step * outwards);
  };
  return (
    // biome-ignore lint/a11y/useSemanticElements: a rule can't be dragged
    <div
      className={`edge-resizer ${side}`}
      role="separator"
      aria-orientation="vertical"
      aria-label={tx('拖动调整宽度')}
      aria-valuenow={now}
      aria-valuemin={min}
      aria-valuemax={max}
      tabIndex={0}
      data-dragging={dragging ? '' : undefined}
      onPointerDown={onPointerDown}
      onPointerMove={(event) => drag && set(drag.width + (event.clientX - drag.x) * outwards)}
      onLostPointerCapture={() => setDrag(null)}
      onDoubleClick={() => width.set(initial)}
      onKeyDown={onKeyDown}
    />
  );
}
