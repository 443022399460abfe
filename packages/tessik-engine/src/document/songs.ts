/*
 * Keeps the open songs in one map by id, each entry holding the song in memory, the saver that
 * writes it and what its file carries beside the tables. Opening and creating turn a path into a
 * key, wait their turn on that key and end in `add`, which ties song, journal and saver together
 * by callbacks. An edit then goes from the song to the journal, to the clients and last to the
 * saver. Closing and shutdown flush the saver first and end in `drop`.
 */
import { existsSync } from 'node:fs';
import { lstat, open, readFile, realpath } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import {
  ENGINE_ERRORS,
  type EngineEvent,
  type Foreign,
  lacksChanges,
  type OpenProject,
  type Params,
  PROJECT_ROW,
  packTables,
  REFUSALS,
  type SongOutline,
  type Tables,
} from '@lumivane/core/music';
import { createQueues } from '@lumivane/core/queue';
import { type Context, freeName, refusal, type Songs } from '../engine/index.ts';
import { checkAgent } from './agents.ts';
import {
  ENDING,
  hashOf,
  historyPathOf,
  newTables,
  type ProjectFile,
  readEnds,
  readHistory,
  readOutline,
  readProject,
  writeProject,
} from './file.ts';
import { checkInstruments } from './instruments.ts';
import { withSound } from './intake.ts';
import { Journal } from './journal.ts';
import { withPathsFrom } from './paths.ts';
import { diskRefusal, Saving } from './saving.ts';
import { type Done, OpenSong } from './song.ts';

type Base = Omit<Context, 'songs' | 'tools' | 'onEvent'>;

/**
 * `foreign` is one object shared by the song's callbacks and the saver, so it has to be changed in
 * place. A replacement put here would never reach the file.
 */
interface Entry {
  song: OpenSong;
  saving: Saving;
  foreign: Foreign;
  key: string;
}

/** An edit, or what the file holds beside the tables: the stages, or the brief. */
type Unsaved = Done | { record: string; value: object };

type Show = (outline: SongOutline) => void;

/**
 * Made afresh for each new song, since joining a file later writes into it.
 */
const nothing = (): Foreign => ({ fields: {}, tables: {} });

function checkName(path: string): void {
  // The case of the ending doesn't matter. A name that is nothing but the ending is refused.
  if (path.toLowerCase().endsWith(ENDING) && basename(path) !== ENDING) return;
  throw refusal(
    REFUSALS.pathRefused,
    `工程文件的名字要以 ${ENDING} 结尾`,
    `The name of a project file must end in ${ENDING}`,
  );
}

/** One file has one key, by whatever link it is reached. */
async function keyOf(path: string): Promise<string> {
  // Folder and file are resolved apart, because a file about to be created has no real path yet.
  // It gets the real folder plus its own name, so reaching that folder through a link still gives
  // the same key.
  const [folder, file] = await Promise.all(
    [dirname(path), path].map((place) => realpath(place).catch(() => undefined)),
  );
  if (!folder) throw refusal(REFUSALS.fileMissing, '工程的文件夹不在了', "The project's folder is gone");
  return file ?? join(folder, basename(path));
}

/** A song's file; `show` gets the outline before the rest is read. `hasChanged` says that somebody wrote into it meanwhile. */
async function readSong(path: string, show?: (outline: Tables) => void) {
  // The handle is closed on every way out, also when reading or `show` throws.
  await using file = await open(path);
  const [beginning, end] = show ? await readEnds(file) : [];
  const early = beginning && end && readOutline(beginning, end);
  if (early) show?.(early);
  // Reading from a handle starts at its current position, so `readEnds` must not move it, or the
  // content would lack its beginning.
  const content = await file.readFile();
  // When the two ends gave no outline, the whole content serves as both beginning and end.
  const late = show && !early && readOutline(content, content);
  if (late) show(late);
  const isSame = (piece: Buffer, start: number) => piece.equals(content.subarray(start, start + piece.length));
  // With 1000 bytes of content and an end piece of 200, the comparison starts at 800. The floor of
  // 0 is for a file that has shrunk below the piece: `subarray` would count a negative start from
  // the end.
  const hasChanged = early && !(isSame(beginning, 0) && isSame(end, Math.max(0, content.length - end.length)));
  return { content, hasChanged };
}

