/*
 * Switches between a library and its copy, in which one conversation has the same id but records
 * of its own. Both work on the same project folder, so what one side writes or rewinds shows in
 * the files of the other, but not in its turns. The copy takes over the records when they are
 * first asked for after `openCopy`.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { copiedLibrary } from '../../../../tests/harness/copied-library.ts';
import { folderWith } from '../../../../tests/harness/folder.ts';
import { captureFile, checkpoints } from './index.ts';

it('lets a copied conversation begin with the records of the first one, and each takes back only its own turns', async () => {
  const { sid, openFirst, openCopy } = copiedLibrary({ role: 'user', text: 'Both', cp: 'both' });
  const root = folderWith({ a: 'a0', b: 'b0' });
  const read = () => ['a', 'b'].map((name) => readFileSync(join(root, name), 'utf8'));
  const turns = () => checkpoints.otherTurns(sid, []);
  async function write(turn: string, name: string, content: string) {
    checkpoints.begin(sid, turn);
    const path = await captureFile(sid, join(root, name), root);
    writeFileSync(path, content);
    await checkpoints.settle(sid, path);
  }
  await write('both', 'a', 'a1');
  await write('first', 'a', 'a2');

  openCopy();
  expect(await turns()).toEqual(['both', 'first']);
  // The copied conversation has only `both`, so the `a2` that `first` left counts as somebody
  // else's edit.
  expect(await checkpoints.edited(sid, ['both'])).toEqual([join(root, 'a')]);
  await write('built upon', 'a', 'a3');
  expect(await checkpoints.edited(sid, ['both', 'built upon'])).toEqual([join(root, 'a')]);
  await checkpoints.rewind(sid, ['built upon']);
  expect(read()).toEqual(['a2', 'b0']);
  await write('copy', 'b', 'b1');

  openFirst();
  expect(await turns()).toEqual(['both', 'first']);
  await checkpoints.rewind(sid, await turns());
  // `b1` stays, as the turn `copy` is unknown here.
  expect(read()).toEqual(['a0', 'b1']);

  openCopy();
  // The copy's records outlast the rewind on the other side.
  expect(await turns()).toEqual(['both', 'first', 'copy']);
  await checkpoints.rewind(sid, ['copy']);
  expect(read()).toEqual(['a0', 'b0']);
});
