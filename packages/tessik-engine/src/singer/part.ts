import type { MakePart } from '../engine/index.ts';
import { bakePitchTool } from './tools/bake.ts';
import { pitchCurveTool } from './tools/curve.ts';
import { sculptVocalTool } from './tools/sculpt.ts';

/** How voices sing is shaped through here. */
export const makeSinging: MakePart = () => ({
  methods: {},
  tools: [pitchCurveTool, bakePitchTool, sculptVocalTool],
});
