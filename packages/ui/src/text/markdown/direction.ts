import { RIGHT_TO_LEFT } from '@lumivane/core/text';

const BLOCKS = 'ul, ol, table, blockquote';
const blockTag = new RegExp(`<(/?)(?:${BLOCKS.replaceAll(', ', '|')})(?=[ >])`, 'g');

/** Lets outer lists, tables and quotations of well-formed HTML begin at the side where their first letters do. */
export function directBlocks(html: string): string {
  if (!RIGHT_TO_LEFT.test(html)) return html;
  let depth = 0;
  return html.replace(blockTag, (tag, end) => {
    if (end) depth--;
    else if (depth++ === 0) return `${tag} dir="auto"`;
    return tag;
  });
}

/** The same for a document, which may say itself how they run. */
export function directBlocksIn(root: Element): void {
  if (!RIGHT_TO_LEFT.test(root.textContent)) return;
  for (const block of root.querySelectorAll<HTMLElement>(BLOCKS)) if (!block.closest('[dir]')) block.dir = 'auto';
}
