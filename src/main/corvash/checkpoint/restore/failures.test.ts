/*
 * Checks what a project looks like after a restore or undo that fails, is cut short or meets other
 * edits, using real folders and real git. `planned` takes a project through one turn and returns
 * its files before and after, with a `restore` that already holds the token of the plan. Trouble
 * then comes from the callback given to `restore`, from a limit on file size, or from
 * `beforeStep`, which the mocked modules call ahead of their real functions. That hook is shared
 * by the whole file, so a test that sets it also puts an empty one back.
 */
import { execFileSync } from 'node:child_process';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { folderWith } from '../../../../../tests/harness/folder.ts';
import { filesOf, projectWith, sh, succeeded } from '../../../../../tests/hub-checkpoints/project.ts';
import { createCheckpoints } from '../service.ts';
import { safeJoin } from './files.ts';

/**
 * Vitest moves `vi.mock` above the imports, so what its factories use has to be hoisted as well.
 */
const watched = vi.hoisted(() => {
  const watched = {
    beforeStep: () => {},
    /** The same module, which tells when one of these functions is about to run. */
    module: (actual: Record<string, (...args: unknown[]) => unknown>, ...names: string[]) => ({
      ...actual,
      ...Object.fromEntries(
        names.map((name) => [
          name,
          (...args: unknown[]) => {
            // The hook is looked up at each call, so a test can exchange it long after the modules
            // were mocked. It runs synchronously, and the step starts only when it has returned.
            watched.beforeStep();
            return actual[name]!(...args);
          },
        ]),
      ),
    }),
  };
  return watched;
});
vi.mock('../../../launcher/index.ts', async (actual) => watched.module(await actual(), 'run'));
vi.mock('node:fs/promises', async (actual) => watched.module(await actual(), 'unlink', 'rename', 'open', 'symlink'));
vi.setConfig({ testTimeout: 240_000 });

const service = () =>
  createCheckpoints({ shadowDir: folderWith(), running: () => false, others: () => [], budgetMs: 100_000 });

/** A project after one turn, and the restore of that turn, ready to be confirmed. */
async function planned(setUp: string, turn: string) {
  const [checkpoints, root] = [service(), projectWith(`init; ${setUp}; commit`)];
  // `before` is what a restore should bring back, and `after` what a recovery or an undo should.
  const before = filesOf(root);
  succeeded(await checkpoints.begin('chat', root));
  sh(root, turn);
  succeeded(await checkpoints.end('chat', root));
  const { token } = succeeded(await checkpoints.plan('chat', root, '1'));
  const restore = (rollback?: () => Promise<void>) => checkpoints.restore('chat', root, token, rollback);
  return { checkpoints, root, before, after: filesOf(root), restore };
}

/** Until the result is called, no file of this process or its children can grow beyond the size. */
function limitFiles(size: number) {
  // The colon after the limit sets the soft limit alone. The hard one stays as it was, so the soft
  // one can be raised again later. The process id comes after the script and is therefore its
  // `$0`.
  const set = (limit: unknown) =>
    // The launcher is a child, from which git has its limits.
    execFileSync('sh', [
      '-c',
      `for id in $0 $(pgrep -P $0); do prlimit --pid=$id --fsize=${limit}:; done`,
      `${process.pid}`,
    ]);
  set(size);
  // Also lifts the limit when an expectation throws before the test has called the returned
  // function, as later tests run in this process too.
  onTestFinished(() => void set('unlimited'));
  return () => void set('unlimited');
}

