import { packTables, REFUSALS } from '@lumivane/core/music';
import { type MakeDocument, refusal } from '../engine/index.ts';
import { splitLyrics } from './lyrics.ts';
import { OpenSongs } from './songs.ts';
import { documentTools, viewOf } from './tools/index.ts';

export { MAX_BARS } from './schemas.ts';
export { viewOf };

/** The songs: their tables, commands, history and files. */
export const makeDocument: MakeDocument = (context) => {
  const songs = new OpenSongs(context);
  return {
    songs,
    methods: {
      'project.open': async ({ path }) => songs.describe(await songs.open(path)),
      'project.create': async (params) => songs.describe(await songs.create(params)),
      'project.snapshot': ({ project, packed }) => {
        const { version, tables, flags } = songs.get(project);
        return { version, ...(packed === true ? { packed: packTables(tables) } : { tables }), ...flags };
      },
      'project.info': ({ project }) => songs.describe(songs.get(project)),
      'project.close': async ({ project }) => {
        await songs.close(project);
        return {};
      },
      'project.save': async ({ project }) => {
        await songs.save(project);
        return { path: songs.get(project).path };
      },
      'project.saveCopy': async ({ project, path }) => {
        return { path: await songs.saveCopy(project, path) };
      },
      'project.transact': ({ project, commands, ...options }, { signal }) => {
        const song = songs.get(project);
        if (!Array.isArray(commands)) throw refusal(REFUSALS.badRequest, '没有命令', 'There are no commands');
        const addsSound = commands.some((command) => command?.cmd === 'addAudioClip');
        // All else is done at once, in the order of the requests.
        if (!addsSound) return song.transact(commands, options);
        return song.withSound(commands, { ...options, signal }).then((ready) => song.transact(ready, options));
      },
      'project.undo': ({ project, actor }) => songs.get(project).undo(actor),
      'project.redo': ({ project, actor }) => songs.get(project).redo(actor),
      'project.view': ({ project, scope }) => viewOf(songs.get(project), scope),
      'lyrics.split': ({ text, lang }) => ({ tokens: splitLyrics(text, lang) }),
      'project.history': ({ project }) => ({ items: songs.get(project).items() }),
    },
    tools: documentTools,
    shutdown: () => songs.shutdown(),
  };
};
