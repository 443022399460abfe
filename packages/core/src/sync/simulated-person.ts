import { type Card, cardKey, type MapNode, type MindMap, mapKey, mapToJson, newId } from '../formats/index.ts';
import {
  addChildNode,
  baseName,
  createCard,
  createMap,
  deleteNode,
  extOf,
  findNode,
  insertNodes,
  mergeIntoParent,
  moveNode,
  removeNodes,
  splitPart,
  topmostNodes,
  Vault,
  VaultError,
  type VaultFS,
  walkMapNodes,
} from '../library/index.ts';
import type { SimulatedDevice } from './simulated-device.ts';

export const wordsIn = (texts: Iterable<string>) =>
  new Set([...texts].flatMap((text) => text.match(/w\d{5}(?!\d)/g) ?? []));

/** The device's library as a window reaches it, which is asked before it changes anything. */
function libraryFiles({ files, save: put, requireRoom, turn }: SimulatedDevice, requireAlive = () => {}): VaultFS {
  const read = (path: string) => files.get(path)?.text ?? null;
  function save(path: string, text: string): void {
    requireAlive();
    requireRoom();
    put(path, text);
  }
  const direct: VaultFS = {
    readText: async (path) => read(path),
    readBinary: async (path) => (files.has(path) ? new TextEncoder().encode(read(path)!) : null),
    async writeText(path, text, expected) {
      if (expected !== undefined && read(path) !== expected) return false;
      save(path, text);
      return true;
    },
    async writeBinary(path, bytes, anew) {
      if (anew && files.has(path)) return false;
      save(path, new TextDecoder().decode(bytes));
      return true;
    },
    async list(path) {
      const prefix = path && `${path}/`;
      // There the runs leave what they remember.
      const found = new Map(path ? [] : [['.sync', true]]);
      for (const file of files.keys()) {
        const [name, ...below] = file.startsWith(prefix) ? file.slice(prefix.length).split('/') : [];
        if (name) found.set(name, below.length > 0);
      }
      return Array.from(found, ([name, dir]) => ({ name, dir, mtime: files.get(prefix + name)?.mtime }));
    },
    async remove(path, expected) {
      requireAlive();
      return (expected === undefined || read(path) === expected) && files.delete(path);
    },
    mkdir: async () => {},
    async rename(from, to, anew) {
      requireAlive();
      if (anew && files.has(to)) return false;
      for (const [path, file] of [...files]) {
        if (path !== from && !path.startsWith(`${from}/`)) continue;
        files.delete(path);
        files.set(to + path.slice(from.length), file);
      }
      return true;
    },
  };
  if (!turn) return direct;
  const request =
    <Args extends unknown[], Result>(act: (...args: Args) => Promise<Result>) =>
    async (...args: Args): Promise<Result> => {
      await turn();
      const result = await act(...args);
      await turn();
      return result;
    };
  return Object.fromEntries(Object.entries(direct).map(([name, act]) => [name, request(act)])) as unknown as VaultFS;
}

export interface World {
  random(below: number): number;
  pick<Item>(items: readonly Item[]): Item;
  /** The words that were saved, and not deleted by anybody who had them before their eyes. */
  owed: Set<string>;
  /** Documents that somebody has deleted. */
  deleted: Set<string>;
  /** How many words and documents there are. */
  count: number;
  /** Files that were written before something failed, of which the person was told: their cards may have no place. */
  cutOff: Set<string>;
  /** The card that somebody has moved last, which others like to move too. */
  moved?: string;
}

/** What a person may meet with, beside what the library refuses. */
const TROUBLE = /The disk is full|The window was killed/;

/** A collection can't be read while the sync replaces its cards. Who opens it then tries again, and hears of them. */
async function readAll(device: SimulatedDevice, window: Vault, tries = 8): Promise<void> {
  try {
    await window.readTexts();
  } catch (error) {
    if (tries === 1) throw error;
    await device.tellNews();
    await readAll(device, window, tries - 1);
  }
}

