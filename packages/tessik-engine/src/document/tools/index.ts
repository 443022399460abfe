/*
 * Gathers the tools that read and edit a song into one array, and passes `viewOf` on for callers
 * that want the view without the tool.
 */
import type { Tool } from '../../engine/index.ts';
import { blueprintTool, editTool, writeBarClipTool } from './edit.ts';
import { shapeTool } from './expression.ts';
import { humanizeTool } from './humanize.ts';
import { mixTool } from './master-chain.ts';
import { viewTool } from './view.ts';

export { viewOf } from './view.ts';

export const documentTools: Tool[] = [
  viewTool,
  editTool,
  writeBarClipTool,
  blueprintTool,
  humanizeTool,
  shapeTool,
  mixTool,
];
