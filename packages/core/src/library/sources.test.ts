/*
 * Runs a `Vault` over a `MemoryFS` through adding, naming, moving, deleting, restoring and
 * scanning the sources of a set, and compares what the disk holds with what the vault lists. Calls
 * on `vault` play the user's window, while direct writes to `fs` play other windows or earlier
 * data, of which the vault hears through `reloadPaths` or `load`, or must find out on its own in
 * the middle of an operation. Where a test builds a second `Vault` on the same `fs`, it asks what
 * has reached the disk and not just memory. History is checked by the order of `undo`, `redo` and
 * `skipStep`, so an extra step in a test shifts what its later undos take back.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { cardKey, LIB_FILE, mapKey } from '../formats/index.ts';
import { addChildNode, annotationPath, createCard, HoldsSetsError, MemoryFS, mergeIntoParent, Vault } from './index.ts';
import { changeEntry } from './set-meta.ts';

const SET = 'Reading';
const bytes = (text: string) => new TextEncoder().encode(text);

let fs: MemoryFS;
let vault: Vault;

// A new `fs` for each test also drops the spies and replaced methods that a test put on the old
// one, so none of them has to be restored.
beforeEach(async () => {
  fs = new MemoryFS();
  vault = new Vault(fs, true);
  await vault.load();
  await vault.createSet(SET);
});

/**
 * Leaves out cards, set files and note versions, so that a test can compare the whole result with
 * `toEqual`. Text and bytes both come out as strings, and hidden files beside a source, such as
 * `.a 2.pdf.ink`, are included.
 */
const files = () =>
  Object.fromEntries(
    [...fs.files]
      .filter(([path]) => path.includes('/sources/') || path.includes('.trash/'))
      .map(([path, content]) => [path, typeof content === 'string' ? content : new TextDecoder().decode(content)]),
  );
/**
 * Reads the vault's memory, not the disk: undefined when the set is gone, an empty list when it
 * has no sources.
 */
const listed = (set = SET) => vault.sets.get(set)?.sources.map((source) => source.path);
/**
 * The content is the folder if there is one, otherwise the name: `add('a.pdf', 'x')` writes `x`
 * into `sources/x/a.pdf`. After a move the content still tells which file it was.
 */
const add = (name: string, folder?: string) => vault.importSource(SET, name, bytes(folder ?? name), folder);
/**
 * The card cites the source twice, for itself and in its first part, while the second part cites
 * nothing. Whatever follows a source has to change both places and leave the empty part as it is.
 */
const cite = (source: string) =>
  vault.edit('Excerpt', (overlay) =>
    createCard(overlay, { set: SET, kind: 'excerpt', excerpt: 'Words', source, parts: [{ source }, {}] }),
  );
const meta = () => vault.sets.get(SET)!.meta;

/**
 * The merge ignores what it is given: applying yields `after`, reverting yields `before`. As null
 * becomes an empty text, undoing the first write of a file leaves it there, empty.
 */
function rewriting(before: string | null, after: string) {
  const merge = { apply: async () => after, revert: async () => before ?? '' };
  return async () => ({ before, after, apply: merge.apply, steps: [{ label: 'Write', merge }] });
}

