/*
 * Wires the library into the engine: its methods, its tools and its shutdown. The methods and the
 * catalogue tools share one set of verbs on one host, whose jobs are stopped at the end. Listing
 * assets also starts measuring unheard singers in the background, and an event then says that the
 * list is worth asking for again.
 */
import { type Asset, DRUM_NAMES, REFUSALS } from '@lumivane/core/music';
import { type Context, freePlace, type MakePart, refusal } from '../engine/index.ts';
import { keyNames } from '../samplers/index.ts';
import { isMeasured, measureRange } from '../singer/index.ts';
import { DRUMS, locatorOf } from '../sound/index.ts';
import { listAssets } from './assets.ts';
import { catalogueTools } from './catalogue-tools.ts';
import { creditsText } from './credits.ts';
import { mountedFolders } from './shelf.ts';
import { assetTools } from './tools.ts';
import { Host, libraryMethods, libraryVerbs } from './verbs/index.ts';

/** Listens to voices that nobody has heard yet, and then tells that there is more to know. */
async function learnRanges({ ports }: Context, project: string, assets: readonly Asset[]): Promise<void> {
  const unknown = assets.flatMap(({ type, absolutePath }) =>
    type === 'utau' && absolutePath && !isMeasured(absolutePath) ? [absolutePath] : [],
  );
  // One voice after another. A failure is logged and the rest still get their turn, so the event
  // below goes out even if some stayed unmeasured.
  for (const path of unknown) await measureRange(path).catch((error) => ports.log(`${path}: ${error}`));
  if (unknown.length > 0) ports.emit({ ev: 'assets', project });
}

/** The sounds that tracks can play. */
export const makeLibrary: MakePart = (context) => {
  const host = new Host(context);
  const verbs = libraryVerbs(host);
  return {
    methods: {
      ...libraryMethods(context, verbs),
      'assets.list': async ({ project, args }) => {
        const { folder } = context.songs.get(project);
        const places = { folder, libraryRoot: context.options.libraryRoot, mounts: await mountedFolders(context) };
        const assets = await listAssets(places, args);
        // Not awaited, so the list returns at once, and ranges still unknown follow after the
        // 'assets' event.
        void learnRanges(context, project, assets);
        return { assets };
      },
      'export.credits': async ({ project, path, lang = context.lang() }) => {
        const song = context.songs.get(project);
        // A language other than 'en' falls back to Chinese.
        const text = await creditsText(context, song, lang === 'en' ? 'en' : 'zh');
        const file = await freePlace(song, path, '.txt');
        await context.ports.save(file, Buffer.from(text));
        // Returns the place that was actually written, which freePlace chose, not the path that
        // was asked for.
        return { path: file };
      },
      'instrument.noteNames': ({ project, track }) => {
        const song = context.songs.get(project);
        const row = song.tables.tracks[track];
        if (!row) throw refusal(REFUSALS.notFound, '这条轨已经不在了', 'This track no longer exists');
        const { kind, instrument } = row;
        // A track that is no instrument track, or has no instrument yet, gives empty names rather
        // than an error.
        if (kind !== 'instrument' || !instrument) return { names: {} };
        // The drum bank takes the fixed names in the current language; other instruments are asked
        // for their own key names.
        if (instrument.bank === DRUMS) {
          const lang = context.lang();
          return { names: Object.fromEntries(Object.entries(DRUM_NAMES).map(([key, name]) => [key, name[lang]])) };
        }
        return { names: keyNames(instrument, locatorOf(context, song)) };
      },
    },
    tools: [...assetTools(context), ...catalogueTools(context, verbs)],
    shutdown: () => host.jobs.stop(),
  };
};
