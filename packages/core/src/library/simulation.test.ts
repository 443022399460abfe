import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import {
  type Card,
  cardKey,
  cardToMarkdown,
  type MapNode,
  type MindMap,
  mapKey,
  mapToJson,
  newId,
  parseMapJson,
} from '../formats/index.ts';
import {
  addChildNode,
  createCard,
  createMap,
  deleteNode,
  type EditOverlay,
  findNode,
  mergeIntoParent,
  moveNode,
  nodesToFloats,
  splitPart,
  type Vault,
  type VaultPatch,
  walkMapNodes,
} from './index.ts';
import { Dice, type Page, SimulatedDisk } from './simulated-disk.ts';

// Ids in their order and a clock that goes with the requests, so that a seed always gives the same run.
vi.mock('nanoid', () => {
  let last = 0;
  return { customAlphabet: () => () => `n${++last}` };
});

beforeAll(() => void vi.useFakeTimers({ toFake: ['Date'], now: 0 }));
afterAll(() => void vi.useRealTimers());
const settled = () => {
  vi.setSystemTime(Date.now() + 1);
  return new Promise((go) => setImmediate(go));
};

const SET = 'Reading';

function nodesOf(map: MindMap | null): Map<string, MapNode> {
  const nodes = new Map<string, MapNode>();
  if (map) walkMapNodes(map, (node) => nodes.set(node.node, node));
  return nodes;
}

const below = (node: MapNode): string[] => node.children.flatMap((child) => [child.node, ...below(child)]);

const turned = ({ kind, key, before, after }: VaultPatch) =>
  ({ kind, key, before: after, after: before }) as VaultPatch;

/** All that the patches hold on one side: cards by key, nodes by id. */
const idsIn = (patches: VaultPatch[], side: 'before' | 'after'): Set<string> =>
  new Set(
    patches.flatMap((patch) =>
      patch.kind === 'map' ? [...nodesOf(patch[side]).keys()] : patch[side] ? [patch.key] : [],
    ),
  );

const mapsIn = (patches: VaultPatch[]): MindMap[] =>
  patches.flatMap((patch) => (patch.kind === 'map' && patch.after ? [patch.after] : []));

const mapsDroppedBy = (patches: VaultPatch[]): Set<string> =>
  new Set(patches.flatMap(({ kind, key, after }) => (kind === 'map' && !after ? [key] : [])));

interface Change {
  patches: VaultPatch[];
  made: Set<string>;
  removed: Set<string>;
  /** The removed nodes that take along what others hung below them: not those whose making is undone. */
  tops: Set<string>;
  /** How often anything had been released when it began. */
  since: number;
}

/** What must be there at the end: all that somebody made and nobody took away. */
class Ledger {
  readonly owed = new Set<string>();
  /** What somebody took away, by the count of releases. */
  private readonly released = new Map<string, number>();
  private releases = 0;
  private readonly underWay = new Set<Change>();

  /** Somebody is about to change the library; `seen` is what the others and the disk hold. */
  begin(patches: VaultPatch[], seen: MindMap[], undoing: boolean): Change {
    const [before, after] = [idsIn(patches, 'before'), idsIn(patches, 'after')];
    const [made, removed] = [after.difference(before), before.difference(after)];
    const tops = undoing ? new Set<string>() : removed;
    const change = { patches, made, removed, tops, since: this.releases };
    const others = [...this.underWay];
    const leaving = new Set(others.flatMap((other) => [...other.removed]));
    for (const id of made) if (leaving.has(id)) this.release(id);
    for (const id of change.removed) this.release(id);
    // What one page hangs up while another takes away the node above, or the map, may go with it.
    const dropped = mapsDroppedBy(patches);
    for (const map of [...seen, ...others.flatMap((other) => mapsIn(other.patches))]) {
      this.releaseBelow(tops, map, before);
      if (dropped.has(mapKey(map))) for (const id of nodesOf(map).keys()) this.release(id);
    }
    for (const other of others)
      for (const map of mapsIn(patches)) {
        if (mapsDroppedBy(other.patches).has(mapKey(map))) for (const id of nodesOf(map).keys()) this.release(id);
        this.releaseBelow(other.tops, map, idsIn(other.patches, 'before').difference(change.made));
      }
    this.underWay.add(change);
    return change;
  }

  end(change: Change, done: boolean): void {
    this.underWay.delete(change);
    if (done) for (const id of change.made) if ((this.released.get(id) ?? 0) <= change.since) this.owed.add(id);
  }

  private release(id: string): void {
    this.released.set(id, ++this.releases);
    this.owed.delete(id);
  }

  private releaseBelow(tops: Set<string>, map: MindMap, known: Set<string>): void {
    for (const [id, node] of nodesOf(map))
      if (tops.has(id)) for (const inner of below(node)) if (!known.has(inner)) this.release(inner);
  }
}

type Field = 'title' | 'note';
const FIELDS: Field[] = ['title', 'note'];

