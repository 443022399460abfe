/*
 * Tests the naming and trashing of chat folders and the saving of uploads against real folders on
 * disk. Calls run at once to provoke name clashes, and only the move to the trash is mocked.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, join } from 'node:path';
import { moveToTrash } from '@lumivane/runtime';
import { expect, it, vi } from 'vitest';
import { makeQuickFolder, saveUpload, trashQuickFolder } from './index.ts';

vi.mock('@lumivane/runtime', async (original) => ({ ...(await original<object>()), moveToTrash: vi.fn() }));

const newFolder = () => mkdtempSync(join(homedir(), 'folder-'));

// Forbidden characters and line breaks shrink to single spaces, and a hint with nothing usable
// gets the default name. Each emoji takes two UTF-16 units, so the third case shows that the limit
// of 20 doesn't count units.
it.each([
  ['../a:b\n c', '03-07 .. a b c'],
  ['<>?...', '03-07 新聊天'],
  ['😀'.repeat(21), `03-07 ${'😀'.repeat(20)}`],
])('names the folders of two chats that begin with %j', async (hint, name) => {
  const root = join(newFolder(), 'files');
  // Months count from zero, so 2 is March.
  await Promise.all([1, 2].map(() => makeQuickFolder(root, hint, new Date(2026, 2, 7))));
  expect(readdirSync(root).sort()).toEqual([name, `${name} (2)`]);
});

it('deletes an empty chat folder, puts one with files in the trash, and touches no other', async () => {
  const root = newFolder();
  const [empty, used] = [await makeQuickFolder(root), await makeQuickFolder(root)];
  writeFileSync(join(empty, '.DS_Store'), '');
  writeFileSync(join(used, 'notes.md'), 'mine');
  mkdirSync(`${root}-old`);
  // The second pass over `empty` finds no folder and must return quietly.
  for (const folder of [empty, empty, used]) await trashQuickFolder(root, folder);
  // The sibling's path begins with the root's text but not with root plus separator; the third
  // spelling shows that `..` is resolved before that check.
  for (const other of [root, `${root}-old`, `${root}/../${basename(root)}-old`])
    await expect(trashQuickFolder(root, other)).rejects.toThrow('not a chat folder');
  expect([existsSync(empty), vi.mocked(moveToTrash).mock.calls]).toEqual([false, [[used]]]);
});

it('gives uploads that arrive together names of their own, inside the uploads folder', async () => {
  const root = newFolder();
  const names = ['a.png', 'a.png', '../../b.png', '..'];
  const paths = await Promise.all(names.map((name, i) => saveUpload(root, name, Uint8Array.of(i))));
  expect(paths.toSorted()).toEqual(['uploads/....b.png', 'uploads/a (1).png', 'uploads/a.png', 'uploads/file']);
  // Results keep the order of the calls, so each first byte proves that no upload overwrote
  // another.
  expect(paths.map((path) => readFileSync(join(root, path))[0])).toEqual([0, 1, 2, 3]);
  await expect(saveUpload(join(root, 'gone'), 'a', Uint8Array.of())).rejects.toThrow('项目文件夹不在了');
});
