import { create } from 'zustand';
import { gestures } from '../../places/index.ts';
import { DRAG_START, useArrangeView } from '../../state/index.ts';

/** Where a dragged mark would go. */
export interface Proposal {
  a: number;
  b: number;
  ok: boolean;
  run: () => unknown;
}

export interface DragHandle {
  /** For a way in ticks; nothing when the mark stays as it is. */
  resolve(ticks: number): Proposal | null;
  click(): void;
}

/** The preview of a running drag, by the mark's key. */
export const useRulerDrag = create<{ preview: { key: string; a: number; b: number; ok: boolean } | null }>()(() => ({
  preview: null,
}));

let cancel: (() => void) | null = null;
export const isRulerDragging = (): boolean => cancel !== null;
gestures.add({ id: 'ruler', running: isRulerDragging, cancel: () => cancel?.() });

/** Drags a mark, or clicks it when the pointer stays. */
export function dragRulerItem(event: PointerEvent, key: string, { resolve, click }: DragHandle): void {
  if (event.button !== 0) return;
  event.stopPropagation();
  const element = event.target as Element;
  const listening = new AbortController();
  const { signal } = listening;
  let proposal: Proposal | null = null;
  let started = false;
  const end = () => {
    listening.abort();
    cancel = null;
    useRulerDrag.setState({ preview: null });
  };
  element.setPointerCapture(event.pointerId);
  const onMove = (at: Event) => {
    const way = (at as PointerEvent).clientX - event.clientX;
    if (!started && Math.abs(way) < DRAG_START) return;
    started = true;
    cancel = end;
    proposal = resolve(way / useArrangeView.getState().pxPerTick);
    useRulerDrag.setState({ preview: proposal && { key, a: proposal.a, b: proposal.b, ok: proposal.ok } });
  };
  element.addEventListener('pointermove', onMove, { signal });
  element.addEventListener(
    'pointerup',
    () => {
      end();
      if (!started) click();
      else if (proposal?.ok) proposal.run();
    },
    { signal },
  );
  element.addEventListener('pointercancel', end, { signal });
}