/** Nothing for a file that can't be read whole. */
function readWhole(content: Uint8Array): ProjectFile | undefined {
  try {
    const file = readProject(content);
    // A file with rows left out counts as unreadable, because in a comparison those rows would
    // look deleted.
    return file.damaged.length === 0 ? file : undefined;
  } catch {
    return undefined;
  }
}

/** Brings what another device or program has made of a song's file into the open song. */
function joinFile(song: OpenSong, foreign: Foreign, known: Uint8Array, found: Uint8Array, isOwn: boolean): boolean {
  const file = readWhole(found);
  // The known content is read again as the common base, from which both the song and the found
  // file may have moved on. An unreadable file gives false and changes nothing.
  const joined = file && song.join(readProject(known), file, { foreign, isOwn });
  if (!joined) return false;
  // The fields go through `song.keep` one by one, as the song was given `foreign.fields` itself as
  // its records. The tables are only needed for writing, so they are simply set.
  const { fields, tables } = joined.foreign;
  for (const [name, record] of Object.entries(fields))
    if (record !== song.record(name)) song.keep(name, record as object);
  foreign.tables = tables;
  return joined.isWhole;
}

/** The songs that are open, each once, and their files. */
export class OpenSongs implements Songs {
  private readonly context: Base;
  private readonly entries = new Map<string, Entry>();
  /** Opening and closing of one file happen one after the other. */
  private readonly inTurn = createQueues();
  /**
   * Songs being read, by the id that their outline already carries. These promises are fulfilled
   * even when reading fails.
   */
  private readonly loading = new Map<string, Promise<unknown>>();
  /**
   * Counts for `load` and `create` together. A load that fails has used up its number, so no id
   * comes twice.
   */
  private last = 0;

  constructor(context: Base) {
    this.context = context;
  }

  get(id: string): OpenSong {
    return this.entry(id).song;
  }

  /**
   * Undefined when nothing is being read under this id. Waiting doesn't prove success: `get` still
   * refuses the id after a failed read.
   */
  whenRead = (id: string): Promise<unknown> | undefined => this.loading.get(id);

  all(): OpenSong[] {
    return [...this.entries.values()].map(({ song }) => song);
  }

  describe({ id, path, tables, version, flags }: OpenSong): OpenProject {
    return { project: id, path, title: tables.project[PROJECT_ROW].metadata.title, version, ...flags };
  }

  /** `show` gets the outline before the notes are read. Until the song is there, `whenRead` knows of it. */
  async open(path: string, show?: Show): Promise<OpenSong> {
    checkName(path);
    const key = await keyOf(path);
    // Saving replaces a file, so it has to be the one that a link leads to.
    const isLink = await lstat(path).then(
      (found) => found.isSymbolicLink(),
      () => false,
    );
    return this.inTurn(key, async () => {
      // Looked up within the turn, so that the second of two simultaneous openings finds the song
      // of the first instead of loading it again.
      const song = this.withKey(key)?.song;
      if (!song) return this.load(isLink ? key : path, key, show);
      // A song already open shows its present tables and version, with the notes emptied as in an
      // outline.
      show?.({ ...this.describe(song), version: song.version, packed: packTables({ ...song.tables, notes: {} }) });
      return song;
    });
  }

  async create({ path, new: wanted, overwrite }: Params<'project.create'>): Promise<OpenSong> {
    checkName(path);
    const key = await keyOf(path);
    return this.inTurn(key, async () => {
      if (existsSync(path) && !overwrite)
        throw refusal(REFUSALS.pathRefused, '这里已经有同名的工程', 'A project of this name is already here');
      const tables = newTables(wanted);
      const foreign = nothing();
      const content = writeProject(tables, foreign);
      // Written before the old song is dropped: if the disk refuses, the song open under this key
      // stays open.
      await this.write(path, content);
      // Dropped without a flush, since saving the old song now would write over the new file.
      this.drop(this.withKey(key));
      return this.add({ id: `p${++this.last}`, path, key, tables, foreign, known: content, isNew: true });
    });
  }

