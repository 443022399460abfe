/*
 * Plays random working days over a small library on a disk in memory, then takes everything back
 * and checks that the library looks as it did in the morning. Seeded dice choose each act, and an
 * act runs against one window's vault while its writes become news that the other window reads
 * before the next turn. A snapshot from before each act is kept with the undo step that it made,
 * so the step whose undoing first leaves a change can be named. A difference at the end fails the
 * test only if no refusal or conflict was reported along the way.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type Card, cardKey, type MapNode, mapKey } from '../formats/index.ts';
import {
  addChildNode,
  changeNodes,
  createCard,
  deleteNode,
  type EditOverlay,
  joinPath,
  MemoryFS,
  mergeIntoParent,
  moveNode,
  splitPart,
  type UndoStep,
  Vault,
  VaultError,
  type VaultFS,
  walkMapNodes,
} from './index.ts';
import { Dice } from './simulated-disk.ts';

/**
 * Snapshots cover these sets alone, so what lies in a set created during the day is not compared.
 */
const SETS = ['Herbs', 'Trees', 'Birds'];
const FOLDERS = ['old', 'new', 'old/older'];
/** What people do most. */
const OFTEN = ['excerpt', 'write', 'delete', 'merge', 'moveToSet', 'moveToFolder', 'rename', 'undo'];
/**
 * Splits `Herbs/sources/old/paper.md` into `Herbs` and `sources/old/paper.md`. A part that starts
 * with a dot does not match, which leaves out annotations such as `.paper.md.ink`.
 */
const SOURCE = /^([^/]+)\/(sources(?:\/[^./][^/]*)+)$/;

interface Window {
  vault: Vault;
  /** What the other window has written that this one has yet to hear of. */
  news: Set<string>;
}

/** What a person would say is in the library: in which folder a document lies is no matter. */
type Sight = Record<string, unknown>;

/** One person's day over one library, mostly in one window. */
class Day {
  /**
   * The one disk that all windows share. It outlives them, so a window opened later loads what
   * earlier ones wrote.
   */
  readonly files = new MemoryFS();
  readonly dice: Dice;
  windows: Window[] = [];
  /** In what order the steps were done. */
  readonly order = new Map<UndoStep, { at: number; what: string; before: Sight }>();
  /** What the person was told could not be done. */
  readonly told: string[] = [];
  readonly log: string[] = [];
  private trash: { set: string; path?: string; place: string }[] = [];
  /**
   * One counter for names, texts and the order of steps. It only grows, so texts never repeat and
   * a higher `at` means a later step.
   */
  private count = 0;

  constructor(seed: number) {
    this.dice = new Dice(seed);
  }

  async open(): Promise<Window> {
    // The file system needs the window to tell its own writes from those of others, so the object
    // exists before its vault does.
    const window = { news: new Set<string>() } as Window;
    window.vault = new Vault(this.filesOf(window), true);
    this.windows.push(window);
    await window.vault.load();
    return window;
  }

  private filesOf(window: Window): VaultFS {
    const { files } = this;
    const tell = (...paths: string[]) => {
      for (const other of this.windows) if (other !== window) for (const path of paths) other.news.add(path);
    };
    return {
      readText: (path) => files.readText(path),
      readBinary: (path) => files.readBinary(path),
      list: (path) => files.list(path),
      mkdir: (path) => files.mkdir(path),
      async writeText(path, text, expected) {
        const written = await files.writeText(path, text, expected);
        // False means that the file did not hold the expected text and nothing was written, so
        // there is no news either.
        if (written !== false) tell(path);
        return written;
      },
      async writeBinary(path, bytes) {
        await files.writeBinary(path, bytes);
        tell(path);
      },
      async remove(path) {
        await files.remove(path);
        tell(path);
      },
      rename: async (from, to) => {
        await files.rename(from, to);
        const [[, set, path], [, target, place]] = [SOURCE.exec(from) ?? [], SOURCE.exec(to) ?? []];
        // Other windows learn at once that a source moved, while the changed paths wait for
        // `hear`. Both ends must be sources: a rename with only one end there, or of any other
        // file, is plain news.
        for (const { vault } of this.windows)
          if (vault !== window.vault && set && path && target && place) vault.sourceMoved(set, path, place, target);
        tell(from, to);
      },
    };
  }

