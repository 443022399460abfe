import { type EditorView, WidgetType } from '@codemirror/view';
import { connectMarkdown, mdToHtml } from '../../markdown/index.ts';
import { notePlace } from './note-place.ts';

const releases = new WeakMap<HTMLElement, () => void>();

export class TableWidget extends WidgetType {
  readonly source: string;
  readonly start: number;
  readonly set: string | undefined;

  constructor(source: string, start: number, set?: string) {
    super();
    this.source = source;
    this.start = start;
    this.set = set;
  }

  override eq(other: TableWidget): boolean {
    // The start counts here, so that a table that has moved reaches `updateDOM` and isn't taken
    // for unchanged.
    return other.source === this.source && other.start === this.start && other.set === this.set;
  }

  override toDOM(view: EditorView): HTMLElement {
    const element = document.createElement('div');
    element.className = 'cm-md-table md-card';
    element.dataset.start = String(this.start);
    element.innerHTML = mdToHtml(this.source);
    releases.set(element, connectMarkdown(element, view.state.facet(notePlace)));
    element.addEventListener('mousedown', (down) => {
      const release = (up: MouseEvent) => {
        const moved = Math.abs(up.clientX - down.clientX) + Math.abs(up.clientY - down.clientY);
        // A drag that has selected text in the table keeps its selection. Moving 3 pixels across
        // and 2 down makes 5 and counts as a drag.
        if (moved > 4 && getSelection()?.isCollapsed === false) return;
        requestAnimationFrame(() => {
          view.focus();
          // Read at the time of the click, because `updateDOM` may have changed it since.
          view.dispatch({ selection: { anchor: Number(element.dataset.start) }, scrollIntoView: true });
        });
      };
      document.addEventListener('mouseup', release, { once: true });
    });
    return element;
  }

  /** The same table further up or down in the text only learns its new place. */
  override updateDOM(element: HTMLElement, _view: EditorView, from: this): boolean {
    if (from.source !== this.source || from.set !== this.set) return false;
    element.dataset.start = String(this.start);
    return true;
  }

  override destroy(element: HTMLElement): void {
    releases.get(element)?.();
  }

  override ignoreEvent(): boolean {
    return true;
  }
}