describe('a restore that fails', () => {
  it('puts the files back when the chat cannot be rewound', async () => {
    const { root, before, after, restore } = await planned('put a; put gone', 'put a 2; rm gone; put new');
    let seen: unknown;
    // The callback runs when the files have been restored, so `seen` has to equal `before`, and
    // its error has to lead back to `after`.
    const result = await restore(async () => {
      seen = filesOf(root);
      throw new Error('busy');
    });
    expect(result).toMatchObject({ reason: 'rollback', recovered: true, error: '回退对话失败：busy，文件已恢复原样' });
    expect([seen, filesOf(root)]).toEqual([before, after]);
  });

  it('puts them back when the disk fills up half-way', async () => {
    // `seq 50000` prints 288,894 bytes, so the old `b` does not fit under the limit of 100,000.
    // The files after the turn are tiny, so the backup does, and the failure comes only while
    // files are being written.
    const { root, after, restore } = await planned('put a; seq 50000 > b', 'put a 2; put b 2; put new');
    limitFiles(100_000);
    expect(await restore()).toMatchObject({ reason: 'git', recovered: true, error: expect.stringContaining('EFBIG') });
    expect(filesOf(root)).toEqual(after);
  });

  it('changes nothing when there is no room for the backup', async () => {
    const { root, after, restore } = await planned('put a', 'put a 2');
    limitFiles(10);
    expect(await restore()).toEqual({ ok: false, reason: 'git', error: '还原前备份不了当前文件，什么都没改' });
    expect(filesOf(root)).toEqual(after);
  });

  it('can be undone later when putting them back fails too', async () => {
    // Here the large `b` is made by the turn. The restore only has to write small files, and the
    // limit, set in the callback, first hurts when `b` has to return.
    const { checkpoints, root, after, restore } = await planned('put a; put b', 'put a 2; seq 50000 > b; put new');
    let makeRoom = () => {};
    const result = await restore(async () => {
      makeRoom = limitFiles(100_000);
      throw new Error('busy');
    });
    expect(result).toMatchObject({ recovered: false, error: expect.stringContaining('保存在撤销点里') });
    const { undo } = result as { undo: string };
    // An undo that fails must not use up its undo point, because the same id is needed again once
    // there is room.
    await expect(checkpoints.undo('chat', root, undo)).rejects.toThrow('EFBIG');
    makeRoom();
    succeeded(await checkpoints.undo('chat', root, undo));
    expect(filesOf(root)).toEqual(after);
  });

  it('leaves a folder with ignored files where a file was', async () => {
    // No snapshot has the ignored `a/x.log`, so the restore may not delete it, and the folder that
    // holds it cannot give way to the file `a`.
    const { root, after, restore } = await planned("put .gitignore '*.log'; put a", 'rm a; put a/x.log; put a/y');
    expect(await restore()).toMatchObject({ recovered: true, error: expect.stringContaining('a 现在是个目录') });
    expect(filesOf(root)).toEqual(after);
  });
});

/** Null when another step that is under way has moved a file meanwhile. */
function stateOf(root: string): string | null {
  try {
    // The names of the refs count too: with the same files, another ref can change what the next
    // run finds to undo.
    return JSON.stringify([filesOf(root), Object.keys(filesOf(join(root, '.git/refs')))]);
  } catch {
    return null;
  }
}

it('a kill at any step of a restore or its undo leaves a way back', async () => {
  // The turn edits, deletes and adds files, removes a link and puts a folder where a file was, so
  // that the steps of each kind are passed.
  const { checkpoints, root, after, restore } = await planned(
    'put a; put gone; put f; ln -s a link',
    'put a 2; rm gone f link; put f/x; put new',
  );
  // What a kill would leave is the folder as it stands before each step, with nothing of the process's memory.
  const remains = new Map<string, string>();
  watched.beforeStep = () => {
    const state = stateOf(root);
    if (state === null || remains.has(state)) return;
    const copy = folderWith();
    // The temporary files get another process id than ours, as they would have in the next run.
    sh(copy, `cp -a ${root}/. . || :; find . -name '*.lumivane-tmp-*' -exec mv {} {}0 \\;`);
    remains.set(state, copy);
  };
  // The restore is awaited first and its id goes to the undo, so the hook sees the steps of both.
  succeeded(await checkpoints.undo('chat', root, succeeded(await restore()).undo));
  watched.beforeStep = () => {};
  // Without this, a hook that never ran would leave nothing to check below and the test would
  // still pass.
  expect(remains.size).toBeGreaterThan(15);

  await Promise.all(
    [...remains.values()].map(async (copy) => {
      const restarted = service();
      const cutShort = (await restarted.undoPoints('chat', copy)).interrupted;
      // A restore that ran to its end is known by its `-after` ref. If there is neither that nor
      // an interrupted one, nothing is undone and the files must still be as after the turn.
      const finished = /(\d+)-after/.exec(sh(copy, 'git for-each-ref'))?.[1];
      const id = cutShort ?? finished;
      // Work done after the kill has to survive the undo of the interrupted restore.
      if (cutShort) sh(copy, 'put later.txt');
      if (id) succeeded(await restarted.undo('chat', copy, id));
      expect(filesOf(copy)).toEqual({ ...after, ...(cutShort && { 'later.txt': 'later.txt\n' }) });
      expect(await restarted.undoPoints('chat', copy)).not.toHaveProperty('interrupted');
    }),
  );
});

