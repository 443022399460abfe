/*
 * Checks how a `Vault` edits, merges, reloads, trashes and restores a library that lies in a
 * `MemoryFS`. Before each test a fresh disk gets one set, Reading, with one map, and the shared
 * variables point at them. A second `Vault` on the same disk plays another window: neither hears
 * of the other's writes until it is given paths to reload or looks at the files itself. A vault
 * that has just been opened shows what really reached the disk. Full disks, slow reads and writes
 * at an awkward moment are staged by replacing single methods of the file system.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { type Card, cardKey, cardPath, cardToMarkdown, type MindMap, mapKey } from '../formats/index.ts';
import { copiesAmong } from './copies.ts';
import {
  addChildNode,
  createCard,
  createMap,
  deleteNode,
  type EditOverlay,
  MemoryFS,
  mergeIntoParent,
  Passage,
  Vault,
  VaultError,
} from './index.ts';

/**
 * Both windows of a test work on this one object, and tests also change `files` directly to play a
 * program that tells nobody.
 */
let fs: MemoryFS;
let vault: Vault;
/**
 * Read once at set-up and used for its id, title card and root node. For the present children a
 * test asks a vault, as `nodesIn` does.
 */
let map: MindMap;
let key: string;

beforeEach(async () => {
  fs = new MemoryFS();
  vault = new Vault(fs, true);
  await vault.load();
  await vault.createSet('Reading');
  // Creating the set also made this map, so there is one to take without any edit, and the undo
  // history starts out empty.
  map = vault.allMaps()[0] as MindMap;
  key = mapKey(map);
});

/** Another window on the same folder. */
async function openAgain(): Promise<Vault> {
  // Loads from the disk alone, so it shows nothing that the first window holds but has not
  // written.
  const other = new Vault(fs, true);
  await other.load();
  return other;
}

/**
 * Builds an edit that makes a topic card and hangs it into the map. The title doubles as the
 * node's id, so a test can name the node 'Sage' without looking it up. The card is returned
 * because `edit` resolves to what its function returns.
 */
const hangUp =
  (title: string, parent = map.root.node) =>
  (overlay: EditOverlay): Card => {
    const card = createCard(overlay, { set: 'Reading', kind: 'topic', title });
    addChildNode(overlay, key, parent, cardKey(card), undefined, title);
    return card;
  };

/**
 * The ids of the nodes right below the root, in order; deeper ones don't appear, and a map that
 * the vault doesn't have gives an empty list.
 */
const nodesIn = (where: Vault): string[] => where.map(key)?.root.children.map((child) => child.node) ?? [];

test('the hidden files that some disks get beside each file are no cards or maps', async () => {
  // A card key is the set and the card's id, so the slice leaves the id. The names then end just
  // like those of real cards and maps, and the content is none, so a vault that took them for its
  // own would list them as unreadable.
  for (const file of [`cards/._${map.root.card.slice('Reading/'.length)}.md`, `maps/._${map.id}.map.json`])
    await fs.writeText(`Reading/${file}`, '\0\x05\x16\x07\0\x02\0\0Mac OS X');
  expect((await openAgain()).unreadable.size).toBe(0);
});

test('the last set of a library counts as damaged while its file is there, not when it has gone', async () => {
  const other = await openAgain();
  await fs.writeText('Reading/.set.json', '{');
  await other.reloadPaths(['Reading']);
  expect([...other.unreadable]).toEqual(['Reading/.set.json']);
  // Files and folders are both emptied, so that the set is gone altogether and not a folder
  // without its file.
  fs.files.clear();
  fs.dirs.clear();
  await other.reloadPaths(['Reading']);
  expect([...other.unreadable]).toEqual([]);
});

test('views hear of a set that another device has renamed, also when its whole folder is told of', async () => {
  const other = await openAgain();
  await fs.writeText('Reading/.set.json', JSON.stringify({ ...vault.sets.get('Reading')?.meta, name: 'Kyoto' }));
  // Reads the name at the moment of the call, so the expectation holds only if the vault has the
  // new name before it tells its listeners.
  const told = vi.fn(() => other.sets.get('Reading')?.meta.name);
  other.subscribe(told);
  // The folder covers its own file, so the same news is told twice in one call, and the second
  // must not swallow the first.
  await other.reloadPaths(['Reading/.set.json', 'Reading']);
  expect(told).toHaveReturnedWith('Kyoto');
});

