/*
 * Maps the names of markdown syntax nodes to functions that add the live preview of one node. Each
 * finds the marks and children of its node, then has the list style or hide ranges, swap them for
 * widgets or give classes to lines. The range passed first to `hide` is the whole construct,
 * followed by the parts to hide.
 */
import { Decoration } from '@codemirror/view';
import type { SyntaxNode } from '@lezer/common';
import { calloutTitle, calloutType } from '../../markdown/index.ts';
import { BulletWidget } from './bullet-widget.ts';
import { CalloutBadge } from './callout-badge.ts';
import { address, image, link, wikiImage, wikiLink } from './links.ts';
import { notePlace } from './note-place.ts';
import { type Construct, marksOf } from './pieces.ts';
import { TableWidget } from './table-widget.ts';
import { TaskWidget } from './task-widget.ts';

/** Words between two marks. */
const between =
  (style: string, markName: string): Construct =>
  (list, node) => {
    const marks = marksOf(node, markName);
    const [first, last] = [marks[0], marks.at(-1)];
    // Two separate marks are needed. In "**salt**" at 0 they are 0 to 2 and 6 to 8, which leaves 2
    // to 6 to style.
    if (!first || !last || first === last) return;
    list.style(first.to, last.from, style);
    list.hide(node.from, node.to, first, last);
  };

const heading =
  (level: number): Construct =>
  (list, node) => {
    const line = list.state.doc.lineAt(node.from);
    list.lines(node.from, node.from, `cm-h cm-h${level}`);
    const marks = marksOf(node, 'HeaderMark');
    for (const mark of marks) {
      // A mark below the first line is the underline of a setext heading, whose line shrinks.
      // Marks on the line take the blank beside them along: "## Salt ##" hides 0 to 3 and 7 to 10.
      if (mark.from > line.to) {
        list.hide(node.from, node.to, mark);
        list.shrink(node.from, node.to, mark.from);
      } else if (mark === marks[0])
        list.hide(line.from, line.to, { from: mark.from, to: Math.min(mark.to + 1, line.to) });
      else list.hide(line.from, line.to, { from: mark.from - 1, to: mark.to });
    }
  };

/**
 * The first letter of a title is only looked at, not consumed: "[!tip]- Salt" matches 8
 * characters, with "S" as the title.
 */
const calloutHead = /^\[!(\p{L}[\p{L}\p{N}_-]*)\]([+-]?)[ \t]*(?=(.?))/u;

const quote: Construct = (list, node) => {
  const { doc } = list.state;
  // The outermost quote already gives its classes to the lines within.
  if (node.node.parent?.name === 'Blockquote') return;
  const first = doc.lineAt(node.from);
  const start = /^[\s>]*/.exec(doc.sliceString(node.from, first.to))![0].length + node.from;
  const head = calloutHead.exec(doc.sliceString(start, first.to));
  if (!head) {
    list.lines(node.from, node.to, 'cm-quote');
    return;
  }
  const [{ length }, keyword, fold, title] = head as unknown as [string, string, '+' | '-' | '', string];
  const type = calloutType(keyword);
  // A typed title stays in the text behind the badge; only without one does the badge carry a
  // label.
  const label = title ? '' : calloutTitle({ type, keyword, fold });
  list.lines(node.from, node.to, 'callout cm-callout', { 'data-callout': type });
  list.lines(node.from, node.from, 'cm-callout-first');
  list.lines(node.to, node.to, 'cm-callout-last');
  list.swap(start, start + length, new CalloutBadge(type, label));
};

const quoteMark: Construct = (list, node) => {
  const line = list.state.doc.lineAt(node.from);
  // One blank belongs to the mark; further ones are content.
  const blank = list.state.sliceDoc(node.to, node.to + 1) === ' ' ? 1 : 0;
  list.hide(line.from, line.to, { from: node.from, to: node.to + blank });
};

/**
 * Counts the lists around a node, so an item of a list within a list has depth 2.
 */
const depthOf = (node: SyntaxNode): number => {
  let depth = 0;
  for (let outer: SyntaxNode | null = node; outer; outer = outer.parent) if (/List$/.test(outer.name)) depth++;
  return depth;
};

const indentOf = (text: string) => /^[ \t]*/.exec(text)![0].length;

/** The lines of a list item after its first one stand under its text. */
const paragraph: Construct = (list, node) => {
  const item = node.node.parent;
  if (item?.name !== 'ListItem') return;
  const { doc } = list.state;
  const first = doc.lineAt(item.from).number;
  const last = doc.lineAt(node.to).number;
  // The item's first line belongs to `listItem`, and a later paragraph must not reach back over
  // lines before it.
  for (let number = Math.max(first + 1, doc.lineAt(node.from).number); number <= last; number++) {
    const { from, text } = doc.line(number);
    list.lines(from, from, 'cm-li-more', { style: `--depth:${depthOf(item)}` });
    list.hide(from, from + indentOf(text), { from, to: from + indentOf(text) });
  }
};

