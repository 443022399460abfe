import { type Card, cardKey, cardPath, type MindMap, mapKey } from '../formats/index.ts';
import {
  addChildNode,
  createCard,
  createMap,
  deleteNode,
  mergeIntoParent,
  moveNode,
  splitPart,
  topmostNodes,
  Vault,
  type VaultFS,
  walkMapNodes,
} from '../library/index.ts';
import type { SimulatedDevice } from './simulated-device.ts';

export const wordsIn = (texts: Iterable<string>) => new Set([...texts].flatMap((text) => text.match(/w\d+;/g) ?? []));

/** The device's library as a window reaches it. */
function libraryFiles({ files, save }: SimulatedDevice): VaultFS {
  const read = (path: string) => files.get(path)?.text ?? null;
  return {
    readText: async (path) => read(path),
    readBinary: async (path) => (files.has(path) ? new TextEncoder().encode(read(path)!) : null),
    async writeText(path, text, expected) {
      if (expected !== undefined && read(path) !== expected) return false;
      save(path, text);
      return true;
    },
    writeBinary: async (path, bytes) => save(path, new TextDecoder().decode(bytes)),
    async list(path) {
      const [prefix, found] = [path && `${path}/`, new Map<string, boolean>()];
      for (const file of files.keys()) {
        const [name, ...below] = file.startsWith(prefix) ? file.slice(prefix.length).split('/') : [];
        if (name) found.set(name, below.length > 0);
      }
      return Array.from(found, ([name, dir]) => ({ name, dir }));
    },
    remove: async (path) => files.delete(path),
    mkdir: async () => {},
    async rename(from, to) {
      for (const [path, file] of [...files]) {
        if (path !== from && !path.startsWith(`${from}/`)) continue;
        files.delete(path);
        files.set(to + path.slice(from.length), file);
      }
    },
  };
}

export interface World {
  random(below: number): number;
  pick<Item>(items: readonly Item[]): Item;
  now(): number;
  /** The words that were saved, and not deleted by anybody who had them before their eyes. */
  owed: Set<string>;
  /** Documents that somebody has deleted. */
  deleted: Set<string>;
  /** How many words and documents there are. */
  count: number;
}

