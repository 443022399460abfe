import type { SourceEntry } from '@lumivane/core/library';
import { create } from 'zustand';

export interface DropTarget {
  /** The dragged source. */
  path: string;
  /** The row under the pointer, if any. */
  over: string | null;
  /** Whether the pointer is in the row's upper half. */
  before: boolean;
  /** The folder to drop into; '' is the top level. */
  into: string;
}

/** Where the dragged source would go; null where there is nothing to drop it onto. */
export const useDropTarget = create<{ target: DropTarget | null }>()(() => ({ target: null }));

export function setDropTarget(target: DropTarget | null): void {
  const { target: now } = useDropTarget.getState();
  const same = target?.over === now?.over && target?.before === now?.before && target?.into === now?.into;
  if (!same || (target === null) !== (now === null)) useDropTarget.setState({ target });
}

/** The one source that is being dragged. */
export const drag: {
  source: SourceEntry | null;
  x: number;
  y: number;
  ghost: HTMLElement | null;
  frame: number;
} = { source: null, x: 0, y: 0, ghost: null, frame: 0 };
