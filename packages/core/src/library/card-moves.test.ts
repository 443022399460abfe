/*
 * Drives a Vault over an in-memory file system and checks what lies on the disk and in the maps
 * after sources or cards change sets. Helpers make cards that a map shows, move the source
 * dill.pdf or paste cards into the other set, and compare the result. A second group of tests
 * copies the disk before each write, opens a fresh vault on every copy and expects whole cards
 * there, as after a kill. Further tests open a second vault on the same disk as another window; a
 * vault learns of foreign changes through `reloadPaths` and `sourceMoved`. The rest follow undo
 * and redo while sources are renamed, trashed or restored. Tests share `fs` and `vault`, which are
 * made anew before each one.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { type Card, type CardAnchor, cardKey, cardPath, cardToMarkdown, mapKey } from '../formats/index.ts';
import { practiceOfMovedCards } from '../practice/index.ts';
import {
  addChildNode,
  annotationPath,
  baseName,
  type CardFields,
  createCard,
  deleteNode,
  MemoryFS,
  registerCompanions,
  Vault,
} from './index.ts';
import { pathFrom } from './paths.ts';

// Runs once for the whole module, before a vault is made. The expectations about `practice/items`
// and the practice logs depend on this companion, which takes questions and answers along with the
// cards they name.
registerCompanions(practiceOfMovedCards);
const bytes = (text: string) => new TextEncoder().encode(text);
const anchor: CardAnchor = { type: 'pdf', page: 1, rects: [] };

/**
 * The helpers below read these two variables when they are called, not when they are defined. A
 * test may therefore put another disk or vault here, and `add`, `move`, `stored` and `paste` work
 * on the new one.
 */
let fs: MemoryFS;
let vault: Vault;
// Since the disk is a new object each time, spies and methods that a test puts on `fs` do not
// reach the next test.
beforeEach(async () => {
  fs = new MemoryFS();
  vault = new Vault(fs, true);
  await vault.load();
  for (const set of ['Herbs', 'Trees']) await vault.createSet(set);
  // The content of each source is its own name, so the two files differ. Both go into the folder
  // `in`, which gives paths such as `sources/in/dill.pdf`.
  for (const name of ['dill.pdf', 'mint.pdf']) await vault.importSource('Herbs', name, bytes(name), 'in');
});

/** Makes a card that the set's first map shows. */
function add(id: string, fields: Partial<CardFields> = {}): Promise<Card> {
  // `set` and `id` come after the spread of `fields` and so win, while `kind` and `excerpt` are
  // defaults that `fields` may replace. Unless told otherwise a card's excerpt is its id, by which
  // later tests recognise it even after its key has changed. The node is named `node-` plus the
  // id, so that a test can delete it without searching the map.
  const set = fields.set ?? 'Herbs';
  const map = vault.mapsOf(set)[0]!;
  return vault.edit('Add', (overlay) => {
    const card = createCard(overlay, { kind: 'excerpt', excerpt: id, ...fields, set, id });
    addChildNode(overlay, mapKey(map), map.root.node, cardKey(card), undefined, `node-${id}`);
    return card;
  });
}
const shown = (set: string) => vault.mapsOf(set)[0]!.root.children.map(({ card }) => card);
/** All that lies on the disk, but for when sources came. */
const stored = () =>
  Object.fromEntries(
    [...fs.files]
      .filter(([path]) => !path.endsWith('.set.json') && !path.startsWith('Trees/assets'))
      .map(([path, content]) => [path, typeof content === 'string' ? content : new TextDecoder().decode(content)]),
  );
const dill = 'sources/in/dill.pdf';
/**
 * Without a folder as fourth argument the source lands directly in `sources` of the other set:
 * `sources/in/dill.pdf` becomes `sources/dill.pdf`.
 */
const move = () => vault.moveSourceToSet('Herbs', dill, 'Trees');

test('a source takes its cards along, maps and links follow, and one undo brings all of it back', async () => {
  // Both sets have an `assets/p.png` with different content, so the moved card's picture cannot
  // simply keep its path without showing the wrong one.
  for (const set of ['Herbs', 'Trees']) await fs.writeBinary(`${set}/assets/p.png`, bytes(set));
  await fs.writeText(`Herbs/${annotationPath(dill)}`, 'ink');
  // The note names the same picture twice, once by a path relative to the `cards` folder and once
  // by its bare name. Both forms have to follow when the picture gets another name.
  const picture = { image: 'assets/p.png', note: '![](../assets/p.png) ![[p.png|P]]' };
  await add('own', { source: dill, anchor, parts: [{ source: dill }, { excerpt: 'x' }], ...picture });
  // One part of this card comes from mint.pdf, which stays. The card therefore stays in Herbs as
  // well, although its own source leaves.
  await add('mixed', { source: dill, anchor, parts: [{ source: 'sources/in/mint.pdf' }] });
  await add('other', { source: 'sources/in/mint.pdf', links: [{ to: 'Herbs/own', v: 'C' }] });
  const items = [
    { id: 'q1', prompt: 'Own?', cards: ['Herbs/own'], source: { path: dill, unit: 1, label: '' } },
    { id: 'q2', prompt: 'Other?', cards: ['Herbs/other'] },
  ];
  await fs.writeText('Herbs/practice/items/a.json', `${JSON.stringify(items, null, 2)}\n`);
  // `elo` is here to be dropped: the expected answer in Trees keeps `ir` but has no `elo`.
  const answer = { t: 1, e: 'answer', item: 'q1', cards: ['Herbs/own'], r: 1, elo: [1000, 1010], ir: [1000, 990] };
  await fs.writeText('Herbs/practice/log-a.jsonl', `${JSON.stringify(answer)}\n`);
  const before = stored();

  const { path } = await move();
  expect(path).toBe('sources/dill.pdf');
  // The map of Herbs keeps its three nodes in their order. Only the key of the moved card changes,
  // so a map can show a card of another set.
  expect(shown('Herbs')).toEqual(['Trees/own', 'Herbs/mixed', 'Herbs/other']);
  // The old key no longer finds a card by itself; `presentCard` translates it into the key the
  // card has now.
  expect([vault.card('Herbs/own'), vault.presentCard('Herbs/own')]).toEqual([undefined, 'Trees/own']);
  const own = vault.card('Trees/own')!;
  expect(own).toMatchObject({ source: path, anchor, parts: [{ source: path }, { excerpt: 'x' }] });
  // The new name of the picture is read from the card rather than fixed here. What counts is that
  // image, path and bare name agree, and that the file behind them has the content from Herbs.
  expect(own.note).toBe(`![](../${own.image}) ![[${baseName(own.image!)}|P]]`);
  expect(await vault.readAsset('Trees', own.image!)).toEqual(bytes('Herbs'));
  // A card that stays behind remembers in `origin` where its source and its place in it have gone,
  // since it can no longer cite a file of its own set.
  expect(vault.card('Herbs/mixed')).toMatchObject({ origin: { set: 'Trees', source: path, anchor } });
  expect(vault.card('Herbs/other')?.links).toEqual([{ to: 'Trees/own', v: 'C' }]);
  const moved = Object.entries(stored()).filter(([file]) => file.startsWith('Trees/practice/'));
  // Parsing the whole text works for both files because the log has just one line. The questions
  // are expected before the log, in the order in which the files came onto the disk.
  expect(moved.map(([, text]) => JSON.parse(text.trim()))).toEqual([
    [{ id: 'q1', prompt: 'Own?', cards: ['Trees/own'], source: { path, unit: 1, label: '' } }],
    { t: 1, e: 'answer', item: 'q1', cards: ['Trees/own'], r: 1, ir: [1000, 990] },
  ]);
  expect(JSON.parse(stored()['Herbs/practice/items/a.json']!)).toEqual([items[1]]);

  const after = stored();
  const added = vault.sets.get('Herbs')?.meta.sourceAdded;
  expect((await vault.undo())?.label).toBe('移动原文「dill.pdf」');
  // Practice files in Trees are not compared after the undo. In Herbs the question file only has
  // to contain `q1` again, as its order and layout may differ from before.
  const left = Object.entries(stored()).filter(([file]) => !file.startsWith('Trees/practice/'));
  expect(Object.fromEntries(left.map(([file, text]) => [file, text]))).toMatchObject({
    ...before,
    'Herbs/practice/items/a.json': expect.stringContaining('q1'),
  });
  expect(left.map(([file]) => file).sort()).toEqual(Object.keys(before).sort());
  // `added` was read while the source was away. After the undo those entries must still be there,
  // together with one for dill.pdf, whose time is left open.
  expect(vault.sets.get('Herbs')?.meta.sourceAdded).toMatchObject({ ...added, 'dill.pdf': expect.any(String) });
  await vault.redo();
  expect(stored()).toEqual(after);
});

