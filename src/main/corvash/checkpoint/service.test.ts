/*
 * Drives the checkpoint service against real folders and the real git, with shell scripts in the
 * parts of the agent and the user. What runs between `begin` and `end` belongs to a turn; what
 * `sh` does after `end` counts as somebody else's work. The tests then read back the refs, the
 * authors that a plan names, or the files on disk. Some replace the clock, the PATH or other
 * process-wide state, which has to be put back before the next test runs. The last group covers
 * the separate working copies that a chat can have.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, join, relative } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { setExtraProtected } from '@lumivane/ai/guard';
import { setFolder } from '@lumivane/runtime';
import { afterEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';
import { filesOf, projectWith, sh, succeeded } from '../../../../tests/hub-checkpoints/project.ts';
import { protectNamed } from '../protected/index.ts';
import { createWorktree, finishWorktree } from './index.ts';
import { type Checkpoints, type CpDeps, createCheckpoints } from './service.ts';
import { refOf, trimUndo } from './snapshots/refs.ts';
import { tooBroad } from './snapshots/repo.ts';
import type { Edit, Span } from './snapshots/work.ts';

// Two minutes, because a single test may start a great many git processes one after the other.
vi.setConfig({ testTimeout: 120_000 });
// A fake git on the PATH, a foreign `GIT_DIR` or a shifted clock would otherwise spoil the tests
// that follow.
afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

/**
 * No chat is running and none shares the folder, so a plan or a restore is not refused on that
 * account.
 */
const idle = { running: () => false, others: () => [] };
/**
 * The large budget keeps a slow machine from ending up in the "too slow" path. `deps` comes last,
 * so a test can replace any default, and a test that simulates a restart passes the same
 * `shadowDir` twice.
 */
const service = (deps: Partial<CpDeps> = {}) =>
  createCheckpoints({ shadowDir: folderWith(), budgetMs: 100_000, ...idle, ...deps });
const repository = () => projectWith('init; put a.txt one; commit');

/**
 * One whole turn: the snapshot from before, the work, the snapshot from after. The work is done by
 * `sh` between the two, with no word on which tool did it.
 */
async function turn(checkpoints: Checkpoints, root: string, script: string, sid = 'chat') {
  succeeded(await checkpoints.begin(sid, root));
  sh(root, script);
  return succeeded(await checkpoints.end(sid, root));
}

const names = async (checkpoints: Checkpoints, root: string, sid = 'chat') =>
  (await checkpoints.list(sid, root)).map(({ turn, phase }) => `${turn} ${phase}`);

/** Lets git hang at one command, holding the lock that it would hold there. Gives the file with its process id. */
function hangAt(command: string, lock: string): string {
  // A script named `git` is put first on the PATH. The blanks around `$*` make the command match
  // as a whole word only. The process id is written to `id` and then renamed, so that whoever
  // waits for `pid` cannot read a half-written file, and `exec` lets the sleeping process keep
  // that id. The path of the real git is looked up before the PATH is changed, or the script would
  // call itself.
  const bin = folderWith();
  const script = `#!/bin/sh
case " $* " in *" ${command} "*) lock=${lock}.lock; mkdir -p "$(dirname "$lock")"; : > "$lock"; echo $$ > ${bin}/id; mv ${bin}/id ${bin}/pid; exec sleep 60;; esac
exec ${sh(bin, 'command -v git')} "$@"`;
  writeFileSync(join(bin, 'git'), script, { mode: 0o755 });
  vi.stubEnv('PATH', bin + delimiter + process.env.PATH);
  return join(bin, 'pid');
}