  async hear(window: Window): Promise<void> {
    const paths = [...window.news];
    // Emptied before the reload is awaited, so that a path arriving meanwhile stays for the next
    // time.
    window.news.clear();
    await window.vault.reloadPaths(paths);
  }

  /** The text of the document that a card cites. */
  private docAt(set: string, path?: string): string {
    // Each document has a text of its own, so the text identifies it whatever its path is. A
    // citation that leads nowhere gives an empty string and so shows up as a difference.
    const content = path && this.files.files.get(joinPath(set, path));
    return content ? new TextDecoder().decode(content as Uint8Array) : '';
  }

  /** Only of the collections that were there in the morning. */
  look({ vault } = this.windows[0]!): Sight {
    const sets = new Set(SETS);
    const sight: Sight = {};
    // Turns `Herbs/n5` into `n5`. The set of a card is compared on its own, so a move is not
    // reported again by each link and node that points to the card.
    const idOf = (key: string) => key.slice(key.indexOf('/') + 1);
    const quote = (set: string, { source, excerpt }: Pick<Card, 'source' | 'excerpt'>) => [
      excerpt ?? '',
      this.docAt(set, source),
    ];
    for (const card of vault.cards.values()) {
      const { id, set, title, note, parts = [], origin, links = [] } = card;
      if (!sets.has(set)) continue;
      const from = origin ? this.docAt(origin.set ?? set, origin.source) : '';
      const quotes = [card, ...parts].map((piece) => quote(set, piece));
      sight[`card ${id}`] = { set, title, note, quotes, from, links: links.map(({ to }) => idOf(to)) };
    }
    for (const map of vault.maps.values()) {
      if (!sets.has(map.set)) continue;
      const nodes: unknown[] = [];
      walkMapNodes(map, ({ node, card, collapsed = false }, { parent, index }) =>
        nodes.push(`${parent?.node} ${index} ${node} ${idOf(card)} ${collapsed}`),
      );
      sight[`map ${map.id}`] = { set: map.set, title: map.title, nodes };
    }
    // Keyed by its text, as in `text 7`, with the set and name as value. A move between folders
    // changes neither, but a new name or another set does.
    for (const { id, sources } of vault.sets.values())
      for (const { path, name } of sources) if (sets.has(id)) sight[this.docAt(id, path)] = `${id} ${name}`;
    return sight;
  }

  /** Adds to what the log tells of the present act. */
  private say(...about: (string | { set: string; path: string } | undefined)[]): void {
    const words = about.map((one) => (typeof one === 'object' ? joinPath(one.set, one.path) : one));
    // Extends the last line, so `act` has to log its own line before the act runs.
    this.log.push(`${this.log.pop() ?? ''} ${words.filter(Boolean).join(' ')}`);
  }

  /**
   * Three in ten names come from a pair of common ones, so that different documents keep meeting
   * as namesakes, in one set or across several.
   */
  private readonly newName = () =>
    this.dice.chance(0.3) ? this.dice.pick(['paper', 'book']) : `source ${this.count++}`;
  private readonly setOf = ({ sets }: Vault) => this.dice.pick([...sets.keys()]);
  private readonly source = ({ sets }: Vault) => this.dice.pick([...sets.values()].flatMap(({ sources }) => sources));

  private async edit(
    vault: Vault,
    change: (overlay: EditOverlay, map: string, node: MapNode, other: MapNode) => unknown,
  ): Promise<void> {
    const map = this.dice.pick(vault.allMaps());
    if (!map) return;
    const nodes: MapNode[] = [];
    walkMapNodes(map, (node) => nodes.push(node));
    // Picked independently: both may be the same node, or the root, and the operations have to
    // cope with that.
    const [node, other] = [this.dice.pick(nodes), this.dice.pick(nodes)];
    await vault.edit('Edit', (overlay) => void change(overlay, mapKey(map), node, other));
  }

