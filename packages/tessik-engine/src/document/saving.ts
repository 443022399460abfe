import { existsSync, type FSWatcher, watch } from 'node:fs';
import { access, readFile } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import { REFUSALS } from '@lumivane/core/music';
import { type Context, type Refusal, refusal } from '../engine/index.ts';
import { ENDING, hashOf, historyPathOf, writeHistory } from './file.ts';
import type { History, Step } from './history.ts';
import type { Journal } from './journal.ts';

/** How long a change waits before it is saved. */
const REST_MS = 1000;
/** A song that takes long to save waits longer while changes go on, so that saving keeps the engine busy little. */
const MOST_MS = 10_000;
const SHARE = 20;
/** Two programs that save in the same moment can each miss the other's file. It shows within this time. */
const MOMENT_MS = 1000;

type State = 'saveFailed' | 'saved' | 'conflict';

export interface SavingOptions {
  path: string;
  /** The file as it was read; absent when it holds more than could be read. */
  known?: Uint8Array | undefined;
  save: Context['ports']['save'];
  log(line: string): void;
  content(): Uint8Array;
  history: History;
  journal: Journal<object>;
  /**
   * Brings what the file holds into the song, where `known` is what both come from; false when not all of it can be.
   * Unless something `isOwn` since then, the file counts.
   */
  join(known: Uint8Array, found: Uint8Array, isOwn: boolean): boolean;
  /** Whether what the file holds was made from a `former` version, without what `known` brought. */
  lacks(former: Uint8Array, known: Uint8Array, found: Uint8Array): boolean;
  tell(state: State, zh: string, en: string): void;
}

const OVERTAKEN = new Error('the file has changed');

/** Some disks give a name back in other letters than it was asked for. */
const plainName = (path: string) => basename(path).normalize('NFC').toLowerCase();

const twoDigits = (value: number) => String(value).padStart(2, '0');

/** `Song (2026-12-27 23-05).tessik.json`, or the next free name. */
function nameBeside(path: string): string {
  const now = new Date();
  const day = [now.getFullYear(), now.getMonth() + 1, now.getDate()].map(twoDigits).join('-');
  const stem = `${path.slice(0, -ENDING.length)} (${day} ${[now.getHours(), now.getMinutes()].map(twoDigits).join('-')}`;
  let name = `${stem})${ENDING}`;
  for (let number = 2; existsSync(name); number++) name = `${stem}, ${number})${ENDING}`;
  return name;
}

/** What went wrong on the disk, so that a person knows what to do. */
export function diskRefusal(error: unknown): Refusal {
  const { code, message } = error as NodeJS.ErrnoException;
  if (code === 'ENOSPC' || code === 'EDQUOT')
    return refusal(REFUSALS.diskFull, '磁盘满了：腾出地方就会存上', 'The disk is full: it is saved once there is room');
  if (code === 'ENOENT' || code === 'ENOTDIR')
    return refusal(REFUSALS.fileMissing, '工程的文件夹不在了', "The project's folder is gone");
  if (code === 'EACCES' || code === 'EPERM' || code === 'EROFS')
    return refusal(REFUSALS.pathRefused, '没有写入这个文件夹的权限', 'This folder may not be written to');
  return refusal('disk.failed', message, message);
}

/** Keeps the file of one open song up to date, without anybody asking. */
export class Saving {
  private readonly options: SavingOptions;
  /** The content of the file as it was read or written last, and its hash. */
  private known: Uint8Array | undefined;
  private hash: string | undefined;
  /** What the last save has replaced, and when. */
  private replaced: { content: Uint8Array | undefined; time: number } | undefined;
  /** Where the song was when its file was read or written last; null before its first step. */
  private savedStep: Step | null | undefined;
  private changes = 0;
  private savedChanges = 0;
  private firstChange = 0;
  /** What the last save took. */
  private saveMs = 0;
  private timer: NodeJS.Timeout | undefined;
  private running: Promise<void> = Promise.resolve();
  private failed = false;
  private following = false;
  private stopped = false;
  private watcher: FSWatcher | undefined;

  constructor(options: SavingOptions) {
    this.options = options;
    if (options.known) this.note(options.known);
    this.savedStep = options.history.last;
    try {
      // Without it, what comes from elsewhere is found at the next save.
      const own = plainName(options.path);
      this.watcher = watch(dirname(options.path), { persistent: false }, (_, name) => {
        if (name === null || plainName(name) === own) this.follow();
      });
      this.watcher.on('error', () => this.watcher?.close());
    } catch (error) {
      options.log(`watch ${options.path}: ${error}`);
    }
  }

  get pending(): boolean {
    return !this.stopped && this.changes !== this.savedChanges;
  }

