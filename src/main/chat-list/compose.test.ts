/*
 * Checks that `composeChatFile` joins new fields and messages with what a stored chat file already
 * holds. `stored` writes a chat and takes its version, which the calls hand back as `kept`.
 */
import { statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { folderWith } from '../../../tests/harness/folder.ts';
import { versionOf } from '../regular-files/index.ts';
import { composeChatFile } from './compose.ts';

/**
 * Quotes, brackets and backslashes within strings, and a nested `messages`, would mislead a search
 * that doesn't follow the JSON's structure.
 */
const message = (text: string) => ({ role: 'user', text, tools: [{ args: { messages: ['"]}\\', {}] } }] });
const said = [message('"],"messages":[{'), message('种\\"玫瑰\\'), message('x'.repeat(2 ** 20)), message('last')];
const transcript = [{ role: 'user', content: '"messages":[' }];
/**
 * `goal.messages` isn't the chat's own list and must not be taken for it. Neither field may reach
 * the result, whose fields come from `fields` alone.
 */
const others = { goal: { messages: [{ role: 'none' }] }, changed: ['a', 'b'] };
const textOf = (pieces: Uint8Array[] | null) => pieces && String(Buffer.concat(pieces));
const json = (value: unknown) => Buffer.from(JSON.stringify(value));

function stored(chat: object) {
  const file = join(folderWith({ 'a.json': JSON.stringify(chat) }), 'a.json');
  return { file, version: versionOf(statSync(file, { bigint: true })) };
}

it.each([
  ['before the history', { ...others, messages: said, transcript }],
  ['at the end', { transcript, ...others, messages: said }],
])('goes on from any message of a list that stands %s', async (_, chat) => {
  const { file, version } = stored(chat);
  // Each count is tried with and without new messages, since the comma after the kept ones may
  // stand only where something follows.
  for (const count of [1, 2, 3, 4])
    for (const added of [[], [message('new'), message('newer')]]) {
      const kept = { count, version };
      const chat = { fields: '{"id":"a"}', kept, messages: json(added) };
      const text = textOf(await composeChatFile(file, chat, [json(transcript)]))!;
      expect(text).toMatch(/^[^\n]+\n$/);
      expect(JSON.parse(text)).toEqual({ id: 'a', messages: [...said.slice(0, count), ...added], transcript });
    }
});

it('goes on from no other file than the one it was made for', async () => {
  const { file, version } = stored({ messages: said });
  const compose = (count: number) =>
    composeChatFile(file, { fields: '{"id":"a"}', kept: { count, version }, messages: json([]) }, null);
  // The file holds four messages, so four can be kept, while five give null rather than a shorter
  // chat.
  expect([await compose(4).then(Boolean), await compose(5)]).toEqual([true, null]);
  // Reversed, the same messages take up just as many bytes, so the file's size alone wouldn't show
  // the change.
  writeFileSync(file, JSON.stringify({ messages: said.toReversed() }));
  expect(await compose(4)).toBeNull();
});

it('leaves the history in the file where there is no other', async () => {
  const compose = async (file: string, history?: null) =>
    JSON.parse(textOf(await composeChatFile(file, { fields: '{"id":"a"}', messages: json(said) }, history))!);
  const { file } = stored({ messages: [], transcript });
  // An omitted history keeps the stored one, null drops it, and a missing file simply has none.
  expect(await compose(file)).toEqual({ id: 'a', messages: said, transcript });
  expect(await compose(file, null)).toEqual({ id: 'a', messages: said });
  expect(await compose(`${file}.missing`)).toEqual({ id: 'a', messages: said });
});
