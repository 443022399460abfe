import { tx } from '@lumivane/core/i18n';
import type { KeyboardEvent, PointerEvent } from 'react';
import { type Preference, preference } from '../preferences/index.ts';
import { followDrag } from './follow-drag.ts';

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
  const outwards = side === 'right' ? 1 : -1;
  const set = (value: number) => width.set(Math.round(Math.min(max, Math.max(min, value))));

  const onPointerDown = (press: PointerEvent<HTMLElement>) => {
    if (press.button !== 0) return;
    press.preventDefault();
    const element = press.currentTarget;
    const { dataset: page } = document.documentElement;
    page.resizing = '';
    element.dataset.dragging = '';
    const done = () => {
      delete page.resizing;
      delete element.dataset.dragging;
    };
    followDrag(press, {
      element,
      move: ({ clientX }) => set(now + (clientX - press.clientX) * outwards),
      done,
      cancel() {
        done();
        width.set(now);
      },
    });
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
      onPointerDown={onPointerDown}
      onDoubleClick={() => width.set(initial)}
      onKeyDown={onKeyDown}
    />
  );
}
