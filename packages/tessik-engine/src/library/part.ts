import { REFUSALS } from '@lumivane/core/music';
import { type MakePart, refusal } from '../engine/index.ts';
import { DRUMS } from '../sound/index.ts';
import { listAssets } from './assets.ts';
import { drumNames } from './note-names.ts';
import { assetTools } from './tools.ts';

/** The sounds that tracks can play. */
export const makeLibrary: MakePart = (context) => ({
  methods: {
    'assets.list': async ({ project, args }) => {
      const { folder } = context.songs.get(project);
      return { assets: await listAssets({ folder, libraryRoot: context.options.libraryRoot }, args) };
    },
    'instrument.noteNames': ({ project, track }) => {
      const row = context.songs.get(project).tables.tracks[track];
      if (!row) throw refusal(REFUSALS.notFound, '这条轨已经不在了', 'This track no longer exists');
      const isKit = row.kind === 'instrument' && row.instrument?.bank === DRUMS;
      return { names: isKit ? drumNames(context.lang()) : {} };
    },
  },
  tools: assetTools(context),
});