describe('edits', () => {
  test('of one passage of typing are one step, unless another stands between them', async () => {
    const card = cardKey(await vault.edit('Add', hangUp('a')));
    // Edits that are given the same object count as one passage of typing.
    const passage = new Passage();
    const type = (title: string) =>
      vault.edit('Type', (overlay) => overlay.putCard({ ...overlay.card(card)!, title }), 'user', passage, true);
    await type('ab');
    await type('abc');
    await vault.edit('Add', hangUp('other'));
    await type('abcd');
    await type('abcde');
    const titles: unknown[] = [];
    while (vault.card(card)) {
      titles.push(vault.card(card)?.title);
      await vault.undo();
    }
    // Four steps stand behind these five edits of typing and adding. Undoing 'abcde' leads back to
    // 'abc', as 'abcd' belongs to the same step; undoing the other card leaves 'abc'; then comes
    // 'a', and the last undo removes the card and ends the loop.
    expect(titles).toEqual(['abcde', 'abc', 'abc', 'a']);
  });

  test('become one step with its label, and can be undone and done again', async () => {
    // A copy, since `fs.files` itself goes on changing with every write.
    const before = new Map(fs.files);
    const card = await vault.edit('Add', hangUp('a'), 'ai');
    const after = new Map(fs.files);
    expect(vault.lastChange).toMatchObject({ label: 'Add', origin: 'ai' });
    expect(after.get(`Reading/cards/${card.id}.md`)).toBe(cardToMarkdown(card));

    await vault.undo();
    // The card's file has to be gone and the map's text the same as before, not merely equal in
    // meaning.
    expect([fs.files, vault.canUndo, vault.canRedo]).toEqual([before, false, true]);
    await vault.redo();
    expect([fs.files, vault.card(cardKey(card))]).toEqual([after, card]);
  });

  test('wait for cards that are still being read, and lose none of them', async () => {
    await vault.edit('Add', hangUp('a'));
    const other = new Vault(fs, true);
    const shown = Promise.withResolvers<void>();
    // The load waits for this promise, which freezes it between knowing the sets and showing their
    // cards and maps.
    const outlined = vi.fn(() => shown.promise);
    const loaded = other.load(outlined);
    // Asked for while the load is still under way. Run at once, it would find no map to hang the
    // card into.
    const added = other.edit('Add', hangUp('b'));
    await vi.waitFor(() => expect(outlined).toHaveBeenCalled());
    expect([[...other.sets.keys()], other.cards.size, other.maps.size]).toEqual([['Reading'], 0, 0]);
    shown.resolve();
    await Promise.all([loaded, added]);
    // One node from the disk and one from the waiting edit; the second line makes sure that the
    // file holds both.
    expect(nodesIn(other)).toHaveLength(2);
    expect(nodesIn(await openAgain())).toEqual(nodesIn(other));
  });

  test('write nothing when the mutator throws or puts back what it read', async () => {
    const before = new Map(fs.files);
    // The card and its node are already in the overlay when the error comes, so this shows that an
    // overlay reaches the disk only once its function has ended well.
    const failing = vault.edit('Add', (overlay) => {
      hangUp('a')(overlay);
      throw new Error('No.');
    });
    await expect(failing).rejects.toThrow('No.');
    // Putting a card back unchanged and deleting one that doesn't exist both come to no change, so
    // no step may appear in the history.
    await vault.edit('Same', (overlay) => {
      for (const card of overlay.allCards()) overlay.putCard(card);
      overlay.deleteCard('Reading/none');
    });
    expect([fs.files, vault.canUndo]).toEqual([before, false]);
  });

  test('join the step that caused them', async () => {
    const card = await vault.edit('Excerpt', hangUp('a'));
    // Picks the step to join: the one that created this card, which a patch shows by having null
    // before it.
    const madeIt = (step: { patches: { key: string; before: unknown }[] }) =>
      step.patches.some((patch) => patch.key === cardKey(card) && patch.before === null);
    const recognise = (overlay: EditOverlay) => overlay.putCard({ ...card, excerpt: 'Words' });
    await vault.edit('Recognise', recognise, 'ai', madeIt);
    // Still one step, under the label of the first edit, so a single undo takes away the card
    // together with the words recognised later.
    expect([vault.undoStack.length, vault.lastChange?.label]).toEqual([1, 'Excerpt']);
    await vault.undo();
    expect(vault.card(cardKey(card))).toBeUndefined();
    await vault.redo();
    expect(vault.card(cardKey(card))?.excerpt).toBe('Words');
  });

  test('keep the card when the map can’t be written, as a step that can be undone', async () => {
    const before = new Map(fs.files);
    const { writeText } = fs;
    // Cards still go through and maps fail, which stops the edit halfway: its card is written, its
    // node is not.
    fs.writeText = async (path, ...rest) => {
      if (path.endsWith('.map.json')) throw new Error('The disk is full.');
      return writeText.call(fs, path, ...rest);
    };
    const said = vault.edit('Add', hangUp('a'));
    // Queued behind the failing edit. It has to run all the same, as one failure must not block
    // the line.
    const next = vault.edit('Next', (overlay) => overlay.allMaps().length);
    await expect(said).rejects.toThrow('The disk is full.');
    // The second edit saw the one map, the node doesn't show, and the card that was written stands
    // as a step of its own.
    expect([await next, nodesIn(vault), vault.undoStack.length]).toEqual([1, [], 1]);
    // Maps still can't be written here, so the step must hold the card alone for its undo to
    // succeed.
    await vault.undo();
    expect(fs.files).toEqual(before);
  });

  test('never take the words of a merged card out of the other before that is back', async () => {
    await vault.edit('Add', hangUp('parent'));
    await vault.edit('Add', hangUp('child', 'parent'));
    await vault.edit('Merge', (overlay) => mergeIntoParent(overlay, key, 'child'));
    const { writeText } = fs;
    // Only the child's own file has this line, so undoing the merge fails just when the child is
    // to come back. Had the parent been written first, the child's words would be nowhere on the
    // disk.
    fs.writeText = async (path, text, ...rest) => {
      if (text.includes('title: child')) throw new Error('The disk is full.');
      return writeText.call(fs, path, text, ...rest);
    };
    await expect(vault.undo()).rejects.toThrow('The disk is full.');
    const cards = [...fs.files].filter(([path]) => path.includes('/cards/'));
    // After the failure the words must still be in some card file, here in that of the parent.
    expect(cards.join()).toContain('child');
    fs.writeText = writeText;
    // The failed undo has not used up the step, so with the disk working again the same one goes
    // through.
    await vault.undo();
    expect((await openAgain()).allCards().map(({ title }) => title)).toEqual(
      expect.arrayContaining(['parent', 'child']),
    );
  });
});

