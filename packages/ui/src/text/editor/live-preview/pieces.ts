import type { EditorState, Range } from '@codemirror/state';
import { Decoration, type WidgetType } from '@codemirror/view';
import type { SyntaxNode, SyntaxNodeRef } from '@lezer/common';

/** A construct that shows its source while the cursor touches it, and its meaning otherwise. */
export interface Piece {
  from: number;
  to: number;
  rendered: Range<Decoration>[];
  source: Range<Decoration>[];
}

const hidden = Decoration.replace({});
const faint = Decoration.mark({ class: 'cm-faint' });
const thin = Decoration.line({ class: 'cm-thin' });
/** Code and TeX are full of words that no dictionary knows. */
const unchecked = { spellcheck: 'false' };

/** Gathers what an editor's text is decorated with. */
export class PieceList {
  readonly state: EditorState;
  readonly pieces: Piece[] = [];
  /** Decorations that stay wherever the cursor is. */
  readonly always: Range<Decoration>[] = [];

  constructor(state: EditorState) {
    this.state = state;
  }

  /** Gives a range a class. */
  style(from: number, to: number, name: string): void {
    const attributes = /code|tex/.test(name) ? unchecked : undefined;
    if (from < to) this.always.push(Decoration.mark({ class: name, attributes }).range(from, to));
  }

  /** Gives every line from one position to another a class. */
  lines(from: number, to: number, name: string, attributes?: Record<string, string>): void {
    const { doc } = this.state;
    const given = name === 'cm-code-block' ? unchecked : attributes;
    for (let line = doc.lineAt(from); ; line = doc.line(line.number + 1)) {
      this.always.push(Decoration.line({ class: name, attributes: given }).range(line.from));
      if (line.to >= to || line.number === doc.lines) return;
    }
  }

  /** Makes a range a link while it is rendered. `label` is what stays of it. */
  link(from: number, to: number, label: { from: number; to: number }, attributes: Record<string, string>): void {
    const name = attributes['data-target'] === undefined ? 'cm-link' : 'cm-wikilink';
    const rendered = [Decoration.mark({ class: name, attributes }).range(label.from, label.to)];
    if (from < label.from) rendered.push(hidden.range(from, label.from));
    if (label.to < to) rendered.push(hidden.range(label.to, to));
    const source = [Decoration.mark({ class: name }).range(label.from, label.to)];
    this.pieces.push({ from, to, rendered, source });
  }

  /** Hides marks until the cursor touches the construct that they belong to. */
  hide(from: number, to: number, ...marks: { from: number; to: number }[]): void {
    const shown = marks.filter((mark) => mark.from < mark.to);
    if (shown.length === 0) return;
    const [rendered, source] = [hidden, faint].map((look) => shown.map((mark) => look.range(mark.from, mark.to)));
    this.pieces.push({ from, to, rendered: rendered!, source: source! });
  }

  /** Makes lines that hold nothing but marks small while the marks are hidden. */
  shrink(from: number, to: number, ...lines: number[]): void {
    const rendered = lines.map((at) => thin.range(this.state.doc.lineAt(at).from));
    this.pieces.push({ from, to, rendered, source: [] });
  }

  /** Shows a widget in the place of a range, as a block of its own when the range fills whole lines. */
  swap(from: number, to: number, widget: WidgetType, source: Range<Decoration>[] = []): void {
    const { doc } = this.state;
    const first = doc.lineAt(from);
    const last = doc.lineAt(to);
    const block =
      first.number !== last.number && /^\s*$/.test(doc.sliceString(first.from, from) + doc.sliceString(to, last.to));
    const range = block ? { from: first.from, to: last.to } : { from, to };
    this.pieces.push({
      ...range,
      rendered: [Decoration.replace({ widget, block }).range(range.from, range.to)],
      source,
    });
  }
}

/** Says how one kind of syntax is shown. False when what stands inside the node needs nothing more. */
export type Construct = (list: PieceList, node: SyntaxNodeRef) => unknown;

export const marksOf = (node: SyntaxNodeRef, name: string): SyntaxNode[] => node.node.getChildren(name);