it('the locks of a git that was killed hold up no undo', async () => {
  const { checkpoints, root, restore } = await planned('put a', 'put a 2');
  const { undo } = succeeded(await restore());
  // Git creates `<ref>.lock` before it changes a ref and refuses while one exists, so these empty
  // files look like what a killed git leaves.
  sh(root, `for ref in $(git for-each-ref --format='%(refname)' refs/lumivane/undo); do touch .git/$ref.lock; done`);
  succeeded(await checkpoints.undo('chat', root, undo));
  expect(filesOf(root)).toMatchObject({ a: '2\n' });
});

it('the undo of a restore that was cut short overwrites no later edit', async () => {
  const { checkpoints, root, restore } = await planned('put a', 'put a 2');
  let makeRoom = () => {};
  const { undo } = succeeded(
    await restore(async () => {
      // The files are already restored at this point, and the callback does not fail, so the
      // restore still answers with an undo point.
      makeRoom = limitFiles(10);
    }),
  );
  makeRoom();
  sh(root, 'put a mine');
  expect(await checkpoints.undo('chat', root, undo)).toMatchObject({ reason: 'changed' });
  // `put a` writes `a\n` again, which is what the restore had put there, so the undo no longer
  // finds a later edit.
  sh(root, 'put a');
  expect(await checkpoints.undo('chat', root, undo)).toEqual({ ok: true, files: 1 });
});

describe('an edit made while a restore is under way', () => {
  it.each(['put b mine', 'put new mine'])('is not overwritten or deleted: %s', async (edit) => {
    const { root, after, restore } = await planned('put a; put b', 'put a 2; put b 2; put new');
    watched.beforeStep = () => {
      // Waits until the `-partial` ref exists, so the edit comes after the backup was taken. The
      // hook then removes itself, which makes the edit happen once.
      if (!Object.keys(filesOf(join(root, '.git/refs'))).some((ref) => ref.endsWith('-partial'))) return;
      watched.beforeStep = () => {};
      sh(root, edit);
    };
    expect(await restore()).toMatchObject({ recovered: true, error: expect.stringContaining('又变了') });
    expect(filesOf(root)).toEqual({ ...after, [edit.split(' ')[1]!]: 'mine\n' });
  });

  it('outlasts the recovery', async () => {
    const { root, after, restore } = await planned('put a; put b', 'put a 2; put b 2');
    // The closing `false` makes the script fail, and with it the callback, so the recovery starts
    // with `b` already edited.
    await restore(async () => void sh(root, 'put b mine; false'));
    expect(filesOf(root)).toEqual({ ...after, b: 'mine\n' });
  });

  // The restore never touched `other`, so an edit there lets the undo bring `a` back to `2\n`. It
  // did write `b`, and an edit there stops the whole undo, so `a` stays `a\n`.
  it.each([
    ['other', { ok: true }, '2\n'],
    ['b', { reason: 'changed' }, 'a\n'],
  ])('outlasts the undo: %s', async (name, answer, a) => {
    const { checkpoints, root, restore } = await planned('put a; put b; put other', 'put a 2; put b 2');
    const { undo } = succeeded(await restore(async () => void sh(root, `put ${name} mine`)));
    expect(await checkpoints.undo('chat', root, undo)).toMatchObject(answer);
    expect(filesOf(root)).toMatchObject({ a, [name]: 'mine\n' });
  });
});

it('nothing is written outside the project', async () => {
  const outside = folderWith({ victim: 'safe' });
  // The folder `d` becomes a link to a place outside, so writing `d/x` would follow it there.
  const swapped = await planned('put d/x; put a', `rm -r d; ln -s ${outside} d; put a 2`);
  expect(await swapped.restore()).toMatchObject({ error: '还原文件时出错：路径跑出了项目：d/x' });
  expect(filesOf(swapped.root)).toEqual(swapped.after);

  // The service runs in this process, so this is the very name that the temporary file for `a`
  // will get. The link has to be removed, not written through.
  const planted = await planned('put a', `put a 2; ln -s ${outside}/victim a.lumivane-tmp-${process.pid}`);
  succeeded(await planted.restore());
  expect([filesOf(outside), readdirSync(planted.root)]).toEqual([{ victim: 'safe' }, ['.git', 'a']]);

  // These stand for a step upwards, an absolute path, a drive letter and a step upwards with
  // backslashes, which counts on every platform.
  for (const path of ['../x', '/x', 'C:x', 'a\\..\\b']) expect(() => safeJoin(outside, path)).toThrow('不安全的路径');
  expect(() => safeJoin(outside, '.git/config')).toThrow('受保护的路径');
});