describe('adding', () => {
  test('files of one name that come at once all stay, also beside one this window has not heard of', async () => {
    // Goes past the vault and is not followed by a reload, so a name picked from memory alone
    // would land on this file.
    await fs.writeBinary(`${SET}/sources/paper 2.pdf`, bytes('unknown'));
    // All three begin before one has finished, so a name has to be reserved before its file
    // exists.
    const added = await Promise.all([
      vault.importSource(SET, 'paper.pdf', bytes('1')),
      vault.importSource(SET, 'Paper.pdf', bytes('2')),
      vault.addSource(SET, 'paper.pdf', (path) => fs.writeBinary(path, bytes('3'))),
    ]);
    // `paper.pdf` is free. `Paper.pdf` differs from it only in case, which counts as the same
    // name, and 2 is taken on the disk, so it gets 3 and the last one 4. Each keeps its own
    // capitals.
    expect(added.map((source) => source.name)).toEqual(['paper.pdf', 'Paper 3.pdf', 'paper 4.pdf']);
    expect(Object.values(files()).sort()).toEqual(['1', '2', '3', 'unknown']);
    expect(Object.keys(meta().sourceAdded ?? {})).toEqual(added.map((source) => source.name));
  });

  test('many files come in side by side, each under a name of its own, and only what failed is left out', async () => {
    const before = vault.rev;
    // The first 20 names are plain. Those at 20, 21 and 22 are a repeated name, a write that fails
    // and a format that is refused.
    const names = [...Array.from({ length: 20 }, (_, at) => `${at}.pdf`), '0.pdf', 'full.pdf', 'a.exe'];
    const write = async (path: string) => {
      if (path.endsWith('full.pdf')) throw new Error('ENOSPC');
      await fs.writeBinary(path, bytes(path));
    };
    const results = await vault.addSources(
      SET,
      names.map((name) => ({ name, write })),
      'new',
    );
    // Results stand in the order of the input and settle one by one, so a failure in the middle
    // doesn't reject the call or shift the others.
    expect(results.slice(20)).toMatchObject([
      { value: { path: 'sources/new/0 2.pdf' } },
      { reason: { message: 'ENOSPC' } },
      { reason: { message: '暂不支持的格式：a.exe' } },
    ]);
    // 21 files arrive, so fewer than 10 revisions means that they are entered in groups and not
    // one at a time.
    expect(vault.rev - before).toBeLessThan(10);
    const next = new Vault(fs, true);
    await next.load();
    // The 20 plain names and `0 2.pdf` make 21. The second vault has read only the disk, so the
    // dates must have been saved there as well.
    for (const { sources, meta } of [vault.sets.get(SET)!, next.sets.get(SET)!])
      expect(new Set(sources.map(({ name }) => meta.sourceAdded?.[name] && name)).size).toBe(21);
  });

  test('a file that comes into a set that others delete meanwhile is refused, and leaves nothing behind', async () => {
    // The set goes while the file is being written. `paths` is taken before the write and so
    // doesn't hold the late file, and the reload lets the vault learn that the set is gone before
    // `write` returns. A check made only at the start would miss this.
    const write = async (path: string) => {
      const paths = [...fs.files.keys()].filter((file) => file.startsWith(`${SET}/`));
      for (const file of paths) fs.files.delete(file);
      await fs.writeBinary(path, bytes('late'));
      await vault.reloadPaths(paths);
    };
    // Here the whole call rejects, unlike for a single file that fails: without its set there is
    // no place for any result.
    await expect(vault.addSources(SET, [{ name: 'late.pdf', write }])).rejects.toThrow('集合不存在');
    expect([...fs.files.keys()].filter((file) => file.startsWith(`${SET}/`))).toEqual([]);
  });

  test('a file that comes while its set is read anew stays listed', async () => {
    const { promise: isSlow, resolve: goOn } = Promise.withResolvers<void>();
    const list = fs.list.bind(fs);
    // An empty answer is asked for again.
    let lists = 0;
    // The second listing is read first and held back afterwards, so it is out of date when it
    // arrives: it was made before `a.pdf` came.
    vi.spyOn(fs, 'list').mockImplementation(async (path) => {
      const found = await list(path);
      if (path === `${SET}/sources` && ++lists === 2) await isSlow;
      return found;
    });
    const read = vault.reloadPaths([SET]);
    await vi.waitUntil(() => lists > 1);
    const added = add('a.pdf');
    // Gives `add` time to get as far as it can while the listing hangs. Both promises are awaited
    // only after `goOn`, so the test doesn't hang if one of them waits for the other.
    await new Promise((resolve) => setTimeout(resolve, 20));
    goOn();
    await Promise.all([read, added]);
    expect(listed()).toEqual(['sources/a.pdf']);
  });

  test('a set read anew keeps what has been said of it since', async () => {
    const { promise: isSlow, resolve: goOn } = Promise.withResolvers<void>();
    const list = fs.list.bind(fs);
    let isListing = false;
    vi.spyOn(fs, 'list').mockImplementation(async (path) => {
      if (path === `${SET}/sources`) {
        isListing = true;
        await isSlow;
      }
      return list(path);
    });
    const read = vault.reloadPaths([SET]);
    await vi.waitUntil(() => isListing);
    // The set file on the disk was there before this change. A read that simply replaced the entry
    // once the listing comes through would bring the older name back.
    changeEntry(vault, SET, { meta: { ...meta(), name: 'Newer' } });
    goOn();
    await read;
    expect(meta().name).toBe('Newer');
  });

  test('refuses sets with child sets, unknown sets and formats', async () => {
    await vault.createSet('Inner');
    // `Gone` is named as a child but no such set exists, so the message below lists just `Inner`.
    // The file is written without a reload, so the refusal can't rest on what the vault loaded
    // earlier.
    await fs.writeText(LIB_FILE, JSON.stringify({ v: 2, order: [SET], kids: { [SET]: ['Inner', 'Gone'] } }));
    const refused = add('a.pdf');
    await expect(refused).rejects.toThrow(HoldsSetsError);
    await expect(refused).rejects.toThrow('「Reading」里装的是子集合，不能直接放文件，请放进它的某个子集合：Inner');
    await expect(vault.createSourceFolder(SET, 'New')).rejects.toThrow(HoldsSetsError);
    await expect(vault.importSource('Inner', 'a.png', bytes(''))).rejects.toThrow('暂不支持的格式：a.png');
    await expect(vault.importSource('None', 'a.pdf', bytes(''))).rejects.toThrow('集合不存在：None');
    expect(files()).toEqual({});
  });

  test('new bytes go into the source of that name, wherever it is, and raise its version', async () => {
    await add('a.pdf', 'deep/er');
    // Takes a bare name, not a path, and finds the file two folders down. Adding doesn't count as
    // a version, so this first rewrite makes it 1. `deep` is listed as a folder although it holds
    // no file itself.
    const source = await vault.writeSource(SET, 'a.pdf', bytes('new'));
    expect(files()).toEqual({ 'Reading/sources/deep/er/a.pdf': 'new' });
    expect([source.folder, vault.sourceVersion(SET, source.path), vault.sets.get(SET)?.folders]).toEqual([
      'deep/er',
      1,
      ['deep', 'deep/er'],
    ]);
  });

  test('an edit of a source can be undone, also after the source got a new name', async () => {
    const { path } = await add('a.inkbook');
    await fs.writeText(`${SET}/${path}`, 'a.inkbook');
    await vault.recordSourceEdit(SET, path, rewriting('a.inkbook', 'stroke'));
    await vault.renameSource(SET, path, 'b');
    // Drops the rename from the history, so that the next undo reaches the edit. That was recorded
    // under `a.inkbook` and has to find the file under `b.inkbook`.
    vault.skipStep();
    const version = vault.sourceVersion(SET, 'sources/b.inkbook');
    await vault.undo();
    expect(files()).toEqual({ 'Reading/sources/b.inkbook': 'a.inkbook' });
    // The content goes back but the version goes on, since an undo is a change of the bytes like
    // any other.
    expect(vault.sourceVersion(SET, 'sources/b.inkbook')).toBeGreaterThan(version);
  });

  // In each case a different file ends up at `sources/a.pdf`. Path and version together must tell
  // the two apart, so the count can't start again from where the old one stood.
  test.each<[string, (path: string) => Promise<unknown>]>([
    ['was deleted', (path) => vault.deleteSource(SET, path)],
    ['got another name', (path) => vault.renameSource(SET, path, 'b')],
    ['went with its set', () => vault.deleteSet(SET)],
  ])('one that takes the place of a source that %s has a version of its own', async (_, leave) => {
    const { path } = await add('a.pdf');
    const version = vault.sourceVersion(SET, path);
    await leave(path);
    // Only the last case takes the set away as well; in the others it is still there and must not
    // be made twice.
    if (!vault.sets.has(SET)) await vault.createSet(SET);
    await add('a.pdf');
    expect(vault.sourceVersion(SET, path)).not.toBe(version);
  });
});