/** Somebody who works in the library of a device, through the real library engine. */
export function simulatedPerson(device: SimulatedDevice, world: World) {
  const { random, pick, owed } = world;
  const textOf = (path: string) => device.files.get(path)?.text;

  let window: Vault | undefined;
  /** So many files does the window still change before it is killed. */
  let lifetime = Infinity;
  function requireAlive(): void {
    if (lifetime-- > 0) return;
    device.windows.delete(hear);
    throw new Error('The window was killed');
  }

  const hear = (paths: string[]) => window!.reloadPaths(paths);
  async function open(): Promise<Vault> {
    if (window && device.windows.has(hear)) {
      await readAll(device, window);
      return window;
    }
    lifetime = Infinity;
    window = new Vault(libraryFiles(device, requireAlive), true);
    await window.load();
    device.windows.add(hear);
    return window;
  }

  function newWord(): string {
    const word = `w${String(++world.count).padStart(5, '0')}`;
    owed.add(word);
    return `${word};`;
  }

  const nodesOf = (map: MindMap) => {
    const nodes: { node: string; card: string }[] = [];
    walkMapNodes(map, (node) => nodes.push(node));
    return nodes;
  };

  /** The nodes for another map, which may have such ids already. */
  function settled({ node, card, children }: MapNode, map: MindMap): MapNode {
    const id = findNode(map, node) ? newId() : node;
    return { node: id, card, children: children.map((child) => settled(child, map)) };
  }

  /** What the window shows of these cards and maps. */
  const shown = (vault: Vault, keys: Iterable<string>) =>
    wordsIn(Array.from(keys, (key) => JSON.stringify([vault.cards.get(key), vault.maps.get(key)])));

  /**
   * Gives up the words that the step takes out of sight. What the window never showed is still owed. It may hold no other
   * sets than those that the person looks at.
   */
  async function changing(vault: Vault, sets: string[], act: () => Promise<unknown>): Promise<void> {
    const all = [...vault.cards.keys(), ...vault.maps.keys()];
    const before = new Map(all.map((key) => [key, shown(vault, [key])]));
    const tops = () => [vault.redoStack.at(-1), vault.undoStack.at(-1)];
    const former = tops();
    if (world.count % 3 !== 0) await vault.letGo(() => new Set(sets), { texts: -1, rest: -1, history: true });
    try {
      await act();
    } finally {
      const steps = tops().filter((step, at) => step !== former[at]);
      const keys = new Set(steps.flatMap((step) => step?.patches.map(({ key }) => key) ?? []));
      const now = shown(vault, keys);
      for (const key of keys) for (const word of before.get(key) ?? []) if (!now.has(word)) owed.delete(word);
    }
  }

  /** The sets in this device's trash, with their names there. */
  const trashed = new Map<string, string>();
  const docOf = (text = '') => /doc\d+/.exec(text)?.[0];
  const sourcesIn = (vault: Vault) => [...vault.sets.values()].flatMap(({ sources }) => sources);

  const acts = {
    async write(vault: Vault) {
      const card = pick(vault.allCards());
      if (!card) return;
      await changing(vault, [card.set], () =>
        vault.edit('write', (overlay) => {
          const now = overlay.card(cardKey(card));
          if (!now) return;
          const lines = now.note.split('\n').filter(Boolean);
          lines.splice(random(lines.length + 1), random(4) === 0 ? 1 : 0, newWord());
          overlay.putCard({ ...now, note: lines.join('\n'), updated: new Date(device.now()).toISOString() });
        }),
      );
    },
    async addCard(vault: Vault) {
      const map = pick(vault.allMaps());
      if (!map) return;
      const sources = vault.sets.get(map.set)?.sources ?? [];
      const source = random(2) ? pick(sources)?.path : undefined;
      const about = source && docOf(textOf(`${map.set}/${source}`));
      await vault.edit('add', (overlay) => {
        const { set } = map;
        const note = newWord();
        const card = createCard(overlay, { set, kind: 'excerpt', note, ...(about && { source, excerpt: about }) });
        addChildNode(overlay, mapKey(map), pick(nodesOf(overlay.map(mapKey(map))!)).node, cardKey(card));
      });
    },
    async deleteNode(vault: Vault) {
      const map = pick(vault.allMaps());
      const node = map && pick(nodesOf(map).filter(({ node }) => node !== map.root.node));
      if (node)
        await changing(vault, [map.set], () => vault.edit('delete', (o) => deleteNode(o, mapKey(map), node.node)));
    },
    async mergeCards(vault: Vault) {
      const map = pick(vault.allMaps());
      const node = map && pick(nodesOf(map));
      if (node)
        await changing(vault, [map.set], () => vault.edit('merge', (o) => mergeIntoParent(o, mapKey(map), node.node)));
    },
    async splitCard(vault: Vault) {
      const map = pick(vault.allMaps());
      const node = map && pick(nodesOf(map).filter(({ card }) => vault.card(card)?.parts));
      const part = random(3);
      if (node)
        await changing(vault, [map.set], () => vault.edit('split', (o) => splitPart(o, mapKey(map), node.node, part)));
    },
    async moveNode(vault: Vault) {
      const map = pick(vault.allMaps());
      if (!map) return;
      const same = nodesOf(map).find(({ card }) => card === world.moved);
      const [node, parent] = [same ?? pick(nodesOf(map)), pick(nodesOf(map))];
      const [top] = topmostNodes(map, new Set([node.node]));
      if (!top) return;
      await changing(vault, [map.set], () =>
        vault.edit('move', (o) => moveNode(o, mapKey(map), node.node, parent.node)),
      );
      world.moved = node.card;
    },
    /** Cut and pasted into a map of another set, to which its cards belong from then on. */
    async moveToMap(vault: Vault) {
      const from = pick(vault.allMaps().filter((map) => map.root.children.length > 0));
      const to = from && pick(vault.allMaps().filter(({ set }) => set !== from.set));
      if (!to) return;
      const { node } = from.root.children.find(({ card }) => card === world.moved) ?? pick(from.root.children);
      const parent = pick(nodesOf(to)).node;
      const cards = new Set<string>();
      walkMapNodes(
        { ...from, root: findNode(from, node)!.node, floats: undefined },
        ({ card }) => void cards.add(card),
      );
      await changing(vault, [from.set, to.set], async () => {
        await vault.edit('paste', (overlay) => {
          const [source, target] = [from, to].map((map) => overlay.map(mapKey(map)));
          const cut = source && findNode(source, node)?.node;
          if (!cut || !target || !findNode(target, parent)) return;
          overlay.putMap(insertNodes(target, parent, [settled(cut, target)]));
          overlay.putMap(removeNodes(source, new Set([node])));
        });
        if (vault.lastChange) await vault.adoptCards(cards, to.set, vault.lastChange);
      });
      world.moved = [...cards][0];
    },
    /** Who is asked whether an undo may overwrite what others wrote leaves that step out. */
    async undo(vault: Vault) {
      if (vault.undoConflicts().length > 0) vault.skipStep();
      else await changing(vault, [], () => vault.undo());
    },
    async redo(vault: Vault) {
      if (vault.undoConflicts(true).length > 0) vault.skipStep(true);
      else await changing(vault, [], () => vault.redo());
    },
    async addMap(vault: Vault) {
      const set = pick([...vault.sets.keys()]);
      if (set) await vault.edit('map', (overlay) => createMap(overlay, set, newWord()));
    },
    async deleteMap(vault: Vault) {
      const map = pick(vault.allMaps());
      if (!map || vault.mapsOf(map.set).length < 2) return;
      await changing(vault, [map.set], () =>
        vault.edit('delete', (overlay) => {
          const trees = [map.root, ...(map.floats ?? [])];
          overlay.putMap({ ...map, root: { node: '', card: '', children: trees }, floats: undefined });
          for (const { node } of trees) deleteNode(overlay, mapKey(map), node);
          overlay.deleteMap(mapKey(map));
        }),
      );
    },
    async addSet(vault: Vault) {
      await vault.createSet(pick(['A', 'B', 'C']));
    },
    async renameSet(vault: Vault) {
      const set = pick([...vault.sets.keys()]);
      if (!set) return;
      await vault.writeMeta(set, { ...vault.sets.get(set)!.meta, name: pick(['Herbs', 'Trees', 'Birds']) });
    },
    /** Another program does. */
    async renameSetFolder(vault: Vault) {
      const [set, name] = [pick([...vault.sets.keys()]), pick(['A', 'B', 'C', 'D'])];
      // Nobody does while it is still arriving.
      if (!set || vault.mapsOf(set).length === 0) return;
      if (device.files.keys().some((path) => path.startsWith(`${name}/`))) return;
      await libraryFiles(device).rename(set, name);
      await device.tellWindows([set, name]);
    },
    /** All that the folder holds goes to this device's trash. */
    async deleteSet(vault: Vault) {
      const set = pick([...vault.sets.keys()]);
      if (!set) return;
      const isIn = (key: string) => key.startsWith(`${set}/`);
      const words = shown(vault, [...vault.cards.keys(), ...vault.maps.keys()].filter(isIn));
      const paths = vault.sets.get(set)!.sources.map(({ path }) => path);
      const trash = await vault.deleteSet(set);
      if (!trash) return;
      trashed.set(set, trash);
      for (const word of words) owed.delete(word);
      // The documents as they are by then.
      for (const path of paths) giveUp(textOf(`.trash/${trash}/${path}`));
    },
    /** Others may have deleted its words meanwhile, so none of them is owed again. */
    async restoreSet(vault: Vault) {
      const set = pick([...trashed.keys()]);
      if (!set || vault.sets.has(set)) return;
      await vault.restoreSet(trashed.get(set)!, set);
      trashed.delete(set);
    },
    async addSource(vault: Vault) {
      const set = pick([...vault.sets.keys()]);
      if (!set) return;
      const name = pick(['paper.md', 'book.md', 'film.pdf']);
      // Hardly two large files have one size.
      const text = `${name === 'film.pdf' ? 'film ' : ''}doc${++world.count}${' '.repeat(world.count)}\n${newWord()}\n`;
      await vault.importSource(set, name, new TextEncoder().encode(text));
    },
    async renameSource(vault: Vault) {
      const source = pick(sourcesIn(vault));
      const name = pick(['paper', 'book', 'text', 'notes']);
      if (source) await vault.renameSource(source.set, source.path, `${name}.${extOf(source.name)}`);
    },
    /** Another program does, of which the window hears a little later. */
    async writeInSource(vault: Vault) {
      const source = pick(sourcesIn(vault));
      const path = source && `${source.set}/${source.path}`;
      if (!path || !device.files.has(path)) return;
      // The first line tells which document it is.
      const [doc, ...lines] = textOf(path)!.split('\n');
      const replaced = lines.splice(random(lines.length), random(4) === 0 ? 1 : 0, newWord());
      for (const word of wordsIn(replaced)) owed.delete(word);
      device.save(path, [doc, ...lines].join('\n'));
      await device.tellWindows([path]);
    },
    /** The cards that were cut from it go along. */
    async moveSourceToSet(vault: Vault) {
      const source = pick(sourcesIn(vault));
      const target = source && pick([...vault.sets.keys()].filter((set) => set !== source.set));
      if (target)
        await changing(vault, [source.set, target], () => vault.moveSourceToSet(source.set, source.path, target));
    },
    async deleteSource(vault: Vault) {
      const source = pick(sourcesIn(vault));
      if (!source) return;
      // The document as it is by then.
      giveUp(textOf(await vault.deleteSource(source.set, source.path)));
    },
  };

  function giveUp(text = ''): void {
    for (const word of wordsIn([text])) owed.delete(word);
    const doc = docOf(text);
    if (doc) world.deleted.add(doc);
  }

  return {
    async createSet(name: string): Promise<void> {
      await (await open()).createSet(name);
    },
    /** Nothing else touches the device meanwhile. */
    /** Nothing else touches the device meanwhile. The window may be `killed` after so many changes of files. */
    act: (name: keyof typeof acts, killed = Infinity) =>
      device.during(async () => {
        device.now();
        const [known, files] = [new Set(owed), new Set(device.files.keys())];
        try {
          const vault = await open();
          lifetime = killed;
          await acts[name](vault);
        } catch (error) {
          if (!(error instanceof VaultError) && !TROUBLE.test((error as Error).message)) throw error;
          // The person was told that these were not saved.
          const saved = wordsIn(Object.values(device.texts()));
          for (const word of owed.difference(known).difference(saved)) owed.delete(word);
          for (const path of device.files.keys()) if (!files.has(path)) world.cutOff.add(baseName(path));
        }
        lifetime = Infinity;
        if (world.count % 2 === 0) await window!.letGo(() => new Set(), { texts: -1, rest: -1, history: false });
      }),
    /** What the window shows otherwise than one that was opened just now. */
    outdated: async () => (window && device.windows.has(hear) ? differencesIn(window, device) : []),
  };
}

