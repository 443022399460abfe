/*
 * Runs the card search on an in-memory vault placed in the app store, which is where the tools
 * look for their library. One test takes the answers to a dozen queries before any pairs are
 * learned and expects the same answers afterwards, so the filter may spare reading but lose no
 * card. The other searches by tag after the texts were let go.
 */
import { createCard, MemoryFS, Vault } from '@lumivane/core/library';
import { expect, it } from 'vitest';
import { useAppStore } from '../../frame/app/index.ts';
import { learnPairs, mayHold } from './card-pairs.ts';
import { runLibraryTool } from './index.ts';

it('finds the same cards once it knows their letters, and what was written since', async () => {
  const vault = new Vault(new MemoryFS(), false);
  const { id: set } = await vault.createSet('Words');
  useAppStore.setState({ vault });
  const notes = [
    'Été à Paris',
    'Яблоко',
    '多年的笔记\n在一个文件夹里',
    'Ｆｕｌｌ',
    'ΑΒΓ σοφός',
    '𐐨x',
    'plain',
    'x',
    'Cafe\u0301 \u1112\u1161\u11ab\u1100\u1173\u11af か\u3099く',
  ];
  await vault.edit('', (overlay) => {
    for (const [at, note] of notes.entries())
      createCard(overlay, { id: `c${at}`, set, kind: 'topic', title: `Owl ${at}`, note, tags: ['night'] });
  });
  const queries = [
    'ÉTÉ',
    'ЯБЛОКО',
    '笔记',
    '年',
    'ｆＵ',
    'αβγ ΣΟΦΌς',
    '𐐨X',
    'night PLAIN 6',
    'CAFÉ',
    '한글',
    'がく',
    'light',
  ];
  const ask = () => Promise.all(queries.map((query) => runLibraryTool('app_find_cards', { query })));
  const found = await ask();
  expect(found.map(({ text }) => text?.match(/card:\w+/g)?.length ?? 0)).toEqual([...Array(11).fill(1), 0]);

  await learnPairs(vault.cards.values());
  // Of the nine cards only c6 passes. Before learning all nine would, since a card without known
  // pairs is never ruled out.
  expect([...vault.cards.values()].filter(mayHold(['plain']))).toHaveLength(1);
  expect(await ask()).toEqual(found);
  // The pairs are kept by card object, so this new object has none yet and gets past the filter.
  // With the old pairs of 'x', c7 would be missed.
  await vault.edit('', (overlay) => overlay.putCard({ ...overlay.card(`${set}/c7`)!, note: 'Light' }));
  expect((await ask()).at(-1)?.text).toContain('card:c7');
});

it('lists the cards of a tag in the whole library without reading the texts that it has let go', async () => {
  const vault = new Vault(new MemoryFS(), false);
  await vault.load();
  const { id: set } = await vault.createSet('Owls');
  useAppStore.setState({ vault });
  for (const id of ['a', 'b'])
    await vault.edit('', (overlay) => void createCard(overlay, { id, set, kind: 'topic', note: id, tags: ['night'] }));
  await vault.letGo(() => new Set(), { texts: -1, rest: -1, history: false });
  const { text } = await runLibraryTool('app_find_cards', { tag: '#Night' });
  // The cards have no title, so each is listed by its note. The set must still be unread after the
  // answer.
  expect([text?.match(/card:[ab] [ab] #night/g)?.length, vault.isRead(set)]).toEqual([2, false]);
  expect((await runLibraryTool('app_find_cards', { query: 'b', tag: 'night' })).text).toContain('card:b');
});
