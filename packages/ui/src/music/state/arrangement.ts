/** Where something dropped on the lanes or heads would land. */
export type DropTarget = { kind: 'track'; trackId: string } | { kind: 'new' };

/** What other features ask of the arrangement that shows. */
export interface Arrangement {
  /** For a place in the window; null outside of the rows and on a folder. */
  dropAt(x: number, y: number): DropTarget | null;
  /** The clip under a place in the window. */
  clipAt(x: number, y: number): string | null;
  /** Marks where a running drag would land. */
  setDropTarget(target: DropTarget | null): void;
  /** The tick under a place in the window, which may lie beside the lanes. */
  tickAtPage(x: number): number;
  /** The bar under a place in the window. */
  barAtPage(x: number): number;
  /** Scrolls a track, or a stretch of it, into view. */
  reveal(trackId: string, stretch?: { startTick: number; endTick: number }): void;
  /** Where the lanes lie in the window. */
  box(): DOMRect;
  /** Tells whether anything moved. */
  scrollBy(dx: number, dy: number): boolean;
  /** Makes the rows higher or lower around a place in the lanes. */
  zoomRows(y: number, factor: number): void;
  /** Ends the gesture under the pointer without a change. */
  cancelGesture(): boolean;
}

let shown: Arrangement | null = null;

export const currentArrangement = (): Arrangement | null => shown;

/** Gives the function that takes it away again. */
export function showArrangement(arrangement: Arrangement): () => void {
  shown = arrangement;
  return () => {
    if (shown === arrangement) shown = null;
  };
}
