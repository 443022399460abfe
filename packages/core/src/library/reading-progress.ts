import { inParallel } from './in-parallel.ts';
import type { LibraryState } from './library-state.ts';
import { load, loadCards } from './loading.ts';

const SETS_AT_ONCE = 8;

interface Steps {
  /** The sets and the names of their sources are there. */
  outline: PromiseWithResolvers<void>;
  /** So are all maps, which tell what each card is for. */
  maps: PromiseWithResolvers<void>;
  whole: Promise<void>;
}

/** Reads the library once, however many wait for it, and first what somebody waits for. */
export class ReadingProgress {
  private readonly vault: LibraryState;
  private readonly finish: (since: number) => Promise<void>;
  private steps: Steps | undefined;
  /** The sets that are being read by themselves. */
  private readonly sets = new Map<string, Promise<void>>();

  /** `finish` is called when all has been read. */
  constructor(vault: LibraryState, finish: (since: number) => Promise<void>) {
    this.vault = vault;
    this.finish = finish;
  }

  get hasBegun(): boolean {
    return this.steps !== undefined;
  }

  /** Reads it again when that is done. */
  load(outlined?: () => Promise<unknown>): Promise<void> {
    if (this.vault.isRead()) this.steps = undefined;
    return this.begin(outlined).whole;
  }

  /** After a failure, whoever asks next has it tried again. */
  begin(outlined: () => Promise<unknown> = async () => {}): Steps {
    if (this.steps) return this.steps;
    const outline = Promise.withResolvers<void>();
    const maps = Promise.withResolvers<void>();
    const whole = this.readAll(outline, maps, outlined);
    this.steps = { outline, maps, whole };
    whole.catch((error) => {
      this.steps = undefined;
      outline.reject(error);
      maps.reject(error);
    });
    for (const { promise } of [outline, maps]) promise.catch(() => {});
    return this.steps;
  }

  private async readAll(outline: Steps['outline'], maps: Steps['maps'], outlined: () => Promise<unknown>) {
    const start = Date.now();
    const tellOutline = async () => {
      this.vault.parts.reach('outline');
      this.vault.announce();
      outline.resolve();
      await outlined();
    };
    const tellMaps = () => {
      this.vault.parts.reach('maps');
      maps.resolve();
    };
    await this.vault.parts.during(load(this.vault, tellOutline, tellMaps));
    await this.finish(start);
  }

  /** Resolves when all maps are there, and the set's cards. These are read before those of others. */
  async readSet(set: string): Promise<void> {
    this.vault.parts.noteUse(set);
    if (this.vault.isRead(set)) return;
    const { maps, whole } = this.begin();
    await maps.promise;
    // Another window may just have made it.
    if (!this.vault.sets.has(set)) return whole;
    if (this.vault.isRead(set)) return;
    const reading = this.sets.get(set) ?? this.vault.parts.during(this.readCards(set));
    this.sets.set(set, reading);
    await reading.finally(() => this.sets.delete(set));
  }

  /** Resolves when the texts of all cards are there. Rejects when those are that can be read now, and some can't. */
  async readTexts(): Promise<void> {
    await this.begin().whole;
    const failures: unknown[] = [];
    const read = (set: string) => this.readSet(set).catch((error) => void failures.push(error));
    await inParallel([...this.vault.sets.keys()], SETS_AT_ONCE, read);
    if (failures.length > 0) throw failures[0];
  }

  private async readCards(set: string): Promise<void> {
    const before = this.vault.changes;
    await loadCards(this.vault, set);
    this.vault.parts.noteSet(set);
    this.vault.announce(before);
  }
}
