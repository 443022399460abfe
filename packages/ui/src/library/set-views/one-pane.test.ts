/*
 * Tests keepOnePane on sets in a memory vault, with the window stubbed to a width of 400 and a
 * matchMedia that reports no changes.
 */
import { createCard, MemoryFS, Vault } from '@lumivane/core/library';
import { expect, it, onTestFinished, vi } from 'vitest';
import { useAppStore } from '../../frame/app/index.ts';
import { keepOnePane } from './one-pane.ts';

it('shows a narrow window the map of sets that have only cards, and the source of others', async () => {
  vi.stubGlobal('innerWidth', 400);
  vi.stubGlobal('matchMedia', () => new EventTarget());
  const vault = new Vault(new MemoryFS(), false);
  for (const name of ['cards', 'book', 'empty']) await vault.createSet(name);
  await vault.importSource('book', 'a.md', new Uint8Array([35]));
  await vault.edit('', (overlay) => createCard(overlay, { set: 'cards', kind: 'topic', title: 'One' }));
  useAppStore.setState({ vault, view: 'split' });
  onTestFinished(keepOnePane());
  const { openSet, patch } = useAppStore.getState();
  const shown = (set: string) => {
    openSet(set);
    return useAppStore.getState().view;
  };
  // Leaving 'cards' has to bring back 'read' both times, as the map there was not the reader's
  // choice.
  expect(['empty', 'cards', 'book', 'cards', 'empty'].map(shown)).toEqual(['read', 'map', 'read', 'map', 'read']);
  shown('book');
  patch({ view: 'map' });
  // Here the map was chosen on a set with a source, so it stays.
  expect(shown('empty')).toBe('map');
});
