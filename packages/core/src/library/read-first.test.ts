import { beforeEach, expect, it, vi } from 'vitest';
import { type Card, cardKey, cardPath, cardToMarkdown, mapKey } from '../formats/index.ts';
import { addChildNode, createCard, deleteNode, MemoryFS, Vault } from './index.ts';

let fs: MemoryFS;
const cards: Record<string, Card> = {};

beforeEach(async () => {
  fs = new MemoryFS();
  const before = new Vault(fs, true);
  for (const set of ['Late', 'Logic', 'Music']) {
    await before.createSet(set);
    const [map] = before.mapsOf(set);
    cards[set] = await before.edit('', (overlay) => {
      const card = createCard(overlay, { set, kind: 'topic', title: set });
      addChildNode(overlay, mapKey(map!), map!.root.node, cardKey(card));
      return card;
    });
  }
  const [map] = before.mapsOf('Music');
  await before.edit('', (o) => addChildNode(o, mapKey(map!), map!.root.node, cardKey(cards.Logic!)));
});

it('reads the cards of other sets that its maps show along with a set', async () => {
  for (let n = 0; n < 2000; n++) {
    const card = { ...cards.Late!, id: `late${n}` };
    fs.files.set(cardPath(card), cardToMarkdown(card));
  }
  const vault = new Vault(fs, true);
  const loaded = vault.load();
  await vault.readFirst('Music');
  expect(vault.card(cardKey(cards.Logic!))).toBeDefined();
  expect(vault.cards.size).toBeLessThan(2000);
  await loaded;
});

it('writes what is typed in a set that is read first while the others are read, and deletes only then', async () => {
  const disk = Promise.withResolvers<void>();
  const readText = fs.readText.bind(fs);
  vi.spyOn(fs, 'readText').mockImplementation(async (path) => {
    if (path.startsWith('Late/cards/')) await disk.promise;
    return readText(path);
  });
  const vault = new Vault(fs, true);
  const loaded = vault.load();
  await vault.readFirst('Music');
  const { id } = cards.Music!;
  const key = cardKey(cards.Music!);
  const text = () => fs.files.get(`Music/cards/${id}.md`);
  const put = (fields: Partial<Card>) => (overlay: Parameters<Parameters<Vault['edit']>[1]>[0]) =>
    overlay.putCard({ ...overlay.card(key)!, ...fields });
  await vault.editCard(key, '', put({ note: 'typed' }));
  await vault.editOptimistically('', put({ title: 'Named' }));
  expect(text()).toMatch(/Named.*typed/s);

  const [map] = vault.mapsOf('Music');
  const node = map!.root.children.find(({ card }) => card === key)!.node;
  const deleted = vault.editOptimistically('', (overlay) => deleteNode(overlay, mapKey(map!), node));
  const added = vault.editOptimistically('', (overlay) => overlay.putCard({ ...cards.Music!, id: 'new' }));
  await new Promise((done) => setTimeout(done, 20));
  expect([text() !== undefined, fs.files.has('Music/cards/new.md')]).toEqual([true, false]);
  disk.resolve();
  await Promise.all([loaded, deleted, added]);
  expect([text(), fs.files.has('Music/cards/new.md'), vault.cards.size]).toEqual([undefined, true, 6]);
});
