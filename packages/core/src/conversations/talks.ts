import { tx } from '../i18n/index.ts';
import {
  type Change,
  changeBetween,
  exchangesOf,
  lastExchange,
  type Piece,
  type Placed,
  type Reading,
  withChange,
} from './exchanges.ts';
import type { Waiting } from './queues.ts';
import { holdsAll } from './same-talk.ts';
import type { Fields, KnownTalk, Refusal, SaidChange, TakenChange, ToldChange, WholeTalk } from './told.ts';
import type { TalkAtRest } from './waiting-lists.ts';

export interface StoredTalk<M> {
  fields: Fields;
  messages: M[];
}

export interface TalkPorts<M extends Placed, Asker> {
  /** Which file the conversation has in the library of whoever asks. */
  fileOf(asker: Asker, key: string): string;
  /** Null where there is no file. */
  versionOf(file: string): Promise<string | null>;
  /** When a file says that it was saved, read from its beginning alone. */
  stampOf(file: string): Promise<string | null | 'damaged'>;
  read(file: string): Promise<(StoredTalk<M> & { version: string }) | 'damaged' | null>;
  /**
   * Writes what `compose` gives for the version that it finds, null for no file. Gives the new version, or null where that
   * was nothing. The model's history comes along; with `keepsHistory`, where there is none the one in the file stays.
   */
  write(
    asker: Asker,
    key: string,
    compose: (version: string | null) => StoredTalk<M> | null,
    keepsHistory: boolean,
  ): Promise<string | null>;
  /** Keeps under another name a file that something else has damaged. */
  setAside(asker: Asker, key: string): Promise<void>;
  /** Makes a conversation of its own of what the file says. */
  keepCopy(asker: Asker, key: string): Promise<void>;
  /** What a shell has changed in a conversation after that was saved, and before the application ended. */
  catchUp(asker: Asker, key: string, stored: StoredTalk<M>): Promise<Partial<TalkState<M>> | null>;
  /** What waits for the conversation's turn; null where only its file knows. */
  queue(key: string): Waiting[] | null;
  /** These messages stand in the conversation now, and others the asker has taken away. */
  noteSaid(asker: Asker, key: string, said: string[], gone: string[]): void;
  /** Tells all pages, but for the one that has said it. */
  tell(key: string, change: ToldChange, sayer?: Asker): void;
  /** A message as pages know it, and how one of them is kept here. */
  reading: Reading<M>;
  /** What a limited page may change. `away` gives what was taken away last. */
  limit(change: Change<unknown>, away: (id: string) => unknown[] | undefined): Change<unknown>;
}

/** What a conversation is at a moment. */
export interface TalkState<M> extends StoredTalk<M> {
  /** What only windows show, such as whether a turn runs. */
  shown: Fields;
}

interface Talk<M> extends TalkState<M> {
  /** Its file may be newer than what is known of it here. */
  isWriting?: boolean;
  /** Of its last change. */
  number: number;
  /** Whoever has seen this change or a later one knows the conversation. */
  first: number;
  /** So does who has its file as it was saved at one of these times. */
  stamps: Set<string | null>;
  /** The change by which something else had written the file. */
  outside: number;
  version: string | null;
  /** The ids of all messages in the file, as said or as waiting. */
  stored: ReadonlySet<unknown>;
  /** The exchanges that were taken away last, which may come back. */
  away?: ReadonlyMap<string, M[]>;
  /** Counts what the file has to take, and how much of it that has. */
  edits: number;
  saved: number;
}

const MOST_TALKS = 24;
const SAVE_TRIES = 3;
/** Pages say these in other ways. */
const NOT_SAID = ['id', 'messages', 'transcript', 'queued', 'updated', 'otherFields'];
/** Of these the agents themselves tell. */
export const TURN_FIELDS: readonly string[] = ['running', 'reconnecting', 'turnOpen', 'turnMarker'];

const withFields = (before: Fields, change: Fields): Fields =>
  Object.fromEntries(Object.entries({ ...before, ...change }).filter(([, value]) => value !== null));

