/*
 * Checks which changes an agent may make to a card that others have edited. Writes straight to the
 * vault play the others, and tool calls play the agents, first without a name, then as two named
 * conversations, and last through runForChat with sessions in the chat store. Reads and an agent's
 * own writes add to what it knows, so the order of the steps matters throughout.
 */
import { cardKey } from '@lumivane/core/formats';
import { createCard, MemoryFS, Vault } from '@lumivane/core/library';
import { expect, it } from 'vitest';
import { useAppStore } from '../../frame/app/index.ts';
import { sessionOf, useChatStore } from '../chat/index.ts';
import type { PageToolCall } from '../page-tools/index.ts';
import { runLibraryTool } from './index.ts';
import { runForChat } from './run.ts';

it('lets an agent replace no note that has changed since it read it', async () => {
  const vault = new Vault(new MemoryFS(), false);
  const { id: set } = await vault.createSet('Birds');
  useAppStore.setState({ vault });
  const write = (note: string) =>
    vault.edit('', (overlay) => {
      const card = createCard(overlay, { id: 'owl', set, kind: 'topic', title: 'Owl', note });
      return cardKey(card);
    });
  const card = await write('Hunts');
  const read = () => runLibraryTool('app_read_cards', { cards: [card] });
  const replace = (note: string) => runLibraryTool('app_update_card', { card, note });

  await read();
  await write('Hunts by ear');
  await expect(replace('Hunts at night')).rejects.toThrow('app_read_cards');
  expect(vault.card(card)?.note).toBe('Hunts by ear');
  await read();
  await replace('Hunts at night, by ear');
  // Needs no new read, because the agent's own write before it counts as known.
  await replace('Hunts by ear');
  expect(vault.card(card)?.note).toBe('Hunts by ear');

  // Only the field to be replaced is compared, so a new color doesn't stop the two notes that
  // follow. Those writes don't make the color known either, and replacing it is still refused.
  await vault.edit('', (overlay) => overlay.putCard({ ...overlay.card(card)!, color: 'red' }));
  await replace('Hunts at dusk');
  await replace('Hunts at dawn');
  expect(vault.card(card)?.note).toBe('Hunts at dawn');
  await expect(runLibraryTool('app_update_card', { card, color: 'blue' })).rejects.toThrow('color');

  const merge = (...excerpts: string[]) => {
    const parts = excerpts.map((excerpt) => ({ excerpt }));
    return vault.edit('', (overlay) => overlay.putCard({ ...overlay.card(card)!, parts }));
  };
  await merge('Ears', 'Eyes');
  await read();
  await merge('Eyes');
  // Parts are named by number, and the agent read two where one is left. Their excerpts are
  // compared as one list, so losing 'Ears' makes the whole field news.
  const rewrite = { card, part_excerpts: [{ index: 1, excerpt: 'Uneven ears' }] };
  await expect(runLibraryTool('app_update_card', rewrite)).rejects.toThrow('parts');
  expect(vault.card(card)?.parts).toEqual([{ excerpt: 'Eyes' }]);

  // What another conversation has read is no news to that one only.
  await runLibraryTool('app_read_cards', { cards: [card] }, 'one');
  await write('Hunts by ear');
  await runLibraryTool('app_read_cards', { cards: [card] }, 'other');
  const blindly = { card, note: 'Hunts' };
  // 'one' is held to its own read of 'Hunts at dawn', even though 'other' has read the newer note
  // since.
  await expect(runLibraryTool('app_update_card', blindly, 'one')).rejects.toThrow('note');
  await runLibraryTool('app_update_card', blindly, 'other');

  // A conversation from before this window may have read it then.
  const key = `${set}::old`;
  useChatStore.setState({ sessions: { [key]: { ...sessionOf(key), created: '2020-01-01T00:00:00.000Z' } } });
  const ask = (name: string, args: object, by = key) => runForChat({ key: by, name, args } as PageToolCall);
  await expect(ask('app_update_card', blindly)).rejects.toThrow('note');
  // Appending replaces nothing, so it passes unread. It doesn't make the title known, as the next
  // call shows.
  await ask('app_update_card', { card, append_note: 'At night' });
  await expect(ask('app_update_card', { card, title: 'Barn owl' })).rejects.toThrow('title');
  await ask('app_read_cards', { cards: [card] });
  await ask('app_update_card', blindly);

  // So may a copy of one, and an outside shell.
  const copy = `${set}::copy`;
  const messages = [{ role: 'assistant' as const, text: '', tools: [], started: 1 }];
  useChatStore.setState(({ sessions }) => ({ sessions: { ...sessions, [copy]: { ...sessionOf(copy), messages } } }));
  // The last read and write left the note known to agents in general, and a caller held to that
  // would pass. These two must have read the card themselves.
  for (const by of [copy, `ext::kvr-${key}`]) await expect(ask('app_update_card', blindly, by)).rejects.toThrow('note');
});