  async close(id: string): Promise<void> {
    const entry = this.entry(id);
    await this.inTurn(entry.key, async () => {
      // If this or a flush throws, `drop` isn't reached and the song stays open.
      await entry.song.finish();
      // Somebody may edit while it is being saved.
      do await entry.saving.flush();
      while (entry.saving.pending);
      this.drop(entry);
    });
  }

  /** Saves now, whatever the clock says. */
  async save(id: string): Promise<void> {
    await this.entry(id).saving.flush();
  }

  /** Never replaces a file: gives the path that was free. */
  async saveCopy(id: string, wanted: string): Promise<string> {
    checkName(wanted);
    const { song, foreign } = this.entry(id);
    // Compared by key, so an open song is also recognised when the wanted path leads to it through
    // a link.
    if (this.withKey(await keyOf(wanted)))
      throw refusal(REFUSALS.pathRefused, '这个工程正开着', 'This project is open');
    const path = await freeName(wanted, ENDING);
    // In another folder the paths within the tables are rewritten for the copy. The open song
    // keeps its own tables, path and saver.
    const tables = dirname(path) === song.folder ? song.tables : withPathsFrom(song.tables, song.folder, dirname(path));
    await this.write(path, writeProject(tables, foreign));
    return path;
  }

  async shutdown(): Promise<void> {
    // One song that can't be saved must not keep the others from being saved and closed.
    await Promise.allSettled([...this.entries.values()].map(({ saving }) => saving.flush()));
    for (const entry of [...this.entries.values()]) this.drop(entry);
  }

  private async write(path: string, content: Uint8Array): Promise<void> {
    await this.context.ports.save(path, content).catch((error: unknown) => {
      throw diskRefusal(error);
    });
  }

  private entry(id: string): Entry {
    const entry = this.entries.get(id);
    if (entry) return entry;
    throw refusal(ENGINE_ERRORS.notOpen, '这个工程没有打开', 'This project is not open');
  }

  private withKey(key: string): Entry | undefined {
    return [...this.entries.values()].find((entry) => entry.key === key);
  }

  /**
   * Nothing is awaited between calling `read` and filling `loading`, so `show` can't give out an
   * id that `whenRead` doesn't know yet.
   */
  private load(path: string, key: string, show?: Show): Promise<OpenSong> {
    const id = `p${++this.last}`;
    const song = this.read(id, path, key, show);
    const settled = () => void this.loading.delete(id);
    // Handles both outcomes, so a failure reaches the caller through `song` alone and leaves no
    // unhandled rejection here.
    this.loading.set(id, song.then(settled, settled));
    return song;
  }

  private async read(id: string, path: string, key: string, show?: Show): Promise<OpenSong> {
    const showTables = (early: Tables) => {
      const { title } = early.project[PROJECT_ROW].metadata;
      // Undo and redo are off at this point because the history is still being read beside the
      // file.
      show?.({ project: id, path, title, version: 1, canUndo: false, canRedo: false, packed: packTables(early) });
    };
    const reading = readSong(path, show && showTables).catch(() => {
      throw refusal(REFUSALS.fileMissing, '找不到这个工程文件', 'The project file is not there');
    });
    // The history is optional: without its file the song opens with no steps.
    const [{ content, hasChanged }, steps] = await Promise.all([
      reading,
      readFile(historyPathOf(path)).catch(() => undefined),
    ]);
    const { tables, foreign, damaged } = readProject(content);
    const history = steps && readHistory(steps, hashOf(content));
    if (damaged.length > 0) this.context.ports.log(`${path}: left out ${damaged.join(', ')}`);
    // Content with damaged rows isn't passed on as `known`. The saver then has no base to start
    // from, and `add` leaves the journal unreplayed.
    const isWhole = damaged.length === 0;
    return this.add({
      id,
      path,
      key,
      tables,
      foreign,
      ...(isWhole && { known: content }),
      ...(history && { history }),
      // Clients that have seen the outline take over all of the song then.
      ...(hasChanged && { version: 2 }),
    });
  }