const sayable = (fields: Fields = {}): Fields =>
  Object.fromEntries(Object.entries(fields).filter(([name]) => ![...NOT_SAID, ...TURN_FIELDS].includes(name)));

const stampOf = ({ updated }: Fields): string | null => (typeof updated === 'string' ? updated : null);

const idsIn = ({ fields, messages }: StoredTalk<Placed>): Set<unknown> => {
  const queued = Array.isArray(fields.queued) ? (fields.queued as Waiting[]) : [];
  return new Set([...exchangesOf(messages).keys(), ...queued.map(({ id }) => id)]);
};

const isSaved = ({ edits, saved }: Talk<unknown>): boolean => edits === saved;

const isAtRest = (talk: Talk<unknown>): boolean => isSaved(talk) && !talk.shown.running && !talk.isWriting;

const hasSeen = ({ first, number }: Talk<unknown>, known: KnownTalk): boolean =>
  known.number >= first && known.number <= number;

/** What the page has said since that save may have ended with the process that heard it. */
const mayHaveForgotten = (talk: Talk<unknown>, known: KnownTalk): boolean =>
  known.number > 0 && !hasSeen(talk, known) && talk.stamps.has(known.updated);

/** Why what a page says can't be joined with the conversation: it speaks of another one. */
function refusalOf(talk: Talk<unknown>, known: KnownTalk): Refusal | undefined {
  if (hasSeen(talk, known)) return undefined;
  if (talk.stamps.has(known.updated) && !mayHaveForgotten(talk, known)) return undefined;
  return talk.version === null && talk.messages.length === 0 ? 'missing' : 'changed';
}

/** What a page says, as it fits the conversation by now. */
function fitting({ messages, shown }: Talk<Placed>, said: Change<unknown>): Change<unknown> {
  const known = exchangesOf(messages);
  // What an agent says belongs to the last question.
  const answered = shown.running ? lastExchange(messages) : undefined;
  const place = (piece: Piece<unknown>) =>
    answered && piece.isNew && !piece.before ? { ...piece, before: answered } : piece;
  // A question that comes again is known by its id.
  const isKnown = ({ id, isNew }: Piece<unknown>) => isNew && id !== '' && known.has(id);
  return {
    pieces: said.pieces.filter((piece) => !isKnown(piece)).map(place),
    gone: said.gone.filter((id) => known.has(id)),
  };
}

/**
 * Has each conversation that pages change, once: its messages, its fields and its file. Pages say what they change, hear
 * what the others have changed, and show that with their own words on top.
 */
