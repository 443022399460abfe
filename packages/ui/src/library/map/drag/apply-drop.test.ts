/*
 * Checks against a vault in memory that merging a card by a drop first saves the text typed in it.
 * Two other unsaved entries are registered beside it, one that never comes to an end and one whose
 * save fails, and neither may hold up the merge.
 */
import { cardKey, mapKey } from '@lumivane/core/formats';
import { addChildNode, createCard, MemoryFS, Vault } from '@lumivane/core/library';
import { expect, it } from 'vitest';
import { noteUnsaved, useAppStore } from '../../../frame/app/index.ts';
import { applyDrop } from './apply-drop.ts';
import type { DragRecord } from './drop-target.ts';

it('merges a card with what was typed in it just before, also beside a streaming answer and words of a lost card', async () => {
  const vault = new Vault(new MemoryFS(), false);
  await vault.createSet('Book');
  const { root, ...map } = vault.allMaps()[0]!;
  const key = mapKey(map);
  const { card, node } = await vault.edit('', (overlay) => {
    const card = cardKey(createCard(overlay, { set: 'Book', kind: 'topic', note: 'Foxes' }));
    return { card, node: addChildNode(overlay, key, root.node, card) };
  });
  useAppStore.setState({ vault });
  const save = () => vault.edit('', (overlay) => overlay.putCard({ ...overlay.card(card)!, note: 'Foxes run' }));
  noteUnsaved('note', { save, text: () => 'Foxes run' });
  // Each save registers the entry anew when it is done, so waiting until nothing is unsaved would
  // never end.
  const goOn = (): void =>
    noteUnsaved('chat', {
      save: () => new Promise((done) => setTimeout(done)).then(goOn),
      text: () => '',
      growing: true,
    });
  goOn();
  const lose = () => Promise.reject(new Error('gone'));
  noteUnsaved('lost', { save: lose, text: () => 'lost', isHomeless: () => true });
  const drag = { node, group: [node] } as unknown as DragRecord;
  await applyDrop(key, { mode: 'merge', target: root.node }, drag, { x: 0, y: 0 });
  // One card is left, and it bears the typed words instead of the stored "Foxes".
  expect(vault.allCards().map(({ note }) => note)).toEqual(['Foxes run']);
});
