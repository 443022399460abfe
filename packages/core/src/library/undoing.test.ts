/*
 * Puts one simulated person through a long day of random actions on an in-memory library and
 * checks that each recorded step can be taken back and done again. A `Person` holds the disk, the
 * vault and a seeded `Dice`, so a seed decides which actions are drawn. `act` photographs the
 * library with `look`, runs one action and pushes onto `done` how to reverse it and how to repeat
 * it. The test then pops steps from `done` onto `undone` and back, comparing the library with the
 * stored picture after each move. Both stacks must be worked from the end, because a step only
 * fits the state that it left behind.
 */
import { expect, test } from 'vitest';
import { cardKey, type MapNode, mapKey, parseSetMeta } from '../formats/index.ts';
import {
  addChildNode,
  createCard,
  deleteNode,
  type EditOverlay,
  MemoryFS,
  mergeIntoParent,
  moveNode,
  splitPart,
  Vault,
  walkMapNodes,
} from './index.ts';
import { Dice } from './simulated-disk.ts';

const SETS = ['Herbs', 'Trees', 'Birds'];

/** One person who changes this and that, and can take each step back. */
class Person {
  readonly fs = new MemoryFS();
  readonly vault = new Vault(this.fs, true);
  /**
   * Decides what is done and to which item; the same seed gives the same draws.
   */
  readonly dice: Dice;
  /** What takes each step back and does it again, and the library before it. */
  readonly done: { back: () => Promise<unknown>; again: () => Promise<unknown>; before: object; what: string }[] = [];
  /**
   * Shared by all names, notes, excerpts and file texts, so that no two of them are alike and a
   * mix-up shows in the comparison.
   */
  private count = 0;
  /** The window lets go of all that it need not hold. */
  private readonly forgets: Dice;

  constructor(seed: number) {
    this.dice = new Dice(seed);
    // A second generator, so that the draws for letting go don't shift those that choose the
    // actions.
    this.forgets = new Dice(-seed);
  }

  /** All that lies in the library, but for when sources came. */
  look(): object {
    // What lies in the trash is left out, since taking back an import deletes the file and so may
    // leave something there that was not there before. The files of sets count by their name
    // alone, as the other values in them may differ after a step and its reversal.
    const files = [...this.fs.files].filter(([path]) => !path.startsWith('.trash/'));
    return Object.fromEntries(
      files.map(([path, content]) => [
        path,
        path.endsWith('.set.json') ? parseSetMeta(content as string, '')?.name : content,
      ]),
    );
  }

  /**
   * The picture and the last change are both taken before the action, since they tell afterwards
   * whether anything happened. An action that returns its own way back is recorded with that. One
   * that returns nothing is recorded with the vault's undo and redo if the last change is another
   * one by then, and otherwise leaves no step.
   */
  async act(): Promise<void> {
    const { vault, dice } = this;
    const before = this.look();
    const last = vault.lastChange;
    const what = dice.pick(Object.keys(this.acts)) as keyof Person['acts'];
    // In about half of the turns the vault drops what it holds before the action, so that steps
    // are also tried on a library that has to read things again. The history is kept, as `back`
    // relies on it.
    if (this.forgets.chance(0.5)) await vault.letGo(() => new Set(), { texts: -1, rest: -1, history: false });
    const own = await this.acts[what]();
    if (own) this.done.push({ ...own, before, what });
    else if (vault.lastChange !== last)
      this.done.push({ back: () => vault.undo(), again: () => vault.redo(), before, what });
  }

  /**
   * Draws a map and two of its nodes, which may be the same one, and hands them to the edit. The
   * result is turned into undefined because `act` would take any other value for a step with its
   * own way back. A refusal ends the same way, and as the last change stays what it was, nothing
   * is recorded.
   */
  private edit(change: (nodes: { map: string; node: MapNode; other: MapNode }) => (overlay: never) => unknown) {
    const { vault, dice } = this;
    const map = dice.pick(vault.allMaps());
    if (!map) return undefined;
    const nodes: MapNode[] = [];
    walkMapNodes(map, (node) => nodes.push(node));
    // Some of these make no sense, and are refused.
    return vault
      .edit('Edit', change({ map: mapKey(map), node: dice.pick(nodes), other: dice.pick(nodes) }) as never)
      .then(() => undefined)
      .catch(() => undefined);
  }

  /** Cards go on citing a source that was deleted, and would take one of its name for it. */
  private readonly newName = () => `source ${this.count++}`;
  /**
   * Undefined while no set has a source, which the actions have to check.
   */
  private readonly source = () => this.dice.pick([...this.vault.sets.values()].flatMap(({ sources }) => sources));