async function differencesIn(window: Vault, device: SimulatedDevice): Promise<string[]> {
  const before = new Map(device.files);
  const fresh = new Vault(libraryFiles(device), true);
  await fresh.load();
  // It finishes what another one could not when it was opened.
  const paths = new Set([...before.keys(), ...device.files.keys()]);
  await device.tellWindows([...paths].filter((path) => before.get(path) !== device.files.get(path)));
  const [now, there] = [await shownBy(window), await shownBy(fresh)];
  return [...new Set([...now.keys(), ...there.keys()])].filter((key) => now.get(key) !== there.get(key));
}

/** Of two copies of a document a card may cite either. */
const wordsOf = ({ title, note, parts = [], ...card }: Card): string =>
  JSON.stringify([title, note, ...[card, ...parts].map(({ excerpt }) => excerpt)]);

async function shownBy(vault: Vault): Promise<Map<string, string>> {
  await vault.readTexts();
  const sources = [...vault.sets.values()].flatMap((set) => set.sources.map(({ path }) => `${set.id}/${path}`));
  return new Map([
    ...Array.from(vault.cards, ([key, card]) => [`card ${key}`, wordsOf(card)] as const),
    ...Array.from(vault.maps, ([key, map]) => [`map ${key}`, mapToJson(map)] as const),
    ...Array.from(vault.sets, ([key, { meta }]) => [`set ${key}`, meta.name] as const),
    ...sources.map((path) => [path, ''] as const),
  ]);
}