export function createTalks<M extends Placed, Asker>(ports: TalkPorts<M, Asker>) {
  /** By file, the one that was changed last at the end. */
  const talks = new Map<string, Talk<M>>();
  const { keep: keepMessage, read: showMessage } = ports.reading;
  const deleted = new Set<string>();
  const jobs = new Map<string, Promise<unknown>>();
  const saves = new Map<string, { next?: Promise<boolean> | undefined; keepsHistory: boolean }>();
  // Pages may outlive the process, and know its numbers.
  let latest = Date.now();

  /** What is said of one conversation takes effect in the order in which it came. */
  function inOrder<T>(name: string, job: () => Promise<T>): Promise<T> {
    const done = (jobs.get(name) ?? Promise.resolve()).then(job);
    const settled: Promise<unknown> = done.catch(() => {}).then(() => jobs.get(name) === settled && jobs.delete(name));
    jobs.set(name, settled);
    return done;
  }

  function keep(file: string, talk: Talk<M>): Talk<M> {
    talks.delete(file);
    talks.set(file, talk);
    for (const [oldest, each] of talks) {
      if (talks.size <= MOST_TALKS) break;
      // Its file says it all, and it is read from there when it goes on.
      if (isAtRest(each) && each !== talk) talks.delete(oldest);
    }
    return talk;
  }

  /** The conversation as it is now. At rest it is what its file says, whoever has written that. */
  async function present(asker: Asker, key: string, file: string, mends = true): Promise<Talk<M>> {
    const known = talks.get(file);
    if (known && !isAtRest(known)) return known;
    const version = await ports.versionOf(file);
    if (known && (known.isWriting || known.version === version)) return known;
    const found = version === null ? null : await ports.read(file);
    if (found === 'damaged' && !mends) {
      if (known) return known;
      // It may still be on its way here, and nobody wants to replace it.
      throw new Error(`The file of ${key} can't be read`);
    }
    if (found === 'damaged') await ports.setAside(asker, key);
    const stored = found === 'damaged' ? null : found;
    if (known && !stored) return Object.assign(known, { version: null, stored: new Set() });
    const number = ++latest;
    const { fields, messages } = stored ?? { fields: {}, messages: [] };
    const missed = stored && (await ports.catchUp(asker, key, stored));
    const talk: Talk<M> = {
      ...{ number, first: known?.first ?? number, outside: known ? number : 0 },
      fields: withFields(fields, missed?.fields ?? {}),
      messages: missed?.messages ?? messages,
      shown: withFields(known?.shown ?? {}, missed?.shown ?? {}),
      version: stored?.version ?? null,
      ...{ stamps: new Set(known?.stamps).add(stampOf(fields)), edits: missed ? 1 : 0, saved: 0 },
      stored: idsIn({ fields, messages }),
    };
    // Only `look` finds out that it has come back.
    if (!deleted.has(file)) keep(file, talk);
    if (known) ports.tell(key, { number, before: -1 });
    return talk;
  }

  /** Lets the file be replaced that something else wrote while the conversation went on here, and loses nothing of it. */
  async function makeRoom(asker: Asker, key: string, file: string, talk: Talk<M>): Promise<void> {
    const stored = await ports.read(file);
    if (stored === 'damaged') await ports.setAside(asker, key);
    const found = stored === 'damaged' ? null : stored;
    const isKnown = !found || talk.stamps.has(stampOf(found.fields)) || holdsAll(talk.messages, found.messages);
    if (!isKnown) await ports.keepCopy(asker, key);
    talk.version = found?.version ?? null;
  }

  function contentOf(key: string, { fields, messages }: Talk<M>, updated: string): StoredTalk<M> {
    const { title, created = updated, updated: _, queued: stored, ...others } = fields;
    const queued = ports.queue(key)?.map(({ promoting, ...item }) => item) ?? stored;
    const isQueued = Array.isArray(queued) && queued.length > 0;
    // Lists of conversations read only the beginning of the file.
    return { fields: { title, created, updated, ...others, ...(isQueued && { queued }) }, messages };
  }

  async function write(asker: Asker, key: string, file: string, keepsHistory: boolean): Promise<boolean> {
    const talk = await inOrder(file, () => present(asker, key, file));
    // Whoever asks may have opened another library meanwhile.
    const isWanted = () => !deleted.has(file) && ports.fileOf(asker, key) === file;
    for (let tries = 0; tries < SAVE_TRIES && isWanted(); tries++) {
      if (tries > 0) await makeRoom(asker, key, file, talk);
      if (!isWanted()) break;
      const updated = new Date().toISOString();
      let { edits, stored } = talk;
      let queued: unknown;
      const compose = (there: string | null) => {
        if (deleted.has(file) || (there !== null && there !== talk.version)) return null;
        edits = talk.edits;
        const content = contentOf(key, talk, updated);
        ({ queued } = content.fields);
        stored = idsIn(content);
        return content;
      };
      talk.isWriting = true;
      let version: string | null;
      try {
        version = await ports.write(asker, key, compose, keepsHistory);
      } finally {
        talk.isWriting = false;
      }
      if (version === null) continue;
      const { created = updated } = talk.fields;
      // What a crash had left waiting there has gone since.
      Object.assign(talk, { version, stored, saved: edits, fields: { ...talk.fields, created, updated, queued } });
      talk.stamps.add(updated);
      const before = talk.number;
      talk.number = ++latest;
      ports.tell(key, { number: talk.number, before, fields: { created, updated } });
      return true;
    }
    if (!isWanted()) return false;
    throw new Error(tx('这个文件正在被别处不断改动'));
  }

  /** Whoever comes while one save is being made shares the next one. */
  function saveOnce(asker: Asker, key: string, file: string, keepsHistory: boolean): Promise<boolean> {
    const waiting = saves.get(file);
    if (waiting) {
      waiting.keepsHistory ||= keepsHistory;
      return waiting.next!;
    }
    const save: { next?: Promise<boolean>; keepsHistory: boolean } = { keepsHistory };
    saves.set(file, save);
    save.next = inOrder(`${file} save`, () => {
      saves.delete(file);
      return write(asker, key, file, save.keepsHistory);
    });
    return save.next;
  }

  return {
    /** Takes what a page has changed, and tells the others. One that is limited may only begin a conversation freely. */
    change(asker: Asker, key: string, all: SaidChange, isLimited = false): Promise<TakenChange | Refusal> {
      const file = ports.fileOf(asker, key);
      return inOrder(file, async () => {
        if (deleted.has(file)) return { number: all.number, before: all.number, gone: [] };
        const talk = await present(asker, key, file);
        const refusal = refusalOf(talk, all);
        if (refusal) return refusal;
        const isBegun = talk.version !== null || talk.messages.length > 0 || talk.away;
        const away = (id: string) => talk.away?.get(id)?.map(showMessage);
        const said = isLimited && isBegun && all.messages ? { ...all, messages: ports.limit(all.messages, away) } : all;
        const messages = said.messages && fitting(talk, said.messages);
        const hasMissed = said.messages?.pieces.some((piece) => !messages!.pieces.includes(piece));
        const fields = said.fields && sayable(said.fields);
        const shown = sayable(said.shown);
        const gone = messages?.gone ?? [];
        if (gone.length > 0) talk.away = exchangesOf(talk.messages);
        const before = talk.number;
        const stored = isSaved(talk) && { updated: stampOf(talk.fields) };
        if (messages) {
          const pieces = messages.pieces.map((piece) => ({ ...piece, rest: piece.rest.map(keepMessage) }));
          talk.messages = withChange(talk.messages, { ...messages, pieces }, ports.reading);
          // One who answers may not know yet that the question was taken away.
          const present = pieces.flatMap(({ id }) => (talk.messages.some(({ cp }) => cp === id) ? id : []));
          ports.noteSaid(asker, key, present, gone);
        }
        if (fields) talk.fields = withFields(talk.fields, fields);
        talk.shown = withFields(talk.shown, shown);
        if (messages || fields) talk.edits++;
        talk.number = ++latest;
        keep(file, talk);
        ports.tell(key, { number: talk.number, before, ...stored, messages, fields, shown }, asker);
        return { number: talk.number, before: before === talk.first ? 0 : before, gone, hasMissed };
      });
    },

    /** Changes a conversation without any page having said so, and tells all of them. False where that was deleted. */
    edit(asker: Asker, key: string, change: (talk: TalkState<M>) => Partial<TalkState<M>> | null): Promise<boolean> {
      const file = ports.fileOf(asker, key);
      return inOrder(file, async () => {
        if (deleted.has(file)) return false;
        const talk = await present(asker, key, file, false);
        const edited = change(talk);
        if (!edited) return true;
        const { messages = talk.messages, fields = {}, shown = {} } = edited;
        const changed = changeBetween(talk.messages, messages, ports.reading);
        const isForFile = changed !== null || Object.keys(fields).length > 0;
        if (!isForFile && Object.keys(shown).length === 0) return true;
        const pieces = changed?.pieces.map((piece) => ({ ...piece, rest: piece.rest.map(showMessage) })) ?? [];
        const added = pieces.filter(({ isNew }) => isNew).map(({ id }) => id);
        const [formerLast, last] = [lastExchange(talk.messages), lastExchange(messages)];
        const hasMoved = last !== formerLast && !added.includes(last) && !changed?.gone.includes(formerLast);
        const before = talk.number;
        const stored = isSaved(talk) && { updated: stampOf(talk.fields) };
        Object.assign(talk, { messages, number: ++latest, edits: talk.edits + Number(isForFile) });
        talk.fields = withFields(talk.fields, fields);
        talk.shown = withFields(talk.shown, shown);
        keep(file, talk);
        if (added.length > 0) ports.noteSaid(asker, key, added, []);
        const told = changed && { ...changed, pieces };
        // No change says that, so pages have to look.
        if (hasMoved) ports.tell(key, { number: talk.number, before: -1 });
        else
          ports.tell(key, { number: talk.number, before, ...stored, ...(told && { messages: told }), fields, shown });
        return true;
      });
    },

    /** What a page has missed, or null where it knows all. `gone` where the conversation has no file any more. */
    look(asker: Asker, key: string, known: KnownTalk): Promise<WholeTalk<M> | 'gone' | null> {
      const file = ports.fileOf(asker, key);
      return inOrder(file, async () => {
        if (!talks.has(file)) {
          if ((await ports.versionOf(file)) === null) return known.updated === null ? null : 'gone';
          deleted.delete(file);
          const updated = await ports.stampOf(file);
          if (updated === 'damaged' || updated === known.updated) return null;
        }
        const talk = await present(asker, key, file, false);
        const { number, fields, messages, shown } = talk;
        if (talk.version === null && isAtRest(talk)) return known.updated === null ? null : 'gone';
        if (number === known.number) return null;
        if (isSaved(talk) && known.number === 0 && stampOf(fields) === known.updated) return { number, shown };
        if (mayHaveForgotten(talk, known)) return { number, shown, fields, messages, hasForgotten: true };
        const isFromOutside = refusalOf(talk, known) !== undefined || talk.outside > known.number;
        return { number, shown, fields, messages, ...(isFromOutside && { isFromOutside }) };
      });
    },

    /** Has the file say what the conversation is now; false where that was deleted. Rejects where it can't be written. */
    async save(asker: Asker, key: string, known: KnownTalk, keepsHistory: boolean): Promise<boolean | Refusal> {
      const file = ports.fileOf(asker, key);
      const talk = await inOrder(file, () => present(asker, key, file));
      if (deleted.has(file)) return false;
      return refusalOf(talk, known) ?? saveOnce(asker, key, file, keepsHistory);
    },

    /** Shows a conversation as all that was said of it until now has made it. */
    async read<T>(asker: Asker, key: string, use: (talk: TalkAtRest) => T): Promise<T> {
      const file = ports.fileOf(asker, key);
      return inOrder(file, async () => use(await present(asker, key, file, false)));
    },

    /** Has the file say what waits now: what has left the queue stands elsewhere, and must not come back from there too. */
    async saveQueue(asker: Asker, key: string): Promise<void> {
      const file = ports.fileOf(asker, key);
      const isThere = await inOrder(file, async () => {
        const talk = deleted.has(file) ? undefined : await present(asker, key, file, false);
        if (!talk || (talk.version === null && talk.messages.length === 0)) return false;
        talk.edits++;
        return true;
      });
      if (isThere) await saveOnce(asker, key, file, true);
    },

    /** A conversation as it is now, where its file says less. */
    unsaved(asker: Asker, key: string): Promise<StoredTalk<M> | undefined> {
      const file = ports.fileOf(asker, key);
      return inOrder(file, async () => {
        const talk = talks.get(file);
        return talk && !isSaved(talk) ? talk : undefined;
      });
    },

    /** The same for all that pages have said and the file lacks. */
    async saveHeard(asker: Asker, key: string): Promise<void> {
      const file = ports.fileOf(asker, key);
      const talk = talks.get(file);
      if (talk && !isSaved(talk)) await saveOnce(asker, key, file, true);
    },

    /** No late word of any page brings back a conversation that is deleted. */
    forget(asker: Asker, key: string, isDeleted: boolean): void {
      const file = ports.fileOf(asker, key);
      if (isDeleted) deleted.add(file);
      talks.delete(file);
    },
  };
}
