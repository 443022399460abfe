import { MemoryFS, Vault } from '@lumivane/core/library';
import { afterEach, expect, it } from 'vitest';
import { useAppStore } from '../../../frame/app/index.ts';
import '../register.ts';
import { loadSourceDoc } from './load-source.ts';

const encode = (text: string) => new TextEncoder().encode(text);
const textOf = async (path: string) => (await loadSourceDoc('s', path)).sections[0]?.el.textContent.trim();

afterEach(() => useAppStore.setState({ vault: null }));

it('converts a source once, and anew after it has changed here or elsewhere', async () => {
  const vault = new Vault(new MemoryFS());
  await vault.load();
  await vault.createSet('s');
  const { path } = await vault.importSource('s', 'a.txt', encode('one'));
  useAppStore.setState({ vault });
  const [first, same] = await Promise.all([loadSourceDoc('s', path), loadSourceDoc('s', path)]);
  expect(same).toBe(first);

  await vault.writeSource('s', 'a.txt', encode('two'));
  expect(await textOf(path)).toBe('two');

  await vault.fs.writeBinary(`s/${path}`, encode('three'));
  expect(await textOf(path)).toBe('two');
  window.dispatchEvent(new CustomEvent('kq:files-changed', { detail: [`s/${path}`] }));
  expect(await textOf(path)).toBe('three');

  await expect(loadSourceDoc('s', 'sources/b.txt')).rejects.toThrow('找不到原文：sources/b.txt');
  await vault.importSource('s', 'b.txt', encode('four'));
  expect(await textOf('sources/b.txt')).toBe('four');
});

it('finds the pictures that lie beside a note or in its set, however their names are stored', async () => {
  const vault = new Vault(new MemoryFS());
  await vault.load();
  await vault.createSet('s');
  const files = ['assets/own.png', 'sources/2014/Bilder/Füße & 1.PNG'.normalize('NFD'), 'sources/near.png'];
  for (const file of files) await vault.fs.writeBinary(`s/${file}`, encode('x'));
  const note = '![](../assets/own.png) ![](Bilder/F%C3%BC%C3%9Fe%20%26%201.png) ![](<../near.png>) ![](gone.png)';
  const { path } = await vault.importSource('s', 'a.md', encode(note), '2014');
  useAppStore.setState({ vault });
  const { el } = (await loadSourceDoc('s', path)).sections[0]!;
  expect(Array.from(el.querySelectorAll('img'), ({ dataset }) => dataset.rel)).toEqual([...files, 'gone.png']);
});

it('shows a note as it stands that is too much for the renderer', async () => {
  const vault = new Vault(new MemoryFS());
  await vault.load();
  await vault.createSet('s');
  const { path } = await vault.importSource('s', 'a.md', encode(`${'>'.repeat(30_000)} deep`));
  useAppStore.setState({ vault });
  expect(await textOf(path)).toMatch(/>{1000} deep$/);
});