  private add(options: {
    id: string;
    path: string;
    key: string;
    tables: Tables;
    foreign: Foreign;
    /** A file of which all could be read. */
    known?: Uint8Array;
    history?: ReturnType<typeof readHistory>;
    version?: number;
    isNew?: boolean;
  }): OpenSong {
    const { ports, lang } = this.context;
    const { id, path, key, tables, foreign, known, history, version, isNew } = options;
    const emit = (event: EngineEvent) => ports.emit(event);
    // Named by the hash of the key, so the same file finds its journal again after a restart, by
    // whatever link it is opened.
    const journal = new Journal<Unsaved>(
      join(ports.cacheFolder, 'unsaved', `${hashOf(Buffer.from(key))}.jsonl`),
      ports.log,
    );
    // The callbacks name `song` and `saving`, which don't exist until later, so the constructor
    // must not call any that use them.
    const song = new OpenSong({
      id,
      path,
      tables,
      history,
      version,
      lang,
      log: ports.log,
      emit: (event) => {
        const { kind, patches } = event;
        // Read from the newest history step, so the song has to record a step before it emits.
        // With an empty history the label is empty and the actor is 'human'.
        const { label = '', actor = 'human' } = song.history.last ?? {};
        journal.add({ kind, patches, label, actor });
        // The windows show it before anything else happens.
        try {
          emit(event);
        } finally {
          // The edit is already in the tables, so it must be saved even if showing it throws.
          saving.changed();
        }
      },
      records: foreign.fields,
      kept: (record) => {
        // Takes the value from the shared fields, so the song has to store it there before calling
        // this.
        journal.add({ record, value: foreign.fields[record] as object });
        saving.changed();
        emit({ ev: 'record', project: id, record });
      },
      intake: (own, commands, signal) => withSound(own, commands, this.context, signal),
      checkInstruments: (commands) => checkInstruments(commands, dirname(path), this.context.options.libraryRoot),
      checkAgent: (commands) =>
        checkAgent(
          commands,
          dirname(path),
          this.context,
          song.tables.project[PROJECT_ROW].metadata.references,
          song.tables.tracks,
        ),
    });
    const saving = new Saving({
      path,
      known,
      save: ports.save,
      log: ports.log,
      // A function, so that each save writes the tables of that moment.
      content: () => writeProject(song.tables, foreign),
      history: song.history,
      journal,
      join: (known, found, isOwn) => joinFile(song, foreign, known, found, isOwn),
      lacks(former, known, found) {
        // A file that can't be read whole is never said to lack changes.
        const file = readWhole(found);
        return file !== undefined && lacksChanges(readProject(former), readProject(known), file);
      },
      tell: (state, zh, en) => emit({ ev: 'project', project: id, state, message: lang() === 'zh' ? zh : en }),
    });
    // Entered before the journal is replayed, so that a client can look up the song for any event
    // that this causes.
    this.entries.set(id, { song, saving, foreign, key });
    // A new file starts its journal afresh, without replaying edits left from an earlier file of
    // the same key. Otherwise unsaved records and edits are put back, told apart by the `record`
    // field.
    if (known && isNew) journal.begin(hashOf(known));
    else if (known)
      journal.recover(hashOf(known), (entry) =>
        'record' in entry ? song.keep(entry.record, entry.value) : song.redoDone(entry),
      );
    return song;
  }

  private drop(entry: Entry | undefined): void {
    if (!entry) return;
    const { id } = entry.song;
    // The saver stops first, so it doesn't write for a song that is gone. The event comes last,
    // when `get` already refuses the id.
    entry.saving.stop();
    this.entries.delete(id);
    entry.song.end();
    this.context.ports.emit({ ev: 'project', project: id, state: 'closed' });
  }
}
