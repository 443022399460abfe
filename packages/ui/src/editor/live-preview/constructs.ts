/*
 * Decides how Markdown constructs look in the live preview. The table at the end maps syntax node
 * names to functions, which read a node and its marks from the document and record in a
 * `PieceList` what to style, hide, shrink or replace. Nothing here changes the text itself. A
 * function returns false when it has dealt with the whole node, and otherwise the nodes inside add
 * their own pieces. Reference links also need the definitions elsewhere in the text, which are
 * collected once per document.
 */
import type { Text } from '@codemirror/state';
import { Decoration } from '@codemirror/view';
import type { SyntaxNode, SyntaxNodeRef } from '@lezer/common';
import { calloutTitle, calloutType } from '../../markdown/index.ts';
import { BulletWidget } from './bullet-widget.ts';
import { CalloutBadge } from './callout-badge.ts';
import { ImageWidget } from './image-widget.ts';
import { notePlace } from './note-place.ts';
import type { PieceList } from './pieces.ts';
import { TableWidget } from './table-widget.ts';
import { TaskWidget } from './task-widget.ts';

/**
 * Allows up to three blanks before the label and drops an opening angle bracket: '[Home]:
 * <a.html>' gives '[Home]' and 'a.html'.
 */
const definition = /^ {0,3}(\[[^\]\n]+\]):[ \t]*<?([^\s>]+)/gm;
/**
 * Labels match regardless of case and of how many blanks stand between words.
 */
const labelKey = (label: string) => label.toLowerCase().replace(/\s+/g, ' ');
/**
 * A `Text` is immutable and an edit makes a new one, so an entry cannot go stale, and it goes when
 * its document does.
 */
const definitions = new WeakMap<Text, Map<string, string>>();

/** The addresses that a text gives for its reference links, by their labels. */
function linkAddresses(doc: Text): Map<string, string> {
  let found = definitions.get(doc);
  if (!found) {
    found = new Map(Array.from(doc.toString().matchAll(definition), ([, label, href]) => [labelKey(label!), href!]));
    definitions.set(doc, found);
  }
  return found;
}

/** Returns false when what stands inside the node needs nothing more. */
type Construct = (list: PieceList, node: SyntaxNodeRef) => unknown;

/**
 * Looks at direct children, so the marks of nested nodes are not mixed in.
 */
const marksOf = (node: SyntaxNodeRef, name: string): SyntaxNode[] => node.node.getChildren(name);

/** Words between two marks. */
const between =
  (style: string, markName: string): Construct =>
  (list, node) => {
    const marks = marksOf(node, markName);
    const [first, last] = [marks[0], marks.at(-1)];
    // A single mark encloses nothing. For '**bold**' at 0 the marks are 0 to 2 and 6 to 8, so 2 to
    // 6 is styled.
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
      // A mark below the first line is the underline of a Setext heading, whose line is hidden and
      // shrunk. In '## Title' the first mark goes with the blank after it, 0 to 3, but not past
      // the line's end. A closing mark goes with the character before it.
      if (mark.from > line.to) {
        list.hide(node.from, node.to, mark);
        list.shrink(node.from, node.to, mark.from);
      } else if (mark === marks[0])
        list.hide(line.from, line.to, { from: mark.from, to: Math.min(mark.to + 1, line.to) });
      else list.hide(line.from, line.to, { from: mark.from - 1, to: mark.to });
    }
  };

/**
 * The lookahead tells whether a title follows without taking it in: '[!note]- Plan' matches the 9
 * characters before 'Plan' and captures 'P'.
 */
const calloutHead = /^\[!(\p{L}[\p{L}\p{N}_-]*)\]([+-]?)[ \t]*(?=(.?))/u;

const quote: Construct = (list, node) => {
  const { doc } = list.state;
  // A quote directly inside another is left to the outer one, which covers its lines too.
  if (node.node.parent?.name === 'Blockquote') return;
  const first = doc.lineAt(node.from);
  // Skips the quote marks and blanks before the text, so that the callout's head is matched from
  // its bracket.
  const start = /^[\s>]*/.exec(doc.sliceString(node.from, first.to))![0].length + node.from;
  const head = calloutHead.exec(doc.sliceString(start, first.to));
  if (!head) {
    list.lines(node.from, node.to, 'cm-quote');
    return;
  }
  const [{ length }, keyword, fold, title] = head as unknown as [string, string, '+' | '-' | '', string];
  const type = calloutType(keyword);
  // A written title stays in the text beside the badge; without one, the badge carries the label.
  const label = title ? '' : calloutTitle({ type, keyword, fold });
  list.lines(node.from, node.to, 'callout cm-callout', { 'data-callout': type });
  list.lines(node.from, node.from, 'cm-callout-first');
  list.lines(node.to, node.to, 'cm-callout-last');
  list.swap(start, start + length, new CalloutBadge(type, label));
};

const quoteMark: Construct = (list, node) => {
  const line = list.state.doc.lineAt(node.from);
  // The blank after the mark is hidden along with it, if there is one.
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
  for (let number = Math.max(first + 1, doc.lineAt(node.from).number); number <= last; number++) {
    const { from, text } = doc.line(number);
    list.lines(from, from, 'cm-li-more', { style: `--depth:${depthOf(item)}` });
    // The written indentation is hidden because the depth sets the line's place.
    list.hide(from, from + indentOf(text), { from, to: from + indentOf(text) });
  }
};

