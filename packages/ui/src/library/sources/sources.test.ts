/*
 * Tests the sources list against a real vault in memory: dragging, renaming folders, refusing
 * files, listing rows and deleting with undo. Before each test the vault is built anew with a.md,
 * b.md and c.md at the top and d.md in the folder 'in', and the app store is reset with the reader
 * on page 7 of a.md. The tests then act through the app's own functions and look at the list's
 * order, the store or the toast.
 */
import { createCard, MemoryFS, Vault } from '@lumivane/core/library';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { runUndo, useAppStore } from '../../frame/app/index.ts';
import { deleteSourceMessage, deleteSourceWithUndo, installSourceDeleteUndo, isDeletedHere } from './delete-source.ts';
import { useDropTarget } from './drag/drag-state.ts';
import { dropSource, orderAfterDrop } from './drag/drop-source.ts';
import { refuseUnreadable } from './import-readable.ts';
import { orderedSources, sidebarRows, sourceSort } from './list-order.ts';
import { renameFolder } from './sidebar-commands.ts';

/**
 * Taken before any test runs, so that beforeEach can start from the untouched state.
 */
const initial = useAppStore.getState();
const app = useAppStore.getState;
let vault: Vault;
let stop: () => void;

const set = () => vault.sets.get('s')!;
/**
 * Paths rather than names, so that a folder shows: 'sources/in/d.md' becomes 'in/d.md'.
 */
