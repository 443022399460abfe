import { type ChangeSpec, EditorSelection, type EditorState, type Line } from '@codemirror/state';
import type { EditorView, KeyBinding } from '@codemirror/view';
import type { SyntaxNode } from '@lezer/common';
import { enclosingFormat, peelFormats, type TextFormat, textFormats } from '../text-fields/index.ts';
import { documentMath } from './document-math.ts';
import { parsedUpTo } from './parsed.ts';

interface MarkPositions {
  open: [number, number];
  close: [number, number];
}

const rounds = 12;

/** The text of the lines around a range, and where it begins; marks never reach over line ends. */
function linesAround({ doc }: EditorState, from: number, to: number): { text: string; start: number } {
  const start = doc.lineAt(from).from;
  return { text: doc.sliceString(start, doc.lineAt(to).to), start };
}

/** Narrows a range to the words inside the marks that it holds at its ends. */
export function peelMarks(state: EditorState, from: number, to: number): { from: number; to: number } {
  const { text, start } = linesAround(state, from, to);
  const inner = peelFormats(text, from - start, to - start, rounds);
  return { from: inner.from + start, to: inner.to + start };
}

/** The marks of one kind around a range, looking past others. */
export function findEnclosingMark(
  state: EditorState,
  from: number,
  to: number,
  mark: TextFormat,
): MarkPositions | null {
  const { text, start } = linesAround(state, from, to);
  const found = enclosingFormat(text, from - start, to - start, mark, rounds);
  const move = ([a, b]: [number, number]): [number, number] => [a + start, b + start];
  return found && { open: move(found.open), close: move(found.close) };
}

const linePrefix = /^[ \t]*(?:>[ \t]?|[-*+][ \t]+(?:\[[ xX]\][ \t]+)?|\d{1,9}[.)][ \t]+|#{1,6}[ \t]+)*/;

const noWords = /^(?:FencedCode|CodeBlock|Table|HTMLBlock|HorizontalRule|LinkReference)$/;

/** Whether a line belongs to something that marks around its lines would destroy. */
function isStructure(state: EditorState, { from, to }: Line): boolean {
  const { start, formulas } = documentMath(state.doc);
  if (from < start || formulas.some((formula) => formula.display && formula.from <= to && formula.to >= from))
    return true;
  const inner = from + /^\s*/.exec(state.sliceDoc(from, to))![0].length;
  for (let node: SyntaxNode | null = parsedUpTo(state, to).resolveInner(inner, 1); node; node = node.parent)
    if (noWords.test(node.name)) return true;
  return false;
}

/** The words of a selection, line by line, without the signs that make a line a list item, quote or heading. */
function textRanges(state: EditorState): { from: number; to: number }[] {
  const { doc, selection } = state;
  return selection.ranges.flatMap((range) => {
    const found: { from: number; to: number }[] = [];
    const overLines = doc.lineAt(range.from).to < range.to;
    for (let line = doc.lineAt(range.from); ; line = doc.line(line.number + 1)) {
      const from = Math.max(range.from, line.from + linePrefix.exec(line.text)![0].length);
      const text = doc.sliceString(from, Math.max(from, Math.min(range.to, line.to)));
      const start = from + text.length - text.trimStart().length;
      if (text.trim() && !(overLines && isStructure(state, line)))
        found.push({ from: start, to: start + text.trim().length });
      if (line.to >= range.to || line.number === doc.lines) return found;
    }
  });
}

/** Gives the selected words a mark, or takes it away when all of them have it. */
export function toggleMark(view: EditorView, mark: TextFormat): boolean {
  const { state } = view;
  if (state.readOnly || state.selection.ranges.every(({ empty }) => empty)) return false;
  const ranges = textRanges(state).map(({ from, to }) => peelMarks(state, from, to));
  const [first, last] = [ranges[0], ranges.at(-1)];
  if (!first || !last) return false;
  const marks = ranges.map(({ from, to }) => findEnclosingMark(state, from, to, mark));
  const remove = marks.every((found) => found !== null);
  const edits = ranges.flatMap(({ from, to }, index): ChangeSpec[] => {
    const found = marks[index];
    if (remove && found) return [found.open, found.close].map(([a, b]) => ({ from: a, to: b }));
    return found
      ? []
      : [
          { from, insert: mark.open },
          { from: to, insert: mark.close },
        ];
  });
  const changes = state.changes(edits);
  view.dispatch({
    changes,
    selection: EditorSelection.range(changes.mapPos(first.from, 1), changes.mapPos(last.to, -1)),
    userEvent: 'input.format',
    scrollIntoView: true,
  });
  return true;
}

const keys: Record<TextFormat['id'], string> = {
  bold: 'Mod-b',
  italic: 'Mod-i',
  underline: 'Mod-u',
  strike: 'Mod-Shift-x',
  highlight: 'Mod-Shift-h',
};

export const markKeys: KeyBinding[] = textFormats.map((mark) => ({
  key: keys[mark.id],
  run: (view) => toggleMark(view, mark),
}));