const listItem: Construct = (list, node) => {
  const { doc } = list.state;
  const mark = node.node.getChild('ListMark');
  if (!mark) return;
  const line = doc.lineAt(mark.from);
  const indent = indentOf(line.text);
  // Takes in the blank after the mark, but stays on the line when the item is empty.
  const end = Math.min(mark.to + 1, line.to);
  list.lines(mark.from, mark.from, 'cm-li', { style: `--depth:${depthOf(node.node)}` });
  // Applies when just blanks stand before the mark. In a quote the line starts with '>', so its
  // marks stay out of this.
  if (line.from + indent === mark.from && indent > 0) list.hide(line.from, mark.to, { from: line.from, to: mark.from });
  const task = node.node.getChild('Task')?.getChild('TaskMarker');
  if (task) {
    const ticked = /x/i.test(doc.sliceString(task.from, task.to));
    if (ticked) list.style(task.to, line.to, 'cm-task-done');
    // The widget stands for the list mark and the box together, so no bullet is drawn for a task.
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
  // The opening fence is hidden up to the language name, which stays visible, or to the line's end
  // if there is none. With '```js' at 0, that hides 0 to 3. The closing fence is hidden to the end
  // of the block's last line.
  const fences = marks.map((mark) => ({ from: mark.from, to: mark === marks[0] ? (info?.from ?? first.to) : last.to }));
  list.hide(node.from, node.to, ...fences);
  // The first line keeps its height when it shows the language name.
  list.shrink(node.from, node.to, ...fences.slice(info ? 1 : 0).map(({ from }) => from));
  return false;
};

const link: Construct = (list, node) => {
  const { state } = list;
  const address = node.node.getChild('URL');
  const [open, close] = marksOf(node, 'LinkMark');
  // A link without words would leave nothing to show or click.
  if (!open || !close || open.to === close.from) return;
  // A link such as '[Home]' has no label of its own, so its words in brackets serve as one.
  const label = node.node.getChild('LinkLabel') ?? { from: open.from, to: close.to };
  const written = address && state.sliceDoc(address.from, address.to).replace(/^<(.*)>$/, '$1');
  // A written address comes first, then the definitions. With neither, the text stays as it is.
  const href = written ?? linkAddresses(state.doc).get(labelKey(state.sliceDoc(label.from, label.to)));
  if (!href) return;
  list.link(node.from, node.to, { from: open.to, to: close.from }, { 'data-href': href });
};

const address: Construct = (list, node) => {
  // Inside these nodes the address is part of the parent's construct, not a link by itself.
  if (/^(?:Link|Image|LinkReference)$/.test(node.node.parent?.name ?? '')) return;
  list.link(node.from, node.to, node, { 'data-href': list.state.sliceDoc(node.from, node.to) });
};

const wikiLink: Construct = (list, node) => {
  const inner = list.state.sliceDoc(node.from + 2, node.to - 2);
  const bar = inner.indexOf('|');
  const target = (bar < 0 ? inner : inner.slice(0, bar)).trim();
  // Without a bar, `bar` is -1 and the words begin at 2, right after the brackets. For
  // '[[Plan|that]]' at 0 it is 4, so 7 to 11 shows 'that' and the target is 'Plan'.
  list.link(node.from, node.to, { from: node.from + 3 + bar, to: node.to - 2 }, { 'data-target': target });
};

const image: Construct = (list, node) => {
  const source = node.node.getChild('URL');
  const [open, close] = marksOf(node, 'LinkMark');
  // Images without a written address, such as those by reference, stay as text.
  if (!source || !open || !close) return;
  const { state } = list;
  const written = state.sliceDoc(source.from, source.to).replace(/^<(.*)>$/, '$1');
  const widget = new ImageWidget(written, state.facet(notePlace).set, state.sliceDoc(open.to, close.from));
  list.swap(node.from, node.to, widget, [Decoration.widget({ widget, side: 1 }).range(node.to)]);
  return false;
};

/** A table that stands alone is shown whole. */
export const table: Construct = (list, node) => {
  const line = list.state.doc.lineAt(node.from);
  // Tables within lists or quotes, or with text before them on the line, are not replaced.
  if (/\S/.test(list.state.sliceDoc(line.from, node.from)) || node.node.parent?.name !== 'Document') return;
  list.swap(node.from, node.to, new TableWidget(list.state.sliceDoc(node.from, node.to), node.from));
};

const rule: Construct = (list, node) => {
  const line = list.state.doc.lineAt(node.from);
  const rendered = [
    Decoration.line({ class: 'cm-rule' }).range(line.from),
    Decoration.replace({}).range(node.from, node.to),
  ];
  // Covers the whole line, although just the rule's own characters are replaced.
  list.pieces.push({ from: line.from, to: line.to, rendered, source: [] });
};

/**
 * The keys must match the node names of the syntax tree exactly, since a construct is found by its
 * name.
 */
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
  // Hides the backslash and leaves the escaped character.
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
  Image: image,
  // A table at the top level is left whole to `table`, so its inside is skipped. Elsewhere its
  // cells get their usual styles.
  Table: (_list, node) => node.node.parent?.name !== 'Document',
  HorizontalRule: rule,
  LinkReference: (list, node) => list.lines(node.from, node.to, 'cm-faint'),
};
