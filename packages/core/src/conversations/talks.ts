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
import { holdsAll, isSameTalk } from './same-talk.ts';
import type { Fields, Refusal, SaidChange, TakenChange, ToldChange, WholeTalk } from './told.ts';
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
  read(file: string): Promise<(StoredTalk<M> & { version: string }) | 'damaged' | null>;
  /**
   * Writes what `compose` gives for the version that it finds, null for no file. Gives the new version, or null where that
   * was nothing. The model's history comes along where the model `remembers` the conversation, or else that in the file.
   */
  write(
    asker: Asker,
    key: string,
    compose: (version: string | null) => StoredTalk<M> | null,
    remembers: boolean,
  ): Promise<string | null>;
  /** Keeps under another name a file that something else has damaged. */
  setAside(asker: Asker, key: string): Promise<void>;
  /** Makes a conversation of its own of what the file says. */
  keepCopy(asker: Asker, key: string): Promise<void>;
  /** What a shell has changed in a conversation after that was saved, and before the application ended. */
  catchUp(asker: Asker, key: string, stored: StoredTalk<M>): Promise<Partial<TalkState<M>> | null>;
  /** Has the model remember what the file says, also where it has a memory of its own if something else has gone on there. */
  recall(asker: Asker, key: string, isOther: boolean): Promise<void>;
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
  file: string;
  /** Its file may be newer than what is known of it here. */
  isWriting?: boolean;
  /** Of its last change. */
  number: number;
  /** Since this change it has been here, or as something else has written it. Whoever has seen that knows it. */
  since: number;
  version: string | null;
  /** Something else had gone on with it. */
  isOther: boolean;
  /** Its model has read what the file says, or there was none. */
  recalled?: Promise<void> | undefined;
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

/** Of all messages, as said or as waiting. */
export const idsIn = ({ fields, messages }: StoredTalk<Placed>): Set<unknown> => {
  const queued = Array.isArray(fields.queued) ? (fields.queued as Waiting[]) : [];
  return new Set([...exchangesOf(messages).keys(), ...queued.map(({ id }) => id)]);
};

const isSaved = ({ edits, saved }: Talk<unknown>): boolean => edits === saved;

const isAtRest = (talk: Talk<unknown>): boolean => isSaved(talk) && !talk.shown.running && !talk.isWriting;