describe('beside another window', () => {
  test('both keep what they add to a map, and undo only their own', async () => {
    const other = await openAgain();
    await other.edit('Add', hangUp('theirs'));
    // This window has not heard of the other's node. Writing its own picture of the map would drop
    // that, so it has to add to what the file holds.
    await vault.edit('Add', hangUp('mine'));
    expect(nodesIn(await openAgain())).toEqual(['theirs', 'mine']);
    await vault.undo();
    expect(nodesIn(await openAgain())).toEqual(['theirs']);
  });

  test('an undo that has to wait overwrites no words that come meanwhile', async () => {
    const card = await vault.edit('Add', hangUp('Sage'));
    await vault.edit('Write', (overlay) => overlay.putCard({ ...card, title: 'Sage and thyme' }));
    const { path } = await vault.importSource('Reading', 'a.md', new Uint8Array([1]));
    const moved = Promise.withResolvers<void>();
    // Put in place after the import, so it catches the move of the source into the trash and holds
    // it there. The undo asked for next then has to wait its turn.
    vi.spyOn(fs, 'rename').mockImplementationOnce(async (from, to) => {
      await moved.promise;
      return MemoryFS.prototype.rename.call(fs, from, to);
    });
    const deleted = vault.deleteSource('Reading', path);
    const undone = vault.undo();
    const other = await openAgain();
    await other.edit('Write', (overlay) => overlay.putCard({ ...overlay.card(cardKey(card))!, note: 'theirs' }));
    await vault.reloadPaths([cardPath(card)]);
    moved.resolve();
    await deleted;
    // When its turn comes, the card holds a note that was not there when the step was made, so the
    // undo is refused and names the card.
    await expect(undone).rejects.toThrow('Sage');
    expect((await openAgain()).card(cardKey(card))?.note).toBe('theirs');
  });

  test('a map that the other window brings back keeps its own card, also when what was added there is undone', async () => {
    const added = await vault.edit('Map', (overlay) => createMap(overlay, 'Reading', 'Second'));
    // Opened before the undo, so it still shows a map whose files are about to go.
    const other = await openAgain();
    await vault.undo();
    // Not awaited, so that the news of the deletion reaches the window in the middle of the edit.
    const adding = other.edit('Add', (overlay) => {
      const card = createCard(overlay, { set: 'Reading', kind: 'topic', title: 'a' });
      addChildNode(overlay, mapKey(added), added.root.node, cardKey(card));
    });
    // It hears of that while it writes.
    await other.reloadPaths([`Reading/maps/${added.id}.map.json`, `${added.root.card.replace('/', '/cards/')}.md`]);
    await adding;
    await other.undo();
    const now = await openAgain();
    // A map whose root names a card without a file would be broken, so each map that a fresh
    // window finds is checked for its root card.
    for (const { root } of now.allMaps()) expect(now.card(root.card)).toBeDefined();
  });

  test('a card that is hung up again while the other window deletes it stays', async () => {
    const card = await vault.edit('Add', hangUp('a'));
    const other = await openAgain();
    await other.edit('Delete', (overlay) => deleteNode(overlay, key, 'a'));
    // To this window the card still hangs in the map, so it adds a second place for it. The disk
    // has neither the card nor its first place by then.
    await vault.edit('Again', (overlay) => addChildNode(overlay, key, map.root.node, cardKey(card), 0, 'b'));
    await vault.reloadPaths([`Reading/cards/${card.id}.md`]);
    // The deletion of node 'a' stands, while the new node 'b' brings the card and its file back.
    expect([nodesIn(vault), vault.card(cardKey(card)), fs.files.has(`Reading/cards/${card.id}.md`)]).toEqual([
      ['b'],
      card,
      true,
    ]);
  });

  test('different fields of one card are both kept, and the tags that each adds', async () => {
    const card = await vault.edit('Add', hangUp('a'));
    const other = await openAgain();
    await other.edit('Note', (overlay) => overlay.putCard({ ...card, note: 'Years of notes', tags: ['theirs'] }));
    await vault.edit('Colour', (overlay) => overlay.putCard({ ...card, color: 'red', tags: ['mine'] }));
    // The tags on the disk come first and this window's own follow them; neither list replaces the
    // other.
    const both = { note: 'Years of notes', color: 'red', tags: ['theirs', 'mine'] };
    expect(vault.card(cardKey(card))).toMatchObject(both);
  });

  // Each row starts from the parts Fox and Owl. Changes to different parts are both kept; a part
  // deleted on one side and untouched on the other goes; one that is deleted there but reworded
  // here stays with its new words and moves to the end, which gives Owl, Foxes.
  test.each([
    [
      ['Foxes', 'Owl'],
      ['Fox', 'Owls'],
      ['Foxes', 'Owls'],
    ],
    [['Owl'], ['Fox', 'Owls'], ['Owls']],
    [['Foxes', 'Owl'], ['Owl'], ['Owl', 'Foxes']],
  ])('merged parts that become %j here and %j there are %j', async (mine, theirs, both) => {
    const card = await vault.edit('Add', hangUp('a'));
    const put = (texts: string[]) => (overlay: EditOverlay) =>
      overlay.putCard({ ...card, parts: texts.map((excerpt) => ({ excerpt })) });
    await vault.edit('Merge', put(['Fox', 'Owl']));
    // Opened after the two parts are written, so both windows start from the same ones.
    const other = await openAgain();
    await other.edit('Theirs', put(theirs));
    await vault.edit('Mine', put(mine));
    expect(vault.card(cardKey(card))?.parts?.map(({ excerpt }) => excerpt)).toEqual(both);
  });

  test('no step deletes or joins words that this window has yet to show', async () => {
    const cards = await Promise.all(['Sage', 'Thyme'].map((title) => vault.edit('Add', hangUp(title))));
    const [sage, thyme] = cards.map(cardKey) as [string, string];
    const other = await openAgain();
    const write = (card: string, note: string) =>
      other.edit('Write', (overlay) => overlay.putCard({ ...overlay.card(card)!, note }));
    // Deleting and joining both end the card's own file, which is why both have to look at it
    // first.
    const remove = () => vault.edit('Delete', (overlay) => deleteNode(overlay, key, 'Sage'));
    const join = () => vault.edit('Merge', (overlay) => mergeIntoParent(overlay, key, 'Thyme'));

    for (const [card, step] of [
      [sage, remove],
      [thyme, join],
    ] as const) {
      await write(card, 'new words');
      // The refusal is caught as a value, since the next lines also need to see that the vault has
      // meanwhile taken in the note.
      const refused = await step().catch((error) => error);
      expect(refused).toBeInstanceOf(VaultError);
      expect(vault.card(card)?.note).toBe('new words');
      // The same step again, now that its window shows the new words: this time the user knows
      // what is deleted, and it goes through.
      await step();
      expect(vault.card(card)).toBeUndefined();
    }
  });

  type Step = (overlay: EditOverlay) => unknown;
  // The first column is the request that the foreign words slip in before, the last the step to
  // try, with undefined standing for undo.
  test.each<['writeText' | 'remove', string, Step | undefined]>([
    ['writeText', 'is deleted', (overlay) => deleteNode(overlay, key, 'Sage')],
    ['remove', 'is deleted', (overlay) => deleteNode(overlay, key, 'Sage')],
    ['remove', 'is merged into another', (overlay) => mergeIntoParent(overlay, key, 'Sage')],
    ['remove', 'was made by a step that is undone', undefined],
  ])('words that come just before a %s, while their card %s, stay with all else', async (request, _, step) => {
    const card = await vault.edit('Add', hangUp('Sage'));
    const path = `Reading/cards/${card.id}.md`;
    const before = new Map(fs.files);
    const theirs = cardToMarkdown({ ...card, note: 'new words' });
    // Bound before the spy replaces it, so the request is still carried out after the words have
    // arrived.
    const ask = fs[request].bind(fs) as (...args: unknown[]) => Promise<unknown>;
    // Happens once, inside the request itself, so whatever the vault looked at beforehand is
    // already out of date. The text goes straight into `files`, past the spied method.
    const arrive = vi.spyOn(fs, request).mockImplementationOnce((...args: unknown[]) => {
      fs.files.set(path, theirs);
      return ask(...args);
    });
    const steps = vault.undoStack.length;
    await expect(step ? vault.edit('Step', step) : vault.undo()).rejects.toThrow('Sage');
    expect(arrive).toHaveBeenCalled();
    // Apart from the foreign text everything is as before the step: the map still has its node,
    // and the history has neither gained nor lost a step.
    expect([fs.files, vault.undoStack.length]).toEqual([before.set(path, theirs), steps]);
    expect([vault.card(cardKey(card))?.note, nodesIn(vault)]).toEqual(['new words', ['Sage']]);
    // Now that they can be seen.
    await (step ? vault.edit('Step', step) : vault.undo());
    expect(fs.files.has(path)).toBe(false);
  });

  test('a deletion takes no words that came in a moment ago and have yet to be shown', async () => {
    const card = await vault.edit('Add', hangUp('Sage'));
    await vault.load();
    const path = `Reading/cards/${card.id}.md`;
    fs.files.set(path, cardToMarkdown({ ...card, note: 'new words' }));
    const reading = Promise.withResolvers<null>();
    // Holds back one file and serves the others, so a single reload has the card read while it
    // still waits for its second path.
    vi.spyOn(fs, 'readText').mockImplementation((asked) =>
      asked === 'Reading/cards/slow.md' ? reading.promise : MemoryFS.prototype.readText.call(fs, asked),
    );
    const heard = vault.reloadPaths([path, 'Reading/cards/slow.md']);
    // The vault holds the new words from here on, but the reload has not ended.
    await vi.waitFor(() => expect(vault.card(cardKey(card))?.note).toBe('new words'));
    // The words are in memory but have not been shown, and that is what counts, so the deletion is
    // refused although the vault could already compare them.
    await expect(vault.edit('Delete', (overlay) => deleteNode(overlay, key, 'Sage'))).rejects.toThrow('Sage');
    reading.resolve(null);
    await heard;
    expect(fs.files.get(path)).toContain('new words');
  });

  test('undo puts no old text over words that this window hears of in the same moment', async () => {
    const card = await vault.edit('Add', hangUp('Sage'));
    await vault.edit('Write', (overlay) => overlay.putCard({ ...card, note: 'mine' }));
    const other = await openAgain();
    await other.edit('Write', (overlay) => overlay.putCard({ ...card, note: 'mine\nnew words' }));
    // Whether it is refused or goes through doesn't matter here, so its error is dropped; what
    // counts is the text in the file afterwards.
    const undone = vault.undo().catch(() => {});
    await vault.reloadPaths([`Reading/cards/${card.id}.md`]);
    await undone;
    expect(fs.files.get(`Reading/cards/${card.id}.md`)).toContain('new words');
  });

  test('what was done in a set that others delete can be undone once they bring it back', async () => {
    await vault.edit('Add', hangUp('Sage'));
    await vault.edit('Delete', (overlay) => deleteNode(overlay, key, 'Sage'));
    const other = await openAgain();
    const trashName = (await other.deleteSet('Reading')) as string;
    const files = new Map(fs.files);
    await vault.reloadPaths(['Reading']);
    // While the set is away the undo has nothing that it could change. It resolves to undefined,
    // leaves the disk as it is and keeps the step for later.
    expect([await vault.undo(), fs.files]).toEqual([undefined, files]);
    await other.restoreSet(trashName, 'Reading');
    await vault.reloadPaths(['Reading']);
    await vault.undo();
    expect(nodesIn(vault)).toEqual(['Sage']);
  });

  test('bringing a deleted card back leaves it the words that others gave it meanwhile', async () => {
    const card = cardKey(await vault.edit('Add', hangUp('Sage')));
    // Opened before the deletion, as its copy of the card serves to write the file anew.
    const other = await openAgain();
    await vault.edit('Delete', (overlay) => deleteNode(overlay, key, 'Sage'));
    const path = `${card.replace('/', '/cards/')}.md`;
    // The file stands again by the time of the undo, so there is nothing to create, and putting
    // the old text there would cost the new words.
    await fs.writeText(path, cardToMarkdown({ ...other.card(card)!, note: 'new words' }));
    await vault.undo();
    expect(vault.card(card)?.note).toBe('new words');
  });

  test('undo names what the other window changed since', async () => {
    // The marks are stripped and the gap left by # closes to one space. What remains is 24
    // characters long, just the length to which names are cut, so the whole title appears in the
    // conflict.
    const long = await vault.edit('Add', hangUp('**The** `long` # title of a card'));
    const other = await openAgain();
    // The files hold what this window wrote itself, so reading them again must not count as
    // somebody else's change.
    await vault.reloadPaths([`Reading/cards/${long.id}.md`, `Reading/maps/${map.id}.map.json`]);
    expect(vault.undoConflicts()).toEqual([]);

    await other.edit('Note', (overlay) => {
      overlay.putCard({ ...long, note: 'More' });
      overlay.putMap({ ...(overlay.map(key) as MindMap), title: 'Plan' });
    });
    await vault.reloadPaths([`Reading/cards/${long.id}.md`, `Reading/maps/${map.id}.map.json`]);
    expect(vault.undoConflicts()).toEqual(['卡片「The long title of a card」', '脑图「Plan」']);
    // Drops the step without touching card or map: the note of the other window stays, and as it
    // was the only step, nothing is left to undo.
    vault.skipStep();
    expect([vault.canUndo, vault.card(cardKey(long))?.note]).toEqual([false, 'More']);
  });

  test('an old text that arrives late does not replace a newer edit', async () => {
    const card = await vault.edit('Add', hangUp('a'));
    const { readText } = fs;
    const held: (() => void)[] = [];
    // Reads first and waits afterwards, so the text that arrives late is the one from before the
    // edit.
    fs.readText = async (path) => {
      const text = await readText.call(fs, path);
      if (path.includes('/cards/')) await new Promise<void>((go) => held.push(go));
      return text;
    };
    const reload = vault.reloadPaths([`Reading/cards/${card.id}.md`]);
    // Gives the reload time to read the old text and get stuck, before the edit is asked for.
    await new Promise((go) => setTimeout(go));
    const edit = vault.edit('Note', (overlay) => overlay.putCard({ ...card, note: 'New' }));
    for (const go of held) go();
    await Promise.all([reload, edit]);
    expect(vault.card(cardKey(card))?.note).toBe('New');
  });
});

