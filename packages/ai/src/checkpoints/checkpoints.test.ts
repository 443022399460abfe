/*
 * Plays short stories of edits, undos and crashes against `createCheckpoints`, with variables in
 * memory for its ports. `play` runs a story step by step and gives the outcome as one string, so
 * that a case fits on a line of a table. The crash tests drop writes after a set count, then start
 * anew on what was stored. The last test sets up ports of its own, as it asks about branches and
 * not about undoing.
 */
import { expect, it } from 'vitest';
import { createCheckpoints, type Journal, type RewindUndo, type TurnRecord } from './index.ts';

const SID = 'chat';

/**
 * `t1 a=1` is an edit in that turn, `me a=2` one by the user, `undo t1 t2` restores both turns, `undo t1 +a` also where
 * others have changed `a`, `redo` takes that back, and `restart` forgets what is only in memory; `kill 3` lets three more
 * writes through before that. Gives the files and the turns that can still be undone, then what else `lost` would lose.
 */
async function play(steps: string, ...lost: string[]) {
  const files = new Map<string, string | null>([['a', '0']]);
  const records = new Map<string, TurnRecord>();
  let journal: Journal = { turns: [], files: {} };
  let undo: RewindUndo | null = null;
  let writesLeft = Number.POSITIVE_INFINITY;
  // A write over the limit is dropped but still resolves, so the code runs on as if it were
  // stored, until `restart` takes its memory away.
  const write = async (job: () => void) => {
    if (writesLeft-- > 0) job();
  };
  const start = () =>
    createCheckpoints({
      load: async (_, turn) => records.get(turn) ?? {},
      save: (_, turn, record) => write(() => records.set(turn, record)),
      // A copy, since `capture` changes the loaded journal before saving it; without one a dropped
      // write could still show in the stored journal.
      loadJournal: async () => structuredClone(journal),
      saveJournal: (_, changed) =>
        write(() => {
          journal = changed;
        }),
      loadUndo: async () => undo,
      saveUndo: (_, changed) =>
        write(() => {
          undo = changed;
        }),
      readFile: async (path) => ({ content: files.get(path) ?? null }),
      writeFile: (path, { content }) => write(() => files.set(path, content)),
    });
  let checkpoints = start();
  for (const [first = '', ...others] of steps.split(', ').map((step) => step.split(' '))) {
    if (first === 'restart') {
      checkpoints = start();
      writesLeft = Number.POSITIVE_INFINITY;
    } else if (first === 'kill') writesLeft = Number(others[0]);
    else if (first === 'undo') {
      const { turns = [], also = [] } = Object.groupBy(others, (word) => (word[0] === '+' ? 'also' : 'turns'));
      await checkpoints.rewind(
        SID,
        turns,
        also.map((word) => word.slice(1)),
      );
    } else if (first === 'redo') await checkpoints.undoRewind(SID);
    else {
      const [path = '', content = ''] = others[0]!.split('=');
      if (first !== 'me') {
        checkpoints.begin(SID, first);
        await checkpoints.capture(SID, path);
      }
      // The edit itself goes past `write`, so `kill` does not count it. One by `me` also skips
      // `capture` and `settle`, and can only be noticed by comparing hashes.
      files.set(path, content);
      if (first !== 'me') await checkpoints.settle(SID, path);
    }
  }
  const disk = [...files].flatMap(([path, content]) => (content === null ? [] : `${path}=${content}`));
  const others = await checkpoints.otherTurns(SID, []);
  return [disk, others, await checkpoints.edited(SID, lost)].map((list) => list.join(' ')).join(' | ');
}

// A result lists the files, then the turns with something left to undo. In 'a=9 | t1' the user's 9
// stays, `b` is gone as it did not exist before t1, and t1 is still listed because its `a` was not
// put back.
it.each([
  ['keeps the way back of a branch that was left', 't1 a=1, t2 b=1, restart, undo t2', 'a=1 | t1'],
  ['goes back step by step', 't1 a=1, t2 a=2, undo t2, restart, undo t1', 'a=0 | '],
  ['never brings back what another branch has undone', 't1 a=1, t2 a=2, restart, undo t1, undo t2', 'a=0 | '],
  ['leaves a branch the other files that it changed', 't1 a=1, t2 a=2, t2 b=2, undo t1', 'a=0 b=2 | t2'],
  ['returns to the oldest of the turns, however they are named', 't1 a=1, t2 a=2, t3 a=3, undo t3 t1', 'a=0 | '],
  ['spares what an earlier turn found', 't1 a=1, t2 a=2, t3 a=3, undo t2, t4 a=4, undo t4', 'a=1 | t1'],
  ['leaves alone what the user has changed since', 't1 a=1, t1 b=1, me a=9, undo t1', 'a=9 | t1'],
  [
    'leaves alone what the user has written between two edits of a turn',
    't1 a=1, me a=9, t1 a=91, undo t1',
    'a=91 | t1',
  ],
  ['takes its own edit back after one that came to nothing', 't1 a=1, t2 a=2, t2 a=1, undo t1', 'a=0 | '],
  ['takes that too when it is told to', 't1 a=1, me a=9, undo t1 +a', 'a=0 | '],
  ['can be taken back, and done again', 't1 a=1, t2 a=2, undo t1 t2, restart, redo, undo t2', 'a=1 | t1'],
  ['gives back what the user had written', 't1 a=1, me a=9, undo t1 +a, me b=9, t2 c=1, redo', 'a=9 b=9 c=1 | t1 t2'],
  ['is taken back as a whole, step by step', 't1 a=1, t2 a=2, undo t2, undo t1, redo', 'a=1 | t1'],
])('%s', async (_, steps, result) => {
  expect(await play(steps)).toBe(`${result} | `);
});