test('the questions of many years come back with their cards without being read again for each file', async () => {
  await add('own', { source: dill });
  // Thirty question files make the cost visible. Reading them all again for each one would take 30
  // × 30 = 900 reads in a single step, whereas the bound is 20 × 30 = 600 for three steps
  // together, or under seven per file and step.
  const files = Array.from({ length: 30 }, (_, at) => `Herbs/practice/items/${at}.json`);
  for (const file of files) await fs.writeText(file, JSON.stringify([{ id: file, prompt: '?', cards: ['Herbs/own'] }]));
  const before = stored();
  await move();
  const reading = vi.spyOn(fs, 'readText');
  // The methods are taken from the vault without their object, so `call` has to hand it back to
  // them.
  for (const back of [vault.undo, vault.redo, vault.undo]) await back.call(vault);
  expect(reading.mock.calls.length).toBeLessThan(20 * files.length);
  for (const file of files) expect(JSON.parse(stored()[file]!)).toEqual(JSON.parse(before[file]!));
});

test('what another window writes in a card that is on its way to another set, or just there, is in it', async () => {
  await add('own', { source: dill, note: 'one' });
  const other = new Vault(fs, true);
  await other.load();
  const type = (word: string) =>
    other.edit('Type', (overlay) => {
      // The key goes through `presentCard`, so the same helper works before and after this window
      // has heard that the card is elsewhere.
      const card = overlay.card(other.presentCard('Herbs/own'))!;
      overlay.putCard({ ...card, note: `${card.note} ${word}` });
    });
  // The note is the last thing in a card's file, so its last line is enough for these one-line
  // notes. A file that does not exist gives undefined, which shows that no copy is left in that
  // set.
  const noteIn = (set: string) =>
    (fs.files.get(`${set}/cards/own.md`) as string | undefined)?.trim().split('\n').at(-1);
  const { remove } = fs;
  // Lets the other window write at the last possible moment, just before the old file goes. The
  // original `remove` is put back first, so that removals made during the typing don't trigger it
  // again. It was taken off the object and needs `apply` to get its `this`.
  const typeBeforeRemoval = (path: string, word: string) =>
    vi.spyOn(fs, 'remove').mockImplementation(async (...args) => {
      if (args[0] === path) {
        fs.remove = remove;
        await type(word);
      }
      return remove.apply(fs, args);
    });

  typeBeforeRemoval('Herbs/cards/own.md', 'two');
  await move();
  expect([noteIn('Herbs'), noteIn('Trees')]).toEqual([undefined, 'one two']);
  // It has yet to hear of the move.
  await type('three');
  // The other window saved under the old key, yet the word has to end up in the moved file, and no
  // file may come back in Herbs.
  expect([noteIn('Herbs'), noteIn('Trees')]).toEqual([undefined, 'one two three']);
  typeBeforeRemoval('Trees/cards/own.md', 'four');
  await vault.undo();
  expect([noteIn('Herbs'), noteIn('Trees')]).toEqual(['one two three four', undefined]);
});

test('what another program wrote in the head of a card stays through edits, a move, a deletion and their undo', async () => {
  await add('own', { title: 'Old', source: dill });
  const path = 'Herbs/cards/own.md';
  // Builds a head as a person might write it: the first line break, right after the opening line,
  // is followed by a comment, a quoted title with a remark and a blank line, and then all line
  // ends become CRLF. Rewriting the head from the card's fields would lose each of these.
  const foreign = (fs.files.get(path) as string)
    .replace('title: Old\n', '')
    .replace('\n', '\n# mine\ntitle: "Old" # short\n\n')
    .replaceAll('\n', '\r\n');
  await fs.writeText(path, foreign);
  // A new vault reads the file as the other program left it and starts with an empty history. That
  // is why three undos at the end lead exactly back to `foreign`.
  vault = new Vault(fs, true);
  await vault.load();
  const retitle = (title: string) =>
    vault.edit('Write', (overlay) => overlay.putCard({ ...overlay.card('Herbs/own')!, title }));
  await retitle('New');
  await retitle('Newer');
  // Only the word inside the quotes may differ. Quotes, remark, blank line and line ends must be
  // the same byte for byte, also after two edits in a row.
  const edited = foreign.replace('Old', 'Newer');
  expect(fs.files.get(path)).toBe(edited);

  await move();
  expect(fs.files.get('Trees/cards/own.md')).toBe(edited.replaceAll(dill, 'sources/dill.pdf'));
  await vault.undo();
  expect(fs.files.get(path)).toBe(edited);
  // The file is changed on the disk without telling the vault. The redo has to start from what
  // lies there now, not from the text it remembers from the first move.
  await fs.writeText(path, edited.replace('# mine', '# still mine'));
  await vault.redo();
  expect(fs.files.get('Trees/cards/own.md')).toContain('# still mine');
  await vault.undo();
  // Puts the earlier text back so that the later comparison holds. The new edit then takes the
  // place of the undone move, which leaves two title edits and the deletion for the three undos.
  await fs.writeText(path, edited);
  await vault.edit('Delete', (overlay) => deleteNode(overlay, mapKey(vault.mapsOf('Herbs')[0]!), 'node-own'));
  expect(fs.files.has(path)).toBe(false);
  for (let step = 0; step < 3; step++) await vault.undo();
  expect(fs.files.get(path)).toBe(foreign);
});

