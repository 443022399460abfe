/*
 * Runs saveChatFile and isOwnFile against a real file, in one sequence whose steps build on each
 * other. The first two saves make the file one of the application's own, and the direct write
 * after them takes that away.
 */
import { statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { folderWith } from '../../../tests/harness/folder.ts';
import { versionOf } from '../regular-files/index.ts';
import { isOwnFile, saveChatFile } from './save.ts';

const question = (cp: string) => ({ role: 'user', text: cp, tools: [], cp });

it('joins what pages save that knew the same file, and leaves one that something else has written', async () => {
  const file = join(folderWith({ 'a.json': '{"id":"a","updated":"1","messages":[]}' }), 'a.json');
  // Stands in for the real writer: null from compose leaves the file alone, otherwise the new
  // version is returned.
  const write: Parameters<typeof saveChatFile>[0] = async (compose) => {
    const pieces = await compose(file);
    if (pieces) writeFileSync(file, Buffer.concat(pieces));
    return pieces && versionOf(statSync(file, { bigint: true }));
  };
  const save = (updated: string, ...questions: string[]) => {
    const messages = Buffer.from(JSON.stringify(questions.map(question)));
    // Each save claims to know only the state updated at '1', so the second finds '2' on disk and
    // has to join.
    const base = { updated: '1', known: [], running: false };
    return saveChatFile(write, { fields: JSON.stringify({ id: 'a', updated }), messages, base }, async () => undefined);
  };
  expect(await save('2', 'x')).toEqual(expect.any(String));
  expect(await save('3', 'y')).toMatchObject({ messages: [question('x'), question('y')] });
  expect(await isOwnFile(file)).toBe(true);
  writeFileSync(file, JSON.stringify({ id: 'a', updated: '4', messages: [question('from outside')] }));
  expect(await isOwnFile(file)).toBe(false);
  expect(await save('5', 'z')).toBeNull();
});
