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
  /**
   * A change that came while an input method was composing, which any other change would break off. Reported texts have
   * it already: without it, they would delete it for everybody.
   */
  private waiting: ChangeSet | null = null;

  constructor(text: string) {
    this.known = withPlainLineEnds(text);
  }

  /** Follows the editor, and gives the new text when its owner must hear of it. */
  follow({ state, changes, docChanged, transactions }: ViewUpdate): Text | null {
    if (!docChanged) return null;
    const onTop = transactions.find((transaction) => transaction.docChanged)?.annotation(fromOutside);
    if (onTop !== undefined) {
      this.reports = onTop ? [{ text: state.doc, changes: onTop }] : [];
      return onTop && state.doc;
    }
    const { waiting } = this;
    this.waiting = waiting?.map(changes) ?? null;
    const text = this.waiting?.apply(state.doc) ?? state.doc;
    this.reports.push({ text, changes: waiting ? changes.map(waiting, true) : changes });
    return text;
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
    const { typed } = this;
    const added = typed ? outside.map(typed) : outside;
    const changes = this.waiting?.compose(added) ?? added;
    const onTop = typed?.map(outside, true) ?? null;
    this.known = value;
    if (view.composing) {
      this.waiting = changes;
      this.reports = onTop ? [{ text: changes.apply(view.state.doc), changes: onTop }] : [];
      // On Android the element itself hears of no composition.
      const { editContext } = view.contentDOM as HTMLElement & { editContext?: EventTarget | null };
      const composer = editContext ?? view.contentDOM;
      composer.addEventListener('compositionend', () => setTimeout(() => this.catchUp(view)), { once: true });
      return;
    }
    this.waiting = null;
    view.dispatch({ changes, annotations: [fromOutside.of(onTop), notUndoable] });
  }

  /** All that was typed since the owner last gave a text. */
  private get typed(): ChangeSet | null {
    return this.reports.reduce<ChangeSet | null>((all, { changes }) => all?.compose(changes) ?? changes, null);
  }

  private catchUp(view: EditorView): void {
    const changes = this.waiting;
    this.waiting = null;
    if (changes) view.dispatch({ changes, annotations: [fromOutside.of(this.typed), notUndoable] });
  }
}
