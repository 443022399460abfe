import { htmlOrSource } from '../html-or-source.ts';
import { withPlainLineEnds } from '../line-ends.ts';
import { type MarkdownOptions, mdToHtml } from '../render.ts';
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

/** Whether what follows an open `$$` or `\[` is no formula: whole paragraphs, which would stay hidden to the end. */
const isProse = (text: string): boolean => text.length > 400 && /\S[ \t]*\n[ \t]*\n[ \t]*\S/.test(text);

/**
 * Renders a text that grows: call it with the whole text so far, and with `done` once nothing follows. Blocks that stay
 * as they were come back as the same objects.
 */
export function streamMarkdown(options?: MarkdownOptions): (text: string, done?: boolean) => StreamedBlock[] {
  const render = (source: string): string => mdToHtml(source, options);
  const renderCode = openCodeRenderer(render);
  let state = empty;
  let shown: StreamedBlock[] = [];

  const split = (text: string): StreamState => {
    const stable = stablePart(text, state);
    const end = stable + cutOpenMath(text.slice(stable)).length;
    return splitStreamBlocks(isProse(text.slice(end)) ? text : text.slice(0, end), state);
  };

  return (written, done = false) => {
    const text = withPlainLineEnds(written);
    state = done ? { ...empty, ...splitBlocks(text) } : split(text);
    const { blocks, heads } = state;
    const definitions = findDefinitions(done ? blocks : blocks.slice(0, -1));
    const former = shown;
    shown = blocks.map((block, at) => {
      const source = withDefinitions(`${heads[at] ?? ''}${block}`, definitions);
      const open = !done && at === blocks.length - 1;
      const goesOn = heads[at] !== undefined;
      const known = former[at]?.source === source ? former[at] : former.findLast((one) => one.source === source);
      if (known?.open === open && known.goesOn === goesOn) return known;
      const html = (open && renderCode(block)) || htmlOrSource(open ? closeOpenBlocks(source) : source, render);
      return { html, source, open, goesOn };
    });
    return shown;
  };
}
