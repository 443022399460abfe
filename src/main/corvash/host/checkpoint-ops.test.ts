import { expect, it } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';
import type { Checkpoints } from '../checkpoint/index.ts';
import { createCpOps } from './checkpoint-ops.ts';

it.for([
  [100, '100500'],
  [101, undefined],
] as const)(
  'offers the undo of a cut restore only until a turn has followed it (last turn at %i s)',
  async ([at, id]) => {
    const service = { list: async () => [{ turn: '1', phase: 'post', at }], interrupted: async () => '100500' };
    const ops = createCpOps(
      () => service as unknown as Checkpoints,
      () => null as never,
    );
    const listed = await ops.list({ sid: 'chat', root: folderWith() });
    expect(listed.ok && listed.interrupted).toBe(id);
  },
);
