import { htmlOrSource } from '../html-or-source.ts';
import { withPlainLineEnds } from '../line-ends.ts';
import { type MarkdownOptions, mdToHtml } from '../render.ts';
import { caretIn } from './caret.ts';
import { closeOpenBlocks } from './close-open-blocks.ts';
import { cutOpenMath } from './cut-open-math.ts';
import { findDefinitions, withDefinitions } from './definitions.ts';
import { openCodeRenderer } from './open-code.ts';
import { type StreamState, splitBlocks, splitStreamBlocks, stablePart } from './split-blocks.ts';

export interface StreamedBlock {
  html: string;
  /** What the HTML was made from. */
  source: string;
  /** The block may still grow. */
  open: boolean;
  /** The block holds more items of the list, or rows of the table, in the block before. */
  goesOn: boolean;
}

const empty: StreamState = { text: '', blocks: [], heads: [], frozen: 0, stableLen: 0 };

const nothingFixed = { blocks: 0, definitions: new Map() as ReadonlyMap<string, string> };
/** A block that is finished was most likely shown a moment ago, one or two places further. */
const RECENT = 4;

/** Whether what follows an open `$$` or `\[` is no formula: whole paragraphs, which would stay hidden to the end. */
const isProse = (text: string): boolean => text.length > 400 && /\S[ \t]*\n[ \t]*\n[ \t]*\S/.test(text);

/** The browser's own test looks at letter after letter, which takes longer than all else once a text is long. */
const beginsWith = (text: string, start: string): boolean => text.slice(0, start.length) === start;

/** As `with(-1, …)`, which goes through a long list element by element. */
function withLast<Item>(items: readonly Item[], item: Item): Item[] {
  const changed = items.slice();
  changed[changed.length - 1] = item;
  return changed;
}

/** A line that begins so stays what it is, whatever follows in it: a paragraph, a heading, an item or a row. */
const settledLine = /^[ >]*(?:#{1,6} +\S|(?:(?:[-*+]|\d{1,9}[.)]) +|\| *)?(?:\*{1,3}|[~=_]{2}|`)?\p{L})/u;
/** Markup and formulas can reach over several blocks. */
const reachesFar = /[<\\]|\$\$/;
/** Nothing else ends a block of code, or could be taken for a formula in it. */
const leavesCode = /[\r`~$\\]/;

/**
 * Renders a text that grows: call it with the whole text so far, and with `done` once nothing follows. Blocks that stay
 * as they were come back as the same objects.
 */
export function streamMarkdown(options?: MarkdownOptions): (text: string, done?: boolean) => StreamedBlock[] {
  /** The text to be shown often stays as it was: while a mark is only half written, and when a block ends. */
  let lately = { source: '', html: '' };
  const render = (source: string): string => {
    if (lately.source !== source) lately = { source, html: mdToHtml(source, options) };
    return lately.html;
  };
  const renderCode = openCodeRenderer(render);
  let state = empty;
  let shown: StreamedBlock[] = [];
  let definitions: ReadonlyMap<string, string> = nothingFixed.definitions;
  /** The blocks that will not change any more, and the addresses in them. */
  let fixed = nothingFixed;
  /** Whether all that follows in the last line belongs to the last block. */
  let growsInLine = false;
  /** Whether the last block is code that is still being written. */
  let growsInCode = false;
  let addAtCaret: ReturnType<typeof caretIn>;

  function split(text: string, stable: number): StreamState {
    const end = stable + cutOpenMath(text.slice(stable)).length;
    return splitStreamBlocks(isProse(text.slice(end)) ? text : text.slice(0, end), state, stable);
  }

  function renderOpen(block: string, source: string): string {
    addAtCaret = undefined;
    const code = renderCode(block);
    growsInCode = Boolean(code);
    if (code) return code;
    const closed = closeOpenBlocks(source);
    const html = htmlOrSource(closed, render);
    addAtCaret = caretIn(html, source, closed);
    return html;
  }

  /** Looks at what has come since the last call alone. False when that may have changed more than the last block. */
  function addToLast(text: string): boolean {
    const last = shown.at(-1);
    if (!last || !(growsInLine || growsInCode)) return false;
    const added = text.slice(state.text.length);
    const mayEnd = growsInCode
      ? leavesCode.test(added)
      : /[\r\n]/.test(added) || reachesFar.test(text.slice(state.text.length - 1));
    if (mayEnd) return false;
    if (!beginsWith(text, state.text)) return false;
    if (!added) return true;
    const block = state.blocks.at(-1) + added;
    state = { ...state, text, blocks: withLast(state.blocks, block) };
    const source = withDefinitions(`${state.heads.at(-1) ?? ''}${block}`, definitions);
    shown = withLast(shown, { ...last, source, html: addAtCaret?.(added) ?? renderOpen(block, source) });
    return true;
  }

  return (written, done = false) => {
    // Most texts have plain line ends, and looking for others takes longer the longer they are.
    if (!done && addToLast(written)) return shown;
    const text = withPlainLineEnds(written);
    if (!done && text !== written && addToLast(text)) return shown;
    // These are in the new text too, as they were.
    const stable = done ? 0 : stablePart(text, state);
    const kept = stable > 0 ? state.frozen : 0;
    const known = kept > 0 ? fixed : nothingFixed;
    state = done ? { ...empty, ...splitBlocks(text) } : split(text, stable);
    const { blocks, heads } = state;
    const added = findDefinitions(done ? blocks : blocks.slice(known.blocks, -1));
    const former = shown;
    const isSame = added.size === 0 && definitions.size === known.definitions.size;
    definitions = added.size > 0 ? new Map([...added, ...known.definitions]) : known.definitions;
    const first = isSame ? kept : 0;
    const recent = done ? former : former.slice(-RECENT);
    addAtCaret = undefined;
    growsInCode = false;
    const rest = blocks.slice(first).map((block, index) => {
      const at = first + index;
      const source = withDefinitions(`${heads[at] ?? ''}${block}`, definitions);
      const open = !done && at === blocks.length - 1;
      const goesOn = heads[at] !== undefined;
      const same = former[at]?.source === source ? former[at] : recent.findLast((one) => one.source === source);
      if (same?.open === open && same.goesOn === goesOn) return same;
      const html = open ? renderOpen(block, source) : htmlOrSource(source, render);
      return { html, source, open, goesOn };
    });
    shown = [...former.slice(0, first), ...rest];
    const newlyFixed = findDefinitions(blocks.slice(known.blocks, state.frozen));
    fixed = {
      blocks: state.frozen,
      definitions: newlyFixed.size > 0 ? new Map([...newlyFixed, ...known.definitions]) : known.definitions,
    };
    const lastLine = text.slice(text.lastIndexOf('\n') + 1);
    const isWhole = !done && state.text === text && text.endsWith(blocks.at(-1) ?? '\n');
    growsInCode &&= isWhole;
    growsInLine = isWhole && settledLine.test(lastLine) && !reachesFar.test(text.slice(state.stableLen));
    return shown;
  };
}