describe('names', () => {
  test('as long as a disk takes them leave room for the trash and for a number', async () => {
    // Each of these characters takes 3 bytes in UTF-8, so 85 make 255, the most that common file
    // systems take for a name. The set's name has 240 bytes and the files' 247 and 246, which fit,
    // but the set's name has no room left for the label and time that the trash adds.
    const long = '长'.repeat(85);
    const { id: set } = await vault.createSet(long.slice(5));
    const names = [`${long.slice(4)}.pdf`, `${long.slice(4)}.md`];
    for (const name of [...names, ...names]) await vault.importSource(set, name, bytes(name));
    const paths = listed(set)!;
    expect(new Set(paths).size).toBe(4);
    // 255 bytes and the ending would make 259, so the name has to be cut. The pattern asks that at
    // least 60 characters are left and that the ending survives.
    expect((await vault.renameSource(SET, (await add('a.pdf')).path, long)).name).toMatch(/^长{60,}\.pdf$/);
    const trashed = await vault.deleteSource(set, paths[0]!);
    await vault.restoreSource(set, trashed, paths[0]!);
    await vault.restoreSet((await vault.deleteSet(set))!, set);
    expect(listed(set)!.toSorted()).toEqual(paths.toSorted());
  });

  test('that others gave a file stay while nobody changes them', async () => {
    // 83 characters and the ending make 253 bytes. That fits on a disk, but with the 5 further
    // characters of its `.ink` file it would not. A rename to the same name must leave it alone
    // and not shorten it.
    const path = `sources/${'长'.repeat(83)}.pdf`;
    await fs.writeBinary(`${SET}/${path}`, bytes('1'));
    await vault.reloadPaths([SET]);
    expect((await vault.renameSource(SET, path, '长'.repeat(83))).path).toBe(path);
  });

  test("a note's versions follow it to a new name, and those of an earlier namesake give way", async () => {
    const { path } = await add('a.md');
    await fs.writeText(`${SET}/.ai/notes/a.md/1.md`, 'own');
    await fs.writeText(`${SET}/.ai/notes/b.md/2.md`, 'of another');
    // Versions are kept under the note's name, so the folder of `b.md` is already there. Joining
    // the two would mix the versions of different notes.
    await vault.renameSource(SET, path, 'b');
    expect((await fs.list(`${SET}/.ai/notes/b.md`)).map(({ name }) => name)).toEqual(['1.md']);
  });

  // An ending that is typed along is recognised in any case and not doubled, spaces at the ends
  // go, and a slash becomes a dash. `PAPER` differs only in case from the source's own name, which
  // doesn't count as taken.
  test.each([
    ['Notes.PDF', 'Notes.pdf'],
    [' a/b ', 'a-b.pdf'],
    ['PAPER', 'PAPER.pdf'],
  ])('%j becomes %j', async (typed, name) => {
    await add('Paper.pdf');
    await fs.rename(`${SET}/sources/Paper.pdf`, `${SET}/sources/Paper.PDF`);
    await vault.reloadPaths([`${SET}/sources`]);
    // `x` names no source. It has to stay where it is in the order while the entry beside it gets
    // the new name.
    await vault.setSourceOrder(SET, ['x', 'Paper.PDF']);
    await vault.renameSource(SET, 'sources/Paper.PDF', typed);
    expect([Object.keys(files()), meta().sourceOrder]).toEqual([[`Reading/sources/${name}`], ['x', name]]);
  });

  // Without its ending `.pdf` is an empty name. `OTHER` gets the ending and then meets
  // `other.pdf`, which lies in another folder: a name is compared across the whole set and without
  // regard to case.
  test.each([
    ['.pdf', '名字不能为空，也不能以点开头'],
    ['.hidden', '名字不能为空，也不能以点开头'],
    ['OTHER', '已经有叫「OTHER.pdf」的原文了'],
  ])('%j is refused', async (typed, message) => {
    await add('a.pdf');
    await add('other.pdf', 'folder');
    await expect(vault.renameSource(SET, 'sources/a.pdf', typed)).rejects.toThrow(message);
  });

  test('a source is found by its former path, but not by one that another source has taken since', async () => {
    await add('a.tex');
    await vault.renameSource(SET, 'sources/a.tex', 'b');
    expect(vault.presentPath(SET, 'sources/a.tex')).toBe('sources/b.tex');
    await add('a.tex');
    expect(vault.presentPath(SET, 'sources/a.tex')).toBe('sources/a.tex');
    // Once another source has taken the former path, the link from it to `b.tex` is gone for good.
    // Deleting the newcomer doesn't revive it.
    await vault.deleteSource(SET, 'sources/a.tex');
    expect(vault.presentPath(SET, 'sources/a.tex')).toBe('sources/a.tex');
  });

  test('a new name is a step to undo, and cards that come back find their source whatever it is called', async () => {
    await add('a.pdf');
    const card = await cite('sources/a.pdf');
    const cited = () => vault.card(cardKey(card))?.source;
    await vault.edit('Delete', (overlay) => overlay.deleteCard(cardKey(card)));
    await vault.renameSource(SET, 'sources/a.pdf', 'b');
    await vault.moveSource(SET, 'sources/b.pdf', 'folder');
    // Moving within a set makes no step, so this takes back the name and leaves the file in its
    // folder. The next undo brings the card back, which was deleted while it cited
    // `sources/a.pdf`.
    await vault.undo();
    expect(listed()).toEqual(['sources/folder/a.pdf']);
    await vault.undo();
    expect(cited()).toBe('sources/folder/a.pdf');
    // Deletes the card and then gives the name `b` again. Skipping the rename afterwards leaves
    // the deletion as the next step to undo.
    for (let step = 0; step < 2; step++) await vault.redo();
    // Whoever doesn't want the name taken back can still have what was before.
    vault.skipStep();
    await vault.undo();
    expect([listed(), vault.card(cardKey(card))]).toMatchObject([
      ['sources/folder/b.pdf'],
      { ...card, source: 'sources/folder/b.pdf', parts: [{ source: 'sources/folder/b.pdf' }, {}] },
    ]);
  });

  test.each([
    ['another source has taken it', () => add('a.pdf')],
    ['others have removed the source', () => fs.remove(`${SET}/sources/b.pdf`).then(() => vault.load())],
  ])('a name that can not come back, since %s, bars no earlier step', async (_, disturb) => {
    await add('a.pdf');
    await cite('sources/a.pdf');
    await vault.renameSource(SET, 'sources/a.pdf', 'b');
    await disturb();
    // The undo fails, but its step leaves the stack all the same. If it stayed on top, each
    // further undo would fail on it and the `Excerpt` step below could not be reached.
    await expect(vault.undo()).rejects.toThrow(/[ab]\.pdf/);
    expect(vault.lastChange?.label).toBe('Excerpt');
  });

  test('what was written in a deleted source is undone there, and never in one that has its name now', async () => {
    await add('a.inkbook');
    await fs.writeText(`${SET}/sources/a.inkbook`, 'blank');
    await vault.recordSourceEdit(SET, 'sources/a.inkbook', rewriting('blank', 'stroke'));
    // Steps that wrote the source now point at its path in the trash. They stay on the stack,
    // unlike renames and moves of the source, which are set aside until it comes back.
    const trash = await vault.deleteSource(SET, 'sources/a.inkbook');
    await add('a.inkbook');
    await vault.undo();
    expect(files()).toEqual({ [trash]: 'blank', 'Reading/sources/a.inkbook': 'a.inkbook' });
    fs.files.delete(trash);
    // The folders go too, so that the trash looks emptied. The redo then finds no file, and its
    // step is dropped and not offered again.
    for (const folder of fs.dirs) if (folder.startsWith('.trash/')) fs.dirs.delete(folder);
    await expect(vault.redo()).rejects.toThrow('找不到原文');
    expect([Object.keys(files()), vault.canRedo]).toEqual([['Reading/sources/a.inkbook'], false]);
  });

  test('a source that had the name of a deleted one for a time leaves it its cards', async () => {
    await add('old.pdf');
    const card = await cite('sources/old.pdf');
    const trash = await vault.deleteSource(SET, 'sources/old.pdf');
    await add('new.pdf');
    const other = await cite('sources/new.pdf');
    // For a while both cards cite `sources/old.pdf`. The rename's step remembers the cards that
    // cited the deleted source by this name, so its undo changes just the card of `new.pdf`.
    await vault.renameSource(SET, 'sources/new.pdf', 'old');
    await vault.undo();
    await vault.restoreSource(SET, trash, 'sources/old.pdf');
    expect([card, other].map((made) => vault.card(cardKey(made))?.source)).toEqual([
      'sources/old.pdf',
      'sources/new.pdf',
    ]);
  });
});

