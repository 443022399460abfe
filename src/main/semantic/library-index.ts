import { setFlagsFromString } from 'node:v8';
import type { UnreadableSource } from '@lumivane/core/channels';
import { SET_FILE } from '@lumivane/core/formats';
import { joinPath, type SourceEntry } from '@lumivane/core/library';
import {
  type IndexItem,
  type Pace,
  type ReadingFS,
  readShard,
  SemanticEngine,
  SHARD_FOLDER,
  type Shard,
  setChunks,
  TextMap,
} from '@lumivane/core/semantic';

export interface IndexPorts {
  fs: ReadingFS & { readNote(path: string): Promise<Uint8Array> };
  /** The items of a source that needs a reader. */
  readDocument(source: SourceEntry): Promise<IndexItem[]>;
  wantsVectors(): boolean;
  changed(): void;
  failed(set: string, error: unknown): void;
  pace: Pace;
}

/** What is loaded of one set; files are named by their library paths. */
interface LoadedSet {
  known: TextMap<IndexItem[]>;
  /** Documents that wait, are being read, or could not be read for this reason. */
  documents: Map<string, { reason?: string }>;
  /** Files and folders that changed since. */
  touched: Set<string>;
  items: IndexItem[];
  unread: Set<string>;
  /** The library's shard; undefined until it is read. */
  stored?: Shard | null;
  /** The newer one that this computer made. */
  computed?: Shard;
}

const LOAD_DOCUMENTS_EVERY = 1000;

/**
 * While a library is indexed, V8 would double its young generation again and again. That holds up every request for up to
 * 100 ms, and indexing is no faster for it. Other work is, such as on long texts, so it may grow before and after.
 */
const letMemoryGrow = (may: boolean) => setFlagsFromString(`--semi-space-growth-factor=${may ? 2 : 1}`);

/** The set that a changed path belongs to; none for the library's own hidden files. */
export function setOfPath(path: string): string | undefined {
  const [set] = path.split('/');
  return set && !set.startsWith('.') ? set : undefined;
}

/**
 * Keeps the engine in step with the files of one library. Only what changed is read again. Cards and texts come first;
 * documents follow one by one, since a large book takes minutes.
 */