  changed(): void {
    if (!this.pending) this.firstChange = Date.now();
    this.changes++;
    const longest = Math.min(MOST_MS, Math.max(REST_MS, SHARE * this.saveMs));
    this.schedule(Math.min(REST_MS, this.firstChange + longest - Date.now()));
  }

  /** Saves what isn't saved yet. Rejects when the disk won't take it; the song then stays to be saved. */
  flush(): Promise<void> {
    clearTimeout(this.timer);
    const done = this.running.then(() => (this.pending ? this.save() : undefined));
    this.running = done.catch(() => undefined);
    return done;
  }

  /** Ends all saving; what is still pending is given up. */
  stop(): void {
    this.stopped = true;
    clearTimeout(this.timer);
    this.watcher?.close();
  }

  private note(content: Uint8Array): void {
    this.known = content;
    this.hash = hashOf(content);
  }

  /** The content of the file when another program has written it. */
  private async foreign(): Promise<Uint8Array | undefined> {
    const found = await readFile(this.options.path).catch((error: NodeJS.ErrnoException) => {
      if (error.code === 'ENOENT') return undefined;
      throw error;
    });
    return found && hashOf(found) !== this.hash ? found : undefined;
  }

  /** Shows at once what another device or program has made of the song, unless the next save finds it anyway. */
  private follow(): void {
    if (this.following) return;
    this.following = true;
    const look = async () => {
      this.following = false;
      if (!this.pending && !this.stopped) await this.takeForeign();
    };
    this.running = this.running.then(look).catch((error) => this.options.log(`${this.options.path}: ${error}`));
  }

  /** Joins the song with what its file holds beyond what was read and written here. What doesn't fit is kept beside it. */
  private async takeForeign(): Promise<void> {
    const { path, save, tell, join, lacks } = this.options;
    const found = await this.foreign();
    if (!found || this.stopped) return;
    const { content: former, time = 0 } = this.replaced ?? {};
    const isMissed = former && this.known && Date.now() - time < MOMENT_MS && lacks(former, this.known, found);
    if (isMissed) {
      this.known = former;
      this.savedChanges = -1;
      this.schedule(0);
    }
    const isOwn = this.pending;
    const isWhole = this.known !== undefined && join(this.known, found, isOwn);
    if (!isOwn) {
      // Half a file, perhaps; if it stays so, the next save keeps it.
      if (!isWhole) return;
      clearTimeout(this.timer);
      this.savedChanges = this.changes;
    } else if (!isWhole) {
      const beside = nameBeside(path);
      await save(beside, found);
      const name = basename(beside);
      if (this.known === undefined)
        tell(
          'conflict',
          `工程文件里有读不了的内容：原来的文件留在旁边的“${name}”`,
          `Parts of the project's file could not be read: it is kept as it was beside the project, as “${name}”`,
        );
      else
        tell(
          'conflict',
          `工程在别处改过：那一版留在旁边的“${name}”`,
          `The project was changed elsewhere: that version is kept beside it as “${name}”`,
        );
    }
    this.note(found);
    this.options.journal.goOn(hashOf(found), isOwn ? 0 : this.options.journal.count);
    this.savedStep = undefined;
  }

  private schedule(delay: number): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(() => void this.flush().catch(() => undefined), Math.max(0, delay));
  }

  private async save(): Promise<void> {
    const { path, save, content, history, journal, log, tell } = this.options;
    const began = performance.now();
    try {
      // A save must never bring back a folder that was moved or thrown away.
      await access(dirname(path));
      await this.takeForeign();
      // Taken together, so that the steps fit the song.
      const written = content();
      const { last } = history;
      const known = this.savedStep === undefined ? undefined : history.countTo(this.savedStep);
      const steps = writeHistory(history.write(), hashOf(written), { hash: this.hash, steps: known });
      this.savedChanges = this.changes;
      const { count } = journal;
      journal.mark(hashOf(written));
      await save(historyPathOf(path), steps).catch((error: unknown) => log(`history: ${error}`));
      await save(path, written, {
        beforeReplacing: async () => {
          if (await this.foreign()) throw OVERTAKEN;
        },
      });
      this.replaced = { content: this.known, time: Date.now() };
      this.note(written);
      journal.goOn(hashOf(written), count);
      this.savedStep = last;
      this.saveMs = performance.now() - began;
      if (this.failed) tell('saved', '工程又存好了', 'The project is saved again');
      this.failed = false;
    } catch (error) {
      this.savedChanges = -1;
      if (error === OVERTAKEN) return this.save();
      log(`save ${path}: ${error}`);
      const fault = diskRefusal(error);
      if (!this.failed)
        tell('saveFailed', `工程没存上。${fault.texts.zh}`, `The project is not saved. ${fault.texts.en}`);
      this.failed = true;
      if (!this.stopped) this.schedule(MOST_MS);
      throw fault;
    }
  }
}
