import { type EditorView, WidgetType } from '@codemirror/view';

export class TaskWidget extends WidgetType {
  readonly ticked: boolean;
  /** Where the "[" of the task box stands. */
  readonly position: number;

  constructor(ticked: boolean, position: number) {
    super();
    this.ticked = ticked;
    this.position = position;
  }

  override eq(other: TaskWidget): boolean {
    return other.ticked === this.ticked && other.position === this.position;
  }

  override toDOM(view: EditorView): HTMLElement {
    const box = document.createElement('input');
    box.type = 'checkbox';
    box.className = 'cm-task';
    box.checked = this.ticked;
    box.addEventListener('mousedown', (event) => {
      event.preventDefault();
      if (view.state.readOnly) return;
      const from = this.position + 1;
      view.dispatch({ changes: { from, to: from + 1, insert: this.ticked ? ' ' : 'x' }, userEvent: 'input' });
    });
    // The text decides whether the box is ticked; a click must not do it a second time.
    box.addEventListener('click', (event) => event.preventDefault());
    return box;
  }

  override ignoreEvent(): boolean {
    return true;
  }
}