test('a new source gets no name by which cards cite one that is gone, but the same file that comes again does', async () => {
  await add('a.md');
  await cite('sources/a.md');
  await vault.deleteSource(SET, 'sources/a.md');
  // The card still cites `sources/a.md` after the deletion, so another file under that name would
  // silently become its source.
  expect(vault.freeSourceName(SET, 'a.md')).toBe('a 2.md');
  expect((await add('a.md')).name).toBe('a.md');
});

test('what is drawn while cards are still being read is written at once, and can be undone', async () => {
  const cards = Promise.withResolvers<void>();
  const board = 'sources/a.inkbook';
  vault = new Vault(fs, true);
  const loaded = vault.load(() => cards.promise);
  // Awaited while `cards` is still pending: if the write waited for the load to end, the test
  // would stop here.
  await vault.recordSourceEdit(SET, board, rewriting(null, 'stroke'));
  expect(files()[`${SET}/${board}`]).toBe('stroke');
  cards.resolve();
  await loaded;
  await vault.undo();
  // Not undefined: `rewriting` reverts a null to an empty text, so the file stays.
  expect(files()[`${SET}/${board}`]).toBe('');
});

describe('moving', () => {
  test('takes along what is written over a source, and never replaces a file', async () => {
    await add('a.pdf');
    const notes = annotationPath('sources/a.pdf');
    await vault.recordSourceEdit(SET, notes, rewriting(null, 'ink'));
    // The vault isn't told of this file, so the move has to look at the disk before it goes into
    // the folder.
    await fs.writeBinary(`${SET}/sources/taken/a.pdf`, bytes('unknown'));
    await expect(vault.moveSource(SET, 'sources/a.pdf', 'taken')).rejects.toThrow('已经有叫「a.pdf」的原文了');

    await vault.createSet('Writing');
    // `A.pdf` and `a.pdf` count as one name, so the source arrives as `a 2.pdf`, and its notes
    // have to take the same number to stay with it.
    await vault.importSource('Writing', 'A.pdf', bytes('theirs'));
    const moved = await vault.moveSourceToSet(SET, 'sources/a.pdf', 'Writing');
    expect(files()).toEqual({
      'Reading/sources/taken/a.pdf': 'unknown',
      'Writing/sources/A.pdf': 'theirs',
      'Writing/sources/a 2.pdf': 'a.pdf',
      'Writing/sources/.a 2.pdf.ink': 'ink',
    });
    expect([moved.name, listed(), meta().sourceAdded]).toEqual(['a 2.pdf', [], {}]);

    // What was being written reaches it there, and so does the undo.
    await vault.recordSourceEdit(SET, notes, rewriting('ink', 'more ink'));
    expect(files()['Writing/sources/.a 2.pdf.ink']).toBe('more ink');
    await vault.undo();
    expect([files()['Writing/sources/.a 2.pdf.ink'], files()[`${SET}/${notes}`]]).toEqual(['ink', undefined]);
    // A source of the old set now has the very path that the moved one has in the new set.
    // `presentFile` leads across sets, while `presentPath` stays within one and must not take this
    // newcomer for the moved source.
    await add('a 2.pdf');
    expect([vault.presentFile(`${SET}/sources/a.pdf`), vault.presentPath(SET, 'sources/a.pdf')]).toEqual([
      'Writing/sources/a 2.pdf',
      'sources/a.pdf',
    ]);
  });

  test('to another set takes along the pictures that a source and what is written over it show', async () => {
    const store = (file: string) => vault.writeAsset(SET, file, bytes(file));
    // The pictures are shown in three ways: by a link relative to the `sources` folder, by one
    // with encoded characters such as `%20`, and from within the text of the notes, relative to
    // the set. One that is missed would not be found in `Writing`.
    const pictures = [await store('a.png'), await store('b.png'), 'assets/c é.png'] as const;
    await fs.writeBinary(`${SET}/${pictures[2]}`, bytes('c'));
    await vault.importSource(SET, 'a.md', bytes(`![](../${pictures[0]}) ![](../${encodeURI(pictures[2])})`));
    const notes = JSON.stringify({ texts: [{ id: 't', text: `![](${pictures[1]})` }] });
    await vault.recordSourceEdit(SET, annotationPath('sources/a.md'), rewriting(null, notes));
    await vault.createSet('Writing');
    await vault.moveSourceToSet(SET, 'sources/a.md', 'Writing');
    const arrived = await Promise.all(pictures.map((picture) => vault.readAsset('Writing', picture)));
    expect(arrived).toEqual([bytes('a.png'), bytes('b.png'), bytes('c')]);
  });

  test('what is being written follows a source that another window puts into another set', async () => {
    await add('a.tex');
    await vault.createSet('Writing');
    // The test moves no file here; this notice alone has to change both lists and lead the old
    // path to the new one.
    vault.sourceMoved(SET, 'sources/a.tex', 'sources/a 2.tex', 'Writing');
    expect([listed(), listed('Writing')]).toEqual([[], ['sources/a 2.tex']]);
    expect(vault.presentFile(`${SET}/sources/a.tex`)).toBe('Writing/sources/a 2.tex');
  });

  test('one of several notes that have had the same name since before comes back', async () => {
    for (const folder of ['2019', '2020']) await fs.writeText(`${SET}/sources/${folder}/index.md`, folder);
    await vault.load();
    const trash = await vault.deleteSource(SET, 'sources/2019/index.md');
    // `index.md` is still taken by the one in `2020`, but the two shared the name before the
    // deletion, so this is no reason to refuse. In the next test the namesake came afterwards.
    await vault.restoreSource(SET, trash, 'sources/2019/index.md');
    expect(new Set(listed())).toEqual(new Set(['sources/2019/index.md', 'sources/2020/index.md']));
  });

  test('deleted sources come back, unless their name was taken', async () => {
    await add('paper.pdf', 'folder');
    const trash = await vault.deleteSource(SET, 'sources/folder/paper.pdf');
    expect(trash).toMatch(/^\.trash\/Reading 原文 [\dTZ-]+\/folder\/paper\.pdf$/);
    await add('Paper.pdf');
    const refused = vault.restoreSource(SET, trash, 'sources/folder/paper.pdf');
    await expect(refused).rejects.toThrow('已经有叫「paper.pdf」的原文了，没有放回去');
    // A refusal leaves the file in the trash, so a second try can succeed once the name is free.
    expect(files()[trash]).toBe('folder');
    await vault.deleteSource(SET, 'sources/Paper.pdf');
    await vault.restoreSource(SET, trash, 'sources/folder/paper.pdf');
    expect(listed()).toEqual(['sources/folder/paper.pdf']);
    // Taking `/paper.pdf` off the path gives the folder in the trash, which must go once it is
    // empty.
    expect([files()['Reading/sources/folder/paper.pdf'], fs.dirs.has(trash.replace('/paper.pdf', ''))]).toEqual([
      'folder',
      false,
    ]);
  });
});

