import { expect, it } from 'vitest';
import { createCheckpoints, type FileState, type TurnRecord } from './index.ts';

const SID = 'chat';

/** `t1 a=1` is an edit in that turn, `undo t1 t2` restores both, and `restart` forgets what is only in memory. */
async function play(steps: string) {
  const files = new Map<string, FileState>([['a', '0']]);
  const records = new Map<string, TurnRecord>();
  let order: string[] = [];
  const start = () =>
    createCheckpoints({
      load: async (_, turn) => records.get(turn) ?? {},
      save: async (_, turn, record) => void records.set(turn, record),
      loadOrder: async () => order,
      async saveOrder(_, turns) {
        order = turns;
      },
      readFile: async (path) => files.get(path) ?? null,
      writeFile: async (path, content) => void files.set(path, content),
    });
  let checkpoints = start();
  for (const [first = '', ...others] of steps.split(', ').map((step) => step.split(' '))) {
    if (first === 'restart') checkpoints = start();
    else if (first === 'undo') await checkpoints.rewind(SID, others);
    else {
      const [path = '', content = ''] = others[0]!.split('=');
      checkpoints.begin(SID, first);
      await checkpoints.capture(SID, path);
      files.set(path, content);
    }
  }
  const disk = [...files].flatMap(([path, content]) => (content === null ? [] : `${path}=${content}`));
  return `${disk.join(' ')} | ${(await checkpoints.otherTurns(SID, [])).join(' ')}`;
}

it.each([
  ['keeps the way back of a branch that was left', 't1 a=1, t2 b=1, restart, undo t2', 'a=1 | t1'],
  ['goes back step by step', 't1 a=1, t2 a=2, undo t2, restart, undo t1', 'a=0 | '],
  ['never brings back what another branch has undone', 't1 a=1, t2 a=2, restart, undo t1, undo t2', 'a=0 | '],
  ['leaves a branch the other files that it changed', 't1 a=1, t2 a=2, t2 b=2, undo t1', 'a=0 b=2 | t2'],
  ['returns to the oldest of the turns, however they are named', 't1 a=1, t2 a=2, t3 a=3, undo t3 t1', 'a=0 | '],
  ['spares what an earlier turn found', 't1 a=1, t2 a=2, t3 a=3, undo t2, t4 a=4, undo t4', 'a=1 | t1'],
])('%s', async (_, steps, result) => {
  expect(await play(steps)).toBe(result);
});