// The last column is what undoing the turn would lose. After t1 a=1, me a=9, t2 a=2 that is
// nothing for t2, whose record holds the 9 and gives it back.
it.each([
  ['nothing of its own', 't1 a=1, t2 a=2, restart', 't1', ''],
  ['an edit of the user', 't1 a=1, t1 b=1, me a=9', 't1', 'a'],
  ['nothing where the user has undone it already', 't1 a=1, me a=0', 't1', ''],
  ['one that a later turn has built upon', 't1 a=1, me a=9, restart, t2 a=2', 't1', 'a'],
  ['none that the turn itself had found', 't1 a=1, me a=9, t2 a=2', 't2', ''],
  ['one that an undo has brought back', 't1 a=1, me a=9, t2 a=2, undo t2', 't1', 'a'],
])('tells before an undo that it would lose %s', async (_, steps, turn, paths) => {
  expect((await play(steps, turn)).split(' | ')[2]).toBe(paths);
});

it('ends the same when a crash in the middle of it had it done again', async () => {
  const turns = 't1 a=1, t2 a=2, t2 b=2, t3 a=3, t4 a=4';
  const whole = await play(`${turns}, undo t2 t3`);
  // Checked by itself, or the loop could compare two results that are wrong alike. t2 found a=1
  // and no `b`, so both return to that, and t4's `a` goes too.
  expect(whole).toBe('a=1 | t1 | ');
  for (let writes = 0; writes < 10; writes++)
    expect(await play(`${turns}, kill ${writes}, undo t2 t3, restart, undo t2 t3`)).toBe(whole);
});

/** Two files, one record, the journal and the end of it. */
const WRITES_OF_REDO = 5;

it('brings back all that a rewind took, wherever a crash had cut either', async () => {
  const turns = 't1 a=1, t2 a=2, t2 b=2, me a=9';
  const before = await play(turns);
  // Starts at 1, as after no write at all the stored undo is still null and `redo` has nothing to
  // bring back.
  for (let writes = 1; writes < 10; writes++) {
    const cut = `${turns}, kill ${writes}, undo t2 +a, restart`;
    expect(await play(`${cut}, redo`)).toBe(before);
    expect(await play(`${cut}, undo t2 +a, redo`)).toBe(before);
    // At 5, `kill 4` cuts off the last write of the redo, which has to be done again; at 6 all
    // five get through and it has ended.
    const again = writes > WRITES_OF_REDO ? '' : ', redo';
    expect(await play(`${turns}, undo t2 +a, kill ${writes - 1}, redo, restart${again}`)).toBe(before);
  }
});

it('overwrites nothing that was changed after a rewind', async () => {
  // The rewind left a=0 and the user made it 9, so bringing back the 1 would destroy the 9.
  await expect(play('t1 a=1, t1 b=1, undo t1, me a=9, redo')).rejects.toThrow('a');
});

it('tells which files another branch has left otherwise', async () => {
  const content = new Map([['a', '0']]);
  let journal: Journal = { turns: [], files: {} };
  const nothing = async () => {};
  const checkpoints = createCheckpoints({
    ...{ load: async () => ({}), save: nothing, loadUndo: async () => null, saveUndo: nothing, writeFile: nothing },
    loadJournal: async () => journal,
    saveJournal: async (_, changed) => {
      journal = changed;
    },
    readFile: async (path) => ({ content: content.get(path) ?? null }),
  });
  for (const [turn, path] of [
    ['t1', 'a'],
    ['t2', 'a'],
    ['t2', 'b'],
    ['t3', 'a'],
  ] as const) {
    checkpoints.begin(SID, turn);
    await checkpoints.capture(SID, path);
    content.set(path, turn);
    await checkpoints.settle(SID, path);
  }
  // t3 was the last to write `a`, so its branch finds the file as it left it. `b` is not told, as
  // neither turn has touched it.
  expect(await checkpoints.differing(SID, ['t1', 't3'])).toEqual([]);
  // t2 left 't2' in `a`, but the disk holds 't3'; `b` still holds what t2 wrote.
  expect(await checkpoints.differing(SID, ['t1', 't2'])).toEqual(['a']);
});
