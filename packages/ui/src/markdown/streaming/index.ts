import { htmlOrSource } from '../html-or-source.ts';
import { type MarkdownOptions, mdToHtml } from '../render.ts';
import { closeOpenBlocks } from './close-open-blocks.ts';
import { cutOpenMath } from './cut-open-math.ts';
import { openCodeRenderer } from './open-code.ts';
import { type StreamState, splitStreamBlocks, stablePart } from './split-blocks.ts';

export { closeOpenBlocks } from './close-open-blocks.ts';
export { cutOpenMath } from './cut-open-math.ts';
export { repairLastLine } from './repair-last-line.ts';
export { type SplitBlocks, type StreamState, splitBlocks, splitStreamBlocks } from './split-blocks.ts';

export interface StreamedMarkdown {
  /** The HTML of each block. */
  html: string[];
  /** How many blocks at the start will not change any more. */
  frozen: number;
}

/**
 * Renders a text that grows: call it with the whole text so far, and with `done` once nothing follows. Only blocks that
 * changed are rendered again.
 */
export function streamMarkdown(options?: MarkdownOptions): (text: string, done?: boolean) => StreamedMarkdown {
  const render = (source: string): string => mdToHtml(source, options);
  const renderCode = openCodeRenderer(render);
  const renderOpen = (block: string): string => renderCode(block) ?? htmlOrSource(closeOpenBlocks(block), render);
  let state: StreamState = { text: '', blocks: [], frozen: 0, stableLen: 0 };
  let sources: string[] = [];
  let html: string[] = [];
  return (text, done = false) => {
    const stable = stablePart(text, state);
    const end = done ? text.length : stable + cutOpenMath(text.slice(stable)).length;
    const next = splitStreamBlocks(text.slice(0, end), state);
    const kept = stable > 0 && next.frozen >= state.frozen ? state.frozen : 0;
    const shown = sources.slice(0, kept);
    const rendered = html.slice(0, kept);
    for (let at = kept; at < next.blocks.length; at++) {
      const source = next.blocks[at] as string;
      const open = !done && at === next.blocks.length - 1;
      // The same source reads otherwise once nothing follows any more.
      const key = open ? `${source}\0` : source;
      const known = key === sources[at] ? html[at] : undefined;
      rendered.push(known ?? (open ? renderOpen(source) : htmlOrSource(source, render)));
      shown.push(key);
    }
    state = next;
    sources = shown;
    html = rendered;
    return { html, frozen: next.frozen };
  };
}