/** People who work in two windows on the same maps; each of them writes into one field of the cards. */
class Simulation {
  readonly dice: Dice;
  readonly disk: SimulatedDisk;
  readonly ledger = new Ledger();
  /** Windows let go of what they need not hold. */
  private readonly forgets = new Dice(1);
  /** Who last wrote each field of each card, and what when that succeeded. */
  readonly texts = new Map<string, { by: Change; text?: string }>();
  /** Cards of which somebody changed the other's field, or that were gone for a time. */
  readonly mixed = new Set<string>();
  private readonly fields = new Map<Page, Field>();
  private readonly busy = new Map<Page, number>();

  constructor(seed: number) {
    this.dice = new Dice(seed);
    this.disk = new SimulatedDisk(this.dice, settled);
  }

  async start(failures: number): Promise<void> {
    const { vault } = await this.open('title');
    await this.disk.until(vault.createSet(SET));
    await this.disk.until(vault.edit('map', (overlay) => void createMap(overlay, SET, 'Second')));
    await this.open('note');
    this.disk.failures = failures;
  }

  private async open(field: Field): Promise<Page> {
    const page = await this.disk.open();
    this.fields.set(page, field);
    return page;
  }

  async step(): Promise<void> {
    const page = this.dice.pick(this.disk.pages);
    if (this.forgets.chance(0.02)) void page.vault.letGo(() => new Set(), { texts: -1, rest: -1, history: false });
    const busy = this.busy.get(page) ?? 0;
    const what = this.dice.roll();
    if (what < 0.15 && busy < 2) {
      this.busy.set(page, busy + 1);
      const alone = busy === 0 && what < 0.07;
      const work = !alone ? this.edit(page) : what < 0.04 ? this.revert(page, what < 0.015) : this.type(page);
      work.finally(() => this.busy.set(page, (this.busy.get(page) ?? 0) - 1));
    } else if (what < 0.18) this.disk.deliver(page);
    // While it hears of others, a page may be the only one to know a deleted card that they hung up again.
    else if (what < 0.1804 && page.hearing + page.news.size === 0) {
      this.disk.close(page);
      await this.open(this.fields.get(page) as Field);
    } else await this.disk.tick();
  }

  private async edit(page: Page): Promise<void> {
    let change: Change | undefined;
    const done = page.vault.edit('edit', (overlay) => {
      this.changeSomething(overlay, this.fields.get(page) as Field);
      change = this.begin(overlay.toPatches(), page, false);
    });
    const succeeded = await done.then(
      () => true,
      () => false,
    );
    if (change) this.end(change, succeeded);
  }

  /** Adds a card or writes into one without waiting for the disk, and tries until that is saved. */
  private async type(page: Page): Promise<void> {
    const { vault } = page;
    const field = this.fields.get(page) as Field;
    const map = this.dice.pick(vault.allMaps());
    const { node: parent, card: written } = this.dice.pick([...nodesOf(map).values()]);
    const isNew = this.dice.chance(0.7);
    const node = newId();
    const words = `typed ${node}`;
    let card: Card | undefined;
    let change: Change | undefined;
    let saved = false;
    const type = (overlay: EditOverlay) => {
      const known = overlay.card(written);
      if (isNew) {
        card ??= createCard(overlay, { set: SET, kind: 'topic', [field]: words });
        overlay.putCard(card);
        addChildNode(overlay, mapKey(map), parent, cardKey(card), 0, node);
      } else if (known && known[field] !== words) overlay.putCard({ ...known, [field]: words });
      if (!overlay.empty) change ??= this.begin(overlay.toPatches(), page, false);
    };
    const saving = vault.edit('type', type, 'user', undefined, true);
    if (isNew) expect(findNode(vault.map(mapKey(map)) as MindMap, node)).toBeDefined();
    const end = (succeeded: boolean) => {
      saved = true;
      if (change) this.end(change, succeeded);
    };
    const ended = saving.then(
      () => end(true),
      () => end(false),
    );
    while (!saved) await vault.settled().catch(() => {});
    await ended;
  }

  /** Undoes a step or does it again, and mostly leaves alone what others changed since. */
  private async revert(page: Page, redo: boolean): Promise<void> {
    const { vault } = page;
    const step = (redo ? vault.redoStack : vault.undoStack).at(-1);
    if (!step) return;
    if (vault.undoConflicts(redo).length > 0) {
      if (this.dice.chance(0.7)) return vault.skipStep(redo);
      for (const { key } of step.patches) this.mixed.add(key);
    }
    const change = this.begin(redo ? step.patches : step.patches.map(turned), page, !redo);
    const succeeded = await (redo ? vault.redo() : vault.undo()).then(
      () => true,
      () => false,
    );
    this.end(change, succeeded);
  }

  private begin(patches: VaultPatch[], page: Page, undoing: boolean): Change {
    const files = [...this.disk.files.files].flatMap(([path, text]) =>
      path.endsWith('.map.json') && typeof text === 'string' ? (parseMapJson(text, SET) ?? []) : [],
    );
    const change = this.ledger.begin(
      patches,
      [...files, ...this.disk.pages.flatMap(({ vault }) => vault.allMaps())],
      undoing,
    );
    for (const { kind, key, before, after } of patches) {
      if (kind !== 'card') continue;
      const written = before && after ? FIELDS.filter((field) => before[field] !== after[field]) : FIELDS;
      if (before && written.some((field) => field !== this.fields.get(page))) this.mixed.add(key);
      for (const field of written) this.texts.set(`${key} ${field}`, { by: change });
    }
    return change;
  }

