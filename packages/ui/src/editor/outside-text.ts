import { Annotation, type ChangeSet, type Text, Transaction } from '@codemirror/state';
import type { EditorView, ViewUpdate } from '@codemirror/view';

const fromOutside = Annotation.define<true>();
const notUndoable = Transaction.addToHistory.of(false);
const remembered = 1000;

/** The one stretch in which two texts differ. */
function difference(before: string, after: string): { from: number; to: number; insert: string } {
  const shorter = Math.min(before.length, after.length);
  let from = 0;
  while (from < shorter && before[from] === after[from]) from++;
  let tail = 0;
  while (tail < shorter - from && before.at(-1 - tail) === after.at(-1 - tail)) tail++;
  return { from, to: before.length - tail, insert: after.slice(from, after.length - tail) };
}

/**
 * Tells a text that was changed elsewhere from the editor's own text coming back, which may happen late and must not
 * undo what was typed since.
 */
export class OutsideText {
  /** Texts that were reported and have not come back yet. */
  private awaited: Text[] = [];
  /** A change that came while an input method was composing, which any other change would break off. */
  private waiting: ChangeSet | null = null;

  /** Follows the editor, and says whether it has changed its text by itself. */
  follow({ state, changes, docChanged, transactions }: ViewUpdate): boolean {
    if (!docChanged) return false;
    this.waiting = this.waiting?.map(changes) ?? null;
    const own = transactions.some((transaction) => transaction.docChanged && !transaction.annotation(fromOutside));
    if (own) this.awaited = [...this.awaited.slice(1 - remembered), state.doc];
    return own;
  }

  receive(view: EditorView, value: string): void {
    const own = this.awaited.findIndex((text) => text.length === value.length && text.toString() === value);
    if (own >= 0) {
      this.awaited.splice(0, own + 1);
      return;
    }
    const text = value.replace(/\r\n?/g, '\n');
    const now = view.state.doc.toString();
    if (text === now) return;
    const changes = view.state.changes(difference(now, text));
    this.awaited = [];
    if (!view.composing) view.dispatch({ changes, annotations: [fromOutside.of(true), notUndoable] });
    else {
      this.waiting = changes;
      view.contentDOM.addEventListener('compositionend', () => setTimeout(() => this.catchUp(view)), { once: true });
    }
  }

  /** Both sides have changed the text by now, so the result is reported like typed text. */
  private catchUp(view: EditorView): void {
    const changes = this.waiting;
    this.waiting = null;
    if (changes) view.dispatch({ changes, annotations: notUndoable });
  }
}
