import { type MarkdownOptions, mdToHtml } from '../render.ts';
import { closeOpenBlocks } from './close-open-blocks.ts';
import { cutOpenMath } from './cut-open-math.ts';
import { type StreamState, splitStreamBlocks } from './split-blocks.ts';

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
  let state: StreamState | undefined;
  let sources: string[] = [];
  let html: string[] = [];
  return (text, done = false) => {
    const stable = state && text.startsWith(state.text.slice(0, state.stableLen)) ? state.stableLen : 0;
    state = splitStreamBlocks(done ? text : text.slice(0, stable) + cutOpenMath(text.slice(stable)), state);
    const { blocks, frozen } = state;
    const shown = blocks.map((block, at) => (done || at < blocks.length - 1 ? block : closeOpenBlocks(block)));
    html = shown.map((source, at) => (source === sources[at] ? (html[at] as string) : mdToHtml(source, options)));
    sources = shown;
    return { html, frozen };
  };
}
