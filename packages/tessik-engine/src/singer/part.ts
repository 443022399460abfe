/*
 * Ties singing into the engine: one context goes to the remarks, the lyric check and the tools
 * that need it. Tools given `context.lang` receive the function itself, not its present result.
 */
import type { MakePart } from '../engine/index.ts';
import { bankOf } from './built-in.ts';
import { lintLyrics } from './lint.ts';
import { remarksOnChanges } from './remarks.ts';
import { stopSinging } from './sound.ts';
import { bakePitchTool } from './tools/bake.ts';
import { insertBreathsTool } from './tools/breaths.ts';
import { pitchCurveTool } from './tools/curve.ts';
import { flowPatternTool } from './tools/flow.ts';
import { setPhonemesTool } from './tools/phonemes.ts';
import { sculptVocalTool } from './tools/sculpt.ts';

/** How voices sing is shaped through here. */
export const makeSinging: MakePart = (context) => ({
  shutdown: stopSinging,
  remarksOn: (song, changes) => remarksOnChanges(context, song, changes),
  methods: {
    'project.lintLyrics': async ({ project, track, bars, lang }) => {
      const song = context.songs.get(project);
      const bank = bankOf(context, song, track);
      // Absent or empty options leave their key out altogether instead of passing it as undefined.
      // With only a track given and no bank found, `asked` is just `{ track }`.
      const asked = { track, ...(bars && { bars }), ...(lang && { lang }), ...(bank && { bank }) };
      return { issues: await lintLyrics(song, asked, context.lang()) };
    },
  },
  tools: [
    pitchCurveTool(context),
    bakePitchTool(context),
    sculptVocalTool,
    flowPatternTool(context.lang),
    insertBreathsTool(context.lang),
    setPhonemesTool(context.lang),
  ],
});
