/*
 * Checks what readChatHeads gives for chat files of several layouts and lengths, each written to a
 * folder as a.json. Each case also asks for a missing file first, so the order of the answers and
 * the null for an unreadable file are checked too.
 */
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { folderWith } from '../../../tests/harness/folder.ts';
import { readChatHeads } from './heads.ts';

/**
 * As JSON the quotes within the title are escaped, so the title must not be taken for the place
 * where the messages begin.
 */
const fields = { id: 'a', title: 'A "title" with ,"messages":[ in it', project: '/code/shop', pinned: true };
const opening = '汉字 "quoted"\n\u0001\\ '.repeat(40);
const messages = [{ role: 'user', text: opening }];
const transcript = ['x'.repeat(100_000)];
const head = { ...fields, opening: opening.slice(0, 120) };
const ours = JSON.stringify({ ...fields, messages, transcript });

it.each([
  ['a short file', JSON.stringify({ ...fields, messages }), head],
  ['a long one by its beginning alone', ours.slice(0, 70_000), head],
  [
    'one with many changed files',
    JSON.stringify({ ...fields, changed: Array(300).fill('a/b.ts'.repeat(9)), messages, transcript }),
    head,
  ],
  ['one with its fields after the messages', JSON.stringify({ messages, transcript, ...fields }), head],
  [
    'one with other messages inside a field',
    JSON.stringify({ goal: { project: '', messages: [] }, messages, transcript, ...fields }),
    head,
  ],
  [
    'one that was rewound to its start',
    JSON.stringify({ ...fields, messages: [], transcript }),
    { ...fields, opening: '' },
  ],
  ['one that is cut off', ours.slice(0, 300), 'damaged'],
  ['one that is no conversation', 'null', 'damaged'],
])('reads %s', async (_, text, expected) => {
  const folder = folderWith({ 'a.json': text });
  expect(await readChatHeads([join(folder, 'missing.json'), join(folder, 'a.json')])).toEqual([null, expected]);
});