test('a note and a card take the pictures along that lie beside them, in other folders, or are only named', async () => {
  // Seen from `Herbs/sources/in`, these lead to `sources/up.png`, to `sources/far/e.png` by way of
  // a folder `x` that nobody made, to `assets/f 1.png` with a space in its name, and to a picture
  // that already lies in Trees.
  const out = '![](../up.png) ![](x/../../far/e.png) ![](<../../assets/f 1.png>) ![](../../../Trees/g.png)';
  await vault.importSource('Herbs', 'note.md', bytes(`![](pics/a.png) ![[b.png]] ![[d.png]] ${out}`), 'in');
  for (const name of ['pics/a.png', 'b.png', 'c.png', '../up.png', '../far/e.png', '../../assets/f 1.png'])
    await fs.writeBinary(pathFrom('Herbs/sources/in', name)!, bytes(name));
  await fs.writeBinary('Trees/g.png', bytes('of another set'));
  await vault.createSourceFolder('Herbs', 'far');
  await fs.writeBinary('Herbs/sources/far/d.png', bytes('d.png'));
  // The card only names the picture, which lies beside the note and not in `assets`. It arrives in
  // `Trees/assets`, where the card's own pictures go, whereas pictures of the note go below
  // `Trees/sources`.
  await add('own', { source: 'sources/in/note.md', note: '![[c.png |300]]' });
  await vault.moveSourceToSet('Herbs', 'sources/in/note.md', 'Trees');
  // `d.png` is only named by the note and lay in another folder, so it ends up beside the note.
  // `g.png` belongs to Trees already and gets no second copy.
  const there = [...fs.files.keys()].filter((path) => /^Trees.*png$/.test(path));
  expect(there.sort()).toEqual([
    'Trees/assets/c.png',
    'Trees/assets/f 1.png',
    'Trees/g.png',
    'Trees/sources/b.png',
    'Trees/sources/d.png',
    'Trees/sources/far/e.png',
    'Trees/sources/pics/a.png',
    'Trees/sources/up.png',
  ]);
});

test('a note shows its own pictures where others of their names lie, also once its move is undone', async () => {
  // The name `a.png` also stands here as plain text, as a label and as an ordinary link. Only the
  // two targets that show a picture take the mark; the rest, with the query and the quoted title,
  // has to stay as written.
  const written = (mark: string) =>
    `a.png ![a.png](<pics/a${mark}.png?x=1.5> "a") ![[b${mark}.png|b.png]] [a.png](a.png)`;
  await vault.importSource('Herbs', 'note.md', bytes(written('')), 'in');
  for (const place of ['Herbs/sources/in', 'Trees/sources'])
    for (const name of ['pics/a.png', 'b.png']) await fs.writeBinary(`${place}/${name}`, bytes(place + name));
  // `b-2.png` is free in Trees but taken beside the note in Herbs. The new name has to be free in
  // both places, so `b.png` becomes `b-3.png` while `a.png` becomes `a-2.png`. Otherwise the
  // undone note would show this other picture.
  await fs.writeBinary('Herbs/sources/in/b-2.png', bytes('another'));
  await vault.moveSourceToSet('Herbs', 'sources/in/note.md', 'Trees');
  const text = written('-2').replace('b-2', 'b-3');
  expect(await vault.readSourceText('Trees', 'sources/note.md')).toBe(text);
  await vault.undo();
  // The undo does not turn the names in the text back. Instead the pictures are found under their
  // new names in both sets, with the content they had in Herbs.
  expect(await vault.readSourceText('Herbs', 'sources/in/note.md')).toBe(text);
  for (const place of ['Herbs/sources/in', 'Trees/sources'])
    for (const [name, own] of [
      ['pics/a-2.png', 'pics/a.png'],
      ['b-3.png', 'b.png'],
    ])
      expect(fs.files.get(`${place}/${name}`)).toEqual(bytes(`Herbs/sources/in${own}`));
});

test.each([
  ['![](assets/a.png)', 'Trees/assets/a.png'],
  ['![[a.png |300]]', 'Trees/sources/a.png'],
])('a note that shows %s takes no other picture for its own', async (text, other) => {
  // Takes the path of the picture out of the text: `assets/a.png` in the first case, `a.png` in
  // the second. In the first case the moved picture would land in `Trees/sources/assets`, where
  // nothing lies, and still gets a new name because the set has its own `assets/a.png`.
  const own = /[\w/]+\.png/.exec(text)![0];
  await vault.importSource('Herbs', 'note.md', bytes(text), 'in');
  await fs.writeBinary(`Herbs/sources/in/${own}`, bytes('own'));
  await fs.writeBinary(other, bytes('another'));
  await vault.moveSourceToSet('Herbs', 'sources/in/note.md', 'Trees');
  expect(await vault.readSourceText('Trees', 'sources/note.md')).toBe(text.replace('a.png', 'a-2.png'));
  expect(fs.files.get(`Trees/sources/${own.replace('a.png', 'a-2.png')}`)).toEqual(bytes('own'));
});

test('a note shows its own pictures also when somebody writes in it while it moves', async () => {
  await vault.importSource('Herbs', 'note.md', bytes('![](a.png)'), 'in');
  for (const place of ['Herbs/sources/in/a.png', 'Trees/sources/a.png']) await fs.writeBinary(place, bytes(place));
  const write = fs.writeBinary.bind(fs);
  // The spy is set after the preparations, so its one use falls on the first picture that the move
  // writes. At that point the move has already chosen the new name, and the note changes under it.
  // The result must contain both the new name and the added word.
  vi.spyOn(fs, 'writeBinary').mockImplementationOnce(async (...picture) => {
    await write('Herbs/sources/in/note.md', bytes('![](a.png) more'));
    return write(...picture);
  });
  await vault.moveSourceToSet('Herbs', 'sources/in/note.md', 'Trees');
  expect(await vault.readSourceText('Trees', 'sources/note.md')).toBe('![](a-2.png) more');
});