describe('reloading', () => {
  test('follows new, changed and vanished sets', async () => {
    const other = await openAgain();
    await other.createSet('Writing');
    await other.writeMeta('Reading', { ...other.sets.get('Reading')!.meta, opened: '2030' });
    // One set is told of by its folder and the other by its file alone, and both ways must do.
    await vault.reloadPaths(['Writing', 'Reading/.set.json']);
    expect([[...vault.sets.keys()], vault.mapsOf('Writing').length]).toEqual([['Reading', 'Writing'], 1]);
    expect(vault.sets.get('Reading')?.meta.opened).toBe('2030');
    await other.deleteSet('Writing');
    await vault.reloadPaths(['Writing']);
    // The map of the deleted set has to go with it, or views would still offer it.
    expect([...vault.sets.keys(), ...vault.maps.keys()]).toEqual(['Reading', key]);
  });

  test.each([
    ['deleted', (other: Vault) => other.deleteSet('Writing')],
    ['renamed', () => fs.rename('Writing', 'Essays')],
  ])('nothing is written into a collection whose folder others have just %s', async (_, take) => {
    await vault.createSet('Writing');
    // Hangs the card into whatever maps this window still shows for the set. On the second try
    // there are none left, and the card alone must be refused too.
    const write = () =>
      vault.edit('Add', (overlay) => {
        const card = createCard(overlay, { set: 'Writing', kind: 'topic', title: 'late' });
        for (const shown of vault.mapsOf('Writing'))
          addChildNode(overlay, mapKey(shown), shown.root.node, cardKey(card));
      });
    await take(await openAgain());
    // The second time this window has heard of it.
    for (let tries = 0; tries < 2; tries++) {
      await expect(write()).rejects.toThrow('集合不存在：Writing');
      // Writing a file creates its parent folders, so a late write would bring the set's folder
      // back under its old name.
      expect((await fs.list('')).map(({ name }) => name)).not.toContain('Writing');
    }
    expect(vault.canUndo).toBe(false);
  });

  test('a card stays where it is when others have just deleted the collection to which it goes', async () => {
    await vault.createSet('Writing');
    const card = await vault.edit('Add', (overlay) => createCard(overlay, { set: 'Reading', kind: 'topic' }));
    await (await openAgain()).deleteSet('Writing');
    // The set is part of a card's key, so moving one means putting it under the new set and
    // deleting the old key. Were the deletion carried out although the put can't be, the card
    // would be lost.
    const move = vault.edit('Move', (overlay) => {
      overlay.putCard({ ...card, set: 'Writing' });
      overlay.deleteCard(cardKey(card));
    });
    await expect(move).rejects.toThrow('集合不存在：Writing');
    expect((await openAgain()).card(cardKey(card))).toEqual(card);
  });

  test('forgets a card whose file is gone, but not one that can’t be read', async () => {
    const card = await vault.edit('Add', (overlay) => createCard(overlay, { set: 'Reading', kind: 'topic' }));
    const path = `Reading/cards/${card.id}.md`;
    const { readText } = fs;
    // The file is there, but reading it yields null, just as for one that is gone; the vault must
    // find out which it is before it forgets the card.
    fs.readText = async () => null;
    await vault.reloadPaths([path]);
    expect(vault.card(cardKey(card))).toBe(card);
    fs.readText = readText;
    fs.files.delete(path);
    // No path is given, so the vault has to notice by itself that the file has vanished.
    await vault.reloadPaths([]);
    expect(vault.card(cardKey(card))).toBeUndefined();
  });
});

