import { create } from 'zustand';
import { followDrag } from '../../../kit/drag/index.ts';
import { currentArrangement, DRAG_START } from '../../state/index.ts';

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

/** Drags a mark, or clicks it when the pointer stays. */
export function dragRulerItem(event: PointerEvent, key: string, { resolve, click }: DragHandle): void {
  const lanes = currentArrangement();
  if (event.button !== 0 || !lanes) return;
  const pressed = lanes.tickAtPage(event.clientX);
  let proposal: Proposal | null = null;
  const end = () => useRulerDrag.setState({ preview: null });
  followDrag(event, {
    element: event.target as Element,
    threshold: DRAG_START,
    axis: 'x',
    scroll: lanes,
    move({ clientX }) {
      proposal = resolve(lanes.tickAtPage(clientX) - pressed);
      useRulerDrag.setState({ preview: proposal && { key, a: proposal.a, b: proposal.b, ok: proposal.ok } });
    },
    done() {
      end();
      if (proposal?.ok) proposal.run();
    },
    click,
    cancel: end,
  });
}