test('no picture takes the place of one that can’t be read just now', async () => {
  await vault.importSource('Herbs', 'note.md', bytes('![](a.png)'), 'in');
  await add('own', { source: 'sources/in/note.md', image: 'assets/a.png' });
  const others = ['Trees/sources/a.png', 'Trees/assets/a.png'];
  for (const path of ['Herbs/sources/in/a.png', 'Herbs/assets/a.png', ...others])
    await fs.writeBinary(path, bytes(path));
  const read = fs.readBinary.bind(fs);
  // Null stands for a file that is there but gives no content. The move must treat such a name as
  // taken instead of writing over it, both for the note's picture and for the card's.
  vi.spyOn(fs, 'readBinary').mockImplementation(async (path) => (others.includes(path) ? null : read(path)));
  await vault.moveSourceToSet('Herbs', 'sources/in/note.md', 'Trees');
  for (const path of others) expect(fs.files.get(path)).toEqual(bytes(path));
  expect(fs.files.get('Trees/sources/a-2.png')).toEqual(bytes('Herbs/sources/in/a.png'));
  expect(fs.files.get(`Trees/${vault.card('Trees/own')!.image}`)).toEqual(bytes('Herbs/assets/a.png'));
});

test('a source that is renamed after its move comes back all the same, under that name', async () => {
  await add('own', { source: dill });
  const { path } = await move();
  // Another file now lies where the source would have to return to. The undo is refused before it
  // touches cards or maps, and the step is not used up: once the file is gone, the same undo
  // succeeds.
  await fs.writeBinary(`Herbs/${dill}`, bytes('new'));
  await expect(vault.undo()).rejects.toThrow('已经有叫「dill.pdf」的原文了');
  expect([vault.card('Trees/own')?.source, shown('Herbs')]).toEqual([path, ['Trees/own']]);
  await fs.remove(`Herbs/${dill}`);
  await vault.undo();
  expect(vault.card('Herbs/own')?.source).toBe(dill);
});

test('words that another window is writing find the card in its new set', async () => {
  const card = await add('own', { source: dill });
  const other = new Vault(fs, true);
  await other.load();
  // Marks the card as one that somebody is typing in here. The check below runs on each notice
  // from this vault and asks whether the card can still be found by its old key.
  other.beingWritten.add(cardKey(card));
  const isSeen = vi.fn(() => other.card(other.presentCard(cardKey(card))) !== undefined);
  other.subscribe(isSeen);
  const before = new Map(fs.files);
  await move();
  // It saves before it hears of the move.
  await other.reloadPaths([cardPath(card)]);
  const paths = new Set([...before.keys(), ...fs.files.keys()]);
  // Reports the paths whose content differs from before the move, including those that have
  // vanished or are new.
  await other.reloadPaths([...paths].filter((path) => before.get(path) !== fs.files.get(path)));
  expect([other.presentCard(cardKey(card)), other.card(cardKey(card))]).toEqual(['Trees/own', undefined]);
  expect(other.mapsOf('Herbs')[0]?.root.children.map(({ card }) => card)).toEqual(['Trees/own']);
  // Comparing with a set that holds just true says two things: the card was never out of sight
  // during a notice, and there was at least one notice.
  expect(new Set(isSeen.mock.results.map(({ value }) => value))).toEqual(new Set([true]));
});

test('a copied set keeps its own cards of the same ids', async () => {
  const card = await add('own', { source: dill, note: 'mine' });
  await vault.edit('Copy', (overlay) => overlay.putCard({ ...card, set: 'Trees', note: 'theirs' }));
  await move();
  // Both cards are in Trees afterwards. As a key consists of set and id, the moved one cannot have
  // kept the id `own` beside the copy.
  const notes = vault.allCards().flatMap(({ set, note }) => (note ? `${set} ${note}` : []));
  expect(notes.sort()).toEqual(['Trees mine', 'Trees theirs']);
});

test('words that others have written in a card and this window has yet to hear of go along', async () => {
  await add('own', { source: dill });
  const there = new Vault(fs, true);
  await there.load();
  await there.edit('Write', (overlay) => overlay.putCard({ ...overlay.card('Herbs/own')!, note: 'new words' }));
  await move();
  // This vault was never told about the other window's edit, so the move must have read the file
  // again before carrying the card over.
  expect(vault.card('Trees/own')?.note).toBe('new words');
});

/** The disk as it is before each write of this work, and after the last. */
async function momentsOf(work: () => Promise<unknown>): Promise<MemoryFS[]> {
  const moments: MemoryFS[] = [];
  // A new Map is enough for a copy, since a write replaces the content of a path. Each copy is
  // taken before the write is passed on, so it shows the disk as a kill at that point would leave
  // it.
  const copy = () => Object.assign(new MemoryFS(), { files: new Map(fs.files), dirs: new Set(fs.dirs) });
  for (const name of ['writeText', 'writeBinary', 'rename', 'remove'] as const) {
    const write = fs[name].bind(fs) as (...args: unknown[]) => Promise<never>;
    fs[name] = (...args: unknown[]) => {
      moments.push(copy());
      return write(...args);
    };
  }
  await work();
  // The last copy is the finished state. The list is therefore one longer than the number of
  // writes.
  return [...moments, copy()];
}

/** What somebody finds who starts anew: all cards that a map of these sets shows, and those that none does. */
async function foundOn(disk: MemoryFS) {
  // Loading is part of what is tested: a new vault finishes or takes back a move it finds half
  // done, and it writes to `disk` while doing so. The fields below are therefore read only after
  // it has loaded.
  const next = new Vault(disk, true);
  // As in a large library, which is never in the window whole.
  next.parts.room = 0;
  await next.load();
  await next.readTexts();
  const places = next.allMaps().flatMap(({ root }) => root.children.map(({ card }) => card));
  const questions = [...disk.files].flatMap(([path, text]) =>
    path.includes('/items/') ? (JSON.parse(text as string) as { id: string; cards: string[] }[]) : [],
  );
  // `hidden` has cards that no map refers to, `lost` has questions whose first card can't be
  // found, and `journals` has lists of moves that are still lying about. All three have to be
  // empty after a start.
  return {
    next,
    shown: places.map((key) => next.card(key)?.excerpt).sort(),
    hidden: next.allCards().filter((card) => !next.referenced().has(cardKey(card))),
    lost: questions.filter(({ cards }) => !next.card(cards[0]!)),
    questions: questions.map(({ id }) => id),
    journals: [...disk.files.keys()].filter((file) => file.includes('moving')),
  };
}
const whole = { hidden: [], lost: [], journals: [] };