const listItem: Construct = (list, node) => {
  const { doc } = list.state;
  const mark = node.node.getChild('ListMark');
  if (!mark) return;
  const line = doc.lineAt(mark.from);
  const indent = indentOf(line.text);
  // An empty item may end right at its mark, so the blank after it is taken only if the line has
  // one.
  const end = Math.min(mark.to + 1, line.to);
  list.lines(mark.from, mark.from, 'cm-li', { style: `--depth:${depthOf(node.node)}` });
  // Indentation is hidden only when nothing but blanks precedes the mark, which is not so in "> -
  // salt".
  if (line.from + indent === mark.from && indent > 0) list.hide(line.from, mark.to, { from: line.from, to: mark.from });
  const task = node.node.getChild('Task')?.getChild('TaskMarker');
  if (task) {
    const ticked = /x/i.test(doc.sliceString(task.from, task.to));
    if (ticked) list.style(task.to, line.to, 'cm-task-done');
    // The widget replaces mark and box together: in "- [x] salt" at 0 that is 0 to 5, and the rest
    // is styled as done.
    list.swap(mark.from, task.to, new TaskWidget(ticked, task.from));
  } else if (node.node.parent?.name === 'BulletList') list.swap(mark.from, end, new BulletWidget());
  else list.style(mark.from, end, 'cm-li-number');
};

const codeLines: Construct = (list, { from, to }) => {
  list.lines(from, to, 'cm-code-block');
  list.lines(from, from, 'cm-code-first');
  list.lines(to, to, 'cm-code-last');
};

const code: Construct = (list, node) => {
  const { doc } = list.state;
  codeLines(list, node);
  const first = doc.lineAt(node.from);
  const last = doc.lineAt(node.to);
  const marks = marksOf(node, 'CodeMark');
  const info = node.node.getChild('CodeInfo');
  if (info) list.style(info.from, info.to, 'cm-code-info');
  // The opening fence is hidden up to the language name, or to the end of its line if there is
  // none; the closing one to the end of the block.
  const fences = marks.map((mark) => ({ from: mark.from, to: mark === marks[0] ? (info?.from ?? first.to) : last.to }));
  list.hide(node.from, node.to, ...fences);
  // An opening line that shows a language name keeps its height.
  list.shrink(node.from, node.to, ...fences.slice(info ? 1 : 0).map(({ from }) => from));
  return false;
};

/** A table that stands alone is shown whole. */
export const table: Construct = (list, node) => {
  const { state } = list;
  const line = state.doc.lineAt(node.from);
  // Only a table at the top level with nothing before it on its line is swapped; others stay as
  // text.
  if (/\S/.test(state.sliceDoc(line.from, node.from)) || node.node.parent?.name !== 'Document') return;
  const widget = new TableWidget(state.sliceDoc(node.from, node.to), node.from, state.facet(notePlace).set);
  list.swap(node.from, node.to, widget);
};

const rule: Construct = (list, node) => {
  const line = list.state.doc.lineAt(node.from);
  const rendered = [
    Decoration.line({ class: 'cm-rule' }).range(line.from),
    Decoration.replace({}).range(node.from, node.to),
  ];
  list.pieces.push({ from: line.from, to: line.to, rendered, source: [] });
};

export const constructs: Record<string, Construct> = {
  ATXHeading1: heading(1),
  ATXHeading2: heading(2),
  ATXHeading3: heading(3),
  ATXHeading4: heading(4),
  ATXHeading5: heading(5),
  ATXHeading6: heading(6),
  SetextHeading1: heading(1),
  SetextHeading2: heading(2),
  StrongEmphasis: between('cm-strong', 'EmphasisMark'),
  Emphasis: between('cm-em', 'EmphasisMark'),
  Strikethrough: between('cm-strike', 'StrikethroughMark'),
  Highlight: between('cm-highlight', 'HighlightMark'),
  Underline: between('cm-underline', 'UnderlineMark'),
  InlineCode: between('cm-inline-code', 'CodeMark'),
  // Only the backslash goes, so "\*" shows as "*".
  Escape: (list, node) => list.hide(node.from, node.to, { from: node.from, to: node.from + 1 }),
  Paragraph: paragraph,
  Blockquote: quote,
  QuoteMark: quoteMark,
  ListItem: listItem,
  FencedCode: code,
  CodeBlock: codeLines,
  Link: link,
  URL: address,
  WikiLink: wikiLink,
  WikiImage: wikiImage,
  Image: image,
  // False just for a table at the top level, the kind that `table` above deals with.
  Table: (_list, node) => node.node.parent?.name !== 'Document',
  HorizontalRule: rule,
  LinkReference: (list, node) => list.lines(node.from, node.to, 'cm-faint'),
};