const names = () => orderedSources(set(), sourceSort.get()).map(({ path }) => path.replace('sources/', ''));
/**
 * Undo and redo are given 20 ms more after their promise before the list is looked at.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve, 20));

beforeEach(async () => {
  vault = new Vault(new MemoryFS(), false);
  await vault.createSet('s');
  for (const name of ['a.md', 'b.md', 'c.md']) await vault.importSource('s', name, new Uint8Array([35]));
  await vault.importSource('s', 'd.md', new Uint8Array([35]), 'in');
  await vault.setSourceOrder('s', ['a.md', 'b.md', 'c.md', 'd.md']);
  // The last argument replaces the whole state instead of merging, so nothing that an earlier test
  // set, such as a toast, is left.
  useAppStore.setState({ ...initial, vault, set: 's', screen: 'set', source: 'sources/a.md', page: 7 }, true);
  sourceSort.set('custom');
  // The returned function is called after each test, so that installations don't add up.
  stop = installSourceDeleteUndo();
});
afterEach(() => stop());

describe('dragging a source', () => {
  const path = 'sources/a.md';
  // Each order is what a drop of a.md makes of 'a b c d'. On free space it lands behind c, the
  // last source outside folders, but on a folder it lands behind d, even if the folder is empty.
  it.each([
    ['above a row', { over: 'sources/c.md', before: true, into: '' }, 'b a c d'],
    ['below a row', { over: 'sources/c.md', before: false, into: '' }, 'b c a d'],
    ['onto a folder', { over: null, before: false, into: 'in' }, 'b c d a'],
    ['onto an empty folder', { over: null, before: false, into: 'new' }, 'b c d a'],
    ['onto the free space of the list', { over: null, before: false, into: '' }, 'b c a d'],
  ])('%s puts it there', (_, target, order) => {
    const list = orderedSources(set(), 'custom');
    // The letters stand for files: 'b a c d' is compared as 'b.md a.md c.md d.md'.
    expect(orderAfterDrop(list, { path, ...target }).join(' ')).toBe(order.replace(/\w/g, '$&.md'));
  });

  it('moves it into the folder of the row, and the reader stays on it', async () => {
    // dropSource takes no arguments and reads the drop from this store, so the target has to be
    // set first.
    useDropTarget.setState({ target: { path, over: 'sources/in/d.md', before: true, into: 'in' } });
    await dropSource();
    expect(names()).toEqual(['b.md', 'c.md', 'in/a.md', 'in/d.md']);
    // The page must survive too: following the source changes its path, not the place in it.
    expect(app()).toMatchObject({ source: 'sources/in/a.md', page: 7 });
  });
});

it('keeps the reader on its source, whatever folder with a file of that name gets another name', async () => {
  await vault.createSourceFolder('s', 'out');
  // Both folders get a file of the same name, so following by name alone would take the reader to
  // the wrong one. The files are written past the vault, which has to load again to know them.
  for (const folder of ['in', 'out']) await vault.fs.writeText(`s/sources/${folder}/index.md`, '#');
  await vault.load();
  app().patch({ source: 'sources/in/index.md' });
  // The reader is in the other folder here, so its path must stay as it is.
  await renameFolder('s', 'out', 'old');
  expect(app().source).toBe('sources/in/index.md');
  await renameFolder('s', 'in', 'new');
  expect(app().source).toBe('sources/new/index.md');
});

it('names only the first of many files that are refused together', () => {
  refuseUnreadable(['a', 'b', 'c', 'd', 'e'].map((name) => ({ name: `${name}.png` })));
  // The first line of the toast has the names, the next one says what can be done. Of five names
  // three are shown, then an ellipsis.
  const [refusal] = app().toast!.text.split('\n');
  expect(refusal).toMatch(/a\.png.*b\.png.*c\.png.*…$/);
});

it('lists folders before what lies beside them, and nothing of closed ones', () => {
  // Writes a row as depth, then folder and count or the source's name, so '1 in/deep 0' is an
  // empty folder one level down.
  const shown = (closed: string[]) =>
    sidebarRows(orderedSources(set(), 'custom'), ['in', 'in/deep'], new Set(closed)).map((row) =>
      row.kind === 'folder' ? `${row.depth} ${row.folder} ${row.count}` : `${row.depth} ${row.source.name}`,
    );
  expect(shown([])).toEqual(['0 in 1', '1 in/deep 0', '1 d.md', '0 a.md', '0 b.md', '0 c.md']);
  // The closed folder keeps its own row and its count of 1, while in/deep and d.md vanish.
  expect(shown(['in'])).toEqual(['0 in 1', '0 a.md', '0 b.md', '0 c.md']);
});

describe('deleting a source', () => {
  it('is undone and redone, until the library itself has moved on', async () => {
    await deleteSourceWithUndo('s', 'sources/b.md', 'b');
    expect(isDeletedHere('s/sources/b.md')).toBe(true);
    await runUndo(false);
    await settled();
    expect(names()).toContain('b.md');
    expect(isDeletedHere('s/sources/b.md')).toBe(false);
    await runUndo(true);
    await settled();
    expect(names()).not.toContain('b.md');

    // This edit is newer than the deletion, so the next undo has to take back the card and leave
    // b.md deleted. Only the undo after that brings b.md back.
    await vault.edit('card', (overlay) => createCard(overlay, { set: 's', kind: 'topic', title: 'x' }));
    await runUndo(false);
    await settled();
    expect([names().includes('b.md'), vault.allCards().some(({ title }) => title === 'x')]).toEqual([false, false]);
    await runUndo(false);
    await settled();
    expect(names()).toContain('b.md');
  });

  it('tells how many cards were made from it', async () => {
    const source = { set: 's', path: 'sources/a.md' };
    // With no cards made from the source, the sentence about them is left out and the text runs
    // straight on.
    expect(deleteSourceMessage(source)).toMatch(/文件夹）。删完/);
    await vault.edit('', (overlay) => {
      createCard(overlay, { set: 's', kind: 'excerpt', source: source.path });
      // This card has no source of its own, only a part that names one, and it counts as well,
      // which makes 2.
      createCard(overlay, { set: 's', kind: 'topic', parts: [{ excerpt: 'x', source: source.path }] });
    });
    expect(deleteSourceMessage(source)).toContain('从它摘出来的 2 张卡片都会保留');
  });
});