/** Cards that name each other, with pictures whose names the other set uses for others, and a question about one. */
async function addLinked(source?: string, note = ''): Promise<string[]> {
  const ids = ['one', 'two', 'three'];
  for (const set of ['Herbs', 'Trees']) await fs.writeBinary(`${set}/assets/p.png`, bytes(set));
  // The links form a ring: one names two, two names three, and three names one, as (2 + 1) % 3 is
  // 0. Each card thus has a link going out and one coming in that have to follow it.
  for (const [at, id] of ids.entries())
    await add(id, { source, note, image: 'assets/p.png', links: [{ to: `Herbs/${ids[(at + 1) % 3]}`, v: 'C' }] });
  await fs.writeText('Herbs/practice/items/a.json', JSON.stringify([{ id: 'q1', prompt: '?', cards: ['Herbs/one'] }]));
  return ids.map((id) => `Herbs/${id}`);
}

/**
 * Finds the files of a card by its id in whatever set they are, so two results mean that the card
 * lies in both.
 */
const copiesOf = (files: MemoryFS['files'], key: string) =>
  [...files].filter(([path]) => path.endsWith(`/cards/${key.split('/')[1]}.md`));

/** Moves them into the map of the other set. */
async function paste(keys: string[]): Promise<void> {
  const [from, to] = [vault.mapsOf('Herbs')[0]!, vault.mapsOf('Trees')[0]!];
  // One edit takes the cards out of the first map and puts them into the second. They still belong
  // to Herbs then; `adoptCards` moves them afterwards and joins that to the last change, so that a
  // single undo takes back both.
  await vault.edit('Paste', (overlay) => {
    overlay.putMap({ ...from, root: { ...from.root, children: [] } });
    for (const key of keys) addChildNode(overlay, mapKey(to), to.root.node, key);
  });
  await vault.adoptCards(keys, 'Trees', vault.lastChange!);
}

test('a kill at any moment of the move or of its undo leaves cards and source together', async () => {
  await addLinked(dill);
  await fs.writeText(`Herbs/${annotationPath(dill)}`, 'ink');
  const moments = await momentsOf(() => move().then(() => vault.undo()));
  // Guards the loop below, which would pass without checking much if the writes were no longer
  // recorded.
  expect(moments.length).toBeGreaterThan(30);
  for (const disk of moments) {
    const { next, ...found } = await foundOn(disk);
    expect(found).toEqual({ ...whole, shown: ['one', 'three', 'two'], questions: ['q1'] });
    const [source] = [...next.sets.values()].flatMap(({ sources }) =>
      sources.filter(({ name }) => name === 'dill.pdf'),
    );
    const cards = next.allCards().filter((card) => card.source);
    // Wherever the start has put the source, the three cards must be in the same set and cite its
    // present path. The ink file has to lie at the matching place too, and only there.
    expect(cards.map((card) => [card.id, card.set, card.source]).sort()).toEqual(
      ['one', 'three', 'two'].map((id) => [id, source!.set, source!.path]),
    );
    expect([...disk.files.keys()].filter((file) => file.endsWith('.ink'))).toEqual([
      `${source!.set}/${annotationPath(source!.path)}`,
    ]);
  }
});

test('a kill at any moment while chosen cards go to another set, or come back, leaves each in sight, and in one set', async () => {
  const keys = await addLinked(undefined, 'Bark: ![[p.png]]');
  const moments = await momentsOf(() => paste(keys).then(() => vault.undo()));
  expect(moments.length).toBeGreaterThan(20);
  for (const disk of moments) {
    const { next, shown, ...found } = await foundOn(disk);
    expect(found).toEqual({ ...whole, questions: ['q1'] });
    // Between the writes of two maps, both show them.
    expect([...new Set(shown)]).toEqual(['one', 'three', 'two']);
    const cards = next.allCards().filter(({ excerpt }) => excerpt);
    // The three links must lead to cards that exist, and together they name each card once, as the
    // ring does.
    expect(cards.flatMap(({ links }) => links?.map(({ to }) => next.card(to)?.excerpt)).sort()).toEqual([
      ...new Set(shown),
    ]);
    for (const { note } of cards) expect(note).toMatch(/^Bark: !\[\[p(?:-\d)?\.png\]\]$/);
  }
});

test('a card of a third set names the cards of a move that was cut off where they are', async () => {
  const keys = await addLinked();
  await vault.createSet('Birds');
  await add('owl', { set: 'Birds', links: [{ to: 'Herbs/one', v: 'C' }] });
  for (const disk of await momentsOf(() => paste(keys))) {
    const { next } = await foundOn(disk);
    // The link in Birds is followed by the key written in the card after the start, so it must
    // have been changed if the card it names has moved.
    expect(next.card(next.card('Birds/owl')!.links![0]!.to)?.excerpt).toBe('one');
  }
});

test('words that were written in either copy of a card since a move was cut off stay together', async () => {
  const keys = await addLinked();
  const moments = await momentsOf(() => paste(keys));
  // Picks the moments at which each of the three cards has a file in both sets.
  const cutOff = moments.filter(({ files }) => keys.every((key) => copiesOf(files, key).length === 2));
  expect(cutOff.length).toBeGreaterThan(1);
  for (const disk of cutOff) {
    // Adds a different line to each copy. The first five letters of the path are the name of the
    // set, as Herbs and Trees are equally long.
    for (const [path, text] of copiesOf(disk.files, 'Herbs/two'))
      await disk.writeText(path, `${text}\nWords in ${path.slice(0, 5)}.\n`);
    const { next, hidden, shown } = await foundOn(disk);
    expect([hidden, new Set(shown).size]).toEqual([[], 3]);
    const notes = next.allCards().flatMap(({ note }) => note || []);
    // One note in all means that the two copies became one card. The pattern wants a line from
    // each set in either order: the lookahead `(?!\1)` keeps the same set from counting twice.
    expect(notes).toEqual([expect.stringMatching(/Words in (Herbs|Trees).*Words in (?!\1)(Herbs|Trees)/s)]);
  }
});

test('a window that opens while another one moves cards leaves them to that one', async () => {
  const keys = await addLinked();
  for (const disk of await momentsOf(() => paste(keys))) {
    const list = disk.list.bind(disk);
    // Gives the files a time just ahead of now, so that a move found on the disk looks as if it
    // were still going on. The new vault must then write nothing at all.
    disk.list = async (path) => (await list(path)).map((entry) => ({ ...entry, mtime: Date.now() + 1000 }));
    const files = new Map(disk.files);
    await new Vault(disk, true).load();
    expect(disk.files).toEqual(files);
  }
});

