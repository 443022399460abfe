export { closeOpenBlocks } from './close-open-blocks.ts';
export { cutOpenMath } from './cut-open-math.ts';
export { repairLastLine } from './repair-last-line.ts';
export { splitStreamBlocks } from './split-blocks.ts';
export { streamMarkdown } from './stream-markdown.ts';
export { blockWriter } from './write-blocks.ts';
