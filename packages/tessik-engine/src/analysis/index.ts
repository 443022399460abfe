/*
 * Gathers the analysis tools into one part of the engine, all built from the same context.
 */
import type { MakePart } from '../engine/index.ts';
import { fileTool } from './file-tool.ts';
import { loopTools } from './loop-tools.ts';
import { Loops } from './loops.ts';
import { referenceTools } from './reference-tools.ts';
import { samplerTools } from './sampler-tools.ts';
import { songTool } from './song-tool.ts';
import { transitionTool } from './transition-tool.ts';
import { voiceTools } from './voice-tools.ts';

export { soundAt } from './places.ts';

/** What the engine hears in sound, and what it makes of that. */
export const makeAnalysis: MakePart = (context) => {
  // One instance serves the loop tools and the shutdown below, which has to stop the very loops
  // those tools work with.
  const loops = new Loops(context);
  return {
    methods: {},
    shutdown: async () => loops.stop(),
    tools: [
      ...loopTools(context, loops),
      ...samplerTools(context),
      ...referenceTools(context),
      songTool(context),
      ...voiceTools(context),
      transitionTool(context),
      fileTool(context),
    ],
  };
};
