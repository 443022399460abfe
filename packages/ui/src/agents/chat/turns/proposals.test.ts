/*
 * Checks that a ticked edit reaches the library when the app store starts without a vault and init
 * has just opened one over files that another vault wrote.
 */
import { cardKey } from '@lumivane/core/formats';
import { createCard, MemoryFS, Vault } from '@lumivane/core/library';
import { expect, it, onTestFinished } from 'vitest';
import { useAppStore } from '../../../frame/app/index.ts';
import { patchSession, sessionOf } from '../state/index.ts';
import { applyAiChanges } from './proposals.ts';

it('applies what was proposed also on a phone that has yet to read its library', async () => {
  const before = useAppStore.getState();
  onTestFinished(() => useAppStore.setState(before, true));
  useAppStore.setState({ vault: null });
  const fs = new MemoryFS();
  const vault = new Vault(fs);
  const { id: set } = await vault.createSet('Birds');
  const card = await vault.edit('', (overlay) => createCard(overlay, { set, kind: 'topic', title: 'Owl' }));
  const change = { kind: 'edit' as const, before: card, after: { ...card, title: 'Barn owl' } };
  // The key starts with the set's id because write refuses a conversation whose collection the
  // vault does not have.
  const key = `${set}::chat`;
  patchSession(key, { ops: [{ id: 'a', entry: { kind: 'edit', text: '' }, selected: true, change }] });
  const viaRemote = { phoneNav: {} };
  await useAppStore.getState().init({ shell: 'mobile', fs, currentVault: async () => '/Library', viaRemote } as never);
  // The array is evaluated in order, so the list is read after applying; settle leaves ops
  // undefined when nothing remains.
  expect([await applyAiChanges(key), sessionOf(key).ops ?? []]).toEqual([1, []]);
  expect(useAppStore.getState().vault?.card(cardKey(card))?.title).toBe('Barn owl');
});