  /**
   * The keys matter: `OFTEN` names some of them, and `act` recognises reverting by `undo` or
   * `redo` in the name. An act that finds nothing to work on does nothing.
   */
  readonly acts: Record<string, (vault: Vault) => Promise<unknown>> = {
    excerpt: async (vault) => {
      const source = this.source(vault);
      const map = source && vault.mapsOf(source.set)[0];
      const other = this.dice.pick(vault.allCards());
      if (!map) return;
      // The link may lead to a card of any set, so later moves between sets have links to carry
      // along.
      const links = other && this.dice.chance(0.3) ? [{ to: cardKey(other), v: 'C' }] : undefined;
      await vault.edit('Excerpt', (overlay) => {
        const excerpt = `words ${this.count++}`;
        const card = createCard(overlay, { set: source.set, kind: 'excerpt', source: source.path, excerpt, links });
        addChildNode(overlay, mapKey(map), map.root.node, cardKey(card));
      });
    },
    write: (vault) =>
      this.edit(vault, (overlay, _map, node) => {
        const card = overlay.card(node.card);
        if (card) overlay.putCard({ ...card, note: `${card.note}note ${this.count++}\n` });
      }),
    delete: (vault) => this.edit(vault, (overlay, map, { node }) => deleteNode(overlay, map, node)),
    merge: (vault) => this.edit(vault, (overlay, map, { node }) => mergeIntoParent(overlay, map, node)),
    split: (vault) => this.edit(vault, (overlay, map, { node }) => splitPart(overlay, map, node, 0)),
    hang: (vault) => this.edit(vault, (overlay, map, { node }, other) => moveNode(overlay, map, node, other.node)),
    fold: (vault) =>
      this.edit(vault, (overlay, map, { node }) =>
        overlay.putMap(
          changeNodes(overlay.map(map)!, (at) => (at.node === node ? { ...at, collapsed: !at.collapsed } : at)),
        ),
      ),
    rename: async (vault) => {
      const source = this.source(vault);
      const name = this.newName();
      this.say(source, name);
      if (source) await vault.renameSource(source.set, source.path, name);
    },
    moveToSet: async (vault) => {
      const source = this.source(vault);
      // May be the set in which the source already lies.
      const target = this.setOf(vault);
      this.say(source, target);
      if (source) await vault.moveSourceToSet(source.set, source.path, target);
    },
    moveToFolder: async (vault) => {
      const source = this.source(vault);
      const folder = this.dice.pick([undefined, ...FOLDERS]);
      this.say(source, folder);
      if (source) await vault.moveSource(source.set, source.path, folder);
    },
    renameFolder: async (vault) => {
      const set = this.setOf(vault);
      const folder = this.dice.pick(vault.sets.get(set)?.folders ?? []);
      const name = this.dice.pick(['old', 'new', 'other']);
      this.say(set, folder, name);
      if (folder) await vault.renameSourceFolder(set, folder, name);
    },
    import: async (vault) => {
      const set = this.setOf(vault);
      const folder = this.dice.pick([undefined, ...FOLDERS]);
      // The word `text` at the start is relied on: `differences` recognises documents by it.
      const bytes = new TextEncoder().encode(`text ${this.count++}`);
      if (set) await vault.importSource(set, vault.freeSourceName(set, `${this.newName()}.md`), bytes, folder);
    },
    deleteSource: async (vault) => {
      const source = this.source(vault);
      if (!source) return;
      const { set, path } = source;
      this.say(source);
      // The place in the trash is needed to restore it. When the deletion is refused, the await
      // throws first and nothing is listed.
      this.trash.push({ set, path, place: await vault.deleteSource(set, path) });
    },
    createSet: (vault) => vault.createSet(`Set ${this.count++}`),
    deleteSet: async (vault) => {
      const set = this.setOf(vault);
      this.say(set);
      // Deletes only while more than two sets exist, so at least two remain to move things
      // between.
      const place = set && vault.sets.size > 2 && (await vault.deleteSet(set));
      if (place) this.trash.push({ set, place });
    },
    restore: (vault) => this.restore(vault),
    undo: (vault) => this.revert(vault, false),
    undoMore: async (vault) => {
      // Up to six steps for a roll below one: 0.5 gives three. Once nothing is left, the remaining
      // rounds do nothing.
      for (let steps = Math.ceil(this.dice.roll() * 6); steps > 0; steps--) await this.revert(vault, false);
    },
    redo: (vault) => this.revert(vault, true),
    redoMore: async (vault) => {
      for (let steps = Math.ceil(this.dice.roll() * 6); steps > 0; steps--) await this.revert(vault, true);
    },
  };

