/*
 * Takes one chat that exists in a library and in a copy of it through the same project, with one
 * shared service, so the two must not mix their checkpoints. The first library makes two turns,
 * then the copy lists, adds a turn and is pruned, and last the first is opened again to find its
 * own checkpoints whole. The order matters, as both work on the same files.
 */
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { copiedLibrary } from '../../../../tests/harness/copied-library.ts';
import { filesOf, projectWith, sh, succeeded } from '../../../../tests/hub-checkpoints/project.ts';
import { hubCheckpoints } from './index.ts';

it('lets a chat of a copied library begin with its checkpoints, and neither one touch the other’s', async () => {
  const { sid, copy, openFirst, openCopy } = copiedLibrary({ role: 'user', text: 'Both', kvrCp: '1' });
  const checkpoints = hubCheckpoints({ running: () => false, others: () => [] });
  const root = projectWith('init; put a.txt one; commit');
  const names = async () => (await checkpoints.list(sid, root)).map(({ turn, phase }) => `${turn} ${phase}`);
  async function turn(script: string): Promise<void> {
    succeeded(await checkpoints.begin(sid, root));
    sh(root, script);
    succeeded(await checkpoints.end(sid, root));
  }
  await turn('put a.txt both');
  await turn('put a.txt first');

  openCopy();
  // Both lists wait for the one pending copy that byLibrary holds, so turn 1 is brought over once.
  // Turn 2 stays behind, since the chat's message names only checkpoint 1.
  expect((await Promise.all([names(), names()]))[1]).toEqual(['1 pre', '1 post']);
  await turn('put b.txt copy');
  expect(await names()).toEqual(['1 pre', '1 post', '1000001 pre', '1000001 post']);
  rmSync(join(copy, '.vibe'), { recursive: true });
  expect(await checkpoints.prune(sid, root)).toBe(4);
  expect(await names()).toEqual([]);

  openFirst();
  expect(await names()).toEqual(['1 pre', '1 post', '2 pre', '2 post']);
  const plan = succeeded(await checkpoints.plan(sid, root, '1'));
  // The copy's turn wrote b.txt, which no turn of this chat did, so the plan names it as foreign
  // and the restore leaves it.
  expect(plan.foreign).toEqual(['b.txt']);
  succeeded(await checkpoints.restore(sid, root, plan.token));
  expect(filesOf(root)).toMatchObject({ 'a.txt': 'one\n', 'b.txt': 'copy\n' });
});
