/*
 * Gathers the delivery tools and the methods that report missing sounds and export a song as WAV
 * or MIDI. Each method looks up the song by its project first. The mix is rendered, encoded and
 * only then given a place and saved, while MIDI is made straight from the song's tables with no
 * render.
 */
import { MASTER } from '@lumivane/core/music';
import { freePlace, type MakePart } from '../engine/index.ts';
import { locatorOf, unsungPlan } from '../sound/index.ts';
import { aafTool } from './aaf/index.ts';
import { encode } from './encoder.ts';
import { freezeTool } from './freeze.ts';
import { masterTool } from './master.ts';
import { midiFile } from './midi.ts';
import { probeTool } from './probe.ts';
import { incompleteIn, tellMissingSounds, unconvertedIn, unmadeIn, withRendered } from './rendering.ts';
import { stemsTool } from './stems.ts';
import { syncTool } from './sync.ts';
import { vocalLevelTool } from './vocal-level.ts';

export { inFolder } from '../engine/index.ts';
export { encodeWav } from '../signal/index.ts';
export { singersIn } from './credits.ts';
export { encode } from './encoder.ts';
export { convert, findFfmpeg } from './ffmpeg.ts';
export { goalsIn, keepGoals, VOCAL_TOLERANCE_LU } from './mix-goals.ts';
export { told, withRendered } from './rendering.ts';

/** Songs leave the engine here: as sound and as notes. */
export const makeDelivery: MakePart = (context) => ({
  tools: [masterTool, stemsTool, aafTool, syncTool, probeTool, vocalLevelTool, freezeTool].map((make) => make(context)),
  methods: {
    'project.missing': async ({ project }, { signal }) => {
      const song = context.songs.get(project);
      const plan = await unsungPlan(context, song, signal);
      // A set, because several tracks can have lost the same recording.
      const recordings = new Set(plan.tracks.flatMap(({ lost = [] }) => lost.map(({ path }) => path)));
      const unmade = unmadeIn(context, song);
      const voices = unconvertedIn(plan, song, context.lang());
      return {
        recordings: [...recordings],
        instruments: incompleteIn(plan, song),
        ...(unmade.length > 0 && { unmade }),
        ...(voices.length > 0 && { voices }),
      };
    },
    'export.mix': async ({ project, path, options = {} }, call) => {
      const song = context.songs.get(project);
      // The master after its fader, and measured, because the clipping check below needs the
      // loudness result.
      const outputs = [{ strip: MASTER, tap: 'post' as const, measure: true }];
      return withRendered(
        context,
        song,
        call,
        () => ({ outputs }),
        async ({ files, frames, plan, loudness: [loudness] }) => {
          const { bitDepth, dither } = options;
          // Only what the caller chose is passed on: `dither: false` becomes 'none', but a
          // `dither` that wasn't given leaves no key at all, so the encoder's own default holds.
          const output = {
            ...(bitDepth && { bitDepth }),
            ...(dither !== undefined && { dither: dither ? ('tpdf' as const) : ('none' as const) }),
          };
          const wav = await encode({ file: files[0], frames, sampleRate: plan.sampleRate, output }, call.signal);
          const file = await freePlace(song, path, '.wav');
          await context.ports.save(file, wav);
          // 32-bit floats can hold samples above full scale, so nothing is cut off there. With 3
          // clipped samples a 16-bit file reports `clips: true`, and a 32f file says nothing.
          const clips = bitDepth !== '32f' && (loudness?.clipped ?? 0) > 0;
          return { path: file, ...tellMissingSounds(context, song, plan), ...(clips && { clips }) };
        },
      );
    },
    'export.midi': async ({ project, path }) => {
      const song = context.songs.get(project);
      // `.midi` in any case is kept as the ending; every other path gets `.mid`.
      const file = await freePlace(song, path, /\.midi$/i.test(path) ? '.midi' : '.mid');
      await context.ports.save(file, midiFile(song.tables, locatorOf(context, song)));
      return { path: file };
    },
  },
});
