import type { UndoStep } from './types.ts';

/** What somebody types in one go: its edits that follow each other are one step to undo. */
export class Passage {
  /** Where the latest of them is. */
  step: UndoStep | undefined;
}

/** Whether an edit joins the last step, as its caller decides or because it goes on with that passage. */
export type Joining = Passage | ((previous: UndoStep) => boolean);