describe('the checkpoints of a chat', () => {
  it('are numbered, listed, trimmed and pruned apart from those of another', async () => {
    // Three snapshots are kept, not three turns: once the third turn begins, both snapshots of the
    // first are gone. The size limit is there for `big` and `still` further down.
    const [checkpoints, root] = [service({ keep: 3, limits: { maxFileBytes: 2000 } }), repository()];
    const post = await turn(checkpoints, root, 'put a.txt two');
    expect(post).toEqual({ turn: '1', phase: 'post', ok: true, changed: 1, deleted: 0, skipped: [] });
    // A single NUL byte makes git take the file for binary, so it is listed without line counts.
    await turn(checkpoints, root, "printf '\\0' > b.bin");
    expect(await names(checkpoints, root)).toEqual(['1 pre', '1 post', '2 pre', '2 post']);
    const filesIn = async (name: string) => (await checkpoints.turnDiff('chat', root, name)).files;
    expect(await filesIn('1')).toEqual([{ path: 'a.txt', status: 'M', add: 1, del: 1 }]);
    expect(await filesIn('2')).toEqual([{ path: 'b.bin', status: 'A', add: 0, del: 0, binary: true }]);

    // Snapshots of one second and the same files are one to git.
    sh(root, 'put c.txt');
    // This chat begins and does not end before the others go on. Its name holds characters that do
    // not go into a ref as they are; the pattern further down shows what they become.
    succeeded(await checkpoints.begin('.vibe::b', root));
    sh(root, 'put c.txt two');
    await turn(
      checkpoints,
      root,
      'seq 99 > long; head -c 3000 /dev/zero > big; head -c 3000 /dev/zero > still',
      'names',
    );
    // `big` exceeds the limit of 2000 bytes, so its rewrite is known only from the notes and shows
    // up with zero counts. `still` is just as large but untouched, and must not be listed. `long`
    // has to be recognised under its new name although a line was added.
    await turn(checkpoints, root, 'mv long longer; echo end >> longer; head -c 4000 /dev/zero > big', 'names');
    // The other chat is still at work.
    expect((await checkpoints.turnDiff('names', root, '2')).files).toEqual([
      { path: 'longer', from: 'long', status: 'M', add: 1, del: 0, unsure: true },
      { path: 'big', status: 'M', add: 0, del: 0, binary: true },
    ]);
    await checkpoints.prune('names', root);

    // Makes a temporary snapshot with a ref of its own, which `prune` has to find as well.
    await checkpoints.plan('chat', root, '1');
    await checkpoints.begin('chat', root);
    // Polled, as the trimming may end only after `begin` has returned.
    await expect.poll(() => names(checkpoints, root), { timeout: 30_000 }).toEqual(['2 pre', '2 post', '3 pre']);
    // The three checkpoints listed above and the temporary ref of the plan.
    expect(await checkpoints.prune('chat', root)).toBe(4);
    expect(sh(root, "git for-each-ref --format='%(refname)' refs/lumivane")).toMatch(
      /^refs\/lumivane\/cp\/vibe__b-\w{8}\/1$/,
    );
    // No ref of the chat is left to count from, and yet the number goes on after 3.
    expect((await checkpoints.begin('chat', root)).turn).toBe('4');
  });

  // A chat that started in a folder without git stays with its shadow repository after `git init`,
  // or it would lose its first turn. A new chat in the same folder uses the project's own. The
  // second half goes the other way: the project's `.git` disappears, and the count still continues
  // with 2.
  it('keep counting when a repository comes or goes', async () => {
    const [shadowDir, plain, root] = [folderWith(), projectWith('put a.txt'), repository()];
    await turn(service({ shadowDir }), plain, 'put a.txt 2');
    sh(plain, 'init; commit');
    expect(await service({ shadowDir }).begin('chat', plain)).toMatchObject({ turn: '2', shadow: true });
    expect((await service({ shadowDir }).begin('new', plain)).shadow).toBeUndefined();

    const checkpoints = service();
    await turn(checkpoints, root, 'put a.txt 2');
    sh(root, 'rm -rf .git');
    expect(await checkpoints.begin('chat', root)).toMatchObject({ ok: true, turn: '2' });
  });

  // The user's list has Windows line ends, which must not become part of the pattern `*.sql`.
  it('tell what they skip, and store no secret, also none that the user has named', async () => {
    const data = folderWith({ 'corvash/protect.txt': '*.sql\r\n' });
    setFolder('userData', data);
    // The extra patterns are shared by the whole process, so they are cleared even if the test
    // fails.
    onTestFinished(() => setExtraProtected([]));
    protectNamed();
    // Four files are protected: `.env`, `.aws/credentials`, `dump.sql` and `k.pem`. `t1` and `t2`
    // have 600 bytes each, so the second would exceed the total of 1000. That leaves
    // `.env.example` and `t1`, the two that are counted as changed.
    const root = projectWith(`init; put .env; put .env.example; put .aws/credentials; put dump.sql; put k.pem; init sub
      put sub/s; head -c 3000 /dev/zero > big; head -c 600 /dev/zero | tee t1 > t2`);
    const checkpoints = service({ limits: { maxFileBytes: 1000, maxTotalBytes: 1000 } });
    expect(await checkpoints.begin('chat', root)).toMatchObject({
      changed: 2,
      skipped: [
        { kind: 'protected', n: 4, sample: ['.aws/credentials', '.env', 'dump.sql'] },
        { kind: 'big', n: 1, sample: ['big'] },
        { kind: 'nested', n: 1, sample: ['sub/'] },
        { kind: 'total', n: 1, sample: ['t2'] },
      ],
    });
    // Counts what really lies in the object store. Leaving a secret out of the tree would not be
    // enough if its content had been written there all the same.
    expect(sh(root, 'git cat-file --batch-all-objects --batch-check | grep -c blob')).toBe('2');
  });

  // Twelve files against a limit of ten. The count is given only when the files were counted, and
  // not when the scan ran out of time.
  it('are not taken of too many files, in too slow a scan or without git', async () => {
    const root = projectWith('for n in $(seq 12); do put $n; done');
    const failure = { turn: '1', phase: 'pre', ok: false, reason: 'too-many' };
    const few = service({ limits: { maxFiles: 10 } });
    expect(await few.begin('chat', root)).toEqual({ ...failure, count: 12 });
    // A refused `begin` leaves nothing that `end` could complete.
    expect([await few.end('chat', root), await few.list('chat', root)]).toEqual([null, []]);
    // From here on `git status` hangs, so the limit of 50 ms is sure to be reached.
    hangAt('status', '"$GIT_INDEX_FILE"');
    expect(await service({ limits: { scanMs: 50 } }).begin('chat', root)).toEqual(failure);
    expect(await service().begin('chat', homedir())).toEqual({ ...failure, turn: '' });
    // The PATH now leads to no git that can be run. That is reported as a result, whereas a
    // missing folder, below, is thrown as an error.
    vi.stubEnv('PATH', folderWith({ git: '' }));
    expect(await service().begin('chat', root)).toEqual({ ...failure, turn: '', reason: 'no-git' });
    await expect(service().begin('chat', join(root, 'gone'))).rejects.toThrow('ENOENT');
  });

  // With a budget of 1 ms the first capture is too slow. The second `begin` is turned away without
  // capturing, as its different log line shows. At 31 minutes the pause is over, and the capture
  // is tried and found too slow again.
  it('leave a folder alone for half an hour that ran over the budget', async () => {
    const log = vi.fn();
    const [checkpoints, root] = [service({ budgetMs: 1, log }), repository()];
    for (const _ of [1, 2])
      expect(await checkpoints.begin('chat', root)).toMatchObject({ turn: '', reason: 'too-many' });
    expect(await checkpoints.end('chat', root)).toBeNull();
    vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 31 * 60_000);
    await checkpoints.begin('chat', root);
    const over = 'skip: capture over 1ms';
    expect(log.mock.calls.flat()).toEqual([over, 'skip: folder was too slow to capture', over]);
  });

  // The two places where a killed git leaves a lock behind: the service's index, and the ref of
  // the checkpoint.
  it.each([
    ['update-index', '"$GIT_INDEX_FILE"'],
    ['update-ref', `.git/${refOf('cp', 'chat', '1')}`],
  ])('go on after a Stop in %s', async (command, lock) => {
    const [checkpoints, root, stop] = [
      service(),
      projectWith('init; put a.txt; commit; put b.txt'),
      new AbortController(),
    ];
    const pidFile = hangAt(command, lock);
    const begun = checkpoints.begin('chat', root, stop.signal);
    // Only when this file exists does git hang with the lock in place. Stopping earlier would test
    // nothing.
    await expect.poll(() => existsSync(pidFile), { timeout: 30_000 }).toBe(true);
    stop.abort();
    expect(await begun).toMatchObject({ ok: false, reason: 'git' });
    // Signal 0 does not harm a process but only asks whether it exists, and ESRCH says that it is
    // gone. Without this, a git that ran on could still write after the Stop.
    expect(() => process.kill(Number(readFileSync(pidFile, 'utf8')), 0)).toThrow('ESRCH');
    vi.unstubAllEnvs();
    // The stale lock is still there and must not block this turn. Its number is 1, since the
    // stopped attempt does not count.
    expect(await turn(checkpoints, root, 'put c.txt')).toMatchObject({ turn: '1', changed: 1 });
  });

  // Git sets `GIT_DIR` for its hooks, and a git started from one would follow it into the other
  // repository. The last line makes sure that no ref has landed there.
  it('go on with a damaged index, and when started from a hook of another repository', async () => {
    const [checkpoints, root, other] = [service(), repository(), repository()];
    await turn(checkpoints, root, ':');
    sh(root, 'echo rubbish > .git/lumivane/idx-*');
    vi.stubEnv('GIT_DIR', join(other, '.git'));
    succeeded(await checkpoints.begin('chat', root));
    expect(existsSync(join(other, '.git/refs/lumivane'))).toBe(false);
  });

  // The rewritten file is too large to be stored, so the snapshot's message is the only place that
  // can tell of its change. The 9 MB of new random bytes beside it must not crowd out that note.
  it('tell of a rewritten large file also beside many new bytes', async () => {
    const root = projectWith('init; put a.txt; commit; head -c 11000000 /dev/zero > big');
    const checkpoints = service();
    succeeded(await checkpoints.begin('chat', root));
    sh(root, 'head -c 12000000 /dev/zero > big; head -c 9000000 /dev/urandom > new');
    succeeded(await checkpoints.end('chat', root));
    const notes = sh(root, `git log -1 --format=%b ${refOf('cp', 'chat', '1-post')}`);
    expect(JSON.parse(notes)).toMatchObject({ rewritten: ['big'] });
  });

  // `/Users/u2` begins with the same letters as the home folder without lying above it, so a plain
  // comparison of prefixes would get it wrong. The trailing slash and a drive's root are covered
  // too.
  it('are not taken of the home folder and what lies above it', () => {
    const broad = ['/Users/u', '/Users/u/', '/Users', '/', 'C:\\'];
    const all = [...broad, '/Users/u/proj', '/Users/u2', '/private/var/folders/x'];
    expect(all.filter((path) => tooBroad(path, '/Users/u'))).toEqual(broad);
  });
});