describe('folders', () => {
  // Runs after the outer `beforeEach`. `Z` holds no file, so it exists for the vault only because
  // the set file names it; `x` and `x/y` are found by what they hold.
  beforeEach(async () => {
    await add('a.pdf', 'x');
    await add('b.pdf', 'x/y');
    await vault.createSourceFolder(SET, 'Z');
  });

  test('move and get new names with all they hold', async () => {
    const card = await cite('sources/x/y/b.pdf');
    // The new name differs only in case from the folder's own, which must not count as taken.
    await vault.renameSourceFolder(SET, 'x', 'X');
    expect(await vault.moveSourceFolder(SET, 'X', 'Z')).toBe('Z/X');
    expect([listed(), vault.sets.get(SET)?.folders, meta().sourceFolders]).toEqual([
      ['sources/Z/X/a.pdf', 'sources/Z/X/y/b.pdf'],
      ['Z', 'Z/X', 'Z/X/y'],
      ['Z'],
    ]);
    expect(vault.card(cardKey(card))?.source).toBe('sources/Z/X/y/b.pdf');
  });

  // The refusals are functions because the table is built before `beforeEach` has made a vault.
  // The second one first makes `Z/Y`, so that `y` meets a folder whose name differs only in case.
  test.each<[message: string, refused: () => Promise<unknown>]>([
    ['不能放进它自己里面', () => vault.moveSourceFolder(SET, 'x', 'x/y')],
    [
      '那里已经有叫「y」的文件夹了',
      async () => vault.moveSourceFolder(SET, 'x/y', await vault.createSourceFolder(SET, 'Y', 'Z').then(() => 'Z')),
    ],
    ['这里已经有叫「z」的文件夹了', () => vault.createSourceFolder(SET, 'z')],
    ['这里已经有叫「z」的文件夹了', () => vault.renameSourceFolder(SET, 'x', 'z')],
    ['找不到这个文件夹', () => vault.renameSourceFolder(SET, 'none', 'z')],
  ])('%s', async (message, refused) => {
    await expect(refused()).rejects.toThrow(message);
  });

  test('dissolve, but keep what finds its name taken above', async () => {
    await fs.writeBinary(`${SET}/sources/a.pdf`, bytes('above'));
    await fs.writeBinary(`${SET}/sources/x/picture.png`, bytes('picture'));
    await vault.writeMeta(SET, { ...meta(), sourceFolders: ['x', 'x/y', 'Z'] });
    // `a.pdf` finds its name taken above and stays, so `x` stays too, though the set file no
    // longer names it. The picture is no source but goes up with the rest, and `x/y` becomes `y`.
    await vault.deleteSourceFolder(SET, 'x');
    expect(files()).toEqual({
      'Reading/sources/a.pdf': 'above',
      'Reading/sources/x/a.pdf': 'x',
      'Reading/sources/y/b.pdf': 'x/y',
      'Reading/sources/picture.png': 'picture',
    });
    expect([vault.sets.get(SET)?.folders, meta().sourceFolders]).toEqual([
      ['x', 'y', 'Z'],
      ['y', 'Z'],
    ]);

    // With the name free, the same call finishes the work: `a.pdf` goes up and the empty folder is
    // removed.
    fs.files.delete(`${SET}/sources/a.pdf`);
    await vault.deleteSourceFolder(SET, 'x');
    expect([listed(), fs.dirs.has(`${SET}/sources/x`)]).toEqual([['sources/a.pdf', 'sources/y/b.pdf'], false]);
  });
});

