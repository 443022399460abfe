/*
 * Tests two decisions of the checkpoint operations: how long the undo of a restore is offered, and
 * when a chat may leave a working copy that has vanished. The first uses a stub with fixed turns
 * and undo points, the second a real project and worktree on disk.
 */
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';
import { projectWith } from '../../../../tests/hub-checkpoints/project.ts';
import { type Checkpoints, createWorktree } from '../checkpoint/index.ts';
import { createCpOps } from './checkpoint-ops.ts';

// Turn 100 counts as before the undo point 100500, turns 101 and 102 as after it. One later turn
// ends the offer for a cut restore, two end it for a whole one.
it.for([
  [[100], '100500', '100500'],
  [[101], undefined, '100500'],
  [[101, 102], undefined, undefined],
] as const)(
  'offers the undo of a cut restore until a turn has followed it, and of a whole one until the second (%j)',
  async ([turns, cut, whole]) => {
    const list = turns.map((at) => ({ turn: `${at}`, phase: 'pre', at }));
    const undoPoints = async () => ({ interrupted: '100500', latest: '100500' });
    // Both kinds of undo name the same point, so only the turns can make the results differ.
    const service = { list: async () => list, undoPoints };
    const ops = createCpOps(
      () => service as unknown as Checkpoints,
      () => null as never,
    );
    const listed = await ops.list({ sid: 'chat', root: folderWith() });
    expect(listed.ok && [listed.interrupted, listed.restored]).toEqual([cut, whole]);
  },
);

it('lets a chat leave a working copy whose folder is gone, but not one on a missing disk', async () => {
  const ops = createCpOps(
    () => null as never,
    () => null as never,
  );
  const top = projectWith('init; put pkg/a.txt; commit');
  const { root, dir } = (await createWorktree('chat', join(top, 'pkg')))!;
  const finish = (root: string, force = false) => ops.worktreeFinish({ sid: 'chat', root, force });
  rmSync(root, { recursive: true });
  // The order matters: the unforced call must leave things as they are and name the folder, before
  // the forced one removes the working copy.
  expect([await finish(root), await finish(root, true)]).toMatchObject([{ removed: false, dir }, { removed: true }]);
  expect(await finish(root)).toEqual({ ok: true, removed: true });
  // Here the folders above the working copy are missing too, which stands for a disk that is not
  // there.
  expect(await finish(root.replace(top, join(top, 'missing')))).toMatchObject({ ok: false });
});
