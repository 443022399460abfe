import { join } from 'node:path';
import { expect, it } from 'vitest';
import { folderWith } from '../../../tests/harness/folder.ts';
import { readChatTranscript } from './front.ts';

const transcript = [{ role: 'user', content: '种玫瑰' }];
const lookalike = { args: { lines: [], transcript: ['of a film'] } };

it.each([
  ['after the messages', { messages: [], transcript }],
  ['before further fields', { messages: [], transcript, changed: ['a.ts'] }],
  ['before the messages', { transcript, messages: [] }],
  ['after a message that seems to begin one', { messages: [lookalike], transcript }],
  ['before such a message', { transcript, messages: [lookalike] }],
])('reads a transcript that stands %s', async (_, chat) => {
  const folder = folderWith({ 'a.json': JSON.stringify(chat) });
  expect(await readChatTranscript(join(folder, 'a.json'))).toEqual(transcript);
});