test('a scan finds sources eight folders deep, and the folders that only the set file names', async () => {
  const deep = ['1', '2', '3', '4', '5', '6', '7', '8'].join('/');
  for (const path of [
    `${deep}/in.pdf`,
    `${deep}/9/out.pdf`,
    '.hidden.pdf',
    '.git/a.md',
    'picture.png',
    '乙.md',
    '甲.md',
  ])
    await fs.writeBinary(`${SET}/sources/${path}`, bytes(''));
  // The folders are taken from the set data passed in here. The 8 nested ones and the 2 named ones
  // make 10, so neither the ninth level nor `.git` is counted. Numbers in names sort by value,
  // which puts 9 before 10.
  const found = await vault.scanSources(SET, { name: '', created: '', sourceFolders: ['Listed 10', 'Listed 9'] });
  expect(found.sources.map((source) => source.name)).toEqual(
    ['in.pdf', '甲.md', '乙.md'].sort(new Intl.Collator('zh').compare),
  );
  expect(found.folders.slice(-2)).toEqual(['Listed 9', 'Listed 10']);
  expect(found.folders).toHaveLength(10);
});

describe('a kill while a cited source moves', () => {
  test.each([
    ['a file, and undoing that,', () => vault.renameSource(SET, 'sources/in/a.pdf', 'b').then(() => vault.undo())],
    ['a folder', () => vault.renameSourceFolder(SET, 'in', 'out')],
  ])('at any step of renaming %s leaves cards, notes and its date with the source', async (_, rename) => {
    await add('a.pdf', 'in');
    await fs.writeText(annotationPath(`${SET}/sources/in/a.pdf`), 'ink');
    for (let count = 0; count < 3; count++) await cite('sources/in/a.pdf');
    const moments: MemoryFS[] = [];
    // Copies the disk just before each `writeText` and `rename`, which is the state that a kill at
    // that point would leave. The wrappers come after the setup, so only the steps of the rename
    // are caught.
    for (const name of ['writeText', 'rename'] as const) {
      const work = fs[name].bind(fs) as (...args: unknown[]) => Promise<never>;
      fs[name] = (...args: unknown[]) => {
        moments.push(Object.assign(new MemoryFS(), { files: new Map(fs.files), dirs: new Set(fs.dirs) }));
        return work(...args);
      };
    }
    await rename();
    for (const disk of [...moments, fs]) {
      const next = new Vault(disk, true);
      await next.load();
      // Whether the source has its old or its new name depends on the moment, and either will do.
      // What counts is that cards, date and notes agree on it after a load, and that no file with
      // `moving` in its name is left.
      const path = next.sets.get(SET)?.sources[0]?.path as string;
      expect(next.allCards().flatMap((card) => card.source ?? [])).toEqual([path, path, path]);
      expect(Object.keys(next.sets.get(SET)?.meta.sourceAdded ?? {})).toEqual([path.split('/').at(-1)]);
      expect([...disk.files.keys()].filter((file) => /\.ink$|moving/.test(file))).toEqual([
        annotationPath(`${SET}/${path}`),
      ]);
    }
  });
});