/**
 * What people would miss when their devices are in step: words that no card, map, document or conflict copy shows,
 * folders that are no collections, cards in no map, and those that cite another document than their own.
 */
export async function astray(devices: readonly SimulatedDevice[], { owed, deleted, cutOff }: World): Promise<string[]> {
  const device = devices[0]!;
  const vault = new Vault(libraryFiles(device), true);
  await vault.load();
  const sources = new Set(
    [...vault.sets.values()].flatMap(({ id, sources }) => sources.map(({ path }) => `${id}/${path}`)),
  );
  const isListed = (path: string) => sources.has(path) || path.startsWith('.conflicts/');
  const files = Array.from(device.files, ([path, { text }]) => (isListed(path) ? text : ''));
  const found = wordsIn([JSON.stringify([...vault.cards.values(), ...vault.maps.values()]), ...files]);
  const removed = wordsIn(devices.flatMap(({ trash, texts }) => [...trash, ...Object.values(texts())]));
  const isHidden = (card: Card) => !vault.referenced().has(cardKey(card)) && !cutOff.has(`${card.id}.md`);
  const docs = new Map<string, string>();
  for (const { id, sources } of vault.sets.values())
    for (const { path } of sources)
      docs.set(`${id}/${path}`, /doc\d+/.exec(device.files.get(`${id}/${path}`)!.text)?.[0] ?? '');
  const wronglyCited = ({ set, parts = [], ...card }: Card): string[] =>
    [card, ...parts].flatMap(({ source, excerpt }) => {
      if (!source || deleted.has(excerpt!)) return [];
      const cited = docs.get(`${set}/${source}`);
      const isLeft = [...docs].some(([path, doc]) => doc === excerpt && path.startsWith(`${set}/`));
      return cited !== excerpt && isLeft ? `${excerpt} cites ${source} (${cited ?? 'gone'})` : [];
    });
  // Without cards it may be any folder.
  const contents = [...device.files.keys()].filter((path) => /^[^./][^/]*\/cards\//.test(path));
  const folders = new Set(contents.map((path) => path.split('/')[0]!));
  const lost = [...folders].filter((folder) => !vault.sets.has(folder));
  const cards = vault
    .allCards()
    .flatMap((card) => [
      ...(isHidden(card) ? [`${cardKey(card)} is in no map`] : []),
      ...wronglyCited(card).map((line) => `${cardKey(card)} with ${line}`),
    ]);
  return [
    ...Array.from(
      owed.difference(found),
      (word) => `${word} is ${removed.has(word) ? 'only in the trash' : 'nowhere'}`,
    ),
    ...lost.map((folder) => `${folder} has files and is no collection`),
    ...cards,
  ];
}
