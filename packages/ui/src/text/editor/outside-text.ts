import { Annotation, ChangeSet, type Text, Transaction } from '@codemirror/state';
import type { EditorView, ViewUpdate } from '@codemirror/view';
import { textChanges } from '@lumivane/core/text';
import { withPlainLineEnds } from '../markdown/index.ts';

interface Report {
  text: Text;
  /** What led to it from the text before. */
  changes: ChangeSet;
}

/** Marks a change from outside, with what the editor still has to report on top of it. */
const fromOutside = Annotation.define<ChangeSet | null>();
const notUndoable = Transaction.addToHistory.of(false);

/**
 * Brings together what is typed in an editor and what changes its text elsewhere. The owner of the text may give typed
 * text back late, and may change it before it knows of the latest key: neither undoes what was typed.
 */
export class OutsideText {
  /** What the owner had when it last gave a text. */
  private known: string;
  /** Texts that were reported since and have not come back. */
  private reports: Report[] = [];
  /** A change that came while an input method was composing, which any other change would break off. */
  private waiting: ChangeSet | null = null;

  constructor(text: string) {
    this.known = withPlainLineEnds(text);
  }

  /** Follows the editor, and says whether its owner must hear of the new text. */
  follow({ state, changes, docChanged, transactions }: ViewUpdate): boolean {
    if (!docChanged) return false;
    this.waiting = this.waiting?.map(changes) ?? null;
    const onTop = transactions.find((transaction) => transaction.docChanged)?.annotation(fromOutside);
    if (onTop === undefined) this.reports.push({ text: state.doc, changes });
    else this.reports = onTop ? [{ text: state.doc, changes: onTop }] : [];
    return onTop !== null;
  }

  receive(view: EditorView, given: string): void {
    const value = withPlainLineEnds(given);
    const own = this.reports.findIndex(({ text }) => text.length === value.length && text.toString() === value);
    if (own >= 0) {
      this.reports.splice(0, own + 1);
      this.known = value;
      return;
    }
    if (value === this.known) return;
    const outside = ChangeSet.of(textChanges(this.known, value), this.known.length);
    const typed = this.reports
      .map(({ changes }) => changes)
      .reduce<ChangeSet | null>((all, changes) => all?.compose(changes) ?? changes, null);
    const changes = typed ? outside.map(typed) : outside;
    if (view.composing) {
      this.waiting = changes;
      view.contentDOM.addEventListener('compositionend', () => setTimeout(() => this.catchUp(view)), { once: true });
      return;
    }
    this.known = value;
    view.dispatch({ changes, annotations: [fromOutside.of(typed?.map(outside, true) ?? null), notUndoable] });
  }

  private catchUp(view: EditorView): void {
    const changes = this.waiting;
    this.waiting = null;
    if (changes) view.dispatch({ changes, annotations: notUndoable });
  }
}