test('what an agent has brought is known after a rename, a move, the trash and a restart, until the user adopts it', async () => {
  await vault.createSet('Other');
  await vault.importSource(SET, 'page.html', bytes('x'), undefined, true);
  await add('own.html');
  await vault.renameSource(SET, 'sources/page.html', 'web');
  await vault.moveSource(SET, 'sources/web.html', 'New');
  const trashed = await vault.deleteSource(SET, 'sources/New/web.html');
  await vault.restoreSource(SET, trashed, 'sources/New/web.html');
  const moved = await vault.moveSourceToSet(SET, 'sources/New/web.html', 'Other');
  const restarted = new Vault(fs, true);
  await restarted.load();
  // The paths come from the first vault and the answers from the restarted one, so the mark must
  // have been saved. `own.html` stays unmarked in `Reading`, and the moved page takes its mark
  // along to `Other`.
  const agents = () => [SET, 'Other'].map((set) => listed(set)!.map((path) => restarted.isFromAgent(set, path)));
  expect([agents(), meta().agentSources]).toEqual([[[false], [true]], {}]);
  await restarted.adoptFromAgent('Other', moved.path);
  expect(agents()).toEqual([[false], [false]]);
});

test('notes stay with a source that stays when its folder is dissolved', async () => {
  await add('a.pdf');
  await fs.writeBinary(`${SET}/sources/in/a.pdf`, bytes('inner'));
  await fs.writeText(annotationPath(`${SET}/sources/in/a.pdf`), 'ink');
  await vault.reloadPaths([SET]);
  await vault.deleteSourceFolder(SET, 'in');
  // The inner `a.pdf` can't go up because its name is taken there. Had its notes gone up alone,
  // they would lie beside the other `a.pdf` and count as its own.
  expect(Object.keys(files())).toContain('Reading/sources/in/.a.pdf.ink');
});