test('cards that a full disk stopped half-way, and a kill on their way back, are whole at the next start', async () => {
  const keys = await addLinked();
  const start = new Map(fs.files);
  // Each round lets a different number of writes through. With `room` 3, three texts and three
  // pictures still get onto the disk, counted apart, and the next of either kind fails. Renaming
  // and removing go on working, as they do on a full disk.
  for (let room = 3; room < 16; room++) {
    fs = Object.assign(new MemoryFS(), { files: new Map(start) });
    vault = new Vault(fs, true);
    await vault.load();
    let isFull = false;
    for (const name of ['writeText', 'writeBinary'] as const) {
      const write = fs[name].bind(fs) as (...args: unknown[]) => Promise<never>;
      let left = room;
      fs[name] = async (...args: unknown[]) => {
        if (isFull && left-- <= 0) throw new Error('ENOSPC');
        return write(...args);
      };
    }
    isFull = true;
    await paste(keys).catch(() => {});
    // There is space again before the undo, and each moment of that undo is then treated as a
    // kill. This puts a second interruption on top of the first.
    isFull = false;
    for (const disk of await momentsOf(() => vault.undo())) {
      const { shown, next, ...found } = await foundOn(disk);
      expect(found).toEqual({ ...whole, questions: ['q1'] });
      expect([...new Set(shown)]).toEqual(['one', 'three', 'two']);
    }
  }
});

test('cards whose other set can not be read now wait with the rest of their move', async () => {
  const keys = await addLinked();
  const moments = await momentsOf(() => paste(keys));
  for (const disk of moments) {
    const file = disk.files.get('Trees/.set.json')!;
    // Broken JSON makes the set unreadable for one start. That start must not drop the list of
    // moves or settle the half it can see; the next one, with the file back, has to finish the
    // work.
    disk.files.set('Trees/.set.json', '{');
    await new Vault(disk, true).load();
    disk.files.set('Trees/.set.json', file);
    const { shown, next, ...found } = await foundOn(disk);
    expect(found).toEqual({ ...whole, questions: ['q1'] });
    expect([...new Set(shown)]).toEqual(['one', 'three', 'two']);
  }
});

test('a window that takes a move for one that was cut off and finishes it leaves nothing twice, nor anything out', async () => {
  const keys = await addLinked();
  const start = new Map(fs.files);
  for (let at = 0; at < 12; at++) {
    fs = Object.assign(new MemoryFS(), { files: new Map(start) });
    vault = new Vault(fs, true);
    await vault.load();
    let count = 0;
    const list = fs.list.bind(fs);
    // In each round just one other window opens, at look number `at * 4` counted from 0. Its own
    // looks raise the count as well, so the comparison doesn't hold a second time.
    fs.list = async (path) => {
      // Another one opens at every fourth look into a folder.
      if (count++ === at * 4) await new Vault(fs, true).load();
      return list(path);
    };
    await paste(keys);
    const { next, ...found } = await foundOn(fs);
    expect(found).toEqual({ ...whole, shown: ['one', 'three', 'two'], questions: ['q1'] });
  }
});

test('a list of moves that is old or made up joins no cards that are not one', async () => {
  for (const id of ['one', 'two']) await add(id);
  const other = { ...vault.card('Herbs/one')!, set: 'Trees', excerpt: 'oak', created: '2026-01-05T09:30:00.000Z' };
  await vault.edit('Add', (overlay) => overlay.putCard(other));
  const files = new Map(fs.files);
  // In turn, these name a different card that happens to have the same id, one that doesn't exist,
  // one in the same set, and a path that leads out of the library. The entry added below has such
  // a path as the card's own id.
  const moves = ['Trees/one', 'Trees/gone', 'Herbs/two', '../x'].map((now) => ({ card: 'one', now }));
  await fs.writeText('Herbs/.moving.json', JSON.stringify([...moves, { card: '../Trees/one', now: 'Herbs/two' }]));
  await foundOn(fs);
  // The copy was made before the list was written. Equality thus means that the list itself has
  // been removed and no card was touched.
  expect(fs.files).toEqual(files);
});

test('cards that only another set shows any more belong to that one, unless their source stays', async () => {
  await fs.writeBinary('Herbs/assets/p.png', bytes('p'));
  await add('free', { image: 'assets/p.png' });
  await add('cited', { source: dill });
  await add('twice');
  const [from, to] = [vault.mapsOf('Herbs')[0]!, vault.mapsOf('Trees')[0]!];
  const keys = ['Herbs/free', 'Herbs/cited', 'Herbs/twice'];
  await vault.edit('Paste', (overlay) => {
    // The first map keeps only `twice`. So `free` is shown by Trees alone and moves, `cited` is
    // shown there alone but its source stays in Herbs, and `twice` is still shown by both.
    overlay.putMap({ ...from, root: { ...from.root, children: [{ node: 'n', card: 'Herbs/twice', children: [] }] } });
    for (const key of keys) addChildNode(overlay, mapKey(to), to.root.node, key);
  });
  await vault.adoptCards(keys, 'Trees', vault.lastChange!);
  expect(shown('Trees')).toEqual(['Trees/free', 'Herbs/cited', 'Herbs/twice']);
  expect(await vault.readAsset('Trees', 'assets/p.png')).toEqual(bytes('p'));
  expect((await vault.undo())?.label).toBe('Paste');
  expect([shown('Herbs'), shown('Trees'), vault.card('Trees/free')]).toEqual([keys, [], undefined]);
});

test('a card keeps its words where another device has moved it to the same set before', async () => {
  await add('free', { note: 'all\nwords' });
  const [from, to] = [vault.mapsOf('Herbs')[0]!, vault.mapsOf('Trees')[0]!];
  await vault.edit('Paste', (overlay) => {
    overlay.putMap({ ...from, root: { ...from.root, children: [] } });
    addChildNode(overlay, mapKey(to), to.root.node, 'Herbs/free');
  });
  const theirs = { ...vault.card('Herbs/free')!, set: 'Trees', note: 'all' };
  // Written straight to the disk, so this vault doesn't know that the target already has the card.
  // Its shorter note must neither win over the longer one nor be joined to it twice.
  await fs.writeText('Trees/cards/free.md', cardToMarkdown(theirs));
  await vault.adoptCards(['Herbs/free'], 'Trees', vault.lastChange!);
  expect([vault.card('Trees/free')?.note, vault.card('Herbs/free')]).toEqual(['all\nwords', undefined]);
});