  private async restore(vault: Vault): Promise<void> {
    // Taken off the list before the attempt, so one that cannot be restored is not tried again and
    // `takeAllBack` comes to an end.
    const last = this.trash.pop();
    if (!last) return;
    const { set, path, place } = last;
    this.say('bring back', set, path);
    try {
      if (path) await vault.restoreSource(set, place, path);
      else await vault.restoreSet(place, set);
    } catch (error) {
      this.told.push((error as Error).message);
    }
  }

  private async revert(vault: Vault, redo: boolean): Promise<void> {
    const step = (redo ? vault.redoStack : vault.undoStack).at(-1);
    if (!step) return;
    // The person is asked, and looks at it first.
    if (vault.undoConflicts(redo).length > 0) return;
    this.say(redo ? 'again' : 'back', this.order.get(step)?.what);
    await (redo ? vault.redo() : vault.undo());
    // A step done again is now the latest one. With its old number, `takeAllBack` would undo it
    // after steps that were built before it.
    if (redo) this.order.get(step)!.at = this.count++;
  }

  async act(window: Window, what: string): Promise<void> {
    const { vault } = window;
    // The clock is faked and stands still by itself; this gives each act a later time than the one
    // before.
    vi.setSystemTime(Date.now() + 1000);
    const before = this.look(window);
    const last = vault.lastChange;
    const steps = vault.undoStack.length + vault.redoStack.length;
    this.log.push(`${this.windows.indexOf(window)} ${what}`);
    try {
      await this.acts[what]!(vault);
    } catch (error) {
      // A `VaultError` is a refusal that a person would read. Anything else is a failure of the
      // program and ends the test.
      if (!(error instanceof VaultError)) throw error;
      this.log.push(`  ${error.message}`);
      const isReverting = /undo|redo/.test(what);
      // Undoing or redoing moves a step from one stack to the other, so the total stays the same.
      // Only when it shrinks, say from 5 to 4, has a step been lost, and the message then counts
      // as told.
      if (isReverting && vault.undoStack.length + vault.redoStack.length < steps) this.told.push(error.message);
    }
    const step = vault.lastChange;
    // After an undo the last change is an older step that is already listed, so it keeps its
    // number and its snapshot.
    if (step && step !== last && !this.order.has(step)) this.order.set(step, { what, before, at: this.count++ });
  }