/** Somebody who works in the library of a device, through the real library engine. */
export function simulatedPerson(device: SimulatedDevice, world: World) {
  const { random, pick, owed } = world;
  const fs = libraryFiles(device);
  const release = (...texts: (string | undefined)[]) => {
    for (const word of wordsIn(texts.filter((text) => text !== undefined))) owed.delete(word);
  };
  const textOf = (path: string) => device.files.get(path)?.text;

  async function open(): Promise<Vault> {
    const vault = new Vault(fs, true);
    await vault.load();
    return vault;
  }

  function newWord(): string {
    const word = `w${String(++world.count).padStart(5, '0')};`;
    owed.add(word);
    return word;
  }

  const nodesOf = (map: MindMap) => {
    const nodes: { node: string; card: string }[] = [];
    walkMapNodes(map, (node) => nodes.push(node));
    return nodes;
  };

  /** Deletes what is deleted with the words that are before the eyes. */
  async function deleting(vault: Vault, act: () => Promise<unknown>): Promise<void> {
    const before = new Map(Array.from(vault.cards.values(), (card) => [cardPath(card), cardKey(card)]));
    const texts = new Map(Array.from(before.keys(), (path) => [path, textOf(path)]));
    await act();
    for (const [path, key] of before) if (!vault.cards.has(key)) release(texts.get(path));
  }

  const acts = {
    async write(vault: Vault) {
      const card = pick(vault.allCards());
      if (!card) return;
      const word = newWord();
      await vault.edit('write', (overlay) => {
        const now = overlay.card(cardKey(card));
        if (!now) return void owed.delete(word);
        const lines = now.note.split('\n').filter(Boolean);
        release(...lines.splice(random(lines.length + 1), random(4) === 0 ? 1 : 0, word));
        overlay.putCard({ ...now, note: lines.join('\n'), updated: new Date(world.now()).toISOString() });
      });
    },
    async addCard(vault: Vault) {
      const map = pick(vault.allMaps());
      if (!map) return;
      const sources = vault.sets.get(map.set)?.sources ?? [];
      const source = random(2) ? pick(sources)?.path : undefined;
      const about = source && /^doc\d+/.exec(textOf(`${map.set}/${source}`) ?? '')?.[0];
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
      if (node) await deleting(vault, () => vault.edit('delete', (o) => deleteNode(o, mapKey(map), node.node)));
    },
    async mergeCards(vault: Vault) {
      const map = pick(vault.allMaps());
      const node = map && pick(nodesOf(map));
      if (node)
        await vault.edit('merge', (overlay) => mergeIntoParent(overlay, mapKey(map), node.node)).catch(() => {});
    },
    async splitCard(vault: Vault) {
      const map = pick(vault.allMaps());
      const node = map && pick(nodesOf(map).filter(({ card }) => vault.card(card)?.parts));
      const part = random(3);
      if (node)
        await vault.edit('split', (overlay) => splitPart(overlay, mapKey(map), node.node, part)).catch(() => {});
    },
    async moveNode(vault: Vault) {
      const map = pick(vault.allMaps());
      if (!map) return;
      const [node, parent] = [pick(nodesOf(map)), pick(nodesOf(map))];
      const [top] = topmostNodes(map, new Set([node.node]));
      if (top) await vault.edit('move', (o) => moveNode(o, mapKey(map), node.node, parent.node)).catch(() => {});
    },
    async addMap(vault: Vault) {
      const set = pick([...vault.sets.keys()]);
      if (set) await vault.edit('map', (overlay) => createMap(overlay, set, newWord()));
    },
    async deleteMap(vault: Vault) {
      const map = pick(vault.allMaps());
      if (!map || vault.mapsOf(map.set).length < 2) return;
      release(textOf(`${map.set}/maps/${map.id}.map.json`));
      await deleting(vault, () =>
        vault.edit('delete', (overlay) => {
          const trees = [map.root, ...(map.floats ?? [])];
          overlay.putMap({ ...map, root: { node: '', card: '', children: trees }, floats: undefined });
          for (const { node } of trees) deleteNode(overlay, mapKey(map), node);
          overlay.deleteMap(mapKey(map));
        }),
      );
    },
    async addSource(vault: Vault) {
      const set = pick([...vault.sets.keys()]);
      const text = `doc${++world.count}\n${newWord()}\n`;
      if (set) await vault.importSource(set, pick(['paper.md', 'book.md']), new TextEncoder().encode(text));
    },
    async renameSource(vault: Vault) {
      const source = pick([...vault.sets.values()].flatMap(({ sources }) => sources));
      if (source)
        await vault
          .renameSource(source.set, source.path, `${pick(['paper', 'book', 'text', 'notes'])}.md`)
          .catch(() => {});
    },
    async writeInSource(vault: Vault) {
      const source = pick([...vault.sets.values()].flatMap(({ sources }) => sources));
      const text = source && textOf(`${source.set}/${source.path}`);
      if (text)
        await vault.writeSource(
          source.set,
          source.name,
          new TextEncoder().encode(`${text}${newWord()}\n`),
          source.folder,
        );
    },
    async deleteSource(vault: Vault) {
      const source = pick([...vault.sets.values()].flatMap(({ sources }) => sources));
      if (!source) return;
      const text = textOf(`${source.set}/${source.path}`) ?? '';
      release(text);
      world.deleted.add(text.split('\n')[0]!);
      await vault.deleteSource(source.set, source.path);
    },
  };

  return {
    async createSet(name: string): Promise<void> {
      await (await open()).createSet(name);
    },
    /** Nothing else touches the device meanwhile. */
    act: (name: keyof typeof acts) => device.during(async () => acts[name](await open())),
  };
}

/** What a person would miss in a library: cards in no map, and those that cite another document than their own. */
export async function astray(device: SimulatedDevice, { deleted }: World): Promise<string[]> {
  const vault = new Vault(libraryFiles(device), true);
  await vault.load();
  const isHidden = (card: Card) => !vault.referenced().has(cardKey(card));
  const docs = new Map<string, string>();
  for (const { id, sources } of vault.sets.values())
    for (const { path } of sources)
      docs.set(`${id}/${path}`, /^doc\d+/.exec(device.files.get(`${id}/${path}`)!.text)?.[0] ?? '');
  const opensAnother = ({ set, parts = [], ...card }: Card): boolean =>
    [card, ...parts].some(({ source, excerpt }) => {
      if (!source || deleted.has(excerpt!)) return false;
      const cited = docs.get(`${set}/${source}`);
      const isLeft = [...docs].some(([path, doc]) => doc === excerpt && path.startsWith(`${set}/`));
      return cited !== excerpt && isLeft;
    });
  return vault
    .allCards()
    .flatMap((card) => [
      ...(isHidden(card) ? [`${cardKey(card)} is in no map`] : []),
      ...(opensAnother(card) ? [`${cardKey(card)} (${card.excerpt}) cites ${card.source}`] : []),
    ]);
}
