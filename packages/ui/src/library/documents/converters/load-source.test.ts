/*
 * Runs sources through `loadSourceDoc` and `holdSourceDoc` on a vault in memory. The tests cover
 * when a conversion is shared or repeated, when a document is disposed of, where pictures are
 * found and what happens to a note that cannot be rendered. Each test puts its own vault into the
 * app's store, from which the loader takes it. The loader's map outlives a test, but the next
 * vault empties it.
 */
import { MemoryFS, Vault } from '@lumivane/core/library';
import { afterEach, expect, it, vi } from 'vitest';
import { useAppStore } from '../../../frame/app/index.ts';
import '../register.ts';
import { holdSourceDoc, loadSourceDoc } from './load-source.ts';
import { converters } from './registry.ts';

const encode = (text: string) => new TextEncoder().encode(text);
/**
 * The text is taken inside `read`, while the document is still held.
 */
const textOf = (path: string) => loadSourceDoc('s', path, ({ sections }) => sections[0]?.el.textContent.trim());

afterEach(() => useAppStore.setState({ vault: null }));

it('converts a source once, and anew after it has changed here or elsewhere', async () => {
  const vault = new Vault(new MemoryFS());
  await vault.load();
  await vault.createSet('s');
  const { path } = await vault.importSource('s', 'a.txt', encode('one'));
  useAppStore.setState({ vault });
  const load = () => loadSourceDoc('s', path, (doc) => doc);
  // The second call comes while the first still converts, and shares its pending promise.
  const [first, same] = await Promise.all([load(), load()]);
  expect([same, await load()]).toEqual([first, first]);

  // A write through the vault needs no event: the next load sees another version and drops the old
  // entry.
  await vault.writeSource('s', 'a.txt', encode('two'));
  expect(await textOf(path)).toBe('two');

  // Written past the vault, the file keeps its version, so the old text stays until an event names
  // its library path.
  await vault.fs.writeBinary(`s/${path}`, encode('three'));
  expect(await textOf(path)).toBe('two');
  window.dispatchEvent(new CustomEvent('kq:files-changed', { detail: [`s/${path}`] }));
  expect(await textOf(path)).toBe('three');

  // A conversion that fails is taken out of the map, so the same path can be loaded once the file
  // is there.
  await expect(textOf('sources/b.txt')).rejects.toThrow('找不到原文：sources/b.txt');
  await vault.importSource('s', 'b.txt', encode('four'));
  expect(await textOf('sources/b.txt')).toBe('four');
});

it('frees a document once nobody reads it, but keeps small ones for coming back', async () => {
  const vault = new Vault(new MemoryFS());
  await vault.load();
  await vault.createSet('s');
  useAppStore.setState({ vault });
  const freed: string[] = [];
  // Without sections, a document counts as ten times its file: 10 MB for small, 90 for large and
  // 35 for other, against 40 MB of room for idle ones.
  const doc = (name: string) => ({ sections: [], toc: [], dispose: () => void freed.push(name) });
  converters.set('epub', async () => ({ convert: (_, name) => doc(name) }));
  const add = (name: string, megabytes: number) => vault.importSource('s', name, new Uint8Array(megabytes * 1e6));
  const [small, large, other] = [await add('small.epub', 1), await add('large.epub', 9), await add('other.epub', 3.5)];

  // Both share one entry, which now has two holders.
  const [held, again] = [holdSourceDoc('s', large.path), holdSourceDoc('s', large.path)];
  await loadSourceDoc('s', small.path, () => {});
  await held.doc;
  held.letGo();
  // Letting go twice counts once, or the document would be freed under `again`.
  held.letGo();
  // What shows goes on showing while the file is replaced.
  await vault.writeSource('s', 'large.epub', new Uint8Array(9e6));
  await loadSourceDoc('s', large.path, () => expect(freed).toEqual([]));
  // The new version goes as soon as it is idle, since 90 MB exceed the room. The replaced one
  // still has its holder.
  await vi.waitFor(() => expect(freed).toEqual(['large.epub']));
  // The replaced entry is no longer in the map, so its last holder disposes of it directly.
  again.letGo();
  await vi.waitFor(() => expect(freed).toEqual(['large.epub', 'large.epub']));
  await loadSourceDoc('s', other.path, () => {});
  // The latest use is counted first: other takes 35 of 40 MB, and the 10 of small no longer fit.
  await vi.waitFor(() => expect(freed.slice(2)).toEqual(['small.epub']));
});

it('finds the pictures that lie beside a note or in its set, however their names are stored', async () => {
  const vault = new Vault(new MemoryFS());
  await vault.load();
  await vault.createSet('s');
  await vault.createSourceFolder('s', '2013');
  // Decomposed accents and a capital ending differ from the address below, so only the looser
  // comparison finds the file, and the picture gets the stored spelling.
  const stored = 'sources/2014/Bilder/Füße & 1.PNG'.normalize('NFD');
  const places: [written: string, place: string][] = [
    ['![](../assets/own.png)', 'assets/own.png'],
    ['![](Bilder/F%C3%BC%C3%9Fe%20%26%201.png)', stored],
    ['![](<../near.png>)', 'sources/near.png'],
    ['![](..\\near.png)', 'sources/near.png'],
    // Left behind where the note was before.
    ['![](Bilder/old.png)', 'sources/2013/Bilder/old.png'],
    // Came along from another set.
    ['![](../../far/moved.png)', 'sources/2014/far/moved.png'],
    ['![[own.png]]', 'assets/own.png'],
    ['![[NEAR.png|Near]]', 'sources/near.png'],
  ];
  for (const [, place] of places) await vault.fs.writeBinary(`s/${place}`, encode('x'));
  const text = [...places.map(([written]) => written), '![](gone.png)', '![[gone.png]]'].join(' ');
  const { path } = await vault.importSource('s', 'a.md', encode(text), '2014');
  useAppStore.setState({ vault });
  const el = await loadSourceDoc('s', path, ({ sections }) => sections[0]!.el);
  const found = Array.from(el.querySelectorAll('img'), ({ dataset }) => dataset.rel);
  // Pictures without a file keep the address they were written with.
  expect(found).toEqual([...places.map(([, place]) => place), 'gone.png', '[[gone.png]]']);
});

it('shows a note as it stands that is too much for the renderer', async () => {
  const vault = new Vault(new MemoryFS());
  await vault.load();
  await vault.createSet('s');
  const { path } = await vault.importSource('s', 'a.md', encode(`${'>'.repeat(30_000)} deep`));
  useAppStore.setState({ vault });
  // The quote marks survive only in the plain text that replaces the failed rendering.
  expect(await textOf(path)).toMatch(/>{1000} deep$/);
});
