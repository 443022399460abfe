import { usePianoRoll } from '../state/index.ts';
import type { PianoRollController } from './controller.ts';

const HOVER_MS = 350;

/** Decides when the engine's remarks on a note show: while it is hovered, or alone selected. */
export class RollTips {
  readonly #roll: PianoRollController;
  /** The place of the note under the pointer; -1 for none. */
  #hovered = -1;
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(roll: PianoRollController) {
    this.#roll = roll;
  }

  hide(): void {
    clearTimeout(this.#timer);
    if (usePianoRoll.getState().tip) usePianoRoll.setState({ tip: null });
  }

  /** The notes have other places now. */
  forget(): void {
    this.#hovered = -1;
  }

  hover(note: number): void {
    if (note === this.#hovered) return;
    this.#hovered = note;
    clearTimeout(this.#timer);
    const { cols, issues, sel } = this.#roll;
    const id = cols.id[note];
    const { tip } = usePianoRoll.getState();
    if (id !== undefined && issues.of(id)) {
      this.#timer = setTimeout(() => {
        if (this.#hovered === note && !this.#roll.dragging) this.#show(id);
      }, HOVER_MS);
    } else if (tip && !(sel.size === 1 && sel.has(tip.id))) this.hide();
  }

  afterSel(): void {
    const { sel, issues, dragging } = this.#roll;
    const [only] = sel.size === 1 ? sel.list() : [];
    if (only !== undefined && issues.of(only) && !dragging) this.#show(only);
    else if (this.#hovered < 0) this.hide();
  }

  #show(id: string): void {
    const issues = this.#roll.issues.of(id);
    const rect = this.#roll.view.noteRect(id);
    if (!issues || !rect) return;
    const { x, y, w: width, h: height } = rect;
    usePianoRoll.setState({ tip: { id, issues, rect: { x, y, width, height } } });
  }
}
