import type { MakePart } from '../engine/index.ts';
import { freeName } from './free-name.ts';
import { midiFile } from './midi.ts';
import { renderMix } from './mix.ts';
import { encodeWav } from './wav.ts';

/** Songs leave the engine here: as sound and as notes. */
export const makeDelivery: MakePart = (context) => ({
  methods: {
    'export.mix': async ({ project, path, options }, call) => {
      const { sounds, sampleRate } = await renderMix(context, context.songs.get(project), call);
      const file = await freeName(path, '.wav');
      await context.ports.save(file, encodeWav(sounds[0], { sampleRate }, options));
      return { path: file };
    },
    'export.midi': async ({ project, path }) => {
      const { tables } = context.songs.get(project);
      // The save dialog has asked before it gave a name that is taken.
      const file = /\.midi?$/i.test(path) ? path : await freeName(path, '.mid');
      await context.ports.save(file, midiFile(tables));
      return { path: file };
    },
  },
});