test('a move that is undone and done again keeps what another window has written and cut since', async () => {
  await add('own', { source: dill, note: 'old' });
  const { path } = await move();
  const other = new Vault(fs, true);
  await other.load();
  const write = (key: string, note: string) =>
    other.edit('Write', (overlay) => overlay.putCard({ ...overlay.card(key)!, note }));
  await write('Trees/own', 'old and new');
  const late = { set: 'Trees', id: 'late', kind: 'excerpt', excerpt: 'late', source: path } as const;
  // This card was never part of the first move. It cites the moved source, so it has to go back to
  // Herbs with it and return again on redo.
  await other.edit('Cut', (overlay) => void createCard(overlay, late));
  await vault.reloadPaths(['Trees/cards/own.md', 'Trees/cards/late.md']);
  const cards = () =>
    vault.allCards().flatMap(({ source, set, id, note }) => (source ? [[set, id, source, note]] : []));

  // What the other window wrote doesn't count as a conflict, because the undo can keep it while it
  // changes only the set and the source.
  expect(vault.undoConflicts()).toEqual([]);
  await vault.undo();
  expect(cards().sort()).toEqual([
    ['Herbs', 'late', dill, ''],
    ['Herbs', 'own', dill, 'old and new'],
  ]);
  await other.load();
  // This window has yet to hear of it.
  await write('Herbs/own', 'old and newer');
  await vault.redo();
  expect(cards().sort()).toEqual([
    ['Trees', 'late', path, ''],
    ['Trees', 'own', path, 'old and newer'],
  ]);
  await vault.undo();
  expect(cards()).toContainEqual(['Herbs', 'own', dill, 'old and newer']);
});

test('what another window undoes finds the cards where they are by now', async () => {
  await add('own', { source: dill });
  const other = new Vault(fs, true);
  await other.load();
  await other.edit('Write', (overlay) => overlay.putCard({ ...overlay.card('Herbs/own')!, note: 'typed' }));
  const map = other.mapsOf('Herbs')[0]!;
  await other.edit('Rename', (overlay) => overlay.putMap({ ...map, title: 'New' }));
  const before = new Map(fs.files);
  await vault.reloadPaths([...before.keys()]);
  const { path } = await move();
  await other.reloadPaths([...new Set([...before.keys(), ...fs.files.keys()])]);
  // These two steps were made when the card was still in Herbs. Taking them back must empty the
  // note of the card in Trees and leave the map pointing there, without making a second card under
  // the old key.
  await other.undo();
  await other.undo();
  const next = new Vault(fs, true);
  await next.load();
  const cards = next.allCards().filter(({ source }) => source);
  expect(cards.map((card) => [cardKey(card), card.source, card.note])).toEqual([['Trees/own', path, '']]);
  expect(next.mapsOf('Herbs')[0]?.root.children.map(({ card }) => card)).toEqual(['Trees/own']);
});

test('a source that another window has moved on stays there with its cards', async () => {
  await vault.createSet('Roots');
  await add('own', { source: dill, note: 'old' });
  const { path } = await move();
  const other = new Vault(fs, true);
  await other.load();
  await other.edit('Write', (overlay) => overlay.putCard({ ...overlay.card('Trees/own')!, note: 'old and new' }));
  const before = [...fs.files.keys()];
  await other.moveSourceToSet('Trees', path, 'Roots');
  await vault.reloadPaths([...new Set([...before, ...fs.files.keys()])]);
  // The file is no longer where this window's move left it, so there is nothing to bring back. The
  // undo fails, the cards stay with the source in Roots, and the move is no longer the latest
  // step.
  await expect(vault.undo()).rejects.toThrow('找不到原文');
  const cards = vault.allCards().filter(({ source }) => source);
  expect(cards.map((card) => [cardKey(card), card.source, card.note])).toEqual([['Roots/own', path, 'old and new']]);
  expect(vault.lastChange?.label).not.toContain('移动');
});

test('undoing a move that failed after the file had gone goes on with the cards', async () => {
  await add('own', { source: dill });
  await move();
  const writeText = fs.writeText.bind(fs);
  const rename = fs.rename.bind(fs);
  // Renaming still works, but from then on each text fails to be written. The undo thus stops when
  // the file is back in Herbs and the cards are not. The second undo has to accept the file where
  // it is and finish the rest.
  fs.rename = async (...names) => {
    await rename(...names);
    fs.writeText = () => Promise.reject(new Error('disk full'));
  };
  await expect(vault.undo()).rejects.toThrow('disk full');
  Object.assign(fs, { rename, writeText });
  await vault.undo();
  expect([vault.card('Herbs/own')?.source, vault.card('Trees/own'), shown('Herbs')]).toEqual([
    dill,
    undefined,
    ['Herbs/own'],
  ]);
});

test('cards find their source after it went to another set, came back and changed its folder, and all but that is undone', async () => {
  const card = await add('own', { source: dill });
  await vault.edit('Write', (overlay) => overlay.putCard({ ...card, note: 'words' }));
  const { path } = await move();
  await vault.moveSourceToSet('Trees', path, 'Herbs', 'in');
  await vault.moveSource('Herbs', dill, 'elsewhere');
  // Changing the folder within a set takes no step of its own. The three undos are the way back,
  // the way there and the note, so the words go only with the third, and each time the card must
  // cite a file that exists.
  for (const note of ['words', 'words', '']) {
    await vault.undo();
    const { set, source, note: now } = vault.card(vault.presentCard('Herbs/own'))!;
    expect([now, fs.files.has(`${set}/${source}`)]).toEqual([note, true]);
  }
});

test('while a source is in the trash, its moves and names bar no older step, and are undone once it is back', async () => {
  const card = await add('other', { source: 'sources/in/mint.pdf' });
  await vault.edit('Write', (overlay) => overlay.putCard({ ...card, note: 'words' }));
  const { path } = await move();
  await vault.renameSource('Trees', path, 'anise');
  const trashed = await vault.deleteSource('Trees', 'sources/anise.pdf');
  // The rename and the move can't be undone without the file, so the undo passes over them to the
  // note. They are kept, and the two undos after the restore take them back.
  expect((await vault.undo())?.label).toBe('Write');
  await vault.restoreSource('Trees', trashed, 'sources/anise.pdf');
  for (let step = 0; step < 2; step++) await vault.undo();
  expect(fs.files.has(`Herbs/${dill}`)).toBe(true);
});

test('undoing a move brings back no card whose making was undone while its source was in the trash', async () => {
  await add('own', { source: dill });
  await add('linked', { links: [{ to: 'Herbs/own', v: 'C' }] });
  const { path } = await move();
  const trashed = await vault.deleteSource('Trees', path);
  expect((await vault.undo())?.label).toBe('Add');
  await vault.restoreSource('Trees', trashed, path);
  await vault.undo();
  // The move had changed the link in `linked` and would write its old state back on undo. As the
  // making of that card has been undone since, it must not appear again.
  expect(['own', 'linked'].map((id) => vault.cards.has(`Herbs/${id}`))).toEqual([true, false]);
});

test('undoing a move gives a card no source back whose quote was taken from it meanwhile', async () => {
  const card = await add('other');
  await vault.edit('Take in', (overlay) => overlay.putCard({ ...card, excerpt: 'quote', source: dill }));
  const { path } = await move();
  const trashed = await vault.deleteSource('Trees', path);
  expect((await vault.undo())?.label).toBe('Take in');
  await vault.restoreSource('Trees', trashed, path);
  await vault.undo();
  // The card followed its source to Trees and then lost it through the undo in between. Undoing
  // the move brings it back to Herbs exactly as it was first made, without a source.
  expect(vault.card('Herbs/other')).toEqual(card);
});