test('files that other programs put beside the own ones are versions of these, whatever their names, until they are in use', async () => {
  const card = cardKey(await vault.edit('Add', hangUp('Sage')));
  const id = card.slice('Reading/'.length);
  const text = fs.files.get(`Reading/cards/${id}.md`) as string;
  // The texts are the same under all four names, so it is the id within the file that marks them
  // as versions, even for a name like 'x'.
  const names = [`${id} (Ann's conflicted copy 2026-12-01)`, `${id}-DESKTOP-7F3`, `${id} 2`, 'x'];
  for (const name of names) await fs.writeText(`Reading/cards/${name}.md`, text);
  // Here the id in the text belongs to no card file, so this one is a version of nothing and must
  // not be listed.
  await fs.writeText('Reading/cards/other.md', text.replace(id, 'gone'));
  await fs.writeText('Reading/maps/copy.map.json', fs.files.get(`Reading/maps/${map.id}.map.json`) as string);
  for (const name of [
    'p.md',
    'p.sync-conflict-1.md',
    'p 2.md',
    'p on conflict resolution.md',
    '.p.md.ink',
    '.p.md (1).ink',
    '.pq.md.ink',
  ])
    await fs.writeText(`Reading/sources/${name}`, '{}');
  const other = await openAgain();
  const found = () => other.copies.map(({ path }) => path.slice('Reading/'.length)).sort();
  // The other documents stand for themselves: 'p 2.md' and 'p on conflict resolution.md' may well
  // be names that a user gave, and '.pq.md.ink' goes with another document.
  const documents = ['sources/.p.md (1).ink', 'sources/p.sync-conflict-1.md'];
  const cards = names.map((name) => `cards/${name}.md`).sort();
  expect(found()).toEqual([...cards, 'maps/copy.map.json', ...documents]);
  expect(other.copies.find(({ path }) => path.endsWith('(1).ink'))?.of).toBe('Reading/sources/.p.md.ink');
  // Once a map names the card by the file's key, the file is in use as a card and must no longer
  // be offered as a spare version.
  await other.edit('Hang', (overlay) => void addChildNode(overlay, key, map.root.node, 'Reading/x'));
  expect(found()).not.toContain('cards/x.md');
});

