/*
 * Checks the parts of the workflow code that need no real agent: reading a journal, showing
 * scripts for approval, naming paths and telling apart the changes of agents in one folder. Files,
 * journals and snapshots are plain objects and strings held in memory. The guard test depends on
 * the order of its steps, since it interleaves three commands and a file write.
 */
import { expect, it, vi } from 'vitest';
import { workflowApprovalText, workflowBundleOf } from './bundle.ts';
import { parseJournal, workflowStatus } from './journal.ts';
import { createShellGuard, relPath } from './shell-guard.ts';

it('reads the last attempt from a journal that a crash cut', async () => {
  const end = (id: string, more = {}) => ({
    k: 'end',
    id,
    status: 'done',
    files: ['a', id],
    tokens: 5,
    at: 9,
    ...more,
  });
  const lines = (...records: object[]) => records.map((record) => `${JSON.stringify(record)}\n`).join('');
  const first = lines({ k: 'run', title: 'Old', at: 1 }, end('x'), { k: 'finish', state: 'failed', errors: ['e'] });
  const second = lines(
    { k: 'run', title: 'New', at: 2 },
    { k: 'start', id: 'b', at: 3 },
    { k: 'start', id: 'c', at: 4 },
    end('b'),
    end('d', { branch: 'w' }),
  );
  const status = (text: string) => workflowStatus('r', async () => parseJournal(text));

  // Both attempts end in a line cut in the middle, which must be passed over. Only the second
  // counts: `b` and `d` give 5 + 5 = 10 tokens, and the file `a` that both name is listed once.
  // `c` started but has no end, so it is interrupted; `d` counts although its start is absent.
  expect(await status(`${first}{"k":"sta\n${second}{"k":"fin`)).toMatchObject({
    ...{ attempts: 2, title: 'New', state: 'interrupted', scriptErrors: [], startedAt: 2, total: 3 },
    ...{ counts: { done: 2, interrupted: 1, failed: 0 }, files: ['a', 'b', 'd'], branches: ['w'], tokens: 10 },
    entries: [{ id: 'b', at: 3, endAt: 9 }, { id: 'c', status: 'interrupted' }, { id: 'd' }],
  });
  expect(await status(first)).toMatchObject({ state: 'failed', scriptErrors: ['e'] });
  // Without a `run` record there is no attempt to report, hence null.
  expect(await status(lines(end('x')))).toBeNull();
});

it('shows every script that can run, once each', async () => {
  const files = new Map([
    ['a', "workflow('b')"],
    ['b', 'workflow("a")'],
  ]);
  // `a` and `b` call each other, so following the calls must stop at a script already seen. `none`
  // has no file and is left out.
  const script = "phase('plan'); phase(`build`); phase('plan'); workflow('a'); // workflow('none')";
  const { saved } = await workflowBundleOf(
    { script },
    async (name) => files.get(name),
    async () => undefined,
  );
  expect(workflowApprovalText(' Do it ', script, saved)).toBe(
    `Do it\n阶段：plan → build\n\n${script}\n\n// ── workflow('a') ──\nworkflow('b')\n\n// ── workflow('b') ──\nworkflow("a")`,
  );
});

// A root matches by whole folders: `/p/qq/x` begins with the text `/p/q` but stays absolute.
// Without a root, leading `..` segments have nothing to cancel and remain.
it.each([
  ['../a/./b', '/p/q', '/p/a/b'],
  ['/p/q/x', '/p/q/', 'x'],
  ['/p/qq/x', '/p/q', '/p/qq/x'],
  ['../../x', '', '../../x'],
  ['C:\\p\\x\\y', 'C:\\p', 'x/y'],
])('relPath(%s, %s)', (path, root, expected) => expect(relPath(path, root)).toBe(expected));

it('tells a command only its own changes, and lets a waiting one be given up', async () => {
  const disk: Record<string, string> = { 'f.txt': '1' };
  const guard = createShellGuard(
    async () => ({ ...disk }),
    (path) => path.toLowerCase(),
  );
  const { promise: held, resolve: release } = Promise.withResolvers<void>();
  const [reportA, reportC, never] = [vi.fn(), vi.fn(), vi.fn()];
  const stop = new AbortController();

  // This command keeps the queue busy until `release()`, then fails, which must neither lose its
  // report nor block the third.
  const first = guard.run('A', () => held.then(() => Promise.reject(new Error('exit 1'))), reportA);
  const second = guard.run('B', never, never, stop.signal);
  const third = guard.run('C', async () => delete disk['g.txt'], reportC);
  stop.abort();
  await expect(second).rejects.toThrow();
  // Gives the first command time to take its snapshot; otherwise the changes below would already
  // be in it and not show up.
  await new Promise((resolve) => setTimeout(resolve, 5));
  // Written as `F.txt` but changed on disk as `f.txt`: only the lower-casing key lets the guard
  // see B as the writer and leave the file out of A's report.
  guard.writeStart('w', 'F.txt', 'B');
  Object.assign(disk, { 'f.txt': '2', 'g.txt': '1' });
  guard.writeEnd('w');
  release();

  await expect(first).rejects.toThrow('exit 1');
  await third;
  expect([reportA.mock.calls, reportC.mock.calls, never.mock.calls]).toEqual([[[['g.txt']]], [[['g.txt']]], []]);
});