export function createLibraryIndex({ fs, readDocument, wantsVectors, changed, failed, pace }: IndexPorts) {
  const engine = new SemanticEngine(pace);
  const sets = new Map<string, LoadedSet>();
  const stale = new Set<string>();
  /** Somebody waits for this one. */
  let searched: string | undefined;
  let listed = false;
  let closed = false;
  let loading: Promise<void> | undefined;
  let loadedAt = 0;
  let reading = Promise.resolve();
  let documentsLeft = 0;

  function queueDocument(loaded: LoadedSet, source: SourceEntry): void {
    const path = joinPath(source.set, source.path);
    if (loaded.documents.has(path)) return;
    const document: { reason?: string } = {};
    const isWanted = () => !closed && sets.get(source.set) === loaded && loaded.documents.get(path) === document;
    loaded.documents.set(path, document);
    documentsLeft++;
    reading = reading.then(async () => {
      try {
        const items = isWanted() ? await readDocument(source) : [];
        if (isWanted()) loaded.known.set(path, items);
        stale.add(source.set);
      } catch (error) {
        document.reason = (error as Error).message;
        if (isWanted()) console.warn('[semantic]', path, document.reason);
      }
      documentsLeft--;
      if (documentsLeft === 0 || Date.now() - loadedAt > LOAD_DOCUMENTS_EVERY) void load();
    });
  }

  function forgetTouched(set: string, loaded: LoadedSet): void {
    const { known, documents, touched } = loaded;
    const folders: string[] = [];
    for (const path of touched) {
      if (path === set || path.split('/')[1] === SHARD_FOLDER) loaded.stored = undefined;
      if (![known.delete(path), documents.delete(path)].includes(true)) folders.push(path);
    }
    touched.clear();
    if (folders.length === 0) return;
    const gone = new Set(folders);
    const isInside = (path: string): boolean => {
      const end = path.lastIndexOf('/');
      return end > 0 && (gone.has(path.slice(0, end)) || isInside(path.slice(0, end)));
    };
    for (const files of [known, documents]) for (const path of files.keys()) if (isInside(path)) files.delete(path);
  }

  async function loadSet(set: string): Promise<void> {
    if (set === 'skills' || !(await fs.readText(joinPath(set, SET_FILE)))) {
      if (sets.delete(set)) await engine.dropSet(set);
      return;
    }
    const loaded: LoadedSet = sets.get(set) ?? {
      known: new TextMap(),
      documents: new Map(),
      touched: new Set(),
      items: [],
      unread: new Set(),
    };
    sets.set(set, loaded);
    forgetTouched(set, loaded);
    const onDocument = (source: SourceEntry) => queueDocument(loaded, source);
    const readNote = (path: string) => {
      loaded.documents.delete(path);
      return fs.readNote(path).catch((error) => void loaded.documents.set(path, { reason: error.message }));
    };
    Object.assign(loaded, await setChunks(fs, set, { known: loaded.known, onDocument, readNote, pace }));
    if (!wantsVectors()) [loaded.stored, loaded.computed] = [undefined, undefined];
    else if (!loaded.computed && loaded.stored === undefined) loaded.stored = await readShard(fs, set);
    await engine.setSet(set, loaded.computed ?? loaded.stored ?? null, loaded.items, loaded.unread);
  }

  async function loadStale(): Promise<void> {
    while (!closed && (!listed || stale.size > 0)) {
      if (!listed) {
        listed = true;
        for (const { name, dir } of await fs.list('')) if (dir && setOfPath(name)) stale.add(name);
        for (const set of sets.keys()) stale.add(set);
      }
      const [next] = stale;
      const set = searched !== undefined && stale.has(searched) ? searched : next;
      if (set === undefined || closed) continue;
      stale.delete(set);
      await loadSet(set).catch((error) => failed(set, error));
    }
  }

  /** Resolves when all that changed is found, but for the documents that are not read yet. Begins with the given set. */
  function load(first?: string): Promise<void> {
    searched = first ?? searched;
    if (loading) return loading;
    if (listed && stale.size === 0) return Promise.resolve();
    letMemoryGrow(false);
    loading = loadStale().finally(() => {
      letMemoryGrow(true);
      [loading, loadedAt] = [undefined, Date.now()];
      changed();
    });
    return loading;
  }

  const isSettled = (): boolean => closed || (listed && !loading && stale.size === 0 && documentsLeft === 0);

  return {
    engine,
    load,
    isSettled,

    /** Resolves when the documents are read too. */
    async settle(): Promise<void> {
      while (!isSettled()) await Promise.all([load(), reading]);
    },

    touch(paths: readonly string[]): void {
      for (const path of paths) {
        const set = setOfPath(path);
        if (!set) continue;
        if (path === set) listed = false;
        stale.add(set);
        sets.get(set)?.touched.add(path);
      }
    },

    /** Looks at every set again; `anew` trusts nothing that was read before. */
    touchAll(anew = false): void {
      listed = false;
      if (anew) for (const [set, { touched }] of sets) touched.add(set);
    },

    setIds: (): string[] => [...sets.keys()],
    contentOf: (set: string): Pick<LoadedSet, 'items' | 'unread'> | undefined => sets.get(set),

    async showShard(set: string, shard: Shard): Promise<void> {
      const loaded = sets.get(set);
      if (loaded) [loaded.computed, loaded.stored] = [shard, undefined];
      stale.add(set);
      await load();
    },

    unreadable: (): UnreadableSource[] =>
      [...sets.values()].flatMap(({ documents }) =>
        [...documents].flatMap(([path, { reason }]) => (reason === undefined ? [] : { path, reason })),
      ),

    close(): void {
      closed = true;
    },
  };
}

export type LibraryIndex = ReturnType<typeof createLibraryIndex>;