  readonly acts = {
    excerpt: async () => {
      const source = this.source();
      const other = this.dice.pick(this.vault.known.allCards());
      // The first map of the source's own set, so that the excerpt hangs beside its document;
      // without a source or a map the action does nothing.
      const map = source && this.vault.mapsOf(source.set)[0];
      if (!map) return;
      await this.vault.edit('Excerpt', (overlay) => {
        const links = other && this.dice.chance(0.3) ? [{ to: cardKey(other), v: 'C' }] : undefined;
        const excerpt = `words ${this.count++}`;
        const card = createCard(overlay, { set: source.set, kind: 'excerpt', source: source.path, excerpt, links });
        addChildNode(overlay, mapKey(map), map.root.node, cardKey(card));
      });
    },
    write: () =>
      this.edit(({ node }) => (overlay: EditOverlay) => {
        // A node can name a card that the overlay doesn't have; then nothing is put and no step
        // comes of it.
        const card = overlay.card(node.card);
        if (card) overlay.putCard({ ...card, note: `${card.note}note ${this.count++}` });
      }),
    delete: () =>
      this.edit(
        ({ map, node }) =>
          (overlay) =>
            deleteNode(overlay, map, node.node),
      ),
    merge: () =>
      this.edit(
        ({ map, node }) =>
          (overlay) =>
            mergeIntoParent(overlay, map, node.node),
      ),
    split: () =>
      this.edit(
        ({ map, node }) =>
          (overlay) =>
            splitPart(overlay, map, node.node, 0),
      ),
    // Both nodes are drawn from the same map, so one may be asked to hang below itself or its own
    // descendant.
    hang: () =>
      this.edit(
        ({ map, node, other }) =>
          (overlay) =>
            moveNode(overlay, map, node.node, other.node),
      ),
    // Returns nothing, as the vault keeps renamings in its own history; `act` notices it by the
    // last change. The same goes for moving to another set.
    rename: async () => {
      const source = this.source();
      if (source) await this.vault.renameSource(source.set, source.path, this.newName());
    },
    moveToSet: async () => {
      const source = this.source();
      const target = this.dice.pick([...this.vault.sets.keys()]);
      if (source && target) await this.vault.moveSourceToSet(source.set, source.path, target);
    },
    import: async () => {
      const set = this.dice.pick([...this.vault.sets.keys()]);
      if (!set) return;
      const bytes = new TextEncoder().encode(`text ${this.count++}`);
      const { path } = await this.vault.importSource(
        set,
        `${this.newName()}.md`,
        bytes,
        this.dice.chance(0.4) ? undefined : this.newName(),
      );
      // Taking an import back means deleting the file, and doing it again means fetching it from
      // the trash, not importing it a second time.
      return this.deletion(set, path, true);
    },
    deleteSource: async () => {
      const source = this.source();
      if (!source) return;
      const deletion = this.deletion(source.set, source.path);
      // The first run is the deletion itself. It also stores the name in the trash, without which
      // `back` would have nothing to restore.
      await deletion.again();
      return deletion;
    },
    moveToFolder: async () => {
      const source = this.source();
      if (!source) return;
      const { set, path, folder } = source;
      const target = this.dice.chance(0.4) ? undefined : this.newName();
      const moved = await this.vault.moveSource(set, path, target);
      // The way back starts from the path that the move resolved to, the way forth from the first
      // path, where the file lies again once the move is undone.
      return {
        back: () => this.vault.moveSource(set, moved.path, folder),
        again: () => this.vault.moveSource(set, path, target),
      };
    },
    deleteSet: async () => {
      const set = this.dice.pick([...this.vault.sets.keys()]);
      // One set has to stay, or the later actions would find nothing to work on.
      if (!set || this.vault.sets.size < 2) return;
      // Assigned anew with each deletion, since every one may get another name in the trash. The
      // vault's steps in this set leave and return with it, so the undo steps recorded earlier
      // still match.
      let trash = await this.vault.deleteSet(set);
      return {
        back: () => this.vault.restoreSet(trash!, set),
        again: async () => (trash = await this.vault.deleteSet(set)),
      };
    },
  };

  /**
   * Both functions share `trash`, so `remove` has to run before `restore`. The pair is swapped for
   * an import, where deleting is the way back.
   */
  private deletion(set: string, path: string, isImport = false) {
    let trash = '';
    const remove = async () => (trash = await this.vault.deleteSource(set, path));
    const restore = () => this.vault.restoreSource(set, trash, path);
    return isImport ? { back: remove, again: restore } : { back: restore, again: remove };
  }
}

/**
 * `SEEDS` is how many to run and `FROM` the first: by default 1 to 10, while `FROM=7` with
 * `SEEDS=1` repeats seed 7 alone.
 */
const seeds = Array.from({ length: Number(process.env.SEEDS ?? 10) }, (_, at) => Number(process.env.FROM ?? 1) + at);

test.each(seeds)('whatever one person does on a day can be taken back, and done again, seed %i', async (seed) => {
  const person = new Person(seed);
  const { vault, dice, done } = person;
  for (const set of SETS) {
    await vault.createSet(set);
    // Sources are told apart by when they and their first collection were made.
    for (const made = Date.now(); Date.now() === made; );
  }
  // Called past `act`, so these four imports are not in `done`; they are the ground to which the
  // last loop returns.
  for (let count = 0; count < 4; count++) await person.acts.import();
  const undone: (typeof done)[number][] = [];
  // Takes the newest step back and compares with the picture from before it. On `undone` the field
  // `before` changes its meaning: there it holds the library with the step done, which is what
  // doing it again has to yield.
  const back = async () => {
    const step = done.pop()!;
    const after = person.look();
    await step.back();
    expect(person.look(), `${step.what} undone`).toEqual(step.before);
    undone.push({ ...step, before: after });
  };
  for (let turn = 0; turn < 150; turn++) {
    if (done.length > 0 && dice.chance(0.15)) {
      // A roll of 0.5 takes back three steps, and fewer if `done` runs out.
      for (let steps = Math.ceil(dice.roll() * 6); steps > 0 && done.length > 0; steps--) await back();
      while (undone.length > 0 && dice.chance(0.7)) {
        const step = undone.pop()!;
        // Photographed anew, because the step goes back onto `done`, where `before` again means
        // the library without it.
        const before = person.look();
        await step.again();
        expect(person.look(), `${step.what} done again`).toEqual(step.before);
        done.push({ ...step, before });
      }
    }
    const steps = done.length;
    await person.act();
    // A new step makes those taken back obsolete, as their pictures no longer fit. A turn that did
    // nothing leaves them, and they can still be done again.
    if (done.length > steps) undone.length = 0;
  }
  while (done.length > 0) await back();
  // With `done` empty the vault must have no step of its own left either, and the deleted sets
  // must all be back.
  expect([vault.canUndo, vault.sets.size]).toEqual([false, SETS.length]);
});