  /** Brings back what lies in the trash, and undoes all, the latest first. Gives the first step that left a change. */
  async takeAllBack(): Promise<string | undefined> {
    let broken: string | undefined;
    while (this.trash.length > 0) {
      for (const window of this.windows) await this.hear(window);
      await this.restore(this.windows[0]!.vault);
    }
    for (;;) {
      for (const window of this.windows) await this.hear(window);
      // Relies on `act` having listed every step that a window can still undo.
      const at = ({ vault }: Window) => this.order.get(vault.lastChange!)!.at;
      // Each window has its own history, so the latest step of all windows goes first, as in one
      // common history.
      const [window] = this.windows.filter(({ vault }) => vault.canUndo).toSorted((a, b) => at(b) - at(a));
      if (!window) return broken;
      const step = window.vault.lastChange!;
      const { what, before } = this.order.get(step)!;
      this.log.push(`at last, back ${what}`);
      // The person is asked whether it may overwrite these, and says yes.
      this.told.push(...window.vault.undoConflicts());
      try {
        await window.vault.undo();
      } catch (error) {
        // A failed step that is still on top would be chosen again in every round, and the loop
        // would never end.
        if (window.vault.lastChange === step) window.vault.skipStep();
        this.told.push((error as Error).message);
      }
      // Compares with the snapshot from before that very step. Only the first mismatch is kept,
      // since later ones may merely follow from it.
      if (differences(before, this.look(window)).length > 0) broken ??= this.log.at(-1);
    }
  }
}

/** Documents that have come since don't count. */
const differences = (before: Sight, after: Sight): string[] =>
  Object.keys({ ...before, ...after }).flatMap((key) => {
    // A key missing on one side becomes undefined here, not a string. So a document that has
    // vanished is still reported, and only one without a former value is passed over.
    const [was, is] = [before[key], after[key]].map((value) => JSON.stringify(value));
    return was === is || (key.startsWith('text') && !was) ? [] : `${key}: ${was} -> ${is}`;
  });

// Ids in their order and a clock of its own, so that a seed always gives the same day.
const ids = vi.hoisted(() => ({ last: 0 }));
// Mocks are hoisted above the imports, so the counter has to come from `vi.hoisted` to exist by
// then.
vi.mock('nanoid', () => ({ customAlphabet: () => () => `n${++ids.last}` }));
// Only the date is faked; faked timers would stall whatever waits for one.
beforeAll(() => void vi.useFakeTimers({ toFake: ['Date'] }));
afterAll(() => void vi.useRealTimers());

/**
 * Seeds 1 to 60 unless the environment says otherwise: `FROM=7 SEEDS=2` gives 7 and 8.
 */
const seeds = Array.from({ length: Number(process.env.SEEDS ?? 60) }, (_, at) => Number(process.env.FROM ?? 1) + at);

test('after a day of all sorts of work, undoing all leaves the library as it was, or somebody was told', async () => {
  for (const seed of seeds) {
    // Ids and clock start afresh for each seed, so a seed played alone gives the same day as in a
    // long run.
    ids.last = 0;
    vi.setSystemTime(0);
    const day = new Day(seed);
    const { dice } = day;
    const yesterday = await day.open();
    for (const set of SETS) await yesterday.vault.createSet(set);
    for (const what of [...Array(4).fill('import'), ...Array(3).fill('excerpt'), 'write'])
      await day.act(yesterday, what);

    // Yesterday's window hears nothing more and its steps are not taken back. The first window has
    // to rebuild everything from the disk.
    day.windows = [];
    const first = await day.open();
    expect(day.look(first), `seed ${seed}, after a restart`).toEqual(day.look(yesterday));
    if (dice.chance(0.3)) await day.open();
    const before = day.look();
    day.log.length = 0;
    for (let turns = dice.pick([5, 15, 40]); turns > 0; turns--) {
      const window = dice.chance(0.7) ? first : dice.pick(day.windows);
      // The frequent acts are also among all the others, so they can come up either way.
      await day.act(window, dice.pick(dice.chance(0.4) ? OFTEN : Object.keys(day.acts)));
      for (const other of day.windows) await day.hear(other);
    }
    const broken = await day.takeAllBack();
    const left = differences(before, day.look());
    // A difference is excused once anything was told during the day, even about another step.
    if (left.length === 0 || day.told.length > 0) continue;
    const again = `To play it again: FROM=${seed} SEEDS=1 npm test -- library/days`;
    expect.fail([`Seed ${seed}, first at "${broken}":`, ...left, 'The day:', ...day.log, again].join('\n'));
  }
});
