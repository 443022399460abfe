// @vitest-environment node
import 'fake-indexeddb/auto';
import { createStore, keys, set } from 'idb-keyval';
import { expect, it } from 'vitest';
import { IdbFS } from './idb-fs.ts';

/**
 * A database of its own for each test, so that no entries carry over.
 */
let count = 0;
function library() {
  count += 1;
  const store = createStore(`test-${count}`, 'files');
  return { store, fs: new IdbFS(store) };
}

it('lists folders by what lies in them or marks them', async () => {
  const { fs, store } = library();
  await set('f:a/b.md', 'x', store);
  // Without its mark, the empty folder 'c' would have no key to be found by.
  await set('f:c/.dir', '', store);
  await set('f:d.md', 'x', store);
  expect(await fs.list('')).toEqual([
    { name: 'a', dir: true },
    { name: 'c', dir: true },
    { name: 'd.md', dir: false },
  ]);
  await fs.mkdir('x');
  expect([await fs.list('x'), await fs.list('a')]).toEqual([[], [{ name: 'b.md', dir: false }]]);
});

it('moves a folder with all below it and nothing beside it', async () => {
  const { fs, store } = library();
  // 'ab.md' begins like the folder 'a' but does not lie in it, so a comparison without the slash
  // would move it too.
  for (const path of ['a/b.md', 'a/c/d.md', 'ab.md']) await fs.writeText(path, path);
  await fs.rename('a', 'z');
  // Moving a folder onto itself must not delete it, as copying and then deleting under the same
  // key would.
  await fs.rename('z', 'z');
  expect((await keys(store)).sort()).toEqual(['f:ab.md', 'f:z/b.md', 'f:z/c/d.md']);
  // The text is still the path it was first written to, which shows that the contents moved along.
  expect(await fs.readText('z/c/d.md')).toBe('a/c/d.md');
});

it('keeps texts and bytes apart', async () => {
  const { fs } = library();
  await fs.writeBinary('p.png', new Uint8Array([1, 2]));
  await fs.writeText('t.md', 'text');
  expect([await fs.readText('p.png'), await fs.readBinary('p.png')]).toEqual([null, new Uint8Array([1, 2])]);
  expect([await fs.readBinary('t.md'), await fs.readText('none')]).toEqual([null, null]);
});
