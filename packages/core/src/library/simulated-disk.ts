import { headIn } from './items.ts';
import { MemoryFS } from './memory-fs.ts';
import type { VaultFS } from './types.ts';
import { Vault } from './vault.ts';

/** Random numbers from a seed, so that every run can be repeated. */
export class Dice {
  private state: number;

  constructor(seed: number) {
    this.state = seed;
  }

  roll(): number {
    this.state = (this.state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(this.state ^ (this.state >>> 15), 1 | this.state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  }

  chance(share: number): boolean {
    return this.roll() < share;
  }

  pick<Item>(items: readonly Item[]): Item {
    return items[Math.floor(this.roll() * items.length)] as Item;
  }
}

/** A page with the library open. */
export interface Page {
  vault: Vault;
  /** Paths that others changed and that the page has not heard of yet. */
  news: Set<string>;
  /** How many reloads are under way. */
  hearing: number;
  closed: boolean;
}

/** Reads fail far less often than writes: what several of them in a row hide, nobody can know. */
const UNREADABLE = 1 / 100;

/**
 * For tests: one folder that several pages reach through requests of any length. Some requests fail, before or after
 * their work was done, and pages hear late of what others changed.
 */
export class SimulatedDisk {
  readonly files = new MemoryFS();
  readonly pages: Page[] = [];
  /** The share of writes that fail. */
  failures = 0;
  private readonly dice: Dice;
  private readonly settled: () => Promise<unknown>;
  private readonly underWay: (() => void)[] = [];

  /** `settled` resolves when no promise has anything left to do. */
  constructor(dice: Dice, settled: () => Promise<unknown>) {
    this.dice = dice;
    this.settled = settled;
  }

  /** Lets one request go one way further; false when there is none. */
  async tick(): Promise<boolean> {
    await this.settled();
    const next = this.underWay.splice(Math.floor(this.dice.roll() * this.underWay.length), 1)[0];
    next?.();
    return next !== undefined;
  }

  async rest(): Promise<void> {
    while (await this.tick());
  }

  async until<Result>(work: Promise<Result>): Promise<Result> {
    let ended = false;
    const end = () => {
      ended = true;
    };
    work.then(end, end);
    while (!ended) await this.tick();
    return work;
  }

  /** With `isUnread`, its library is read when it is asked for. */
  async open(isUnread = false): Promise<Page> {
    const page = { news: new Set<string>(), hearing: 0, closed: false } as Page;
    page.vault = new Vault(this.fsOf(page), true);
    this.pages.push(page);
    if (!isUnread) await this.until(page.vault.load());
    return page;
  }

  /** What the page has under way goes no further than the requests that it has sent. */
  close(page: Page): void {
    page.closed = true;
    this.pages.splice(this.pages.indexOf(page), 1);
  }

  async deliver(page: Page): Promise<void> {
    const paths = [...page.news];
    page.news.clear();
    page.hearing++;
    await page.vault.reloadPaths(paths);
    page.hearing--;
  }

  /** Lets everything end and everybody hear of everything. */
  async settle(): Promise<void> {
    const { failures } = this;
    this.failures = 0;
    await this.rest();
    for (let round = 0; round < 6; round++) {
      for (const page of this.pages) this.deliver(page);
      await this.rest();
    }
    this.failures = failures;
  }

  private hop(page: Page): Promise<void> {
    return new Promise((go) => {
      if (!page.closed) this.underWay.push(go);
    });
  }

  private async request<Result>(
    page: Page,
    failures: number,
    work: () => Promise<Result>,
    onFailure: () => Result,
  ): Promise<Result> {
    await this.hop(page);
    if (this.dice.chance(failures)) {
      await this.hop(page);
      return onFailure();
    }
    const result = await work();
    const lost = this.dice.chance(failures / 2);
    await this.hop(page);
    return lost ? onFailure() : result;
  }

  private fsOf(page: Page): VaultFS {
    const { files } = this;
    const read = <Result>(work: () => Promise<Result>, nothing: Result) =>
      this.request(page, this.failures * UNREADABLE, work, () => nothing);
    const write = (work: () => Promise<unknown>, ...paths: string[]) =>
      this.request(
        page,
        this.failures,
        async () => {
          const result = await work();
          if (result !== false)
            for (const other of this.pages) if (other !== page) for (const path of paths) other.news.add(path);
          return result;
        },
        () => {
          throw new Error('The request failed.');
        },
      );
    return {
      readText: (path) => read(() => files.readText(path), null),
      readHeads: (paths) =>
        read(async () => paths.map((path) => headIn(path, (files.files.get(path) as string) ?? '')), []),
      readBinary: (path) => read(() => files.readBinary(path), null),
      list: (path) => read(() => files.list(path), []),
      writeText: (path, text, expected) => write(() => files.writeText(path, text, expected), path),
      writeBinary: (path, bytes, anew) => write(() => files.writeBinary(path, bytes, anew), path),
      remove: (path, expected) => write(() => files.remove(path, expected), path),
      mkdir: (path) => write(() => files.mkdir(path)),
      rename: (from, to, anew) =>
        write(
          async () => {
            if (!files.files.has(from) && !files.dirs.has(from)) throw new Error(`There is no ${from}.`);
            return files.rename(from, to, anew);
          },
          from,
          to,
        ),
    };
  }
}
