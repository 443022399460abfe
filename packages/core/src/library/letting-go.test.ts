/*
 * Checks that a vault can drop the long texts of cards from memory, still know every card by a
 * short head, and read the texts again when an edit, an undo or a view needs them. Before each
 * test one vault writes three small sets that refer to each other into a fresh memory file system,
 * and a second one loads them, so nothing is away yet and there is no step to undo. The tests then
 * call `letGo`, often change files behind the vault's back, and compare what it knows and what the
 * files hold with the cards kept in `cards`.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import { type Card, cardKey, cardPath, cardToMarkdown, mapKey } from '../formats/index.ts';
import { addChildNode, createCard, createMap, deleteNode, type EditOverlay, MemoryFS, Vault } from './index.ts';

/**
 * The order matters: the card of "Herbs" links to the key of the one of "Birds", which has to
 * exist by then.
 */
const SETS = ['Birds', 'Herbs', 'Trees'];
const NONE = () => new Set<string>();
/**
 * The size left never falls below 0, so a limit of -1 is never met, and a rest of -1 puts the
 * latest time of use a millisecond ahead, so a set used just now can go too.
 */
const ALL = { texts: -1, rest: -1, history: true };

let fs: MemoryFS;
let vault: Vault;
const cards: Record<string, Card> = {};

/**
 * Starts from the card as the overlay has it, not from the one in `cards`, so fields that were
 * changed since are kept.
 */
const write = (set: string, fields: Partial<Card>) => (overlay: EditOverlay) =>
  overlay.putCard({ ...overlay.card(cardKey(cards[set]!))!, ...fields });
const textOf = (set: string) => fs.files.get(cardPath(cards[set]!)) as string;

/** Each set has a card with words, that of "Birds" names that of "Herbs", and the map of "Trees" shows that of "Birds". */
beforeEach(async () => {
  fs = new MemoryFS();
  const before = new Vault(fs, true);
  for (const set of SETS) {
    await before.createSet(set);
    const [map] = before.mapsOf(set);
    cards[set] = await before.edit('', (overlay) => {
      const links = set === 'Herbs' ? [{ to: cardKey(cards.Birds!), v: 'L' }] : undefined;
      // Each name has five letters and a space, so each note has 6,000 characters. The limits in
      // the tests below are chosen against that.
      const card = createCard(overlay, { set, kind: 'topic', note: `${set} `.repeat(1000), links });
      addChildNode(overlay, mapKey(map!), map!.root.node, cardKey(card));
      return card;
    });
  }
  const [map] = before.mapsOf('Trees');
  await before.edit('', (o) => addChildNode(o, mapKey(map!), map!.root.node, cardKey(cards.Birds!)));
  vault = new Vault(fs, true);
  await vault.load();
});

it('keeps what a window shows, with the cards of other sets there, and of all others what names them', async () => {
  // "Birds" counts as closed here, yet its card keeps its text because a map of an open set shows
  // it.
  await vault.letGo(() => new Set(['Trees']), ALL);
  expect(SETS.map((set) => vault.isRead(set))).toEqual([false, false, true]);
  expect(vault.card(cardKey(cards.Birds!))).toEqual(cards.Birds);
  // Two for each set: the root of its map and the topic.
  expect(vault.known.allCards()).toHaveLength(6);
  const head = vault.known.card(cardKey(cards.Herbs!))!;
  // A head holds the links whole, but just the first 1,000 of the note's 6,000 characters.
  expect([head.links, head.note?.length]).toEqual([cards.Herbs!.links, 1000]);
  expect(await vault.edit('', (overlay) => overlay.cardsOf('Herbs'))).toContainEqual(cards.Herbs);
  expect(SETS.map((set) => vault.isRead(set))).toEqual([false, true, true]);
});

it('lets nothing go below the limit, nor what somebody has just asked for, types into or can undo', async () => {
  const limits = { texts: 10_000, rest: 60_000, history: true };
  // The three notes have 18,000 characters together, so this limit is not reached.
  await vault.letGo(NONE, { ...limits, texts: 30_000 });
  expect(vault.heads.size).toBe(0);
  await vault.edit('', write('Birds', { title: 'Named' }));
  vault.beingWritten.add(cardKey(cards.Herbs!));
  await vault.read('Trees');
  // "Birds" stays for the undo and "Herbs" for its unsaved words. Neither counts towards the size,
  // which leaves the 6,000 of "Trees", below 10,000.
  await vault.letGo(NONE, limits);
  expect(vault.heads.size).toBe(0);
  vault.beingWritten.clear();
  // Now "Herbs" counts as well: 12,000 is too much, and without it 6,000 is left, so "Trees"
  // stays.
  await vault.letGo(NONE, limits);
  expect(SETS.map((set) => vault.isRead(set))).toEqual([true, false, true]);
});