/** Why what a page says can't be joined with the conversation: it speaks of another one. */
function refusalOf({ since, version, messages }: Talk<unknown>, number: number): Refusal | undefined {
  if (number === 0 || number >= since) return undefined;
  return version === null && messages.length === 0 ? 'missing' : 'changed';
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
  const saves = new Map<string, Promise<boolean>>();
  // Pages may outlive the process, and know its numbers.
  let latest = Date.now();

  /** What is said of one conversation takes effect in the order in which it came. */
  function inOrder<T>(name: string, job: () => Promise<T>): Promise<T> {
    const done = (jobs.get(name) ?? Promise.resolve()).then(job);
    const settled: Promise<unknown> = done.catch(() => {}).then(() => jobs.get(name) === settled && jobs.delete(name));
    jobs.set(name, settled);
    return done;
  }

  function keep(talk: Talk<M>): void {
    talks.delete(talk.file);
    talks.set(talk.file, talk);
    for (const [oldest, each] of talks) {
      if (talks.size <= MOST_TALKS) break;
      // Its file says it all, and it is read from there when it goes on.
      if (isAtRest(each) && each !== talk) talks.delete(oldest);
    }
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
      throw new Error(tx('这段对话的文件读不出来，已原样保留：{path}', { path: file }));
    }
    if (found === 'damaged') await ports.setAside(asker, key);
    const stored = found === 'damaged' ? null : found;
    if (known && !stored) return Object.assign(known, { version: null, stored: new Set() });
    const number = ++latest;
    const { fields, messages } = stored ?? { fields: {}, messages: [] };
    const missed = stored && (await ports.catchUp(asker, key, stored));
    const talk: Talk<M> = {
      ...{ file, number, since: number },
      fields: withFields(fields, missed?.fields ?? {}),
      messages: missed?.messages ?? messages,
      shown: withFields(known?.shown ?? {}, missed?.shown ?? {}),
      version: stored?.version ?? null,
      isOther: known !== undefined && !isSameTalk(known.messages, messages),
      recalled: stored ? undefined : Promise.resolve(),
      ...{ edits: missed ? 1 : 0, saved: 0 },
      stored: idsIn({ fields, messages }),
    };
    // Only `look` finds out that it has come back.
    if (!deleted.has(file)) keep(talk);
    if (known) {
      // Another computer may have said what still waits here.
      ports.noteSaid(asker, key, [...exchangesOf(talk.messages).keys()], []);
      ports.tell(key, { number, before: -1 });
    }
    return talk;
  }

  /** Lets the file be replaced that something else wrote while the conversation went on here, and loses nothing of it. */
  async function makeRoom(asker: Asker, key: string, file: string, talk: Talk<M>): Promise<void> {
    const stored = await ports.read(file);
    if (stored === 'damaged') await ports.setAside(asker, key);
    const found = stored === 'damaged' ? null : stored;
    const { updated } = found?.fields ?? {};
    const isOurs = updated !== undefined && updated === talk.fields.updated;
    const isKnown = !found || isOurs || holdsAll(talk.messages, found.messages);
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

  async function write(asker: Asker, key: string, file: string): Promise<boolean> {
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
      const remembers =
        talk.recalled !== undefined &&
        (await talk.recalled.then(
          () => true,
          () => false,
        ));
      talk.isWriting = true;
      let version: string | null;
      try {
        version = await ports.write(asker, key, compose, remembers);
      } finally {
        talk.isWriting = false;
      }
      if (version === null) continue;
      const { created = updated } = talk.fields;
      // What a crash had left waiting there has gone since.
      Object.assign(talk, { version, stored, saved: edits, fields: { ...talk.fields, created, updated, queued } });
      const before = talk.number;
      talk.number = ++latest;
      ports.tell(key, { number: talk.number, before, fields: { created, updated } });
      return true;
    }
    if (!isWanted()) return false;
    throw new Error(tx('这个文件正在被别处不断改动'));
  }

  /** Whoever comes while one save is being made shares the next one. */
  function saveOnce(asker: Asker, key: string, file: string): Promise<boolean> {
    const next = saves.get(file);
    if (next) return next;
    const save = inOrder(`${file} save`, () => {
      saves.delete(file);
      return write(asker, key, file);
    });
    saves.set(file, save);
    return save;
  }

  /** Makes a conversation different, and tells the pages. */
  function put(
    asker: Asker,
    key: string,
    talk: Talk<M>,
    { messages = talk.messages, fields = {}, shown = {} }: Partial<TalkState<M>>,
    sayer?: Asker,
  ): void {
    const change = changeBetween(talk.messages, messages, ports.reading);
    const isForFile = change !== null || Object.keys(fields).length > 0;
    if (!isForFile && Object.keys(shown).length === 0) return;
    const { pieces = [], gone = [] } = change ?? {};
    if (sayer && gone.length > 0) talk.away = exchangesOf(talk.messages);
    const added = pieces.filter(({ isNew }) => isNew).map(({ id }) => id);
    const [formerLast, last] = [lastExchange(talk.messages), lastExchange(messages)];
    // No change says that, so pages have to look.
    const hasMoved = last !== formerLast && !added.includes(last) && !gone.includes(formerLast);
    const before = hasMoved ? -1 : talk.number;
    Object.assign(talk, { messages, number: ++latest, edits: talk.edits + Number(isForFile) });
    talk.fields = withFields(talk.fields, fields);
    talk.shown = withFields(talk.shown, shown);
    keep(talk);
    const takenAway = sayer ? gone : [];
    if (added.length > 0 || takenAway.length > 0) ports.noteSaid(asker, key, added, takenAway);
    const told = change && { gone, pieces: pieces.map((piece) => ({ ...piece, rest: piece.rest.map(showMessage) })) };
    ports.tell(key, { number: talk.number, before, ...(told && { messages: told }), fields, shown }, sayer);
  }

  return {
    /** Takes what a page has changed. One that is limited may only begin a conversation freely. */
    change(asker: Asker, key: string, all: SaidChange, isLimited = false): Promise<TakenChange | Refusal> {
      const file = ports.fileOf(asker, key);
      return inOrder(file, async () => {
        const { number } = all;
        if (deleted.has(file)) return { number, before: number, isOther: false };
        const talk = await present(asker, key, file);
        const refusal = refusalOf(talk, number);
        if (refusal) return refusal;
        const isBegun = talk.version !== null || talk.messages.length > 0 || talk.away;
        const away = (id: string) => talk.away?.get(id)?.map(showMessage);
        const said = isLimited && isBegun && all.messages ? ports.limit(all.messages, away) : all.messages;
        const fitted = said && fitting(talk, said);
        const pieces = fitted?.pieces.map((piece) => ({ ...piece, rest: piece.rest.map(keepMessage) })) ?? [];
        const messages = fitted && withChange(talk.messages, { ...fitted, pieces }, ports.reading);
        const [fields, shown] = [sayable(all.fields), sayable(all.shown)];
        const before = talk.number;
        put(asker, key, talk, { ...(messages && { messages }), fields, shown }, asker);
        const isOther = said?.pieces.some((piece) => !fitted!.pieces.includes(piece)) ?? false;
        return { number: talk.number, before, isOther };
      });
    },

    /** Changes a conversation without any page having said so. False where that was deleted. */
    edit(asker: Asker, key: string, change: (talk: TalkState<M>) => Partial<TalkState<M>> | null): Promise<boolean> {
      const file = ports.fileOf(asker, key);
      return inOrder(file, async () => {
        if (deleted.has(file)) return false;
        const talk = await present(asker, key, file, false);
        const edited = change(talk);
        if (edited) put(asker, key, talk, edited);
        return true;
      });
    },

    /** All of a conversation, null where the page knows it, or `gone` where that has no file any more. */
    look(asker: Asker, key: string, known = 0): Promise<WholeTalk<M> | 'gone' | null> {
      const file = ports.fileOf(asker, key);
      return inOrder(file, async () => {
        if (!talks.has(file)) {
          if ((await ports.versionOf(file)) === null) return 'gone';
          deleted.delete(file);
        }
        const talk = await present(asker, key, file, false);
        const { number, fields, messages, shown } = talk;
        if (talk.version === null && isAtRest(talk)) return 'gone';
        return number === known ? null : { number, shown, fields, messages };
      });
    },

    /** Has the file say what the conversation is now; false where that was deleted. Rejects where it can't be written. */
    async save(asker: Asker, key: string, known: number): Promise<boolean | Refusal> {
      const file = ports.fileOf(asker, key);
      const talk = await inOrder(file, () => present(asker, key, file));
      if (deleted.has(file)) return false;
      return refusalOf(talk, known) ?? saveOnce(asker, key, file);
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
      if (isThere) await saveOnce(asker, key, file);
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
      if (talk && !isSaved(talk)) await saveOnce(asker, key, file);
    },

    /** Resolves when the model remembers what the conversation's file says. */
    async recall(asker: Asker, key: string): Promise<void> {
      const file = ports.fileOf(asker, key);
      const talk = await inOrder(file, () => present(asker, key, file, false));
      talk.recalled ??= ports.recall(asker, key, talk.isOther);
      try {
        await talk.recalled;
      } catch (error) {
        talk.recalled = undefined;
        throw error;
      }
    },

    /** No late word of any page brings back a conversation that is deleted. */
    forget(asker: Asker, key: string, isDeleted: boolean): void {
      const file = ports.fileOf(asker, key);
      if (isDeleted) deleted.add(file);
      talks.delete(file);
    },
  };
}
