import { REFUSALS } from '@lumivane/core/music';
import { type MakePart, refusal } from '../engine/index.ts';
import { keyNames } from '../samplers/index.ts';
import { DRUMS, locatorOf } from '../sound/index.ts';
import { listAssets } from './assets.ts';
import { catalogueTools } from './catalogue-tools.ts';
import { drumNames } from './note-names.ts';
import { mountedFolders } from './shelf.ts';
import { assetTools } from './tools.ts';
import { libraryMethods, libraryVerbs } from './verbs.ts';

/** The sounds that tracks can play. */
export const makeLibrary: MakePart = (context) => {
  const verbs = libraryVerbs(context);
  return {
    methods: {
      ...libraryMethods(context, verbs),
      'assets.list': async ({ project, args }) => {
        const { folder } = context.songs.get(project);
        const places = { folder, libraryRoot: context.options.libraryRoot, mounts: await mountedFolders(context) };
        return { assets: await listAssets(places, args) };
      },
      'instrument.noteNames': ({ project, track }) => {
        const song = context.songs.get(project);
        const row = song.tables.tracks[track];
        if (!row) throw refusal(REFUSALS.notFound, '这条轨已经不在了', 'This track no longer exists');
        const { kind, instrument } = row;
        if (kind !== 'instrument' || !instrument) return { names: {} };
        if (instrument.bank === DRUMS) return { names: drumNames(context.lang()) };
        return { names: keyNames(instrument, locatorOf(context, song)) };
      },
    },
    tools: [...assetTools(context), ...catalogueTools(context, verbs)],
  };
};