describe('a restore', () => {
  // Goes through the life of a token and of an undo point in one sequence, so the order of the
  // steps matters.
  it('happens only as the user saw it, and its undo overwrites no later edit', async () => {
    const [checkpoints, root] = [service(), repository()];
    await turn(checkpoints, root, 'put a.txt two; put new/n.txt');
    expect(await checkpoints.plan('chat', root, '7')).toMatchObject({ reason: 'none' });
    sh(root, 'put mine.txt');
    const planned = async () => succeeded(await checkpoints.plan('chat', root, '1'));
    const first = await planned();
    expect(first).toMatchObject({ foreign: ['mine.txt'], patch: expect.stringContaining('-two\n+one\n') });
    // The file changes after the plan was shown, so the restore is refused. The same token then
    // fails for another reason, because the first attempt used it up.
    sh(root, 'put a.txt three');
    expect(await checkpoints.restore('chat', root, first.token)).toMatchObject({ reason: 'changed' });
    expect(await checkpoints.restore('chat', root, first.token)).toMatchObject({ reason: 'token' });
    expect(await checkpoints.restore('other', root, (await planned()).token)).toMatchObject({ reason: 'token' });
    const old = await planned();
    // Eleven minutes exceed the ten that a plan lasts. The clock stands still at this value for
    // the rest of the test.
    vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 11 * 60_000);
    expect(await checkpoints.restore('chat', root, old.token)).toMatchObject({ reason: 'token' });
    expect(filesOf(root)['a.txt']).toBe('three\n');

    const { token, foreign } = await planned();
    // With `foreign` passed along, `mine.txt` goes as well, so three files change. The folder
    // `new` has become empty and must be gone too.
    const { undo, files } = succeeded(await checkpoints.restore('chat', root, token, undefined, foreign));
    expect([files, existsSync(join(root, 'new'))]).toEqual([3, false]);
    expect(await checkpoints.plan('chat', root, '1')).toMatchObject({ reason: 'empty' });
    sh(root, 'put a.txt later');
    expect(await checkpoints.undo('chat', root, undo)).toMatchObject({ reason: 'changed' });
    // The text is again what the restore wrote. The undo compares contents and not times, so it no
    // longer sees an edit.
    sh(root, 'put a.txt one');
    expect(await checkpoints.undo('chat', root, undo)).toEqual({ ok: true, files: 3 });
    expect(await checkpoints.undo('chat', root, undo)).toEqual({ ok: false, error: '撤销点已经不存在了' });
  });

  // The columns are what turn 1 does, what the user does after it, the files after the restore,
  // what `notShown` lists and what the plan calls foreign. The restore is of turn 2, which does
  // nothing itself, so whatever comes back is due to turn 1 being hidden. Where the user has
  // already taken the change back, the plan is empty and there is no token.
  it.each([
    ['its new file and one that it deleted', 'put n.txt; rm a.txt', ':', 'a.txt=one', ['a.txt', 'n.txt'], []],
    ['no other file than its own', 'put a.txt two', 'put mine', 'a.txt=one mine=mine', ['a.txt'], []],
    ['and says what the user edited since', 'put a.txt 2', 'put a.txt 3', 'a.txt=one', ['a.txt'], ['a.txt']],
    ['nothing that the user took back', 'put a.txt two', 'put a.txt one', 'a.txt=one', [], []],
    ['a folder that became a file', 'rm a.txt; put a.txt/b', ':', 'a.txt=one', ['a.txt', 'a.txt/b'], []],
  ])('also restores of a turn not shown %s', async (_, edit, since, files, listed, foreign) => {
    // The chat works in a subfolder of the repository, so paths have to be translated both ways,
    // and `other` outside it must play no part.
    const [checkpoints, top] = [service(), projectWith('init; put sub/a.txt one; put other; commit')];
    const root = join(top, 'sub');
    await turn(checkpoints, root, edit);
    sh(root, since);
    await turn(checkpoints, root, ':');
    const found = await checkpoints.notShown('chat', root, '2', ['2']);
    expect(found.map(({ path }) => relative(root, path)).sort()).toEqual(listed);
    const plan = await checkpoints.plan('chat', root, '2', ['2']);
    expect(plan.ok ? plan.foreign : []).toEqual(foreign);
    if (plan.ok) succeeded(await checkpoints.restore('chat', root, plan.token, undefined, foreign));
    const state = Object.entries(filesOf(root)).map(([name, text]) => `${name}=${text.trim()}`);
    expect(state.sort().join(' ')).toBe(files);
    await checkpoints.begin('chat', root);
    // Turn 1 is still hidden, but its changes have been taken back by now, so they no longer count
    // as lasting.
    expect(await checkpoints.notShown('chat', root, '3', ['2'])).toEqual([]);
  });

  // Three degrees of doubt in one turn: files that a tool named, files that changed while a tool
  // ran without naming them, and a file written between the tools.
  it('leaves alone what the user wrote after the turn, and during it unless a tool named the file', async () => {
    const [checkpoints, root] = [
      service(),
      projectWith('init; put a.txt one; put readme.md; put old/x; put gone; commit'),
    ];
    succeeded(await checkpoints.begin('chat', root));
    const spans: Span[] = [];
    // Runs a script and records when it ran and which files it named, as the agent's tools would
    // report. The short sleeps keep the files' times clearly inside the span.
    const work = (script: string, ...names: string[]) => {
      const start = Date.now();
      sh(root, `sleep 0.05; ${script}; sleep 0.05`);
      spans.push({ start, end: Date.now(), names });
    };
    work('put a.txt two; put made.txt; mv old new; rm gone; put meanwhile.md', 'a.txt', 'made.txt', 'old', 'new');
    sh(root, 'put during.txt');
    succeeded(await checkpoints.end('chat', root, undefined, { spans, edits: new Map() }));
    const changed = (await checkpoints.turnDiff('chat', root, '1')).files;
    const marked = (mark: 'unsure' | 'meanwhile') => changed.flatMap((file) => (file[mark] ? file.path : []));
    expect([marked('unsure'), marked('meanwhile')]).toEqual([['during.txt'], ['gone', 'meanwhile.md']]);
    sh(root, 'put chapter.md; echo mine >> readme.md');
    // What came after the turn is foreign. Of the two `meanwhile` files only `gone` is lossless:
    // bringing it back destroys nothing, while removing `meanwhile.md` would destroy its text.
    const plan = succeeded(await checkpoints.plan('chat', root, '1'));
    expect(plan).toMatchObject({
      foreign: ['chapter.md', 'readme.md'],
      unsure: ['during.txt'],
      meanwhile: ['gone', 'meanwhile.md'],
      lossless: ['gone'],
    });
    const { undo } = succeeded(await checkpoints.restore('chat', root, plan.token, undefined, plan.lossless));
    const mine = {
      'chapter.md': 'chapter.md\n',
      'readme.md': 'readme.md\nmine\n',
      'during.txt': 'during.txt\n',
      'meanwhile.md': 'meanwhile.md\n',
    };
    expect(filesOf(root)).toEqual({ 'a.txt': 'one\n', 'old/x': 'old/x\n', gone: 'gone\n', ...mine });
    // The restore did not write `chapter.md`, so editing it now must not block the undo, and the
    // longer text has to survive it.
    sh(root, 'put chapter.md longer');
    expect(await checkpoints.undoPoints('chat', root)).toEqual({ latest: undo });
    succeeded(await checkpoints.undo('chat', root, undo));
    expect(filesOf(root)).toMatchObject({ 'a.txt': 'two\n', 'made.txt': 'made.txt\n', 'chapter.md': 'longer\n' });
    expect(await checkpoints.undoPoints('chat', root)).toEqual({});
  });

  // Each file stands for one kind of change. Restoring `cut` brings a line back, `copy` has its
  // twin in `source`, `empty` holds no words, and `mode` differs only in its permissions. `grown`
  // and `new` hold words that exist nowhere else, so they are not lossless.
  it('takes back by itself only what loses no words, of what changed while a command ran', async () => {
    const root = projectWith('init; put cut "one\ntwo"; put grown; put mode; put gone; put source; commit');
    const checkpoints = service();
    succeeded(await checkpoints.begin('chat', root));
    sh(root, 'put cut one; echo more >> grown; chmod +x mode; rm gone; cp source copy; put new; : > empty');
    // One span over the whole turn that names no file puts every change under `meanwhile`.
    const spans = [{ start: 0, end: Date.now() + 1000, names: [] }];
    succeeded(await checkpoints.end('chat', root, undefined, { spans, edits: new Map() }));
    const { token, meanwhile, lossless } = succeeded(await checkpoints.plan('chat', root, '1'));
    expect(meanwhile).toEqual(['copy', 'cut', 'empty', 'gone', 'grown', 'mode', 'new']);
    expect(lossless).toEqual(['copy', 'cut', 'empty', 'gone', 'mode']);
    // Now the copy is the only one.
    sh(root, 'put source anew');
    // The user agreed to lose `copy` while `source` held the same text. With `source` rewritten
    // that no longer holds, so the restore must refuse although `copy` itself has not changed.
    const refusal = { reason: 'changed', error: expect.stringContaining('（copy）') };
    expect(await checkpoints.restore('chat', root, token, undefined, lossless)).toMatchObject(refusal);
    expect(succeeded(await checkpoints.plan('chat', root, '1')).lossless).toEqual(['cut', 'empty', 'gone', 'mode']);
  });

  // `dev.log` changes at each step and must not get in the way once. Only `a.txt` stops the first
  // attempt, because the restore would have overwritten it.
  it('goes on while others keep writing, and refuses only for a file that it would change', async () => {
    const [checkpoints, root] = [service(), projectWith('init; put a.txt one; put b.txt one; put dev.log; commit')];
    await turn(checkpoints, root, 'put a.txt two; put b.txt two; put made.txt');
    sh(root, 'echo 1 >> dev.log');
    const planned = async () => succeeded(await checkpoints.plan('chat', root, '1'));
    const first = await planned();
    sh(root, 'put a.txt mine; echo 2 >> dev.log');
    expect(await checkpoints.restore('chat', root, first.token)).toMatchObject({
      reason: 'changed',
      error: '文件在你确认期间又变了，请重新查看改动（a.txt）',
    });
    // The user's edit has made `a.txt` foreign, so it is spared now, and the next change to it no
    // longer matters. Two files are left to restore, `b.txt` and `made.txt`.
    const { token, foreign } = await planned();
    expect(foreign).toEqual(['a.txt', 'dev.log']);
    sh(root, 'echo 3 >> dev.log; put new.md; put a.txt more');
    const { undo, files } = succeeded(await checkpoints.restore('chat', root, token));
    const others = { 'a.txt': 'more\n', 'dev.log': 'dev.log\n1\n2\n3\n', 'new.md': 'new.md\n' };
    expect([files, filesOf(root)]).toEqual([2, { 'b.txt': 'one\n', ...others }]);
    sh(root, 'echo 4 >> dev.log');
    succeeded(await checkpoints.undo('chat', root, undo));
    expect(filesOf(root)).toMatchObject({ 'b.txt': 'two\n', 'made.txt': 'made.txt\n', 'new.md': 'new.md\n' });
  });

  const switching = 'put a 2; commit; git checkout -q old';
  // The columns are what happens before the turn, in it and after it, then the expected `git
  // status` and the files. `main` and `old` differ in `a`, and `only-main` exists on one of them.
  // On `old` the restore must bring back neither `a` nor `only-main` from `main`, yet uncommitted
  // work such as `b=mine` has to come along.
  it.each([
    ['in the turn', ':', `${switching}; put new`, ':', '', 'a=old b=b'],
    ['in the turn, over an edit', ':', `${switching}; put a 3; put b 3`, ':', '', 'a=old b=b'],
    ['by the user', ':', 'put new', 'git add new; git commit -qm new; git checkout -q old', '', 'a=old b=b'],
    ['with work that was not committed', 'put b mine', `${switching}; put new`, ':', 'M b', 'a=old b=mine'],
    ['but only the commit', ':', 'put a 2; put new; commit', ':', 'M a D new', 'a=a b=b'],
  ])('mixes no two branches when another was checked out %s', async (_, before, work, since, status, files) => {
    const root = projectWith(`init; put a old; put b; commit; git branch old; put a; put only-main; commit; ${before}`);
    const checkpoints = service();
    await turn(checkpoints, root, work);
    sh(root, since);
    const plan = await checkpoints.plan('chat', root, '1');
    // True only for the last row, where the turn committed but stayed on its branch. There the old
    // files do come back, and git then shows them as changes against the new commit.
    const isSame = sh(root, 'git branch --show-current') === 'main';
    expect(plan).toMatchObject({ moved: { from: 'main', to: isSame ? 'main' : 'old' } });
    // A row may leave nothing to restore, and the files and the status are checked all the same.
    if (plan.ok) succeeded(await checkpoints.restore('chat', root, plan.token));
    const state = Object.entries(filesOf(root)).map(([name, text]) => `${name}=${text.trim()}`);
    expect(state.join(' ')).toBe(isSame ? `${files} only-main=only-main` : files);
    expect(sh(root, 'git status --porcelain').replace(/\s+/g, ' ')).toBe(status);
  });

  // `mine.txt` comes between two turns and belongs to neither. The original chat is pruned before
  // the plan, so the copy has to manage with its own four snapshots, and it goes on counting from
  // them.
  it('marks what the user changed between later turns, and works in a copy of the chat too', async () => {
    const [checkpoints, root] = [service(), repository()];
    await turn(checkpoints, root, 'put a.txt two');
    sh(root, 'put mine.txt');
    await turn(checkpoints, root, 'put b.txt');
    expect(await checkpoints.copy('chat', root, 'branch')).toBe(4);
    await checkpoints.prune('chat', root);
    const plan = succeeded(await checkpoints.plan('branch', root, '1'));
    expect([plan.foreign, plan.files.length]).toEqual([['mine.txt'], 3]);
    expect((await checkpoints.begin('branch', root)).turn).toBe('3');
  });

  // `.env` is protected and therefore in no snapshot. Once it is moved, the file under the new
  // name is its only copy, so removing that as "made by the turn" would lose it for good.
  it('follows a secret that is moved twice, and leaves it where it is', async () => {
    const [checkpoints, root] = [service(), projectWith('init; put a.txt; commit; put .env')];
    await turn(checkpoints, root, 'mv .env once; put a.txt 2');
    await turn(checkpoints, root, 'mv once twice; echo more >> twice');
    expect(await checkpoints.notShown('chat', root, '2', ['2'])).toEqual([
      { path: join(root, 'a.txt'), existed: true },
    ]);
    const plan = succeeded(await checkpoints.plan('chat', root, '1'));
    // The trail leads over `once`, which no longer exists, to `twice`. Only `a.txt` is restored.
    expect([plan.kept, plan.files.length]).toEqual([[{ path: 'twice', from: '.env' }], 1]);
    succeeded(await checkpoints.restore('chat', root, plan.token));
    expect(filesOf(root)).toEqual({ 'a.txt': 'a.txt\n', twice: '.env\nmore\n' });
    const again = await checkpoints.plan('chat', root, '1');
    expect(again).toMatchObject({ reason: 'empty', kept: plan.kept });
  });

  // The turn of `other` lies wholly inside that of `chat`. Only `theirs` changed between the
  // snapshots of `other`, so `early` and `late` stay free of doubt although the same turn covers
  // all three.
  it('says which files another chat may have changed that ran at the same time', async () => {
    const [checkpoints, root] = [service(), projectWith('init; put early; put late; put theirs; commit')];
    succeeded(await checkpoints.begin('chat', root));
    sh(root, 'put early 2');
    await turn(checkpoints, root, 'put theirs 2', 'other');
    sh(root, 'put late 2');
    succeeded(await checkpoints.end('chat', root));
    expect(await checkpoints.plan('chat', root, '1')).toMatchObject({ foreign: [], unsure: ['theirs'] });
    const { files } = await checkpoints.turnDiff('chat', root, '1');
    expect(files.map(({ path, unsure }) => `${path} ${unsure}`)).toEqual([
      'early undefined',
      'late undefined',
      'theirs true',
    ]);
    await checkpoints.copy('other', root, 'branch of other');
    // Seen from the copy, `late` was written after its turn and is foreign, while `theirs` was
    // written during it, with `chat` running alongside.
    expect(await checkpoints.plan('branch of other', root, '1')).toMatchObject({
      foreign: ['late'],
      unsure: ['theirs'],
    });
  });

  it('says so too when both chats begin in the same second with the same files', async () => {
    const [checkpoints, root] = [service(), repository()];
    // Waits for a second to begin, so that both snapshots get the same time and, with the same
    // files, may be one and the same commit.
    await setTimeout(1000 - (Date.now() % 1000));
    await Promise.all(['chat', 'other'].map(async (sid) => succeeded(await checkpoints.begin(sid, root))));
    sh(root, 'put a.txt two');
    for (const sid of ['other', 'chat']) succeeded(await checkpoints.end(sid, root));
    expect(await checkpoints.plan('chat', root, '1')).toMatchObject({ unsure: ['a.txt'] });
  });

  // A tool reports a file's id from before and after its edit. `both.txt` was no longer as in the
  // snapshot when the tool came, and `later.txt` was changed after the tool had left it. Only
  // where both ends fit the snapshots is the chat the sole author.
  it('knows what a chat’s own edit tools have written beside another chat', async () => {
    const [checkpoints, root] = [service(), projectWith('init; put a.txt one; put both.txt one; commit')];
    // The id that git gives the content, or null if there is no such file yet.
    const idOf = (name: string) => sh(root, `test -e ${name} && git hash-object ${name} || :`) || null;
    succeeded(await checkpoints.begin('busy', root));
    succeeded(await checkpoints.begin('chat', root));
    sh(root, 'put both.txt theirs');
    const edits = new Map<string, Edit>();
    for (const name of ['a.txt', 'both.txt', 'new.txt', 'later.txt']) {
      const former = idOf(name);
      sh(root, `put ${name} two`);
      edits.set(name, { former, left: idOf(name) });
    }
    sh(root, 'put later.txt theirs');
    succeeded(await checkpoints.end('chat', root, undefined, { spans: [], edits }));
    const { files } = await checkpoints.turnDiff('chat', root, '1');
    expect(files.map(({ path, unsure = false }) => [path, unsure])).toEqual([
      ['a.txt', false],
      ['both.txt', true],
      ['later.txt', true],
      ['new.txt', false],
    ]);
    succeeded(await checkpoints.end('busy', root));
    const plan = succeeded(await checkpoints.plan('chat', root, '1'));
    expect(plan).toMatchObject({ foreign: [], unsure: ['both.txt', 'later.txt'], meanwhile: [] });
  });

  // The first chat began and did not end, which looks like one that is still running. What tells
  // them apart is that it began before the present process did.
  it('is sure of what a chat changes after another one has broken off', async () => {
    const [shadowDir, root] = [folderWith(), repository()];
    succeeded(await service({ shadowDir }).begin('crashed', root));
    const { timeOrigin } = performance;
    onTestFinished(() => void Object.defineProperty(performance, 'timeOrigin', { value: timeOrigin }));
    await setTimeout(1100);
    // Passes the test off as a process that has just started. The waits on both sides exceed a
    // second because the snapshots' times are in whole seconds.
    Object.defineProperty(performance, 'timeOrigin', { value: Date.now(), configurable: true });
    await setTimeout(1100);
    const checkpoints = service({ shadowDir });
    await turn(checkpoints, root, 'put a.txt two');
    expect(await checkpoints.plan('chat', root, '1')).toMatchObject({ foreign: [], unsure: [] });
  });

  it('knows what a turn changed that a crash cut short, as far as anybody can', async () => {
    const [shadowDir, root] = [folderWith(), repository()];
    succeeded(await service({ shadowDir }).begin('chat', root));
    sh(root, 'put a.txt two');
    // A second service over the same folders stands for the program after the crash.
    const checkpoints = service({ shadowDir });
    const { files } = await checkpoints.turnDiff('chat', root, '1');
    expect(files).toEqual([{ path: 'a.txt', status: 'M', add: 1, del: 1 }]);
    sh(root, 'put mine.txt');
    // Once the turn has been looked at, its end is settled: `mine.txt`, written later, does not
    // slip into its diff. The plan cannot tell who wrote either file, so it calls both unsure.
    expect(await checkpoints.turnDiff('chat', root, '1')).toEqual({ files });
    expect(await checkpoints.plan('chat', root, '1')).toMatchObject({ foreign: [], unsure: ['a.txt', 'mine.txt'] });
  });

  it('waits for running chats, except for others while it has a copy of its own', async () => {
    const root = repository();
    expect(await service({ running: () => true }).plan('chat', root, '1')).toMatchObject({ reason: 'running' });
    const branches: string[] = [];
    // Asked about the folder as a whole, this names another chat; asked only about the working
    // copy, it names the branches that the test adds later.
    const shared = service({ others: (_root, _sid, onlyWithin) => (onlyWithin ? branches : ['other', ...branches]) });
    expect(await shared.undo('chat', root, '1')).toMatchObject({ reason: 'shared', others: 1 });
    const copy = (await createWorktree('chat', root))!;
    await turn(shared, copy.root, 'put a.txt two');
    succeeded(await shared.plan('chat', copy.root, '1'));
    // The working copy belongs to `chat`, so a chat without a part in it is refused.
    expect(await shared.gate('stranger', copy.root)).toMatchObject({ reason: 'shared' });
    branches.push('branch');
    expect(await shared.gate('chat', copy.root)).toMatchObject({ reason: 'shared', others: 1 });
    // The working copy lies inside the project, and nothing of it may show up in a checkpoint of
    // the project itself.
    expect(await shared.begin('other', root)).toMatchObject({ changed: 0, skipped: [] });
  });

  // The folder `a` became a file, so the patch holds that file's removal, the return of `a/x` and
  // the removal of the 300 new files: 302 in all. The names of more than 60 letters make the list
  // of paths long as well. `a/.env` must not appear.
  it('shows a long patch in portions, cut at its limit, and never a protected file', async () => {
    const checkpoints = service();
    const root = projectWith('init; put a/.env hidden; put a/x; commit');
    await turn(checkpoints, root, `rm -r a; put a; for n in $(seq 300); do echo $n > ${'m'.repeat(60)}$n; done`);
    const { patch, truncated } = succeeded(await checkpoints.plan('chat', root, '1'));
    expect([patch.match(/^diff --git/gm)?.length, patch.includes('hidden'), truncated]).toEqual([302, false, false]);
    // These are 588,895 bytes, well past the 400,000 characters at which the patch is cut.
    sh(root, 'seq 100000 > z');
    const long = succeeded(await checkpoints.plan('chat', root, '1'));
    expect([long.patch.length, long.truncated]).toEqual([400_000, true]);
  });

  // Ids have to be compared as numbers, because as text `9` would come after `11`. A point is kept
  // or dropped together with its companions, so of six refs the first two go.
  it('keeps the newest undo points whole', async () => {
    const root = repository();
    const refs = ['9', '9-after', '10', '10-after', '11', '11-partial'].map((name) => refOf('undo', 'chat', name));
    sh(root, refs.map((ref) => `git update-ref ${ref} HEAD`).join(';'));
    await trimUndo({ cwd: root }, 'chat', 2);
    expect(sh(root, "git for-each-ref --format='%(refname)' refs/lumivane").split('\n')).toEqual(refs.slice(2));
  });
});

