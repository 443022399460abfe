import { rmSync, statSync, utimesSync } from 'node:fs';
import { DatabaseSync } from 'node:sqlite';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { SET_FILE } from '@lumivane/core/formats';
import { baseName, joinPath, type SourceEntry, setOf, sourceKindOf } from '@lumivane/core/library';
import { createQueue } from '@lumivane/core/queue';
import {
  hitKey,
  type IndexItem,
  isCharacter,
  isNoteLike,
  itemsOfCard,
  itemsOfNote,
  placeOf,
  type SemHit,
  setChunks,
  snippet,
  tokenize,
  wordPattern,
  wordsOf,
} from '@lumivane/core/semantic';
import { readRegularNow } from '../regular-files/index.ts';
import type { LibraryFiles } from './library-files.ts';

/** Counts up with each change of the tables, or of how a text becomes words. */
const VERSION = 2;

/**
 * The index holds which items have a word, and no text: that is read from the library's own files. Marks for its
 * set, and for a card, are words that no text has: they begin with a sign for private use.
 */
const TABLES = `
  create table origin (library text);
  create table files (id integer primary key, path text unique, stamp text);
  create table items (id integer primary key, file integer, place integer);
  create index items_by_file on items (file);
  create virtual table words using fts5 (tokens, content = '', contentless_delete = 1, detail = none,
    tokenize = "unicode61 remove_diacritics 0 categories 'L* N* M* Co' tokenchars '+#\\'");
  create virtual table vocabulary using fts5vocab (words, row);
  create table purges (since integer);
`;
/**
 * What SQLite says of a file that it can't use any more: it can't be read, is broken, has no room, contradicts itself, or is
 * none of its own. The higher bits tell more of it.
 */
const DAMAGED = new Set([10, 11, 13, 19, 26]);
const KIND = 0xff;

const PRIVATE = '\ue000';
const CARD = `${PRIVATE}card`;

/** Words of deleted texts stay in the file until its parts are merged. */
const PURGE_AFTER = 7 * 86_400_000;
const PAGES_MERGED_AT_ONCE = 500;

/** Some disks note the time no more exactly: a file that has just changed may do so again unseen. */
const CLOCK_STEP = 2000;

const MOST_WORDS = 60;
/** So many items with a word are looked at. */
const MOST_ROWS = 20_000;
/** Letters of an unfinished word that are enough to look for it. */
const PREFIX = 3;
/** A card has several items, and gives one hit. */
const SPARE = 4;

export interface LastingPorts {
  files: LibraryFiles;
  /** Tells this library from any other that may come to lie in its place. */
  identity: string;
  /** The items of a source that needs a reader, if they are known; fails otherwise. */
  readDocument(source: SourceEntry): Promise<IndexItem[]>;
}

export interface LastingOptions {
  k: number;
  set?: string;
  cards?: boolean;
}

interface KnownFile {
  id: number;
  path: string;
  stamp: string;
}

const UNCHANGED: IndexItem[] = [];
const quoted = (token: string) => `"${token.replaceAll('"', '')}"`;

function sourceAt(path: string): SourceEntry {
  const set = setOf(path);
  return { set, path: path.slice(set.length + 1), name: baseName(path), kind: sourceKindOf(path)! };
}

/** Of a file whose reading began at `start`; empty where it may have changed since, null where it is gone. */
function stampOf(place: string, start: number): string | null {
  try {
    const { size, mtimeMs, ctimeMs } = statSync(place);
    return start - Math.max(mtimeMs, ctimeMs) < CLOCK_STEP ? '' : `${size} ${mtimeMs} ${ctimeMs}`;
  } catch {
    return null;
  }
}

function open(place: string, identity: string): DatabaseSync {
  const opened = new DatabaseSync(place);
  try {
    opened.exec('pragma journal_mode = wal; pragma synchronous = normal; pragma secure_delete = on');
    const version = opened.prepare('pragma user_version').get()?.user_version;
    if (version === VERSION && opened.prepare('select library from origin').get()?.library === identity) return opened;
    if (version === 0 && !opened.prepare('select 1 from sqlite_schema').get()) {
      opened.exec(`begin; ${TABLES} pragma user_version = ${VERSION}`);
      opened.prepare('insert into origin values (?)').run(identity);
      opened.exec('commit');
      return opened;
    }
  } catch (error) {
    opened.close();
    throw error;
  }
  opened.close();
  throw new Error('Another version or library');
}

function removeLastingIndex(place: string): void {
  for (const ending of ['', '-wal', '-shm']) rmSync(place + ending, { force: true });
}

