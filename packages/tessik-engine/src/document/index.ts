/*
 * Builds the part of the engine that answers requests about songs: its methods, its tools and a
 * shutdown, around one OpenSongs made for the context. A request names its project, songs.get
 * finds the open song, and the song or OpenSongs does the work. Edits run at once unless they
 * bring sound, which has to be made ready first.
 */
import { setTimeout } from 'node:timers';
import { packTables, REFUSALS } from '@lumivane/core/music';
import { type MakeDocument, refusal } from '../engine/index.ts';
import { capabilitiesIn } from '../singer/index.ts';
import { newTables, readProject, writeProject } from './file.ts';
import { bringsSound } from './intake.ts';
import { splitLyrics } from './lyrics.ts';
import { OpenSongs } from './songs.ts';
import { emptyTables } from './store.ts';
import { documentTools, viewOf } from './tools/index.ts';

export { MAX_BARS } from './schemas.ts';
export { viewOf };

/**
 * The timer with this delay is unref'd, so it does not keep a process alive that is otherwise
 * done.
 */
const IDLE_MS = 300;
/**
 * Serves only to be written and read once, so it has to pass the checks of newTables.
 */
const EMPTY = { title: '', bpm: 120, timeSignature: [4, 4] as [number, number], bars: 1 };

/** The songs: their tables, commands, history and files. */
export const makeDocument: MakeDocument = (context) => {
  const songs = new OpenSongs(context);
  // What checks a file is compiled at its first use: that takes longer than to read what a song's lanes show.
  setTimeout(() => readProject(writeProject(newTables(EMPTY), { fields: {}, tables: {} })), IDLE_MS).unref();
  return {
    songs,
    methods: {
      'project.open': async ({ path, outline }, { progress }) =>
        songs.describe(await songs.open(path, outline ? (early) => progress(0, '', early) : undefined)),
      'project.create': async (params) => songs.describe(await songs.create(params)),
      'project.snapshot': ({ project, packed, notes }) => {
        const { version, tables: all, flags } = songs.get(project);
        // With notes asked for, the other tables are sent empty, so a caller can fetch the notes
        // apart from the rest.
        const tables = notes === true ? { ...emptyTables(), notes: all.notes } : all;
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
        // The type does not bind what a request really carries, so this is checked before the
        // commands are looked through.
        if (!Array.isArray(commands)) throw refusal(REFUSALS.badRequest, '没有命令', 'There are no commands');
        // All else is done at once, in the order of the requests.
        if (!bringsSound(song, commands)) return song.transact(commands, options);
        // Other requests may change the song during this wait, so the commands apply to it as it
        // is afterwards. The signal reaches only the preparation, not the edit.
        return song.withSound(commands, { ...options, signal }).then((ready) => song.transact(ready, options));
      },
      'project.undo': ({ project, actor }) => songs.get(project).undo(actor),
      'project.redo': ({ project, actor }) => songs.get(project).redo(actor),
      'project.view': async ({ project, scope }) => {
        const song = songs.get(project);
        return viewOf(song, scope, await capabilitiesIn(context, song));
      },
      'lyrics.split': ({ text, lang }) => ({ tokens: splitLyrics(text, lang) }),
      'project.history': ({ project }) => ({ items: songs.get(project).items() }),
    },
    tools: documentTools,
    shutdown: () => songs.shutdown(),
  };
};