test.each([
  'p (Copie en conflit de Zoé 2026-12-01).md',
  'p (In Konflikt stehende Kopie von Jörg 2026-12-01).md',
  'p (Copia in conflitto di Ada 2026-12-01).md',
  'p (Copia en conflicto de Ana 2026-12-01).md',
  'p (конфликтующая копия 2026-12-01).md',
  'p (Ken の競合コピー 2026-12-01).md',
])('%s is a version of its document', (name) => {
  // The last name also speaks of a conflict but is a document of its own, so the list must hold
  // the first one alone.
  expect(copiesAmong('s', ['p.md', name, 'p (en conflit avec q).md'])).toEqual([{ path: `s/${name}`, of: 's/p.md' }]);
});

describe('sets', () => {
  test.each([
    ['a/b', 'a-b'],
    ['two\nlines', 'two lines'],
    ['  ', '未命名集合'],
    ['..hidden', '--hidden'],
    ['reading', 'reading 2'],
    ['On disk', 'On disk 2'],
  ])('%j gets the folder %j and keeps its name', async (name, id) => {
    // A folder without a set still takes its name, and capitals make no difference, so 'On disk'
    // has to step aside, as 'reading' does for the set from set-up.
    await fs.mkdir('on disk');
    const set = await vault.createSet(name);
    expect([set.id, set.meta.name, vault.mapsOf(set.id)[0]?.title]).toEqual([id, name, '总览']);
    expect((await openAgain()).sets.get(id)?.meta).toEqual(set.meta);
  });

  test('made at once never share a folder', async () => {
    // Asked for together, so none of them could find the folder of another by looking at the disk
    // beforehand; they have to go one after another.
    const sets = await Promise.all([1, 2, 3].map(() => vault.createSet('New')));
    expect(sets.map((set) => set.id)).toEqual(['New', 'New 2', 'New 3']);
  });

  test('come back from the trash as they were', async () => {
    await vault.edit('Add', hangUp('a'));
    const before = new Map(fs.files);
    const trashName = (await vault.deleteSet('Reading')) as string;
    // The set's name and the time of its deletion, with hyphens in place of colons and the point,
    // so that sets of one name can lie in the trash side by side.
    expect(trashName).toMatch(/^Reading \d{4}-\d\d-\d\dT\d\d-\d\d-\d\d-\d{3}Z$/);
    // The steps made in the set go with it, as there would be nothing to undo them in.
    expect([vault.sets.size, vault.cards.size, vault.maps.size, vault.canUndo]).toEqual([0, 0, 0, false]);
    expect(await vault.deleteSet('Reading')).toBeUndefined();
    await vault.restoreSet(trashName, 'Reading');
    expect([fs.files, nodesIn(vault)]).toEqual([before, ['a']]);
    // The first restoring took the folder out of the trash, so a second one finds nothing.
    await expect(vault.restoreSet(trashName, 'Reading')).rejects.toThrow('回收站里找不到这个集合');
    expect(vault.undoConflicts()).toEqual([]);
    await vault.undo();
    expect(nodesIn(vault)).toEqual([]);
  });

  test('take along what can be undone in them, and nothing else', async () => {
    await vault.createSet('Writing');
    const [own, linked] = await vault.edit('Add', (overlay) => {
      const made = createCard(overlay, { set: 'Writing', kind: 'topic', title: 'own' });
      const links = [{ to: cardKey(made), v: 'C' }];
      // The link ties a card in one set to a card in the other, so the edit and the one that
      // deletes its target both reach across the two sets.
      return [made, createCard(overlay, { set: 'Reading', kind: 'topic', title: 'linked', links })] as const;
    });
    await vault.edit('Delete', (overlay) => {
      overlay.deleteCard(cardKey(own));
      overlay.putCard({ ...linked, links: undefined });
    });
    await vault.edit('Add', hangUp('a'));
    expect(vault.stepsAcross('Reading')).toBe(1);
    const trashName = (await vault.deleteSet('Reading')) as string;
    // Of the three steps, 'Delete' alone can still be undone while Reading is away, and it brings
    // back the card in Writing.
    expect((await vault.undo())?.label).toBe('Delete');
    expect([vault.card(cardKey(own)), vault.canUndo]).toEqual([own, false]);
    await vault.restoreSet(trashName, 'Reading');
    // 'Delete' has been undone by now, so the two 'Add' steps that went with the set are all that
    // returns.
    expect(vault.undoStack.map(({ label }) => label)).toEqual(['Add', 'Add']);
  });

  test.each<[string, (other: Vault) => Promise<unknown>]>([
    ['卡片「new」', (other) => other.edit('Add', hangUp('new'))],
    [
      '一张卡片',
      (other) => other.edit('Write', (o) => void o.putCard({ ...o.card(map.root.card)!, title: '', note: 'x' })),
    ],
    ['原文「a.md」', (other) => other.importSource('Reading', 'a.md', new Uint8Array([35]))],
  ])('stay when they hold something that their window has yet to show: %s', async (name, change) => {
    // Taken before the other window writes; the deletion compares the set with this, not with what
    // the vault may have learnt since.
    const seen = vault.contentsOfSet('Reading');
    await change(await openAgain());
    await expect(vault.deleteSet('Reading', seen)).rejects.toThrow(name);
    expect(vault.sets.has('Reading')).toBe(true);
    // Now it shows that.
    expect(await vault.deleteSet('Reading')).toBeDefined();
  });

  test('stay when words or documents come into them just before they go', async () => {
    const card = await vault.edit('Add', hangUp('Sage'));
    const path = `Reading/cards/${card.id}.md`;
    const times = new Map<string, number>();
    // Gives each entry a time that the test controls: 1, unless a later time has been set. The
    // times go by file name, so they still apply once the folder lies in the trash.
    vi.spyOn(fs, 'list').mockImplementation(async (folder) => {
      const entries = await MemoryFS.prototype.list.call(fs, folder);
      return entries.map((entry) => ({ ...entry, mtime: times.get(entry.name) ?? 1 }));
    });
    // The words come within the move itself, after any look at the set, so they can be found only
    // afterwards, by the card's later time in the trash.
    vi.spyOn(fs, 'rename').mockImplementationOnce(async (from, to) => {
      times.set(`${card.id}.md`, 2);
      fs.files.set(path, cardToMarkdown({ ...card, note: 'new words' }));
      return MemoryFS.prototype.rename.call(fs, from, to);
    });
    await expect(vault.deleteSet('Reading')).rejects.toThrow('Sage');
    // The refusal also has to bring the folder back to its place, with the new words on the disk
    // and in the vault.
    expect([vault.card(cardKey(card))?.note, fs.files.has(path)]).toEqual(['new words', true]);
    // The same again with a document, which is told by its path and not by a time.
    vi.spyOn(fs, 'rename').mockImplementationOnce(async (from, to) => {
      await fs.writeText('Reading/sources/late.md', 'a document');
      return MemoryFS.prototype.rename.call(fs, from, to);
    });
    await expect(vault.deleteSet('Reading')).rejects.toThrow('late.md');
    // A third try with nothing new goes through, as the two refusals have made the window show the
    // words and the document.
    expect(await vault.deleteSet('Reading')).toBeDefined();
  });

  test('keep covers, pictures and card width', async () => {
    const bytes = new Uint8Array([1, 2]);
    await vault.setCover('Reading', bytes, 'jpg');
    await vault.setCardWidth('Reading', 300);
    expect((await openAgain()).sets.get('Reading')?.meta).toMatchObject({ cardWidth: 300 });
    expect(await vault.readCover('Reading')).toBe(bytes);
    await vault.setCover('Reading');
    await vault.setCardWidth('Reading');
    // Clearing removes the keys themselves; fields left behind as undefined would still be listed
    // here.
    expect(Object.keys(vault.sets.get('Reading')!.meta)).toEqual(['name', 'created', 'opened']);
    // Both ask for the same name at once, so the second must get a number instead of overwriting
    // the first. The blank and the brackets turn into a hyphen or go.
    const paths = await Promise.all([1, 2].map(() => vault.writeAsset('Reading', 'A (1).png', bytes)));
    expect(paths).toEqual(['assets/A-1.png', 'assets/A-1-2.png']);
  });
});