test('a file that another window puts under the name in that moment is kept', async () => {
  const { writeBinary } = fs;
  // Once only: another file slips in after the name was chosen and before the bytes are written.
  // The further arguments are passed on so that the real write treats the taken path as it would
  // without the spy. The second try then goes straight to the disk as `same 2.pdf`.
  vi.spyOn(fs, 'writeBinary').mockImplementationOnce(async (path, ...args) => {
    await writeBinary.call(fs, path, bytes('theirs'));
    return writeBinary.call(fs, path, ...args);
  });
  const { path } = await vault.importSource(SET, 'same.pdf', bytes('mine'));
  expect([path, files()]).toMatchObject([
    'sources/same 2.pdf',
    { 'Reading/sources/same.pdf': 'theirs', 'Reading/sources/same 2.pdf': 'mine' },
  ]);
});

test('notes go along with a source that another window has put into a folder which is dissolved', async () => {
  await add('a.pdf');
  await vault.createSourceFolder(SET, 'in');
  await fs.writeBinary(`${SET}/sources/in/new.pdf`, bytes('new'));
  await fs.writeText(annotationPath(`${SET}/sources/in/new.pdf`), 'ink');
  // No reload tells the vault of `new.pdf`, so its notes go along only if the folder is read from
  // the disk at this point.
  await vault.deleteSourceFolder(SET, 'in');
  expect(files()).toMatchObject({ 'Reading/sources/new.pdf': 'new', 'Reading/sources/.new.pdf.ink': 'ink' });
});

// The names stand for a folder outside the set, a folder within it and a picture of another set.
// None of them may be removed as the old cover when a new one is set.
test.each(['../Victim', 'cards', '../Victim/cover.png'])('a set file that names %s leads nowhere', async (cover) => {
  await fs.writeBinary('Victim/cover.png', bytes('theirs'));
  await fs.writeText(`${SET}/.set.json`, JSON.stringify({ cover, sourceFolders: ['../../Victim', '', 'own'] }));
  await vault.reloadPaths([SET]);
  // Set up after the reload, so that only what `setCover` does is counted.
  const remove = vi.spyOn(fs, 'remove');
  await vault.setCover(SET, bytes('new'));
  expect(remove).not.toHaveBeenCalled();
  expect(vault.sets.get(SET)?.folders).toEqual(['own']);
});

test('a card whose picture or source lies in another set is not merged', async () => {
  await vault.createSet('Other');
  const map = vault.mapsOf('Other')[0]!;
  // A card cites its source by a path within its own set. Merged into a card of `Other`,
  // `sources/a.pdf` would mean a file there, so the edit has to fail as a whole.
  const card = cardKey(await cite('sources/a.pdf'));
  const merge = vault.edit('Merge', (overlay) =>
    mergeIntoParent(overlay, mapKey(map), addChildNode(overlay, mapKey(map), map.root.node, card)),
  );
  await expect(merge).rejects.toThrow('另一个集合');
});