/**
 * Which words the library's cards and sources have, in a file that outlasts the application. It is a cache: where anything
 * is wrong with it, it begins anew.
 */
export function lastingIndex(place: string, { files, identity, readDocument }: LastingPorts) {
  let database = openAnew();
  const inTurn = createQueue();

  function openAnew(): DatabaseSync {
    try {
      return open(place, identity);
    } catch {
      removeLastingIndex(place);
      return open(place, identity);
    }
  }

  /** A damaged file shows itself at any step. */
  function using<Result>(act: () => Result): Result {
    try {
      return act();
    } catch (error) {
      if (!DAMAGED.has(((error as { errcode?: number }).errcode ?? 0) & KIND)) throw error;
      database.close();
      removeLastingIndex(place);
      database = openAnew();
      throw error;
    }
  }

  const all = <Row>(sql: string, ...values: (string | number)[]) => database.prepare(sql).all(...values) as Row[];
  const filesIn = (set: string) =>
    all<KnownFile>('select id, path, stamp from files where path >= ? and path < ?', `${set}/`, `${set}0`);

  function remove({ id }: KnownFile): void {
    for (const item of all<{ id: number }>('select id from items where file = ?', id))
      database.prepare('delete from words where rowid = ?').run(item.id);
    database.prepare('delete from items where file = ?').run(id);
    database.prepare('delete from files where id = ?').run(id);
  }

  function add(path: string, stamp: string, items: readonly IndexItem[]): void {
    const file = database.prepare('insert into files (path, stamp) values (?, ?)').run(path, stamp).lastInsertRowid;
    const addItem = database.prepare('insert into items (file, place) values (?, ?)');
    const addWords = database.prepare('insert into words (rowid, tokens) values (?, ?)');
    for (const [at, item] of items.entries()) {
      const tokens = new Set(tokenize(wordsOf(item)));
      if (tokens.size === 0) continue;
      const marks = [PRIVATE + hexOf(item.set), ...(item.card ? [CARD] : [])];
      addWords.run(addItem.run(file, at).lastInsertRowid, [...marks, ...tokens].join(' '));
    }
  }

  /** False where a document has yet to be read. */
  async function updateSet(set: string): Promise<boolean> {
    const start = Date.now();
    const stored = using(() => filesIn(set));
    const known = new Map<string, IndexItem[]>();
    for (const { path, stamp } of stored)
      if (stamp && stampOf(files.place(path), start) === stamp) known.set(path, UNCHANGED);
    const documents: SourceEntry[] = [];
    const isSet = set !== 'skills' && (await files.readText(joinPath(set, SET_FILE)));
    if (isSet)
      await setChunks(files, set, {
        known,
        onDocument: (source) => documents.push(source),
        readNote: (path) => files.readNote(path).catch(() => undefined),
        pace: () => {},
      });
    else known.clear();
    let isWhole = true;
    for (const source of documents) {
      const items = await readDocument(source).catch(() => null);
      if (items) known.set(joinPath(set, source.path), items);
      else isWhole = false;
    }
    const gone = stored.filter(({ path }) => known.get(path) !== UNCHANGED);
    const fresh = [...known].filter(([, items]) => items !== UNCHANGED);
    if (gone.length + fresh.length === 0) return isWhole;
    using(() => {
      database.exec('begin');
      try {
        gone.forEach(remove);
        for (const [path, items] of fresh) add(path, stampOf(files.place(path), start) ?? '', items);
        if (gone.length > 0)
          database.exec(`insert into purges select ${Date.now()} where not exists (select 1 from purges)`);
        database.exec('commit');
      } catch (error) {
        if (database.isTransaction) database.exec('rollback');
        throw error;
      }
    });
    return isWhole;
  }

  /** Merges the index's parts, step by step, which leaves the words of deleted texts behind. */
  async function purge(isUrgent: boolean): Promise<void> {
    const [due] = using(() => all<{ since: number }>('select since from purges'));
    if (!due || !(isUrgent || Date.now() - due.since > PURGE_AFTER)) return;
    for (let pages = -PAGES_MERGED_AT_ONCE; ; pages = PAGES_MERGED_AT_ONCE) {
      const changed = using(() => {
        const count = () => all<{ count: number }>('select total_changes() as count')[0]!.count;
        const before = count();
        database.prepare("insert into words (words, rank) values ('merge', ?)").run(pages);
        return count() - before;
      });
      if (changed < 2) break;
      await nextTurn();
    }
    using(() => database.exec('delete from purges; pragma wal_checkpoint(truncate)'));
  }

  /** What to look for, and what each of it counts. A word that no text has stands for those that begin with it. */
  function wanted(tokens: readonly string[]): { words: string; weight: number }[] {
    const [{ count }] = all<{ count: number }>('select count(*) as count from items') as [{ count: number }];
    const found = tokens.flatMap((token) => {
      const [known] = all<{ doc: number }>('select doc from vocabulary where term = ?', token);
      if (known)
        return { words: quoted(token), weight: Math.log(1 + count / known.doc), isRare: known.doc <= MOST_ROWS };
      const isBegun = token.length >= PREFIX || isCharacter(token);
      return isBegun ? { words: `${quoted(token)} *`, weight: 1, isRare: true } : [];
    });
    const rare = found.filter(({ isRare }) => isRare).map(({ words }) => words);
    const together = found.map(({ words }) => words).join(' AND ');
    if (rare.length === 0) return found.length > 1 ? [...found, { words: together, weight: 1 }] : found;
    // What nearly all texts have only tells apart those that have more.
    return found.map(({ words, weight, isRare }) => ({
      words: isRare ? words : `${words} AND (${rare.join(' OR ')})`,
      weight,
    }));
  }

  async function itemsAt(path: string): Promise<IndexItem[]> {
    const source = sourceAt(path);
    const isCard = source.path.startsWith('cards/');
    if (!isCard && !isNoteLike(source.kind)) return readDocument(source);
    // Somebody waits, while the threads that read files for all others have a whole library to read.
    const bytes = readRegularNow(files.place(path));
    if (!bytes) return [];
    return isCard ? itemsOfCard(path, bytes.toString()) : [...itemsOfNote(source, bytes)];
  }

  async function follow(sets: readonly string[] | undefined, isUrgent: boolean): Promise<boolean> {
    const listed =
      sets ?? (await files.list('')).flatMap(({ name, dir }) => (dir && !name.startsWith('.') ? name : []));
    const stored = sets
      ? []
      : using(() => all<{ path: string }>('select path from files')).map(({ path }) => setOf(path));
    let isWhole = true;
    for (const set of new Set([...listed, ...stored])) {
      isWhole = (await updateSet(set)) && isWhole;
      await nextTurn();
    }
    await purge(isUrgent);
    // By which it is known how old the index is.
    if (!sets) utimesSync(place, new Date(), new Date());
    return isWhole;
  }

  return {
    /**
     * Follows the files of these sets, or of all. With `isUrgent` no word of what was deleted stays. False where documents
     * have yet to be read. One at a time: two would both add what is new.
     */
    update: (sets?: readonly string[], isUrgent = false): Promise<boolean> => inTurn(() => follow(sets, isUrgent)),

    async search(query: string, { k, set, cards }: LastingOptions): Promise<SemHit[]> {
      const marks = [...(set ? [PRIVATE + hexOf(set)] : []), ...(cards ? [CARD] : [])].map(quoted);
      const tokens = [...new Set(tokenize(query))].slice(0, MOST_WORDS);
      const rows = using(() => {
        const parts = wanted(tokens);
        if (parts.length === 0) return [];
        // What has more of the query's words comes before what has one that is rare.
        const match = `select * from (select rowid as item, ? as weight from words where words match ? limit ${MOST_ROWS})`;
        return all<{ path: string; place: number }>(
          `select path, place from (
             select item, sum(weight) * count(*) as score from (${parts.map(() => match).join(' union all ')})
             group by item order by score desc, item limit ?
           ) join items on items.id = item join files on files.id = items.file order by score desc, item`,
          ...parts.flatMap(({ words, weight }) => [weight, [...marks, `(${words})`].join(' AND ')]),
          k * SPARE,
        );
      });

      const known = new Map<string, Promise<IndexItem[]>>();
      const pattern = wordPattern(query);
      const hits = new Map<string, SemHit>();
      for (const { path, place: at } of rows) {
        if (hits.size === k) break;
        if (!known.has(path))
          known.set(
            path,
            itemsAt(path).catch(() => []),
          );
        const item = (await known.get(path)!)[at];
        // The file has changed since, or is gone.
        if (!item || hits.has(hitKey(item))) continue;
        hits.set(hitKey(item), { id: item.id, item: { ...placeOf(item), preview: snippet(item, pattern) } });
      }
      return [...hits.values()];
    },

    close(): void {
      if (database.isOpen) database.close();
    },
  };
}

/** A set's name as one word. */
const hexOf = (name: string): string => Buffer.from(name.normalize('NFC')).toString('hex');
