/*
 * Checks how bot rows and group chats are divided among pins, computers and hidden rows. The
 * helpers build the smallest rows and groups that the layout reads, then flatten each block to
 * plain strings, so that one comparison covers membership and order together.
 */
import type { BotChat, BotListEntry } from '@lumivane/core/bots';
import { expect, it } from 'vitest';
import { botListLayout, botRowModel, type ComputerBlock } from './rows.ts';

const hosts = { desk: { id: 'desk', name: 'Desk' }, air: { id: 'air', name: 'Air' }, old: { id: 'old', name: 'Old' } };

/**
 * The cast lets a row carry just the fields that are read; without chats or pending cards, its
 * place rests on host and organize alone.
 */
const row = (id: string, host: keyof typeof hosts, organize = {}) =>
  botRowModel(
    { bot: { id, host: hosts[host] }, mine: true, state: {}, config: { organize } } as unknown as BotListEntry,
    [],
    [],
  );
const group = (id: string, host?: keyof typeof hosts) => ({ chat: { id } as BotChat, host: host && hosts[host] });
const ids = (rows: readonly { entry: BotListEntry }[]) => rows.map(({ entry }) => entry.bot.id).join();
const shown = ({ name, groups, sections, loose }: ComputerBlock) => [
  name,
  groups.map(({ id }) => id).join(),
  sections.map(([section, rows]) => `${section}: ${ids(rows)}`).join(),
  ids(loose),
];

it('keeps what each computer has together, this one first', () => {
  const rows = [
    row('a', 'old'),
    row('b', 'air', { section: 'Work' }),
    row('c', 'desk', { section: 'Work' }),
    row('d', 'desk'),
    row('e', 'air', { pinned: true }),
    row('f', 'old', { hidden: true }),
  ];
  // Air precedes Old by name although a row of Old is given first, and group i, which has no host,
  // lands in no block.
  const { pins, computers, hidden } = botListLayout(rows, [group('g', 'air'), group('h', 'desk'), group('i')], 'desk');
  expect([ids(pins), ids(hidden)]).toEqual(['e', 'f']);
  expect(computers.map(shown)).toEqual([
    ['Desk', 'h', 'Work: c', 'd'],
    ['Air', 'g', 'Work: b', ''],
    ['Old', '', '', 'a'],
  ]);
});

it('leaves nothing out where there is one computer', () => {
  const { computers } = botListLayout([row('a', 'desk')], [group('g'), group('h', 'desk')], 'desk');
  expect(computers.map(shown)).toEqual([['Desk', 'g,h', '', 'a']]);
});