test('while a collection is in the trash, what was done to a card waits that was then merged into one there', async () => {
  const merged = await add('merged');
  const taker = await add('taker', { set: 'Trees' });
  await vault.edit('Write', (overlay) => overlay.putCard({ ...merged, note: 'words' }));
  await vault.edit('Merge', (overlay) => {
    deleteNode(overlay, mapKey(vault.mapsOf('Herbs')[0]!), 'node-merged');
    overlay.putCard({ ...taker, note: 'words' });
  });
  const trashed = await vault.deleteSet('Trees');
  // The merge touched a card in Trees and can't be undone now. The earlier edit of `merged` has to
  // wait as well, since that card comes back only when the merge is undone.
  expect(vault.canUndo).toBe(false);
  await vault.restoreSet(trashed!, 'Trees');
  for (const label of ['Merge', 'Write']) expect((await vault.undo())?.label).toBe(label);
  expect(vault.card('Herbs/merged')).toEqual(merged);
});

test('a card whose making was undone stays away when its source’s way there and back is undone later', async () => {
  await add('own', { source: dill });
  const { path } = await move();
  const other = new Vault(fs, true);
  await other.load();
  const renamed = await other.renameSource('Trees', path, 'anise');
  // Tells this window of a rename that the other one has made. It needs the new path to move the
  // source on, but the rename is no step in its own history.
  vault.sourceMoved('Trees', path, renamed.path);
  await vault.reloadPaths(['Trees/cards/own.md']);
  await vault.moveSourceToSet('Trees', renamed.path, 'Herbs');
  const trashed = await vault.deleteSet('Trees');
  expect((await vault.undo())?.label).toBe('Add');
  await vault.restoreSet(trashed!, 'Trees');
  for (let step = 0; step < 2; step++) await vault.undo();
  expect(vault.allCards().some(({ id }) => id === 'own')).toBe(false);
});

test('a deleted card finds its source after that had the name and the place of one that was in another set meanwhile', async () => {
  const mint = 'sources/in/mint.pdf';
  await add('minty', { source: mint });
  await vault.edit('Delete', (overlay) => deleteNode(overlay, mapKey(vault.mapsOf('Herbs')[0]!), 'node-minty'));
  await move();
  await vault.renameSource('Herbs', mint, 'dill');
  await vault.moveSource('Herbs', dill, 'elsewhere');
  // Undoes the rename, the move of dill.pdf and the deletion. The card was deleted with the source
  // `sources/in/mint.pdf`; that file has its name back but remains in its new folder, and dill.pdf
  // is no substitute although mint.pdf once had its path.
  for (let step = 0; step < 3; step++) await vault.undo();
  expect(vault.card('Herbs/minty')?.source).toBe('sources/elsewhere/mint.pdf');
});

test('cards of a deleted source stay where it was when another one of its name moves on', async () => {
  for (const id of ['stays', 'goes']) await add(id, { source: `sources/in/${id === 'stays' ? 'dill' : 'mint'}.pdf` });
  await vault.deleteSource('Herbs', dill);
  // From here on `sources/in/dill.pdf` stands for the living file as well as for the deleted one.
  // Only the card that came with mint.pdf may follow the later moves.
  await vault.renameSource('Herbs', 'sources/in/mint.pdf', 'dill');
  await vault.moveSource('Herbs', dill, 'elsewhere');
  const { path } = await vault.moveSourceToSet('Herbs', 'sources/elsewhere/dill.pdf', 'Trees');
  expect([vault.card('Herbs/stays')?.source, vault.card('Trees/goes')?.source]).toEqual([dill, path]);
});

test('a name that another window has taken back already bars no older step, and can be given again', async () => {
  await add('own', { source: dill });
  const { path } = await vault.renameSource('Herbs', dill, 'anise');
  const other = new Vault(fs, true);
  await other.load();
  await other.renameSource('Herbs', path, 'dill');
  vault.sourceMoved('Herbs', path, dill);
  // The name is back already, so the first undo has nothing left to rename and must not block the
  // one before it. The two redos then make the card again and give the name once more.
  for (const back of [() => vault.undo(), () => vault.undo(), () => vault.redo(), () => vault.redo()]) await back();
  expect([vault.canRedo, vault.card('Herbs/own')?.source]).toEqual([false, path]);
});

test('a source stays with its cards when others delete the set to which it is on its way', async () => {
  await add('own', { source: dill });
  const rename = fs.rename.bind(fs);
  // Deletes the other set at the last moment, after the move has begun and before the file gets
  // there. The original `rename` is put back first, so that bringing the source home works
  // normally.
  fs.rename = async (...names) => {
    fs.rename = rename;
    const paths = [...fs.files.keys()].filter((path) => path.startsWith('Trees/'));
    for (const path of paths) fs.files.delete(path);
    await vault.reloadPaths(paths);
    await rename(...names);
  };
  await expect(move()).rejects.toThrow('集合不存在');
  expect([fs.files.has(`Herbs/${dill}`), vault.card('Herbs/own')?.source]).toEqual([true, dill]);
});

test('a source that comes into a set takes no cards over from a deleted one of its name', async () => {
  await add('own', { source: dill });
  await vault.deleteSource('Herbs', dill);
  const { path } = await vault.importSource('Trees', 'dill.pdf', bytes('another'));
  // The card in Herbs still cites `sources/in/dill.pdf` of the deleted source. With that name the
  // newcomer would become its source, so it gets another one even though no file lies there.
  expect((await vault.moveSourceToSet('Trees', path, 'Herbs', 'in')).name).toBe('dill 2.pdf');
});

test('undo asks before it takes back a name or a place that another window has changed since', async () => {
  await vault.renameSource('Herbs', dill, 'anise');
  const other = new Vault(fs, true);
  await other.load();
  const tell = (from: string, to: string, target?: string) => vault.sourceMoved('Herbs', from, to, target);
  await other.renameSource('Herbs', 'sources/in/anise.pdf', 'fennel');
  tell('sources/in/anise.pdf', 'sources/in/fennel.pdf');
  // The file now has a name that this window didn't give it, so the undo would take back somebody
  // else's change; the list names it for the question. Once the other window has undone its
  // rename, the name is again the one this window gave, and the list is empty.
  expect(vault.undoConflicts()).toEqual(['原文「fennel.pdf」']);
  await other.undo();
  tell('sources/in/fennel.pdf', 'sources/in/anise.pdf');
  expect(vault.undoConflicts()).toEqual([]);
  await vault.undo();
  expect(fs.files.has(`Herbs/${dill}`)).toBe(true);
});
