import { Annotation, Transaction } from '@codemirror/state';
import type { EditorView, ViewUpdate } from '@codemirror/view';

const fromOutside = Annotation.define<true>();
const remembered = 40;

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
  private known: string[];

  constructor(text: string) {
    this.known = [text];
  }

  /** The editor has reported this text. */
  sent(text: string): void {
    this.known = [...this.known.slice(1 - remembered), text];
  }

  receive(view: EditorView, value: string): void {
    if (this.known.includes(value)) return;
    if (view.composing) {
      // Changing the text now would break the input method off.
      view.contentDOM.addEventListener('compositionend', () => setTimeout(() => this.receive(view, value)), {
        once: true,
      });
      return;
    }
    this.known = [value];
    const text = value.replace(/\r\n?/g, '\n');
    const now = view.state.doc.toString();
    if (text === now) return;
    view.dispatch({
      changes: difference(now, text),
      annotations: [fromOutside.of(true), Transaction.addToHistory.of(false)],
    });
  }

  isFromOutside({ transactions }: ViewUpdate): boolean {
    return transactions.every((transaction) => !transaction.docChanged || transaction.annotation(fromOutside) === true);
  }
}
