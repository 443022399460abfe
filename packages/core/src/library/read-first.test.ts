/*
 * Checks how a vault behaves while parts of its library are unread, can't be read, or are changed
 * by others, on a file system in memory. The setup fills that file system through a vault of its
 * own, and each test then opens a fresh one over the same files. Several tests hold back the
 * reading of Late's cards with a promise: what needs them must wait, and what needs the set read
 * first must not. Changes by others are made straight on the file system, past the vault.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import { type Card, cardKey, cardPath, cardToMarkdown, mapKey } from '../formats/index.ts';
import { UnseenError } from './errors.ts';
import { addChildNode, createCard, deleteNode, type EditOverlay, MemoryFS, Passage, Vault } from './index.ts';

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
  // Music's map now shows a card of Logic too, so reading Music has to bring in one card of a set
  // that is otherwise unread.
  const [map] = before.mapsOf('Music');
  await before.edit('', (o) => addChildNode(o, mapKey(map!), map!.root.node, cardKey(cards.Logic!)));
});

it('reads the cards of other sets that its maps show along with a set', async () => {
  // The extra cards lie in Late, which no map of Music shows, so the count below stays under 2000
  // while the rest is unread.
  for (let n = 0; n < 2000; n++) {
    const card = { ...cards.Late!, id: `late${n}` };
    fs.files.set(cardPath(card), cardToMarkdown(card));
  }
  const vault = new Vault(fs, true);
  const loaded = vault.load();
  await vault.read('Music');
  expect(vault.card(cardKey(cards.Logic!))).toBeDefined();
  expect(vault.cards.size).toBeLessThan(2000);
  await loaded;
});

it('writes what is typed in a set that is read first, past edits that wait for the others', async () => {
  const disk = Promise.withResolvers<void>();
  // Bound before the spy replaces it, so that the mock can still reach the real reading without
  // calling itself.
  const readText = fs.readText.bind(fs);
  vi.spyOn(fs, 'readText').mockImplementation(async (path) => {
    if (path.startsWith('Late/cards/')) await disk.promise;
    return readText(path);
  });
  const vault = new Vault(fs, true);
  const loaded = vault.load();
  await vault.read('Music');
  const { id } = cards.Music!;
  const key = cardKey(cards.Music!);
  const text = () => fs.files.get(`Music/cards/${id}.md`) as string;
  const put = (fields: Partial<Card>) => (overlay: EditOverlay) =>
    overlay.putCard({ ...overlay.card(key)!, ...fields });
  const passage = new Passage();
  await vault.edit('', put({ note: 'typed' }), 'user', passage);
  await vault.edit('', put({ title: 'Named' }), 'user', undefined, true);
  // Both edits are on the disk although Late is still held back. The `s` flag lets the dot cross
  // the lines between title and note.
  expect(text()).toMatch(/Named.*typed/s);

  // Counting all cards needs every set, so this edit waits for the disk. The colouring after it
  // needs Music alone, but still queues behind it.
  const counted = vault.edit('', (overlay) => overlay.allCards().length);
  const coloured = vault.edit('', put({ color: 'red' }));
  // This edit goes on with the passage and overtakes the two that wait: its words are in the file
  // before the colour is.
  await vault.edit('', put({ note: 'typed on' }), 'user', passage);
  expect([text().includes('typed on'), text().includes('color: red')]).toEqual([true, false]);
  disk.resolve();
  await Promise.all([loaded, coloured]);
  expect([await counted, text()]).toEqual([6, expect.stringContaining('color: red')]);
});

it('deletes, moves and undoes in such a set at once, and waits with the rest where others are needed', async () => {
  const [music, late] = [cardKey(cards.Music!), cardKey(cards.Late!)];
  // A link from the unread set to the card that is deleted below: it can be taken away only once
  // Late has been read.
  const linked = { ...cards.Late!, links: [{ to: music, v: 'L' }] };
  fs.files.set(cardPath(linked), cardToMarkdown(linked));
  const disk = Promise.withResolvers<void>();
  const readText = fs.readText.bind(fs);
  vi.spyOn(fs, 'readText').mockImplementation(async (path) => {
    if (path.startsWith('Late/cards/')) await disk.promise;
    return readText(path);
  });
  const vault = new Vault(fs, true);
  const loaded = vault.load();
  await vault.read('Music');
  const [map] = vault.mapsOf('Music');
  const nodeOf = (card: string) => map!.root.children.find((node) => node.card === card)!.node;
  // The node is looked up in the map as it was before any edit. Edits put changed copies, so this
  // one still holds the nodes of both cards.
  const remove = (card: string) => (overlay: EditOverlay) => deleteNode(overlay, mapKey(map!), nodeOf(card));
  const isThere = () => fs.files.has(cardPath(cards.Music!));

  await vault.edit('', remove(music));
  expect(isThere()).toBe(false);
  await vault.undo();
  expect(isThere()).toBe(true);
  await vault.redo();
  await vault.settled();

  // The first edit needs Late's card, and the others must not pass it: the undo is meant for the
  // removal of Logic's node just before it, not for an older step.
  const order: string[] = [];
  const waiting = [
    vault
      .edit('', (overlay) => overlay.putCard({ ...overlay.card(late)!, title: 'Named' }))
      .then(() => order.push('late')),
    vault.edit('', remove(cardKey(cards.Logic!))).then(() => order.push('after it')),
    vault.undo().then(() => order.push('undone')),
  ];
  // Gives anything that wrongly doesn't wait the time to finish. Music's card is still deleted, so
  // the undo hasn't reached that older step either.
  await new Promise((done) => setTimeout(done, 20));
  expect([isThere(), order]).toEqual([false, []]);
  disk.resolve();
  await Promise.all([loaded, ...waiting]);
  expect(order).toEqual(['late', 'after it', 'undone']);
  expect(vault.card(late)).toMatchObject({ title: 'Named' });
  // The deletion made before Late was read has taken its link away after all.
  expect(vault.card(late)!.links).toBeUndefined();
  // The waiting undo has already reversed the removal of Logic's node. These two reverse the new
  // title and then the deletion of Music's card, which must also bring back the link in Late.
  await vault.undo();
  await vault.undo();
  expect([isThere(), vault.card(late)!.links]).toEqual([true, linked.links]);
});

it('an edit whose set others delete while it waits writes nothing there', async () => {
  const disk = Promise.withResolvers<void>();
  const readText = fs.readText.bind(fs);
  const slow = vi.spyOn(fs, 'readText').mockImplementation(async (path) => {
    if (path.startsWith('Late/cards/')) await disk.promise;
    return readText(path);
  });
  const vault = new Vault(fs, true);
  const edit = vault.edit('', (overlay) => {
    const card = overlay.card(cardKey(cards.Late!));
    if (!card) throw new Error('gone');
    overlay.putCard({ ...card, title: 'Named' });
  });
  // The set may move only once its card is being read; moved earlier, it would be gone before the
  // edit waits for it.
  await vi.waitFor(() => expect(slow).toHaveBeenCalledWith(cardPath(cards.Late!)));
  await fs.rename('Late', '.trash/Late');
  const heard = vault.follow(['Late']);
  disk.resolve();
  // While the set counts as unread, `overlay.card` throws its own error before the check. So
  // 'gone' shows that the mutator ran again later and found no card.
  await expect(edit).rejects.toThrow('gone');
  await heard;
  expect([vault.sets.has('Late'), [...fs.files.keys()].filter((path) => path.startsWith('Late/'))]).toEqual([
    false,
    [],
  ]);
});

it('an edit fails with a library that can’t be read, and the next one has it tried again', async () => {
  const vault = new Vault(fs, true);
  // Only the first listing fails. The second edit then succeeds without any call to load or read
  // in between.
  vi.spyOn(fs, 'list').mockRejectedValueOnce(new Error('no disk'));
  const rename = (title: string) =>
    vault.edit('', (overlay) => overlay.putCard({ ...overlay.card(cardKey(cards.Late!))!, title }));
  await expect(rename('One')).rejects.toThrow('no disk');
  await rename('Two');
  expect(fs.files.get(cardPath(cards.Late!))).toContain('Two');
});

it('deletes no words that others wrote in a set that is read first, while the rest is being read', async () => {
  // Two gates: `rest` pauses the reading of the whole library once it comes to Late's maps, and
  // `disk` then keeps it from ending. Between them, the changed card of Music can be noticed while
  // the library is still incomplete.
  const [rest, disk] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  const vault = new Vault(fs, true);
  const readText = fs.readText.bind(fs);
  vi.spyOn(fs, 'readText').mockImplementation(async (path) => {
    if (path.startsWith('Late/maps/')) vault.pauseReading(rest.promise);
    if (path.startsWith('Late/cards/')) await disk.promise;
    return readText(path);
  });
  const loaded = vault.load();
  await vault.read('Music');
  const theirs = { ...cards.Music!, note: 'theirs' };
  fs.files.set(cardPath(theirs), cardToMarkdown(theirs));
  rest.resolve();
  await vi.waitFor(() => expect(vault.cards.get(cardKey(theirs))).toMatchObject({ note: 'theirs' }));
  const [map] = vault.mapsOf('Music');
  const { node } = map!.root.children[0]!;
  // The vault already has the other's note, but nobody here has seen it, so deleting the card
  // would lose those words unnoticed.
  await expect(vault.edit('', (overlay) => deleteNode(overlay, mapKey(map!), node))).rejects.toThrow(UnseenError);
  disk.resolve();
  await loaded;
  expect(fs.files.has(cardPath(theirs))).toBe(true);
});

it('a set that goes after a reading has failed is not there after the next one', async () => {
  const vault = new Vault(fs, true);
  const list = fs.list.bind(fs);
  // The failure is in Music while Late is the set that goes, so the next reading must not bring
  // Late back from what the failed one had found.
  const failing = vi.spyOn(fs, 'list').mockImplementation(async (path) => {
    if (path === 'Music/cards') throw new Error('no line');
    return list(path);
  });
  await expect(vault.read()).rejects.toThrow('no line');
  failing.mockRestore();
  await fs.rename('Late', '.trash/Late');
  await vault.follow(['Late']);
  await vault.read();
  expect([...vault.sets.keys()]).toEqual(['Logic', 'Music']);
});

it('a request that fails once all is read keeps nobody from the library, nor it from following others', async () => {
  const vault = new Vault(fs, true);
  const list = fs.list.bind(fs);
  const failed = vi.fn();
  vi.spyOn(fs, 'list').mockImplementation(async (path) => {
    // Listings work until all is read; the first one after that fails, and later ones work again.
    // The reading must still resolve, although a request fails at its end.
    if (!vault.isRead() || failed.mock.calls.length > 0) return list(path);
    failed();
    throw new Error('no line');
  });
  await vault.read();
  expect(failed).toHaveBeenCalled();
  const theirs = { ...cards.Late!, note: 'theirs' };
  fs.files.set(cardPath(theirs), cardToMarkdown(theirs));
  await vault.follow([cardPath(theirs)]);
  expect(vault.card(cardKey(theirs))).toMatchObject({ note: 'theirs' });
});

it('keeps what is typed into a new card for it while its making waits for the library', async () => {
  const disk = Promise.withResolvers<void>();
  const readText = fs.readText.bind(fs);
  vi.spyOn(fs, 'readText').mockImplementation(async (path) => {
    if (path.startsWith('Late/cards/')) await disk.promise;
    return readText(path);
  });
  const vault = new Vault(fs, true);
  const loaded = vault.load();
  await vault.read('Music');
  const lent = cardKey(cards.Logic!);
  // The first edit needs all cards and holds up the queue. Logic's card is there because Music's
  // map shows it, though its set is unread, and the new card can be shown before it is made.
  const edits = [
    vault.edit('', (overlay) => void overlay.allCards()),
    vault.edit('', (o) => o.putCard({ ...o.card(lent)!, title: 'Named' }), 'user', undefined, true),
    vault.edit('', (o) => void createCard(o, { id: 'new', set: 'Music', kind: 'topic' }), 'user', undefined, true),
  ];
  await new Promise((done) => setTimeout(done, 20));
  // Until the making has run, the overlay has no such card, and the spread would put one without
  // id or set. The typing has to wait for it, and must not be lost.
  const typed = vault.edit('', (o) => o.putCard({ ...o.card('Music/new')!, note: 'typed' }), 'user', new Passage());
  setTimeout(disk.resolve, 20);
  await Promise.all([loaded, typed, ...edits]);
  expect(fs.files.get('Music/cards/new.md')).toContain('typed');
});