  private end(change: Change, succeeded: boolean): void {
    this.ledger.end(change, succeeded);
    if (!succeeded) return;
    for (const { kind, key, after } of change.patches)
      for (const field of FIELDS) {
        const last = this.texts.get(`${key} ${field}`);
        if (kind === 'card' && last?.by === change) last.text = after?.[field];
      }
  }

  private changeSomething(overlay: EditOverlay, field: Field): void {
    const { dice } = this;
    const map = dice.pick(overlay.allMaps());
    const key = mapKey(map);
    const nodes = [...nodesOf(map).values()];
    const [node, other] = [dice.pick(nodes), dice.pick(nodes)];
    const card = overlay.card(node.card);
    const position = Math.floor(dice.roll() * 4);
    const ways: [share: number, change: () => unknown][] = [
      [
        0.35,
        () =>
          addChildNode(
            overlay,
            key,
            node.node,
            cardKey(createCard(overlay, { set: SET, kind: 'excerpt', excerpt: 'Words' })),
            position,
          ),
      ],
      [0.1, () => addChildNode(overlay, key, node.node, other.card, position)],
      [0.15, () => moveNode(overlay, key, node.node, other.node, position)],
      [0.12, () => deleteNode(overlay, key, node.node)],
      [0.05, () => mergeIntoParent(overlay, key, node.node)],
      [0.03, () => splitPart(overlay, key, node.node, 0)],
      [0.05, () => nodesToFloats(overlay, key, [{ node: node.node, x: position, y: position }])],
      [1, () => card && overlay.putCard({ ...card, [field]: `${card[field] ?? ''}.` })],
    ];
    let roll = dice.roll();
    for (const [share, change] of ways) {
      if (roll < share) return void change();
      roll -= share;
    }
  }

  /** Takes steps back and does them again, however often that fails on the way. */
  async thereAndBack({ vault }: Page): Promise<void> {
    // A step whose undo failed on the way is not whole, and only becomes so when it is undone.
    const whole = vault.undoStack.length - 1 - vault.undoStack.findLastIndex((step) => vault.steps.halfway.has(step));
    const steps = Math.min(5, whole);
    for (const way of ['undo', 'redo'] as const)
      for (let left = steps; left > 0; )
        await this.disk.until(
          vault[way]().then(
            () => left--,
            () => {},
          ),
        );
  }
}

const textsOf = ({ maps, cards }: Vault): Map<string, string> =>
  new Map([
    ...[...maps].map(([key, map]) => [`map ${key}`, mapToJson(map)] as const),
    ...[...cards].map(([key, card]) => [`card ${key}`, cardToMarkdown(card)] as const),
  ]);

const differences = (a: Map<string, unknown>, b: Map<string, unknown>): string[] =>
  [...new Set([...a.keys(), ...b.keys()])].filter((key) => a.get(key) !== b.get(key));

// SEEDS and FROM run others than those kept here.
const seeds = Array.from({ length: Number(process.env.SEEDS ?? 4) }, (_, at) => Number(process.env.FROM ?? 1) + at);

describe.each(seeds)('two windows at random, seed %i', (seed) => {
  test.each([0, 0.1])('nothing is lost when %f of the writes fail', async (failures) => {
    const simulation = new Simulation(seed);
    const { disk, ledger } = simulation;
    await simulation.start(failures);
    for (let part = 0; part < 4; part++) {
      for (let step = 0; step < 1000; step++) await simulation.step();
      await disk.settle();
      const before = new Map(disk.files.files);
      await simulation.thereAndBack(simulation.dice.pick(disk.pages));
      await disk.settle();
      expect(differences(before, disk.files.files)).toEqual([]);
    }
    disk.failures = 0;

    await disk.open();
    const [first, second, fresh] = disk.pages.map(({ vault }) => vault) as [Vault, Vault, Vault];
    await disk.until(Promise.all(disk.pages.map(({ vault }) => vault.readTexts())));
    expect(differences(textsOf(first), textsOf(second))).toEqual([]);
    expect(differences(textsOf(first), textsOf(fresh))).toEqual([]);
    const nodes = new Map(first.allMaps().flatMap((map) => [...nodesOf(map)]));
    const there = new Set([...nodes.keys(), ...first.cards.keys()]);
    expect([...ledger.owed].filter((id) => !there.has(id))).toEqual([]);
    expect([...nodes.values()].filter((node) => !first.cards.has(node.card))).toEqual([]);
    const lostTexts = [...simulation.texts].filter(([place, { text }]) => {
      const [key, field] = place.split(' ') as [string, Field];
      const card: Card | undefined = first.card(key);
      return text !== undefined && card && !simulation.mixed.has(key) && card[field] !== text;
    });
    expect(lostTexts).toEqual([]);
  });
});