it('keeps what is opened while it waits for its turn', async () => {
  const shown = new Set<string>();
  const works = [vault.settled(), vault.letGo(() => shown, ALL)];
  // Added after `letGo` was called, so it helps only if the shown sets are looked up when its turn
  // comes.
  shown.add('Herbs');
  await Promise.all(works);
  expect(SETS.map((set) => vault.isRead(set))).toEqual([false, true, false]);
});

it('edits, deletions and their undo reach the sets that had gone, also those that only name the card', async () => {
  const [map] = vault.mapsOf('Birds');
  const { node } = map!.root.children[0]!;
  const [trees] = vault.mapsOf('Trees');
  const lent = trees!.root.children.find(({ card }) => card === cardKey(cards.Birds!))!;
  const before = new Map(fs.files);
  // Not awaited, so that the edits are asked for while the letting go is still pending.
  const letGo = vault.letGo(NONE, ALL);
  const edits = [
    vault.edit('', write('Herbs', { title: 'Named' })),
    vault.edit('', (overlay) => {
      deleteNode(overlay, mapKey(map!), node);
      // The card's file goes only when no map shows it any more, so the node in the other set has
      // to go too.
      deleteNode(overlay, mapKey(trees!), lent.node);
    }),
  ];
  await Promise.all([letGo, ...edits]);
  expect([fs.files.has(cardPath(cards.Birds!)), textOf('Herbs').includes('links')]).toEqual([false, false]);
  expect(textOf('Herbs')).toContain('Named');
  // With `history` on, the two steps would hold their sets in memory, and the undo would have
  // nothing to read again.
  await vault.letGo(NONE, { ...ALL, history: false });
  await vault.undo();
  await vault.undo();
  expect(fs.files).toEqual(before);
});

it('hears of what others write, add and delete in a set that has gone', async () => {
  await vault.letGo(NONE, ALL);
  const theirs = { ...cards.Herbs!, title: 'Theirs', note: 'theirs' };
  const added = { ...cards.Trees!, id: 'added' };
  for (const card of [theirs, added]) fs.files.set(cardPath(card), cardToMarkdown(card));
  const { root } = vault.mapsOf('Trees')[0]!;
  fs.files.delete(cardPath({ set: 'Trees', id: root.card.split('/')[1]! }));
  await vault.follow([cardPath(theirs), cardPath(added)]);
  // Following the changes brings the text of a changed card back into a set that is away. This
  // lets it go once more, so what is checked next comes from the heads.
  await vault.letGo(NONE, ALL);
  expect([vault.known.card(cardKey(theirs))?.title, vault.known.card('Trees/added')?.id]).toEqual(['Theirs', 'added']);
  await vault.edit('', write('Herbs', { color: 'red' }));
  expect(textOf('Herbs')).toMatch(/Theirs[\s\S]*red[\s\S]*theirs/);
});

it('texts that are read again change nothing that is known, unless others have written meanwhile', async () => {
  await vault.letGo(NONE, ALL);
  const [before, rev] = [vault.knownRev, vault.rev];
  await vault.read('Herbs');
  // Views must draw the returned text, so `rev` rises. `touchText` raises both counters behind
  // `changes`, whose difference stays the same, and so does `knownRev`.
  expect([vault.isRead('Herbs'), vault.knownRev, vault.rev > rev]).toEqual([true, before, true]);
  const theirs = { ...cards.Trees!, title: 'Theirs' };
  fs.files.set(cardPath(theirs), cardToMarkdown(theirs));
  await vault.read('Trees');
  expect([vault.known.card(cardKey(theirs))?.title, vault.knownRev > before]).toEqual(['Theirs', true]);
});

it('a set that can’t be read again is not taken for an empty one', async () => {
  await vault.letGo(NONE, ALL);
  const failing = vi.spyOn(fs, 'readText').mockResolvedValue(null);
  await expect(vault.read('Herbs')).rejects.toThrow('Herbs/cards/');
  await expect(vault.edit('', write('Herbs', { title: 'Named' }))).rejects.toThrow();
  // The head must outlast the failure, or the card would seem deleted.
  expect([vault.isRead('Herbs'), vault.known.card(cardKey(cards.Herbs!))?.id]).toEqual([false, cards.Herbs!.id]);
  failing.mockRestore();
  await vault.edit('', write('Herbs', { title: 'Named' }));
  expect(textOf('Herbs')).toMatch(/Named[\s\S]*Herbs Herbs/);
});

