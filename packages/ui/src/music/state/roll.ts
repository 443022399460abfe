/** What other features ask of the piano roll that shows. */
export interface Roll {
  readonly trackId: string;
  canEdit(): boolean;
  /** The selected notes in the order of their start. */
  selected(): readonly string[];
  select(ids: readonly string[]): void;
  /** Where the last of the selected notes ends; none without a selection. */
  selectionEnd(): number | null;
  /** Where its notes lie in the window. */
  box(): DOMRect;
  /** Tells whether anything moved. */
  scrollBy(dx: number, dy: number): boolean;
  /** The length of a step on its grid. */
  stepTicks(tick: number): number;
}

let shown: Roll | null = null;

export const currentRoll = (): Roll | null => shown;

/** Gives the function that takes it away again. */
export function showRoll(roll: Roll): () => void {
  shown = roll;
  return () => {
    if (shown === roll) shown = null;
  };
}
