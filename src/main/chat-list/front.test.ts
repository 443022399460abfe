/*
 * Checks the readers that take only part of a chat file: its transcript, its front up to the end
 * of the messages, or its last messages. The chats hold text that resembles the borders the
 * readers look for, and sizes that make them read in several pieces.
 */
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { folderWith } from '../../../tests/harness/folder.ts';
import { readChatEnd } from './end.ts';
import { readChatTranscript, readFront } from './front.ts';

const transcript = [{ role: 'user', content: '种玫瑰' }];
/**
 * Written as JSON, this contains `[],"transcript":[` inside a message, just as where a list of
 * messages ends and the real transcript begins.
 */
const lookalike = { args: { lines: [], transcript: ['of a film'] } };

it.each<[string, object, object[]?]>([
  ['after the messages', { messages: [], transcript }],
  ['before further fields', { messages: [], transcript, changed: ['a.ts'] }],
  ['before the messages', { transcript, messages: [] }],
  ['after a message that seems to begin one', { messages: [lookalike], transcript }],
  ['before such a message', { transcript, messages: [lookalike] }],
  ['nowhere', { messages: [lookalike] }, []],
])('reads a transcript that stands %s', async (_, chat, expected = transcript) => {
  const folder = folderWith({ 'a.json': JSON.stringify(chat) });
  expect(await readChatTranscript(join(folder, 'a.json'))).toEqual(expected);
});

// The first case removes 20 characters, so the second entry breaks off after `{"`. The last one
// takes away the comma between the entries. Each must raise an error, as an empty result would
// pass for a chat without history.
it.each([
  ['cut short', /.{20}$/, ''],
  ['damaged before the first entry', '"transcript":[', '"transcript":[?'],
  ['damaged between two', /\},(?=[^,]*$)/, '}'],
])('takes no history from a file that is %s', async (_, found, damage) => {
  const text = JSON.stringify({ messages: [], transcript: [...transcript, { role: 'assistant' }] });
  const file = join(folderWith({ 'a.json': text.replace(found, damage) }), 'a.json');
  await expect(readChatTranscript(file)).rejects.toThrow(SyntaxError);
});

it('reads a large file only as far as its messages go, wherever they end', async () => {
  const read = async (length: number, last: object, first: object = { text: '种"],"' }) => {
    const messages = [first, { text: 'x'.repeat(length) }, { text: 'last' }];
    const file = join(folderWith({ 'a.json': JSON.stringify({ id: 'a', messages, transcript, ...last }) }), 'a.json');
    const front = await readFront(file);
    if (!front) return null;
    expect(JSON.parse(front.fields)).toEqual({ id: 'a', messages: [] });
    // Places are offsets in bytes, not characters, with the end exclusive; `种` alone takes three
    // bytes.
    expect(front.places.map(([start, end]) => JSON.parse(String(front.json.subarray(start, end))))).toEqual(messages);
    return front.places.length;
  };
  // The mark between the two lies across the border of two reads.
  for (const length of [2 ** 20 - 70, 2 ** 21]) expect(await read(length, {})).toBe(3);
  // A small file gives null, and so does a large one with a further field after its transcript.
  expect([await read(9, {}), await read(2 ** 20, { changed: 'a.ts' })]).toEqual([null, null]);
  // Here the lookalike stands in the first message, so the front would end inside it, and that
  // must fail rather than return part of the messages.
  await expect(read(2 ** 20, {}, { args: { lines: [], transcript: [1] } })).rejects.toThrow(SyntaxError);
});

it('reads of a very large file the last messages alone', async () => {
  // This message alone reaches the 4 MiB from which `readChatEnd` does its work, and its beginning
  // lies before the last piece read, so it can't be among the results.
  const before = { role: 'user', text: 'x'.repeat(2 ** 22) };
  const last = [
    { role: 'user', text: '种"],"' },
    { role: 'assistant', tools: [{ args: [{}, { role: 'a' }] }] },
  ];
  const read = async (messages: object[], history: object[] = transcript) => {
    const file = join(folderWith({ 'a.json': JSON.stringify({ id: 'a', messages, transcript: history }) }), 'a.json');
    const end = await readChatEnd(file);
    return end && [JSON.parse(end.fields), JSON.parse(`[${end.messages.join()}]`)];
  };
  expect(await read([before, ...last])).toEqual([{ id: 'a', messages: [] }, last]);
  // The lookalike cuts the last message short, so no candidate parses and the result is null.
  expect(await read([before, { ...last[0], args: { lines: [], transcript: [1] } }])).toBeNull();
  // The history makes this file large, but its messages end early, so there is nothing to gain
  // from reading only their end.
  expect(await read(last, [before])).toBeNull();
});