it('a set’s maps keep their order while their cards are away, and what was opened last stays longest', async () => {
  await vault.edit('', (overlay) => void createMap(overlay, 'Birds', 'Second'));
  const order = vault.mapsOf('Birds').map(({ id }) => id);
  const next = new Vault(fs, true);
  await next.load();
  await next.writeMeta('Herbs', { ...next.sets.get('Herbs')!.meta, opened: '2100-01-01T00:00:00.000Z' });
  // The note of "Birds" is lent to the map of "Trees", so about 12,000 characters count. Without
  // "Trees" 6,000 are left, below 7,000, and "Herbs" stays, as the date of opening decides between
  // sets used at the same time.
  await next.letGo(NONE, { ...ALL, texts: 7000 });
  expect([next.isRead('Birds'), next.isRead('Herbs')]).toEqual([false, true]);
  expect(next.mapsOf('Birds').map(({ id }) => id)).toEqual(order);
});

it('the first reading keeps what was opened last while there is room, and of all others what is known', async () => {
  await vault.writeMeta('Herbs', { ...vault.sets.get('Herbs')!.meta, opened: '2100-01-01T00:00:00.000Z' });
  const next = new Vault(fs, true);
  // Less than one note, but a text is kept if there is any room before it is read. The first one
  // takes the room to about -1,000, and cards read after it are kept as heads.
  next.parts.room = 5000;
  await next.load();
  expect(next.card(cardKey(cards.Herbs!))).toEqual(cards.Herbs);
  expect([next.isRead(), next.isRead('Birds'), next.isRead('Trees')]).toEqual([true, false, false]);
  expect(next.known.allCards()).toHaveLength(6);
  await next.edit('', write('Birds', { title: 'Named' }));
  expect(textOf('Birds')).toMatch(/Named[\s\S]*Birds Birds/);
  await next.load();
  expect(next.known.allCards()).toHaveLength(6);
});

it('a card that is asked for by itself comes a moment later', async () => {
  await vault.letGo(NONE, ALL);
  const key = cardKey(cards.Herbs!);
  // Asking is what starts the reading; the answer itself doesn't wait for it.
  expect(vault.card(key)).toBeUndefined();
  await vi.waitFor(() => expect(vault.card(key)).toEqual(cards.Herbs));
});

it('renames a source for the cards that cite it, and moves it with them, in sets that had gone', async () => {
  const { path } = await vault.importSource('Birds', 'paper.md', new TextEncoder().encode('text'));
  await vault.edit('', write('Birds', { source: path, excerpt: 'words' }));
  const next = new Vault(fs, true);
  await next.load();
  await next.letGo(NONE, ALL);
  const renamed = await next.renameSource('Birds', path, 'book');
  expect(textOf('Birds')).toContain('sources/book.md');
  // The step of the renaming would otherwise keep the source's set in memory.
  await next.letGo(NONE, { ...ALL, history: false });
  await next.moveSourceToSet('Birds', renamed.path, 'Trees');
  const moved = { set: 'Trees', id: cards.Birds!.id };
  expect([fs.files.has(cardPath(cards.Birds!)), fs.files.has(cardPath(moved))]).toEqual([false, true]);
  expect(textOf('Herbs')).toContain(cardKey(moved));
  // The link was rewritten by reading that one card, without opening its set.
  expect(next.isRead('Herbs')).toBe(false);
});

it('a card can go although one that names it was damaged meanwhile', async () => {
  await vault.letGo(NONE, ALL);
  fs.files.set(cardPath(cards.Herbs!), 'damaged');
  await vault.edit('', (overlay) => {
    // Maps never change in place, so the children can be walked while nodes are deleted.
    for (const map of overlay.allMaps())
      for (const { node, card } of map.root.children)
        if (card === cardKey(cards.Birds!)) deleteNode(overlay, mapKey(map), node);
  });
  expect([fs.files.has(cardPath(cards.Birds!)), textOf('Herbs')]).toEqual([false, 'damaged']);
});

it('a set that had gone and that others delete holds up nothing', async () => {
  await vault.letGo(NONE, ALL);
  for (const path of [...fs.files.keys()]) if (path.startsWith('Birds/')) fs.files.delete(path);
  await vault.follow(['Birds']);
  const [map] = vault.mapsOf('Trees');
  const lent = map!.root.children.find(({ card }) => card === cardKey(cards.Birds!))!;
  await vault.edit('', (overlay) => {
    // Asking for all cards makes the edit need every set that is away, and it would never run if
    // it waited for the deleted one.
    if (overlay.allCards().length > 0) deleteNode(overlay, mapKey(map!), lent.node);
  });
  expect(vault.mapsOf('Trees')[0]!.root.children).toHaveLength(1);
});

it('a set opens although all that it holds was damaged meanwhile', async () => {
  await vault.letGo(NONE, ALL);
  const paths = [...fs.files.keys()].filter((path) => path.startsWith('Herbs/cards/'));
  for (const path of paths) fs.files.set(path, 'damaged');
  await vault.follow(paths);
  await vault.read('Herbs');
  // The damaged cards are still known by their heads, so the count stays at six.
  expect([vault.isRead('Herbs'), vault.known.allCards()]).toEqual([true, expect.objectContaining({ length: 6 })]);
});