describe('a separate working copy', () => {
  // The chat sits in a subfolder, and so does the root it gets in the copy. A second call must
  // find the first copy again and not make another.
  it('is made once for its chat, and leaves nothing behind when nothing changed', async () => {
    const top = projectWith('init; put pkg/app/a.txt; commit');
    const copy = (await createWorktree('chat', join(top, 'pkg/app')))!;
    expect(copy.root).toBe(join(top, `.lumivane/worktrees/kvr-${copy.id}/pkg/app`));
    expect(filesOf(copy.root)).toEqual(filesOf(join(top, 'pkg/app')));
    expect(await createWorktree('chat', join(top, 'pkg/app'))).toEqual(copy);
    expect(sh(top, 'git status --porcelain')).toBe('');
    await expect(finishWorktree('other', copy.root, true)).rejects.toThrow('这不是这段对话的独立工作副本');
    expect(await finishWorktree('chat', copy.root)).toEqual({ removed: true });
    // The branch is gone, and so is the folder `.lumivane` that held the copy.
    expect(sh(top, 'git branch; ls -A')).toBe('* main\n.git\npkg');
    // Without a repository or without a first commit there is nothing to base a copy on.
    for (const script of [':', 'init']) expect(await createWorktree('chat', projectWith(script))).toBeNull();
  });

  // In each row there is work that could be lost, and git's plain answers would hide it or fail:
  // untracked files are switched off, no branch holds the commit, or the index is unreadable. In
  // doubt the copy stays, and the caller learns where it is.
  it.each([
    ['a new file that the settings hide', 'git config status.showUntrackedFiles no; put b.txt'],
    ['a commit on no branch', 'git checkout -q --detach; put b.txt; commit'],
    ['an index that git cannot read', 'echo rubbish > "$(git rev-parse --git-path index)"'],
  ])('stays with %s, unless forced', async (_, work) => {
    const { root, dir, branch } = (await createWorktree('chat', repository()))!;
    sh(root, work);
    expect(await finishWorktree('chat', root)).toEqual({ removed: false, dir, branch });
    expect([await finishWorktree('chat', root, true), existsSync(dir)]).toEqual([{ removed: true }, false]);
  });

  // The same call gives both answers. What changes in between is that the main branch comes to
  // hold the copy's commit, so removing it loses nothing.
  it('goes once its commits are merged', async () => {
    const top = repository();
    const { root, branch } = (await createWorktree('chat', top))!;
    sh(root, 'put b.txt; commit');
    expect((await finishWorktree('chat', root)).removed).toBe(false);
    sh(top, `git merge -q ${branch}`);
    expect((await finishWorktree('chat', root)).removed).toBe(true);
  });
});
